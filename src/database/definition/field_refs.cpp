/*
 * Gives reports the type, length, display name and default value of the database columns and
 * parameters behind their fields. A column's `valueType` and `valueLength` both go through
 * `reportShapeOf`, so they agree on how date-times are converted, and a changed setting takes
 * effect at the next call. A parameter converts the engine's default value to the type that its
 * own `valueType` returns.
 */
#include "database/definition/field_refs.h"

#include "database/definition/database_definition.h"
#include "database/engine/value_conversions.h"
#include "model/settings/database_options.h"
#include "platform/text/characters.h"

namespace varnock {

ValueShape reportShapeOf(const QEField& field, const DBDatabaseDefinition* owner) {
    constexpr LONG toString = 0, toDate = 1;
    constexpr DWORD dateTimeTextLength = 46;
    // Without an owner there is no setting to apply, so date-times keep their type, as they do for
    // any setting other than the two tested here.
    if (field.type == ValueType::dateTime && owner) {
        if (owner->getConvertDateTimeType() == toString) return {ValueType::string, dateTimeTextLength};
        if (owner->getConvertDateTimeType() == toDate)
            return {ValueType::date, storedLength(ValueType::date)};
    }
    const DWORD size = fieldValueTypeSize(field.type);
    // A size of 0 means that the type has no fixed size, so the field's own length counts, up to
    // `maxStringLength`.
    return {field.type, size != 0 ? size : std::min(field.length, maxStringLength)};
}

CString displayNameOf(const CString& name, const CString& description) {
    const ColumnDisplay display =
        description.empty() ? ColumnDisplay::name : getDatabaseOptions().displayDBFieldBy;
    if (display == ColumnDisplay::description) return description;
    return display == ColumnDisplay::nameAndDescription ? name + u" [" + description + u"]" : name;
}

CZComObjectRef::CZComObjectRef(QEColumn column, DBDatabaseDefinition* owner)
    : column_(std::move(column)), owner_(owner) {}

CZComObjectRef::~CZComObjectRef() = default;

CString CZComObjectRef::getDisplayName(bool useFullName) const {
    return displayNameOf(useFullName ? column_.fullName() : getName(), description());
}

ValueType CZComObjectRef::valueType() const {
    return reportShapeOf(column_.field, owner_.get()).type;
}

DWORD CZComObjectRef::valueLength() const {
    return reportShapeOf(column_.field, owner_.get()).length;
}

// Returns the declared length, as in "varchar(8)". `valueLength` can be greater, because SQLite stores texts
// of any length.
DWORD CZComObjectRef::usualLength() const {
    const CString& native = column_.field.nativeType;
    const LONG opening = native.find(u'(');
    DWORD characters = 0;
    // Clamps after each digit, so that a long row of digits can't overflow. Without a parenthesis,
    // `characters` stays 0.
    for (LONG i = opening + 1; opening >= 0 && i < native.length() && isAsciiDigit(native[i]); ++i)
        characters = std::min<DWORD>(10 * characters + (native[i] - u'0'), maxStringLength);
    const bool isDeclared = valueType() == ValueType::string && characters > 0;
    // Counts two bytes per character and a terminator: 8 characters give 2 * (8 + 1) = 18, unless
    // `valueLength` is smaller.
    return isDeclared ? std::min<DWORD>(2 * (characters + 1), valueLength()) : valueLength();
}

ValueType QEInterfaceHolder::valueType() const {
    return plainType(parameter_.type);
}

ErrorNumber QEInterfaceHolder::getDefaultValue(ValueCopy& value) const {
    const QEValue& given = parameter_.defaultValue;
    // Has room for a number as well as for the text with its terminator.
    std::vector<BYTE> room(sizeof(double) + (given.text.size() + 1) * sizeof(char16_t));
    const bool hasValue = storeEngineValue(given, valueType(), room.data(), static_cast<DWORD>(room.size()));
    value = ValueCopy(valueType(), hasValue ? room.data() : nullptr);
    return errors::none;
}

CString QEInterfaceHolder::serverType() const {
    return table_->connection->properties().text(u"ServerType");
}

}  // namespace varnock
