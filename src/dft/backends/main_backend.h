// What the main backend's commit installs in a node, by its precision, domain, placement and storage.
#pragma once

#include "dft/dfti/node.h"

extern "C" int zqr_dft_r7v_determine_nioargs(const zqr::DftNode*);

namespace zqr {

void install_compute_entries(DftNode*, bool md);
void install_plane_pass(DftNode*);

} // namespace zqr
