// A function that a host or test puts in place of the library's own.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <utility>

namespace varnock {

// Calls run without the lock, so that the function may set another one or lead back here. It may therefore
// still run on other threads when it has just been replaced.
template <class Function>
class Hook {
public:
    // None while nobody has set one.
    std::shared_ptr<const std::function<Function>> get() const {
        const std::lock_guard hold(lock_);
        return function_;
    }
    // Answers the former one; an empty function removes it.
    std::function<Function> exchange(std::function<Function> function) {
        auto other =
            function ? std::make_shared<const std::function<Function>>(std::move(function)) : nullptr;
        {
            const std::lock_guard hold(lock_);
            function_.swap(other);
        }
        return other ? *other : std::function<Function>();
    }

private:
    mutable std::mutex lock_;
    std::shared_ptr<const std::function<Function>> function_;
};

}  // namespace varnock
