// Ordinary matrices into groups and back.
#include "blas/compact/lanes.h"
#include "trans/tiles.h"

namespace zqr::compact {
namespace {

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
                    trans::Tile<R, size> t;  // `size` numbers of as many matrices
                    for (int k = 0; k < size; k++) t.row[k] = load(pack ? plain(k, i) : packed(i + k));
                    t = transposed(t);
                    for (int k = 0; k < size; k++) store(pack ? packed(i + k) : plain(k, i), t.row[k]);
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
