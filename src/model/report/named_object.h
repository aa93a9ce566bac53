// Areas, sections and report objects: hosts call them by their names, as members of the report.
#pragma once

#include <memory>

#include "foundation/automation/named_object.h"

namespace varnock {

class RDNamedObjectWithProxy : public CZNamedObjectWithProxy {
    VARNOCK_RUNTIME_CLASS(RDNamedObjectWithProxy)

    // A name that the report has a member for belongs to the object that the member stands for.
    bool setName(TextView name) override;

private:
    template <class List>
    friend LONG findPlace(const List& list, const RDNamedObjectWithProxy& object);
    mutable std::size_t lastPlace_ = 0;
};

// The index of an object in the list that it stands in, -1 when it isn't there. All remember their places
// when one is looked for in vain, so that each object of a long list is found at once.
template <class List>
LONG findPlace(const List& list, const RDNamedObjectWithProxy& object) {
    const auto isThere = [&] {
        return object.lastPlace_ < list.size() && std::to_address(list[object.lastPlace_]) == &object;
    };
    if (!isThere()) {
        for (std::size_t i = 0; i < list.size(); ++i) list[i]->lastPlace_ = i;
    }
    return isThere() ? static_cast<LONG>(object.lastPlace_) : -1;
}

}  // namespace varnock
