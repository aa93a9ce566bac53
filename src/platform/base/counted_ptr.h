// The smart pointer for all reference-counted objects: engine objects (`addRef`, `release`) and automation
// interfaces (`AddRef`, `Release`).
#pragma once

#include <concepts>
#include <cstddef>
#include <utility>

namespace varnock {

template <class T>
class CountedPtr {
public:
    CountedPtr() noexcept = default;
    CountedPtr(std::nullptr_t) noexcept {}
    // Adds a reference to the object.
    CountedPtr(T* object) noexcept : object_(object) { retain(); }
    CountedPtr(const CountedPtr& other) noexcept : object_(other.object_) { retain(); }
    CountedPtr(CountedPtr&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    template <class U>
    requires std::convertible_to<U*, T*> CountedPtr(const CountedPtr<U>& other)
    noexcept : CountedPtr(static_cast<T*>(other.get())) {}
    ~CountedPtr() { drop(object_); }

    CountedPtr& operator=(const CountedPtr& other) noexcept {
        CountedPtr(other).swap(*this);
        return *this;
    }
    CountedPtr& operator=(CountedPtr&& other) noexcept {
        CountedPtr(std::move(other)).swap(*this);
        return *this;
    }

    // Takes over the caller's reference instead of adding one.
    static CountedPtr adopt(T* object) noexcept {
        CountedPtr result;
        result.object_ = object;
        return result;
    }
    // Passes the reference to the caller, who must release it.
    T* detach() noexcept { return std::exchange(object_, nullptr); }
    // Clears the pointer and returns its address, for functions that return an object through an argument.
    T** out() noexcept {
        reset();
        return &object_;
    }
    void reset() noexcept { drop(std::exchange(object_, nullptr)); }
    void swap(CountedPtr& other) noexcept { std::swap(object_, other.object_); }

    T* get() const noexcept { return object_; }
    T* operator->() const noexcept { return object_; }
    T& operator*() const noexcept { return *object_; }
    explicit operator bool() const noexcept { return object_ != nullptr; }

    friend bool operator==(const CountedPtr& a, const CountedPtr& b) noexcept {
        return a.object_ == b.object_;
    }
    friend bool operator==(const CountedPtr& a, const T* b) noexcept { return a.object_ == b; }

private:
    void retain() noexcept {
        if (!object_) return;
        if constexpr (requires(T & t) { t.AddRef(); }) {
            object_->AddRef();
        } else {
            object_->addRef();
        }
    }
    static void drop(T* object) noexcept {
        if (!object) return;
        if constexpr (requires(T & t) { t.Release(); }) {
            object->Release();
        } else {
            object->release();
        }
    }

    T* object_ = nullptr;
};

}  // namespace varnock
