// Iterators over the library's collections.
#pragma once

#include <memory>

#include "platform/hosts/value.h"

namespace varnock {

namespace calling {

struct EndOfElements {};

class Enumerator {
public:
    bool operator==(EndOfElements) const noexcept { return place_ == count_; }

protected:
    // With `takesAll`, reads all elements first, so that a loop can add elements to the collection and delete
    // them.
    Enumerator(IUnknown* enumerator, bool takesAll);
    void advance();
    const host::Value& current() const noexcept { return taken_[place_]; }

private:
    void take(bool all);

    // Not a standard container, because containers have another layout in hosts that are built with
    // `_GLIBCXX_DEBUG`.
    std::shared_ptr<host::Value[]> taken_;
    std::size_t count_ = 0;
    std::size_t place_ = 0;
    CountedPtr<IEnumVARIANT> others_;  // null once all elements are read
};

}  // namespace calling

namespace host {

template <class Element>
class Elements : public calling::Enumerator {
public:
    Elements(IUnknown* enumerator, bool takesAll) : Enumerator(enumerator, takesAll) {}

    Element operator*() const { return current().template as<Element>(); }
    Elements& operator++() {
        advance();
        return *this;
    }
};

}  // namespace host

}  // namespace varnock
