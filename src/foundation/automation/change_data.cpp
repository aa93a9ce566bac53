#include "foundation/automation/change_data.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CZChangeData, CZDualObject)

}  // namespace varnock
