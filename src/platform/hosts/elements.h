// Walks a collection of the library.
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
    // Where it takes all elements at first, a loop may add some to the collection, and delete them.
    Enumerator(IUnknown* enumerator, bool takesAll);
    void advance();
    const host::Value& current() const noexcept { return taken_[place_]; }

private:
    void take(bool all);

    // No container: those of a host that is built with `_GLIBCXX_DEBUG` are others than the library's.
    std::shared_ptr<host::Value[]> taken_;
    std::size_t count_ = 0;
    std::size_t place_ = 0;
    CountedPtr<IEnumVARIANT> others_;  // none past the last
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
