// The thread layer's functions for transforms.
#include "services/forward.h"

#define FORWARD(name) ZQR_FORWARD(zqr_dft_##name)
#define COMMITS(name)                                                      \
    FORWARD(name##_d_c2c_1d_omp) FORWARD(name##_d_c2c_md_omp)              \
    FORWARD(name##_d_r2c_1d_omp) FORWARD(name##_d_r2c_md_omp)              \
    FORWARD(name##_s_c2c_1d_omp) FORWARD(name##_s_c2c_md_omp)              \
    FORWARD(name##_s_r2c_1d_omp) FORWARD(name##_s_r2c_md_omp)
#define COMPUTES(kind)                                                     \
    FORWARD(compute_##kind##_out_par) FORWARD(compute_##kind##_par)

FORWARD(bless_node_omp)
FORWARD(c1d_via_2d_b) FORWARD(c1d_via_2d_f)
COMMITS(commit_descriptor)
COMMITS(commit_node)
COMPUTES(backward_c) COMPUTES(backward_cs) COMPUTES(backward_d)
COMPUTES(backward_s) COMPUTES(backward_z) COMPUTES(backward_zd)
COMPUTES(forward_c) COMPUTES(forward_d) COMPUTES(forward_dz)
COMPUTES(forward_s) COMPUTES(forward_sc) COMPUTES(forward_z)
FORWARD(z1d_via_2d_b) FORWARD(z1d_via_2d_f)
