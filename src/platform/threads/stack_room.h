// A check of the remaining stack, for recursion whose depth depends on a file.
#pragma once

namespace varnock {

// Returns false if the thread's stack is nearly full. Callers then stop with an error.
bool hasStackRoom() noexcept;

}  // namespace varnock
