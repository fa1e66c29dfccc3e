// The steps and the number of threads are the thread layer's.
#include "pde/task.h"
#include "services/forward.h"

#define FORWARD(letter, step, pair) ZQR_FORWARD(zqr_pdepl_##letter##_##step##_##pair)
ZQR_PDE_STEPS(FORWARD)
ZQR_FORWARD(zqr_pdepl_pl_get_max_thread)
