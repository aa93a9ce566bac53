// Support for hosts that call `fork`. The child has copies of all objects but none of the other threads, and
// shares the parent's sessions with servers. So it leaves objects for threads and sessions to the parent.
#pragma once

#include <memory>

#include "platform/base/types.h"

namespace varnock {

// A mark that remembers the process in which it was created.
class ProcessMark {
public:
    ProcessMark() noexcept;
    // Whether the mark was created before this process was forked from its parent.
    bool isInherited() const noexcept;

private:
    DWORD generation_;
};

// Registers a function that each child runs on its only thread before `fork` returns there.
void inForkedChild(void (*function)()) noexcept;

// Works like `std::make_shared`, but a forked child never destroys the object. Used for objects with threads
// or sessions.
template <class T, class... Arguments>
std::shared_ptr<T> makeForThisProcess(Arguments&&... arguments) {
    return std::shared_ptr<T>(new T(std::forward<Arguments>(arguments)...),
                              [process = ProcessMark()](T* object) {
                                  if (!process.isInherited()) delete object;
                              });
}

}  // namespace varnock
