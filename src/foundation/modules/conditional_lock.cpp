#include "foundation/modules/conditional_lock.h"

#include "foundation/errors/thread_context.h"
#include "foundation/modules/application.h"

namespace varnock {

bool locksAreOn() noexcept {
    return isPerThreadMode() || !CZWinApp::current();
}

}  // namespace varnock
