// Memory that a thread needs to survive a full memory.
#pragma once

namespace varnock {

// Allocates the calling thread's copy of the thread-local data of this library and of C++ exceptions. Must be
// called first on every thread that the library starts. Otherwise the system allocates a copy at its first
// use, such as the thread's first exception, and ends the process if memory is full then.
void reserveThreadMemory() noexcept;

}  // namespace varnock
