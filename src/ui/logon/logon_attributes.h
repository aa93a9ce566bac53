// The names of the attributes by which the query engine describes its logon dialog. An attribute is a child
// of a property.
#pragma once

#include <optional>

#include "database/engine/engine_properties.h"

namespace varnock {

namespace logon_attribute {
inline constexpr TextView dialogCaption = u"PropInfo_DialogCaption";
inline constexpr TextView tab = u"PropInfo_Tab";
inline constexpr TextView advanceTab = u"PropInfo_AdvanceTab";
inline constexpr TextView activePage = u"PropInfo_ActivePage";
inline constexpr TextView tabProperties = u"PropInfo_TabProperties";
inline constexpr TextView requestHandler = u"PropInfo_RequestHandler";
inline constexpr TextView updateType = u"PropInfo_UpdateMessageType";
inline constexpr TextView updateValue = u"PropInfo_UpdateToValue";
inline constexpr TextView controlType = u"PropInfo_UiControlType";
inline constexpr TextView listValues = u"PropInfo_ListValues";
inline constexpr TextView browseFilter = u"PropInfo_FileBrowseFilter";
inline constexpr TextView browseFolder = u"PropInfo_FileBrowseInitDir";
}  // namespace logon_attribute

// Returns the child with this name; with `recursive`, searches depth-first. If the property is null, this
// function and those below return none.
QEProperty* findPropertyAttribute(const QEProperty* property, TextView name, bool recursive = false);
// Replaces the attribute that has the same name.
void replacePropertyAttribute(QEProperty& property, QEPropertyPtr attribute);

// Return none for a value of another type.
std::optional<DWORD> getLongValue(const QEProperty* property);
std::optional<VARIANT_BOOL> getBoolValue(const QEProperty* property);
std::optional<std::vector<CString>> getStringListValue(const QEProperty* property);
// Returns the value as a text, or an empty text if it can't be converted.
CString getStringValue(const QEProperty* property);
// Does nothing if the text is the same, so that `isFromFile` doesn't change.
void setStringValue(QEProperty& property, TextView text);
// Does nothing for a property of another type.
void setBoolValue(QEProperty* property, VARIANT_BOOL value);

CString shownNameOf(const QEProperty& property);

// One entry of a request handler's reply. Its name is that of a control or of a page.
struct LogonUpdate {
    enum class Kind : DWORD { list = 1, show, enable, activate, value, controls, reset };

    // Returns none unless the entry has both a kind and a value.
    static std::optional<LogonUpdate> of(const QEProperty& entry);

    Kind kind;
    QEProperty* value;
};

}  // namespace varnock
