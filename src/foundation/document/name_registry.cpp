#include "foundation/document/name_registry.h"

#include "platform/text/characters.h"

namespace varnock {

namespace {

CString keyOf(TextView name) {
    CString key;
    std::ranges::transform(name, key.writable(static_cast<LONG>(name.size())), toUpperChar);
    return key;
}

}  // namespace

bool NameRegistry::enter(TextView name, CZNamedObjectWithProxy& object) {
    return objects_.try_emplace(keyOf(name), &object).first->second == &object;
}

void NameRegistry::remove(TextView name, const CZNamedObjectWithProxy& object) {
    const auto found = objects_.find(keyOf(name));
    if (found != objects_.end() && found->second == &object) objects_.erase(found);
}

CZNamedObjectWithProxy* NameRegistry::find(TextView name) const {
    const auto found = objects_.find(keyOf(name));
    return found == objects_.end() ? nullptr : found->second;
}

}  // namespace varnock
