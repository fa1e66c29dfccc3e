// What the main backend's commit installs in a node, by its precision, domain, placement and storage.
#pragma once

#include "dft/dfti/node.h"

namespace zqr::dft {

void install_compute_entries(DftNode*, bool md);
void install_plane_pass(DftNode*);

} // namespace zqr::dft
