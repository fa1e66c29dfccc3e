// Ordinary matrices into groups and back.
#include "blas/compact/lanes.h"
#include <algorithm>

namespace zqr::compact {
namespace {

// Register k holds numbers of matrix k, then number k of all matrices; or the other way round.
ZQR_INLINE void transpose(Register<double> (&v)[2])
{
    const auto a = v[0], b = v[1];
    v[0] = __builtin_shufflevector(a, b, 0, 2), v[1] = __builtin_shufflevector(a, b, 1, 3);
}
ZQR_INLINE void transpose(Register<float> (&v)[4])
{
    const auto a = __builtin_shufflevector(v[0], v[1], 0, 4, 1, 5), b = __builtin_shufflevector(v[2], v[3], 0, 4, 1, 5);
    const auto c = __builtin_shufflevector(v[0], v[1], 2, 6, 3, 7), d = __builtin_shufflevector(v[2], v[3], 2, 6, 3, 7);
    v[0] = __builtin_shufflevector(a, b, 0, 1, 4, 5), v[1] = __builtin_shufflevector(a, b, 2, 3, 6, 7);
    v[2] = __builtin_shufflevector(c, d, 0, 1, 4, 5), v[3] = __builtin_shufflevector(c, d, 2, 3, 6, 7);
}

// A complex line is packed like a real one of twice the length: its numbers stand in the same order.
template <class T, bool pack>
void move(const char* layout, const int* m, const int* n, Real<T>* const* a, const int* lda, Real<T>* ap,
          const int* ldap, const int* width, const int* count)
{
    using R = Real<T>;
    constexpr int parts = is_complex<T> ? 2 : 1, size = 16 / sizeof(R);
    const bool by_columns = is(layout, 'C');
    const int lines = by_columns ? *n : *m, length = parts * (by_columns ? *m : *n), lanes = lanes_of<T>(*width, 0);
    for (int first = 0; lanes && first < *count; first += lanes, a += lanes)
        for (int line = 0; line < lines; line++, ap += lanes * *ldap * parts)
            for (int lane = 0; lane < lanes; lane += size) {
                const int matrices = std::min(*count - first - lane, size);  // the rest is filled with identities
                const auto plain = [&](int k, int i) { return a[lane + k] + line * *lda * parts + i; };
                const auto packed = [&](int i) { return ap + i * lanes + lane; };
                int i = 0;
                for (; matrices == size && i + size <= length; i += size) {
                    Register<R> v[size];
                    for (int k = 0; k < size; k++) v[k] = load(pack ? plain(k, i) : packed(i + k)).v;
                    transpose(v);
                    for (int k = 0; k < size; k++) store(pack ? packed(i + k) : plain(k, i), Pack<R>{v[k]});
                }
                for (; i < length; i++)
                    for (int k = 0; k < size; k++) {
                        if (!pack && k < matrices) *plain(k, i) = packed(i)[k];
                        if (pack) packed(i)[k] = k < matrices ? *plain(k, i) : i == line * parts;
                    }
            }
}
} // namespace

#define EXPORTS(l, T)                                                   \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##gepack_compact, move<T, true>)     \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##geunpack_compact, move<T, false>)
ZQR_SDCZ(EXPORTS)

} // namespace zqr::compact
