// What the main backend's commit installs in a node, by its precision, domain, placement and storage.
#pragma once

#include "dft/dfti/node.h"

// Whether a plan of the signal-processing layer can apply the node's scales, and with which flag.
extern "C" int zqr_dft_r7v_rvo_can_scale(const zqr::dft::DftNode*, int* flag);

namespace zqr::dft {

void install_compute_entries(DftNode*, bool md);
void install_plane_pass(DftNode*);

// The shortest way to the kernel of a single contiguous line. The kernel gets no work memory.
template <class T, bool backward> ComputeEntry line_entry(const DftNode*);

// Plans a contiguous complex line in natural order.
template <class T> int plan_line(DftNode*);

} // namespace zqr::dft
