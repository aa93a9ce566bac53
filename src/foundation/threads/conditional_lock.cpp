#include "foundation/threads/conditional_lock.h"

#include "foundation/modules/application.h"
#include "foundation/threads/thread_context.h"

namespace varnock {

bool locksAreOn() noexcept {
    return isPerThreadMode() || !CZWinApp::current();
}

}  // namespace varnock
