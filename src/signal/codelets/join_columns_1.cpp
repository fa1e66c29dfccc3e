/*
 * Instantiates the joining of columns for the factors 4 k + 1, 5 to 29.
 */
#include "signal/codelets/join_columns.h"

namespace zqr::signal {

ZQR_COLUMN_JOINING(5) ZQR_COLUMN_JOINING(9) ZQR_COLUMN_JOINING(13) ZQR_COLUMN_JOINING(17) ZQR_COLUMN_JOINING(21)
ZQR_COLUMN_JOINING(25) ZQR_COLUMN_JOINING(29)

} // namespace zqr::signal
