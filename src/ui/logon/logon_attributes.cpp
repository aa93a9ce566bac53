#include "ui/logon/logon_attributes.h"

#include "platform/com/safe_array.h"

namespace varnock {

QEProperty* findPropertyAttribute(const QEProperty* property, TextView name, bool recursive) {
    if (!property || !property->children) return nullptr;
    QEProperty* found = property->children->find(name);
    for (const QEPropertyPtr& child : property->children->items) {
        if (found || !recursive) break;
        found = findPropertyAttribute(child.get(), name, true);
    }
    return found;
}

void replacePropertyAttribute(QEProperty& property, QEPropertyPtr attribute) {
    property.children->remove(attribute->name);
    property.children->items.push_back(std::move(attribute));
}

std::optional<DWORD> getLongValue(const QEProperty* property) {
    if (!property || property->valueType != ValueType::int32u || property->value().vt != VT_UI4) return {};
    return property->value().ui4;
}

std::optional<VARIANT_BOOL> getBoolValue(const QEProperty* property) {
    if (!property || property->valueType != ValueType::boolean || property->value().vt != VT_BOOL) return {};
    return property->value().boolean;
}

std::optional<std::vector<CString>> getStringListValue(const QEProperty* property) {
    if (!property || property->valueType != ValueType::string ||
        property->value().vt != (VT_ARRAY | VT_VARIANT))
        return {};
    const SAFEARRAY* array = property->value().array;
    std::vector<CString> texts;
    LONG first = 0;
    LONG last = 0;
    const bool isList = succeeded(safeArrayGetLBound(array, 1, &first)) &&
                        succeeded(safeArrayGetUBound(array, 1, &last)) &&
                        failed(safeArrayGetUBound(array, 2, &last));
    for (LONG index = first; isList && index <= last; ++index) {
        Variant element;
        if (succeeded(safeArrayGetElement(array, &index, static_cast<VARIANT*>(&element))) &&
            element.vt == VT_BSTR)
            texts.emplace_back(element.textView());
    }
    return texts;
}

CString getStringValue(const QEProperty* property) {
    return property ? property->text() : CString();
}

void setStringValue(QEProperty& property, TextView text) {
    if (property.text() != text) property.setValue(Variant(text));
}

void setBoolValue(QEProperty* property, VARIANT_BOOL value) {
    if (!property || property->valueType != ValueType::boolean) return;
    Variant flag(true);
    flag.boolean = value;
    property->setValue(std::move(flag));
}

CString shownNameOf(const QEProperty& property) {
    return property.localizedName.empty() ? property.name : property.localizedName;
}

std::optional<LogonUpdate> LogonUpdate::of(const QEProperty& entry) {
    const std::optional<DWORD> kind =
        getLongValue(findPropertyAttribute(&entry, logon_attribute::updateType));
    QEProperty* value = findPropertyAttribute(&entry, logon_attribute::updateValue);
    if (!kind || !value) return {};
    return LogonUpdate{static_cast<Kind>(*kind), value};
}

}  // namespace varnock
