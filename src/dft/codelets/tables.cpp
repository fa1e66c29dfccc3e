// The codelets by length: entry n - 2 is the one of length n, and a null pointer ends each table.
#include "dft/dfti/node.h"
#include "signal/gen/lanes.h"

namespace zqr {

template <int N, int sign> int codelet(const Cx<double>* src, Cx<double>* dst, const DftNode* record, void* work);

namespace {

using Codelet = int (*)(const Cx<double>*, Cx<double>*, const DftNode*, void*);
struct Codelets { Codelet of_length[64]; };

template <int sign> constexpr Codelets codelets = []<int... i>(std::integer_sequence<int, i...>) {
    return Codelets{codelet<i + 2, sign>..., nullptr};
}(std::make_integer_sequence<int, 63>{});

} // namespace

ZQR_EXPORT const Codelets zqr_dft_r7v_zsmallradix_forward, zqr_dft_r7v_zsmallradix_inverse;
const Codelets zqr_dft_r7v_zsmallradix_forward = codelets<forward>;
const Codelets zqr_dft_r7v_zsmallradix_inverse = codelets<inverse>;

} // namespace zqr
