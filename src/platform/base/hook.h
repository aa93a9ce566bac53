// A function that hosts or tests can set to replace a part of the library, such as a dialog.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <utility>

namespace varnock {

// A function that can be replaced at any time. It is called without a lock, so it may replace itself or call
// the library again, and may still run on other threads just after it was replaced.
template <class Function>
class Hook {
public:
    // None if no function is set.
    std::shared_ptr<const std::function<Function>> get() const {
        const std::lock_guard hold(lock_);
        return function_;
    }
    // Sets the function, or removes it if `function` is empty. Returns the previous function.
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
