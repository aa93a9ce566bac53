// A child that `fork` makes has a copy of all objects, but none of the other threads, and it shares the
// parent's sessions with servers. Objects for threads and sessions are left to the parent.
#pragma once

#include <memory>

#include "platform/base/types.h"

namespace varnock {

// Remembers in which process it was made.
class ProcessMark {
public:
    ProcessMark() noexcept;
    // True in a child, for marks from before the `fork`.
    bool isInherited() const noexcept;

private:
    DWORD generation_;
};

// To be run in each child, on its one thread, before `fork` returns there.
void inForkedChild(void (*function)()) noexcept;

// As std::make_shared, for what has threads or sessions: a child never destroys what it has inherited.
template <class T, class... Arguments>
std::shared_ptr<T> makeForThisProcess(Arguments&&... arguments) {
    return std::shared_ptr<T>(new T(std::forward<Arguments>(arguments)...),
                              [process = ProcessMark()](T* object) {
                                  if (!process.isInherited()) delete object;
                              });
}

}  // namespace varnock
