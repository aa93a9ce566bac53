// Work to be done when a thread ends, whoever started it.
#pragma once

namespace varnock {

// Calls `function(argument)` at the end of the calling thread, the latest registration first. Thread-local
// objects that the function needs must have been made before the registration.
void atThreadExit(void (*function)(void*), void* argument);

// Takes back every thread's calls with this argument; one that is under way elsewhere is over afterwards.
void cancelAtThreadExit(void* argument);

}  // namespace varnock
