// Properties of a connection: named values that say how a database is reached and what it can do.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "fields/value_types.h"
#include "platform/base/counted.h"
#include "platform/com/variant.h"
#include "platform/text/secret_names.h"

namespace varnock {

// Whether both names are equal. Ignores letter case, in the same way in every locale.
inline bool isSameEngineName(TextView a, TextView b) noexcept {
    return std::ranges::equal(a, b, {}, toLowerChar, toLowerChar);
}

namespace property_name {
inline constexpr TextView serverType = u"PreQEServerType";
inline constexpr TextView serverName = u"PreQEServerName";
inline constexpr TextView databaseName = u"PreQEDatabaseName";
inline constexpr TextView userId = u"UserId";
inline constexpr TextView password = u"Password";
// Lists of names for the same thing. The first name that has a value is used.
inline constexpr TextView userNames[] = {userId, u"User Id", u"UID", u"User", u"UserName"};
inline constexpr TextView passwordNames[] = {password, u"PWD"};
inline constexpr TextView sourceNames[] = {serverName, u"DSN", u"Data Source"};
// The names of the server if the connection names a driver instead of a data source.
inline constexpr TextView machineNames[] = {serverName, u"Server", u"Servername", u"Data Source"};
inline constexpr TextView sessionUserId = u"Session UserID";
inline constexpr TextView sessionPassword = u"Session Password";
inline constexpr TextView dataFile = u"Data File";
inline constexpr TextView provider = u"Provider";
inline constexpr TextView connectionHandle = u"Connection Handle";
inline constexpr TextView dictionaryLocation = u"Dictionary Location";
inline constexpr TextView useDsnProperties = u"UseDSNProperties";
// This and the next two properties are for connections with `queryFileDriver`.
inline constexpr TextView queryFile = u"Varnock SQL Query";
inline constexpr TextView useSavedProperties = u"Use Saved Properties";
inline constexpr TextView databaseDriver = u"Database DLL";
}  // namespace property_name

inline bool isAmong(std::span<const TextView> names, TextView name) noexcept {
    return std::ranges::any_of(names, [name](TextView one) { return isSameEngineName(one, name); });
}

// A connection with this driver has one table, the query of a query file; the property "Database DLL" names
// the driver that runs it.
inline constexpr TextView queryFileDriver = u"qvdb_query.dll";

class QEProperty;
using QEPropertyPtr = CountedPtr<QEProperty>;

class QEPropertySet : public Counted<QEPropertySet> {
public:
    // Finds the property in any letter case. Returns null if there is none.
    QEProperty* find(TextView name) const noexcept;
    QEProperty& findOrAdd(TextView name);
    // Returns false if there was no such property.
    bool remove(TextView name);
    // Returns an empty text for a property that is missing or can't be converted to text.
    CString text(TextView name) const;
    // Returns the property of the first name that has a value, or null.
    const QEProperty* findFirst(std::span<const TextView> names) const;
    CString firstText(std::span<const TextView> names) const;
    // Whether the connection names a driver, but no data source, which would determine the driver itself.
    bool namesDriver() const { return !text(u"Driver").empty() && text(u"DSN").empty(); }
    // Returns the names of all properties that can hold the server.
    std::span<const TextView> namesOfServer() const {
        return namesDriver() ? std::span<const TextView>(property_name::machineNames)
                             : property_name::sourceNames;
    }

    std::vector<QEPropertyPtr> items;
};
using QEPropertySetPtr = CountedPtr<QEPropertySet>;

class QEProperty : public Counted<QEProperty> {
public:
    // Bits of `flags`.
    static constexpr DWORD readOnly = 1;  // the value remains when secrets are cleared
    static constexpr DWORD secret = 8;
    static constexpr DWORD hidden = 64;

    explicit QEProperty(TextView propertyName) : name(propertyName), localizedName(propertyName) {}

    const Variant& value() const noexcept { return value_; }
    void setValue(Variant value) noexcept {
        value_ = std::move(value);
        fromFile_ = false;
    }
    // Marks the value as coming from a report's file, because such values are trusted less than the host's.
    void setValueFromFile(Variant value) noexcept {
        value_ = std::move(value);
        fromFile_ = true;
    }
    bool isFromFile() const noexcept { return fromFile_; }
    CString text() const {
        Variant converted;
        return succeeded(variantChangeType(converted, value_, 0, VT_BSTR)) ? CString(converted.textView())
                                                                           : CString();
    }
    // Whether the value may be passed only to the database. This includes settings that contain a password.
    bool isSecret() const {
        if ((flags & secret) || isNameOfSecret(name)) return true;
        // A path may contain "password=" without being secret.
        if (name == property_name::dataFile) return false;
        const TextView held = value_.textView();
        for (std::size_t at = held.find(u'='); at != TextView::npos; at = held.find(u'=', at + 1)) {
            const TextView before = trimmed(held.substr(0, at));
            if (isNameOfSecret(before.substr(before.find_last_of(u"; {\"'") + 1))) return true;
        }
        return false;
    }

    CString name;
    CString localizedName;
    CString description;
    ValueType valueType = ValueType::string;
    DWORD flags = 0;
    // Attributes that say how a logon dialog shows the property.
    QEPropertySetPtr children;

private:
    Variant value_;
    bool fromFile_ = false;
};

inline QEProperty* QEPropertySet::find(TextView name) const noexcept {
    const auto found = std::ranges::find_if(
        items, [&](const QEPropertyPtr& one) { return isSameEngineName(one->name, name); });
    return found == items.end() ? nullptr : found->get();
}

inline QEProperty& QEPropertySet::findOrAdd(TextView name) {
    QEProperty* found = find(name);
    return found ? *found : *items.emplace_back(new QEProperty(name));
}

inline bool QEPropertySet::remove(TextView name) {
    return std::erase_if(items, [&](const QEPropertyPtr& one) { return isSameEngineName(one->name, name); }) >
           0;
}

inline CString QEPropertySet::text(TextView name) const {
    const QEProperty* found = find(name);
    return found ? found->text() : CString();
}

inline const QEProperty* QEPropertySet::findFirst(std::span<const TextView> names) const {
    for (const TextView name : names) {
        const QEProperty* const found = find(name);
        if (found && !found->text().empty()) return found;
    }
    return nullptr;
}

inline CString QEPropertySet::firstText(std::span<const TextView> names) const {
    const QEProperty* found = findFirst(names);
    return found ? found->text() : CString();
}

}  // namespace varnock
