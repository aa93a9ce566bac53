#include "database/definition/field_refs.h"

#include "database/definition/database_definition.h"
#include "database/engine/value_conversions.h"
#include "model/settings/database_options.h"

namespace varnock {

ValueShape reportShapeOf(const QEField& field, const DBDatabaseDefinition* owner) {
    constexpr LONG toString = 0, toDate = 1;
    constexpr DWORD dateTimeTextLength = 46;
    if (field.type == ValueType::dateTime && owner) {
        if (owner->getConvertDateTimeType() == toString) return {ValueType::string, dateTimeTextLength};
        if (owner->getConvertDateTimeType() == toDate)
            return {ValueType::date, storedLength(ValueType::date)};
    }
    const DWORD size = fieldValueTypeSize(field.type);
    return {field.type, size != 0 ? size : std::min(field.length, longestStringLength)};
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

ValueType QEInterfaceHolder::valueType() const {
    return plainType(parameter_.type);
}

ErrorNumber QEInterfaceHolder::getDefaultValue(ValueCopy& value) const {
    const QEValue& given = parameter_.defaultValue;
    std::vector<BYTE> room(sizeof(double) + (given.text.size() + 1) * sizeof(char16_t));
    const bool hasValue = storeEngineValue(given, valueType(), room.data(), static_cast<DWORD>(room.size()));
    value = ValueCopy(valueType(), hasValue ? room.data() : nullptr);
    return errors::none;
}

CString QEInterfaceHolder::serverType() const {
    return table_->connection->properties().text(u"ServerType");
}

}  // namespace varnock
