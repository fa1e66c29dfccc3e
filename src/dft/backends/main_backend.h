// What the main backend's commit installs in a node.
#pragma once

#include "dft/dfti/node.h"

extern "C" int zqr_dft_r7v_determine_nioargs(const zqr::DftNode*);

namespace zqr {

// By the node's precision, domain and placement.
ComputeEntry main_compute_entry(const DftNode*, bool md, bool backward);

void* main_plane_pass(bool wide, bool out_of_place);

} // namespace zqr
