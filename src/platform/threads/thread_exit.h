// Functions that run when a thread ends, whoever started the thread.
#pragma once

namespace varnock {

// Calls `function(argument)` at the end of the calling thread, the latest registration first. Thread-local
// objects that the function needs must have been made before the registration.
void atThreadExit(void (*function)(void*), void* argument);

// Removes the registrations with this argument on all threads. If another thread is running a function that
// was registered with this argument, waits until the function returns.
void cancelAtThreadExit(void* argument);

}  // namespace varnock
