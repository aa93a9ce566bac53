// The base class of areas, sections and report objects, which hosts can reach by name, as members of the
// report.
#pragma once

#include <memory>

#include "foundation/automation/named_object.h"

namespace varnock {

class RDNamedObjectWithProxy : public CZNamedObjectWithProxy {
    VARNOCK_RUNTIME_CLASS(RDNamedObjectWithProxy)

    // Refuses a name that hosts already know as another member of the report.
    bool setName(TextView name) override;

private:
    template <class List>
    friend LONG findPlace(const List& list, const RDNamedObjectWithProxy& object);
    mutable std::size_t lastPlace_ = 0;
};

// Returns the index of the object in the list, or -1. Tries the object's last known index first. If that is
// wrong, stores the index of every object in the list, so that further searches are fast.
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
