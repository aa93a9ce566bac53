// For recursion whose depth comes from a file.
#pragma once

namespace varnock {

// False when the thread's stack is nearly used up: time to give up with an error.
bool hasStackRoom() noexcept;

}  // namespace varnock
