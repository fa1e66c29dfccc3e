// Programs call from threads with small stacks.
#include "common/zqr.h"
#include <gtest/gtest.h>
#include <pthread.h>
#include <vector>
#include <zqr/blas.h>

using namespace zqr;

namespace {

// Bytes that body() touches of a stack.
template <class Body> size_t stack_used(Body body)
{
    constexpr size_t size = 1 << 20;
    std::vector<char> stack(size + 4096, 0x5a);
    char* start = (char*)(((uintptr_t)stack.data() + 4095) & -4096);
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstack(&attributes, start, size - 4096);
    pthread_t thread;
    const auto run = [](void* b) -> void* { return (*(Body*)b)(), nullptr; };
    if (pthread_create(&thread, &attributes, run, &body)) abort();
    pthread_join(thread, nullptr);
    size_t untouched = 0;
    while (untouched < size && start[untouched] == 0x5a) untouched++;
    return size - 4096 - untouched;
}

TEST(Stack, StaysSmall)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the address sanitizer needs more";
#endif
    constexpr int n = 200;
    const std::vector<Cx<double>> a(n * n);
    std::vector<Cx<double>> c(n * n);
    const Cx<double> one = 1;
    const size_t idle = stack_used([] {});
    const auto check = [&](const char* name, auto body) { EXPECT_LT(stack_used(body) - idle, 80u << 10) << name; };
    const auto products = [&](int m, int n, int k) {
        const int ld = 200;
        const auto *x = (const double*)a.data(), *alpha = (const double*)&one;
        auto* y = (double*)c.data();
        for (const char* t : {"NN", "NT", "TN", "TT"}) {
            check(t, [=] { zqr_blas_dgemm(t, t + 1, &m, &n, &k, alpha, x, &ld, x, &ld, alpha, y, &ld); });
            check(t, [=] { zqr_blas_zgemm(t, t + 1, &m, &n, &k, alpha, x, &ld, x, &ld, alpha, y, &ld); });
        }
    };
    products(90, 4, 50), products(2, 90, 50), products(90, 90, 4), products(100, 100, 100);
    const int order = 150;
    check("dsyr2k", [&] {
        zqr_blas_dsyr2k("U", "N", &order, &order, (const double*)&one, (const double*)a.data(), &n,
                        (const double*)a.data(), &n, (const double*)&one, (double*)c.data(), &n);
    });
    check("zher2k", [&] {
        zqr_blas_zher2k("L", "N", &order, &order, &one, a.data(), &n, a.data(), &n, (const double*)&one, c.data(), &n);
    });
    check("dgemmt", [&] {
        zqr_blas_dgemmt("U", "N", "N", &order, &order, (const double*)&one, (const double*)a.data(), &n,
                        (const double*)a.data(), &n, (const double*)&one, (double*)c.data(), &n);
    });
}

} // namespace
