// The properties of a connection as hosts see them: without the hidden ones, and without the values of
// secrets.
#pragma once

#include "database/engine/engine_properties.h"
#include "foundation/errors/error_number.h"

namespace varnock {

// Sets the property, and adds it if it is missing.
QEProperty& setCollectionProperty(QEPropertySet& properties, TextView name, const VARIANT& value);
LONG countVisibleProperties(const QEPropertySet& properties);
// `position` counts the visible properties from 0.
ErrorNumber getVisibleProperty(const QEPropertySet& properties, LONG position, CString& name, Variant& value);
// Returns the value, or an empty one for a secret.
Variant visiblePropertyValue(const QEProperty& property);
ErrorNumber deleteCollectionProperty(QEPropertySet& properties, TextView name);
void deleteAllCollectionProperties(QEPropertySet& properties);

}  // namespace varnock
