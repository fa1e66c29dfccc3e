// One line about a descriptor after each commit, when verbose mode is on; and the version text.
#include "dft/dfti/node.h"
#include "services/core.h"
#include <algorithm>

namespace zqr::dft {
namespace {

// Grows until it is full; then the rest is left out.
class Line {
    // Characters written so far, or -1 once a piece has failed to fit.
    int used = 0;

public:
    char text[512] = "";

    template <class... Values> void add(const char* format, Values... values)
    {
        // After a failure no later piece is added either, so the line ends early instead of going
        // on behind a gap.
        if (used < 0) return;
        const int length = zqr_serv_sprintf_s(text + used, sizeof text - used, format, values...);
        used = length < 0 ? -1 : used + length;
    }
    void add_choice(int value, std::initializer_list<std::pair<int, const char*>> texts)
    {
        // A value that is not in the list adds nothing.
        for (auto [known, t] : texts) if (value == known) add("%s", t);
    }
};

} // namespace

ZQR_EXPORT int zqr_dft_r7v_dfti_verbose(DftNode* node)
{
    if (!*zqr_serv_verbose_mode()) return 0;
    Line line;
    // A name can fill its ten bytes without a terminating 0, so the precision bounds the read.
    line.add("%s %.10s %s", "FFT:", node->name, "| ");
    line.add_choice(node->precision, {{DFTI_SINGLE, "s"}, {DFTI_DOUBLE, "d"}});
    line.add_choice(node->forward_domain, {{DFTI_COMPLEX, "c"}, {DFTI_REAL, "r"}});
    line.add_choice(node->placement, {{DFTI_INPLACE, "i"}, {DFTI_NOT_INPLACE, "o"}});
    if (is_split(node)) line.add("/");

    // Slowest dimension first, against the node's order. Packed lengths 8 and 4 print as
    // 4:8:8x8:1:1, each length followed by its input and output stride.
    for (int i = node->rank - 1; i >= 0; i--) {
        const auto [length, in, out] = node->lengths[i];
        // These formats fit int arguments where size_t and ptrdiff_t are as wide as int, as with
        // the 4-byte pointers that node.h asserts.
        line.add("%s%zi:%ti:%ti", i == node->rank - 1 ? "" : "x", length, in, out);
    }
    if (const auto [count, in, out] = node->batch[0]; count > 1) line.add("*%zi:%ti:%ti", count, in, out);
    line.add(" |");

    if (node->forward_scale != 1 || node->backward_scale != 1) {
        line.add(" F/B SCALE = %lg/%lg |", node->forward_scale, node->backward_scale);
    }
    if (node->forward_domain == DFTI_REAL && node->conjugate_even_storage == DFTI_COMPLEX_REAL) {
        line.add(" PACK = ");
        line.add_choice(node->packed_format,
                        {{DFTI_CCS_FORMAT, "CCS |"}, {DFTI_PACK_FORMAT, "PACK |"}, {DFTI_PERM_FORMAT, "PERM |"}});
    }
    if (node->workspace != DFTI_ALLOW) {
        line.add(" WSPACE = ");
        line.add_choice(node->workspace, {{DFTI_AVOID, "AVOID |"}, {DFTI_NONE, "NONE |"}});
    }
    if (node->destroy_input_flags & destroy_input_allowed) line.add(" DESTRUCT = ALLOW |");
    if (node->ordering != DFTI_ORDERED) {
        line.add(" ORDER = ");
        line.add_choice(node->ordering, {{DFTI_BACKWARD_SCRAMBLED, "SCRAMBLED |"}});
    }
    if (node->commit_status != DFTI_COMMITTED) {
        line.add(" STATUS = ");
        line.add_choice(node->commit_status, {{DFTI_UNCOMMITTED, "UNCOMMITTED |"}});
    }
    int limit;
    // After a commit this gives the threads the transform may use now, not the limit the user set.
    node->methods->get_thread_limit(node, &limit);
    line.add(" THR_LIMIT = %ti |", limit);
    zqr_serv_print_verbose_info(0, line.text, 0.0);
    return 0;
}

// Without the terminating 0: the caller's buffer is already filled with blanks or zeros.
ZQR_EXPORT int zqr_dft_r7v_dfti_get_version_string(char* text, int n)
{
    char version[198];
    zqr_serv_get_version_string_c(version, sizeof version);
    // The length is measured within n, itself held between 0 and the size of version, so a long
    // text is cut and a negative n copies nothing.
    std::copy_n(version, zqr_serv_strnlen_s(version, std::clamp<int>(n, 0, sizeof version)), text);
    return 0;
}

} // namespace zqr::dft
