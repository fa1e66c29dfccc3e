// Speeds as shares of what this machine can do, measured in the same run.
//
//     BENCH(gemm)
//     {
//         auto a = numbers<double>(n * n); ...
//         row("dgemm 500", 2e0 * n * n * n, "double", [=] { zqr_blas_dgemm(..., a.get(), ...); });
//     }
#pragma once

#include <functional>
#include <memory>
#include <string>

namespace bench {

// One line of the table. `work` counts the operations of one call, or the bytes that it must move; the share is its
// speed over that of the row `against`: an earlier row of the family, or one of the limits
//     "double", "single"   multiply-adds in registers, as operations
//     "copy", "read"       memory traffic: a copy counts each byte twice, once read and once written
void row(std::string name, double work, const char* against, std::function<void()> call);

// Ready-made data, T is float or double: numbers between -1 and 1, aligned to 64 bytes, freed with the last copy of
// the pointer. Complex data are twice as many.
template <class T> std::shared_ptr<T> numbers(size_t count);

struct Family {
    Family(const char* name, void (*rows)());
    const char* name;
    void (*rows)();
    Family* next;
};

} // namespace bench

#define BENCH(family)                                           \
    static void family##_rows();                                \
    static bench::Family family##_family{#family, family##_rows}; \
    static void family##_rows()
