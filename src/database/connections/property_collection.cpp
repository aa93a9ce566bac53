#include "database/connections/property_collection.h"

#include <ranges>

#include "database/engine/engine_errors.h"
#include "database/engine/value_conversions.h"
#include "foundation/errors/error_chain.h"

namespace varnock {

namespace {

bool isVisibleProperty(const QEPropertyPtr& property) {
    return !(property->flags & QEProperty::hidden);
}

}  // namespace

QEProperty& setCollectionProperty(QEPropertySet& properties, TextView name, const VARIANT& value) {
    // Copies the value, because the host's variable may be deleted after the call.
    Variant own;
    if (variantCopyIndirect(own, value) == E_OUTOFMEMORY) throw std::bad_alloc();
    const bool isNew = !properties.find(name);
    QEProperty& property = properties.findOrAdd(name);
    if (isNew) property.description = u"Description for " + CString(name) + u" property";
    property.valueType = variantTypeToValueType(own.vt);
    property.setValue(std::move(own));
    return property;
}

LONG countVisibleProperties(const QEPropertySet& properties) {
    return static_cast<LONG>(std::ranges::count_if(properties.items, isVisibleProperty));
}

ErrorNumber getVisibleProperty(const QEPropertySet& properties, LONG position, CString& name,
                               Variant& value) {
    for (const QEPropertyPtr& property : properties.items | std::views::filter(isVisibleProperty)) {
        if (position < 0 || position-- > 0) continue;
        name = property->name;
        value = visiblePropertyValue(*property);
        return errors::none;
    }
    return setError(errors::engineError, errors::none, u"The connection has no property at that position.");
}

Variant visiblePropertyValue(const QEProperty& property) {
    return property.isSecret() ? Variant() : property.value();
}

ErrorNumber deleteCollectionProperty(QEPropertySet& properties, TextView name) {
    if (properties.remove(name)) return errors::none;
    return setError(errors::engineError, errors::none,
                    u"The connection has no property \"" + CString(name) + u"\".");
}

void deleteAllCollectionProperties(QEPropertySet& properties) {
    properties.items.clear();
}

}  // namespace varnock
