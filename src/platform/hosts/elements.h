// Walks a collection of the library.
#pragma once

#include <iterator>

#include "platform/hosts/value.h"

namespace varnock {

namespace calling {

class Enumerator {
protected:
    explicit Enumerator(IUnknown* enumerator);
    void advance();

    CountedPtr<IEnumVARIANT> enumerator_;
    host::Value current_;
    bool atEnd_ = false;
};

}  // namespace calling

namespace host {

template <class Element>
class Elements : calling::Enumerator {
public:
    using iterator_concept = std::input_iterator_tag;
    using value_type = Element;
    using difference_type = std::ptrdiff_t;

    explicit Elements(IUnknown* enumerator) : Enumerator(enumerator) {}

    Element operator*() const { return current_.as<Element>(); }
    Elements& operator++() {
        advance();
        return *this;
    }
    void operator++(int) { advance(); }
    bool operator==(std::default_sentinel_t) const noexcept { return atEnd_; }
};

}  // namespace host

}  // namespace varnock
