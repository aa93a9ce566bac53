#include "foundation/modules/conditional_lock.h"

namespace varnock {

bool locksAreOn() noexcept {
    return true;
}

}  // namespace varnock
