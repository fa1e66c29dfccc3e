// ./run bench [family ...]: a table of speeds. Rows take turns, so that what else the machine does hits all alike;
// each figure is a median.
#include "bench.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <emmintrin.h>
#include <vector>

namespace bench {
namespace {

// One line of the table. The base is looked up by name within the same family, so rows may be
// added in any order.
struct Row {
    std::string name;
    double work;
    std::string against;
    std::function<void()> call;
    long calls = 1;                 // in one sample
    std::vector<double> seconds{};  // of one call
};
std::vector<Row> rows;
// Constructors extend this list before main starts. It is zero before any of them runs, and must
// not get an initializer that runs among them.
Family* families;

double now()
{
    timespec t;
    clock_gettime(CLOCK_MONOTONIC, &t);
    return t.tv_sec + 1e-9 * t.tv_nsec;
}

double sample(const Row& r)
{
    const double start = now();
    for (long i = 0; i < r.calls; i++) r.call();
    return (now() - start) / r.calls;
}

// Takes a copy, since nth_element reorders it while measure needs the seconds in the order of the
// rounds. There must be at least one number.
double median(std::vector<double> v)
{
    std::nth_element(v.begin(), v.begin() + v.size() / 2, v.end());
    return v[v.size() / 2];
}

// ---- The limits

constexpr int products = 1 << 14;

// Products of a register with itself, added to four sums: nothing waits for memory or for the sum before.
#define MULTIPLY_ADD(p, sum, t) "movaps %%xmm6, %%" t "\n mul" p " %%xmm6, %%" t "\n add" p " %%" t ", %%" sum "\n"
#define FOUR(p) MULTIPLY_ADD(p, "xmm0", "xmm4") MULTIPLY_ADD(p, "xmm1", "xmm5") \
                MULTIPLY_ADD(p, "xmm2", "xmm4") MULTIPLY_ADD(p, "xmm3", "xmm5")
// A pass makes 8 register products, so 16384 / 8 = 2048 passes do. The factor is zero, so the sums
// can neither overflow nor become slow denormals.
#define LIMIT(name, p)                                                                                   \
    void name()                                                                                          \
    {                                                                                                    \
        int n = products / 8;                                                                            \
        asm volatile("xorps %%xmm0, %%xmm0\n xorps %%xmm1, %%xmm1\n xorps %%xmm2, %%xmm2\n"              \
                     "xorps %%xmm3, %%xmm3\n xorps %%xmm6, %%xmm6\n"                                     \
                     "1:\n" FOUR(p) FOUR(p) "dec %0\n jnz 1b"                                            \
                     : "+r"(n) :: "xmm0", "xmm1", "xmm2", "xmm3", "xmm4", "xmm5", "xmm6", "cc");         \
    }
LIMIT(multiply_add_double, "pd")
LIMIT(multiply_add_single, "ps")

void add_limits()
{
    constexpr size_t bytes = 64 << 20;
    // A register holds two doubles, each multiplied and added, which makes 4 operations a product.
    row("double", products * 2 * 2, "", multiply_add_double);
    row("single", products * 4 * 2, "", multiply_add_single);
    auto from = numbers<float>(bytes / 4), to = numbers<float>(bytes / 4);
    // Each byte counts twice, once read and once written.
    row("copy", 2.0 * bytes, "", [=] { memcpy(to.get(), from.get(), bytes); });
    row("read", bytes, "", [=] {
        const __m128i* p = (const __m128i*)from.get();
        __m128i s[4] = {};
        for (size_t i = 0; i < bytes / 16; i += 4) {
            for (int k = 0; k < 4; k++) s[k] = _mm_xor_si128(s[k], p[i + k]);
        }
        // Makes the sums count as used; otherwise the compiler could drop the loop.
        for (auto& x : s) asm volatile("" :: "x"(x));
    });
}

void measure(const Family& family)
{
    rows.clear();
    add_limits();
    const size_t limits = rows.size();
    family.rows();
    for (Row& r : rows) {
        // A call above 0.1 s is timed singly. For others the calls double until a sample lasts 2
        // ms: a call of 1 microsecond ends at 2048. The bound of 2^24 stops the loop for calls
        // that take almost no time.
        if (sample(r) > 0.1) continue;  // long enough, though cold
        while (r.calls < (1 << 24) && sample(r) * r.calls < 2e-3) r.calls *= 2;
    }
    const int rounds = getenv("BENCH_ROUNDS") ? atoi(getenv("BENCH_ROUNDS")) : 15;
    for (int i = 0; i < rounds; i++) {
        for (Row& r : rows) r.seconds.push_back(sample(r));
    }
    printf("\n%-34s %12s %10s %7s  of\n", family.name, "ns a call", "G/s", "share");
    for (size_t i = 0; i < rows.size(); i++) {
        const Row& r = rows[i];
        const double t = median(r.seconds);
        printf("%-34s %12.0f %10.2f", r.name.c_str(), t * 1e9, r.work / t * 1e-9);
        const auto base = std::find_if(rows.begin(), rows.end(), [&](const Row& b) { return b.name == r.against; });
        if (base != rows.end()) {
            std::vector<double> share;
            // The ratio is taken within each round before the median, so a slow spell that hits
            // both rows cancels out.
            for (int k = 0; k < rounds; k++) share.push_back(r.work / r.seconds[k] / (base->work / base->seconds[k]));
            printf(" %7.2f  %s", median(share), r.against.c_str());
        } else if (i >= limits) printf("          (no row \"%s\")", r.against.c_str());
        printf("\n");
    }
    fflush(stdout);
}

} // namespace

// The new family becomes the head of the list, so it must live as long as main walks the list.
Family::Family(const char* name, void (*rows)()) : name(name), rows(rows), next(families) { families = this; }

void row(std::string name, double work, const char* against, std::function<void()> call)
{
    rows.push_back({std::move(name), work, against, std::move(call)});
}

template <class T> std::shared_ptr<T> numbers(size_t count)
{
    void* p;
    // The extra byte keeps the size above zero even for a count of zero.
    if (posix_memalign(&p, 64, count * sizeof(T) + 1)) abort();
    // The fixed seed gives every array the same sequence in every run. Read as signed and scaled
    // by 2^-31, the numbers lie between -1 and 1. Writing them also gives the memory real pages
    // before anything is timed.
    unsigned seed = 1;
    std::generate_n((T*)p, count, [&] { return (int)(seed = seed * 1664525 + 1013904223) * 0x1p-31; });
    return {(T*)p, free};
}
// The body of the template is in this file, so other files can link just these two types.
template std::shared_ptr<float> numbers(size_t);
template std::shared_ptr<double> numbers(size_t);

} // namespace bench

int main(int argc, char** argv)
{
    using namespace bench;
    std::vector<const Family*> chosen;
    for (const Family* f = families; f; f = f->next) {
        bool wanted = argc == 1;
        for (int i = 1; i < argc; i++) wanted |= !strcmp(argv[i], f->name);
        if (wanted) chosen.push_back(f);
    }
    // Constructors of different files run in no fixed order; sorting makes the output steady.
    std::sort(chosen.begin(), chosen.end(), [](auto a, auto b) { return strcmp(a->name, b->name) < 0; });
    if (sizeof(void*) == 8 && !chosen.empty())
        printf("Measured as 64-bit code with the eight vector registers of the library's 32-bit code: this kernel runs "
               "no 32-bit programs.\n");
    for (const Family* f : chosen) measure(*f);
    // A wrong name beside a right one passes silently; the list of names follows only when nothing
    // was chosen.
    if (!chosen.empty()) return 0;
    fprintf(stderr, "There are:");
    for (const Family* f = families; f; f = f->next) fprintf(stderr, " %s", f->name);
    fprintf(stderr, "\n");
    return 1;
}
