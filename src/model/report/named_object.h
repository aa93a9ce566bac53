// Areas, sections and report objects: hosts call them by their names, as members of the report.
#pragma once

#include <memory>

#include "foundation/automation/named_object.h"

namespace varnock {

class RDNamedObjectWithProxy : public CZNamedObjectWithProxy {
    VARNOCK_RUNTIME_CLASS(RDNamedObjectWithProxy)

    // Refuses the name of a member that the report has for hosts, unless it stands for this object.
    bool setName(TextView name) override;

private:
    template <class List>
    friend LONG findPlace(const List& list, const RDNamedObjectWithProxy& object);
    mutable std::size_t lastPlace_ = 0;
};

// The index of an object in the list that it stands in, -1 when it isn't there. When it isn't at its last
// index, all objects note theirs, so that each is found at once in a long list.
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
