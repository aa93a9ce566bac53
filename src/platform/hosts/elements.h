// Walks a collection of the library.
#pragma once

#include "platform/hosts/value.h"

namespace varnock {

namespace calling {

struct EndOfElements {};

class Enumerator {
public:
    bool operator==(EndOfElements) const noexcept { return atEnd_; }

protected:
    explicit Enumerator(IUnknown* enumerator);
    void advance();

    host::Value current_;

private:
    CountedPtr<IEnumVARIANT> enumerator_;
    bool atEnd_ = false;
};

}  // namespace calling

namespace host {

template <class Element>
class Elements : public calling::Enumerator {
public:
    explicit Elements(IUnknown* enumerator) : Enumerator(enumerator) {}

    Element operator*() const { return current_.as<Element>(); }
    Elements& operator++() {
        advance();
        return *this;
    }
};

}  // namespace host

}  // namespace varnock
