// The report's database, as fields see it. The report's database definition implements both interfaces.
#pragma once

#include <memory>
#include <vector>

#include "fields/values/value_copy.h"
#include "foundation/errors/error_number.h"
#include "platform/base/counted_ptr.h"
#include "platform/text/string.h"

namespace varnock {

class CArchive;
class RDFieldDefinition;
class RDPromptingVarFieldDefinition;
class TslvStream;

// One column of a table.
class DatabaseColumn {
public:
    virtual void addRef() = 0;
    virtual void release() = 0;

    // The name under which the report uses the table.
    virtual CString tableName() const = 0;
    virtual CString columnName() const = 0;
    virtual CString qualifiedName() const { return tableName() + u"." + columnName(); }
    virtual CString description() const { return {}; }
    virtual ValueType valueType() const = 0;
    virtual DWORD valueLength() const = 0;
    // That of the values which the database announces, where it holds longer ones as well.
    virtual DWORD usualLength() const { return valueLength(); }
    virtual bool isKnownBeforeReading() const { return false; }
    // The same column, also when it was looked up again.
    virtual bool isSameColumn(const DatabaseColumn& other) const {
        return qualifiedName() == other.qualifiedName();
    }

protected:
    virtual ~DatabaseColumn() = default;
};
using DatabaseColumnPtr = CountedPtr<DatabaseColumn>;

// A parameter of a stored procedure or query, as the database declares it.
class DatabaseParameter {
public:
    virtual ~DatabaseParameter() = default;

    virtual CString name() const = 0;
    virtual CString promptText() const = 0;
    virtual ValueType valueType() const = 0;
    virtual bool allowsNull() const = 0;
    virtual bool allowsMultipleValues() const = 0;
    // Only asked of parameters with several values.
    virtual bool allowsDiscreteValues() const = 0;
    virtual bool allowsRangeValues() const = 0;
    virtual bool isPlacedInGroup() const = 0;
    virtual WORD groupNumber() const = 0;
    virtual bool isExclusiveGroup() const = 0;
    // No value when the database has none.
    virtual ErrorNumber getDefaultValue(ValueCopy& value) const = 0;
    // The "ServerType" of its connection; empty where that has none.
    virtual CString serverType() const = 0;
};

// References to fields of other kinds begin with these.
inline constexpr TextView otherFieldPrefixes = u"?@%!#";

// Where the name of the table ends in "table.column"; older texts have ":" for the point.
inline std::size_t findColumnSeparator(TextView qualifiedName) noexcept {
    const std::size_t point = qualifiedName.find(u'.');
    return point == TextView::npos ? qualifiedName.find(u':') : point;
}

// How users want to see columns that have a description.
enum class ColumnDisplay : LONG { name = 0, description = 1, nameAndDescription = 2 };

// As it stands here, a database is a list of columns and no more.
class FieldDatabase {
public:
    static constexpr LONG columnNotFound = 31811;

    // All columns, table by table.
    virtual ErrorNumber getColumns(std::vector<DatabaseColumnPtr>& columns) = 0;
    // By "table.column", or by both names; columnNotFound when there is none.
    virtual ErrorNumber findColumn(const CString& qualifiedName, DatabaseColumnPtr& column);
    virtual ErrorNumber findColumn(const CString& table, const CString& name, DatabaseColumnPtr& column);
    // Whether `findColumn` takes `written` for the name of that table or column.
    virtual bool isTableName(TextView written, TextView alias) const;
    virtual bool isColumnName(TextView written, TextView name) const;
    virtual ColumnDisplay getColumnDisplay() const { return ColumnDisplay::name; }

    // The numbers by which records refer to columns. Older files have other references instead, which only
    // the database can read.
    virtual bool usesColumnNumbers() const { return true; }
    virtual ErrorNumber getColumnNumber(const DatabaseColumn& column, DWORD& number);
    virtual ErrorNumber getColumnByNumber(DWORD number, DatabaseColumnPtr& column);
    virtual ErrorNumber loadColumn(TslvStream& stream, ValueType type, DWORD length,
                                   DatabaseColumnPtr& column);
    virtual ErrorNumber loadColumn(CArchive& archive, ValueType type, DWORD length,
                                   DatabaseColumnPtr& column);

    // Has the database check an expression in its own SQL, which names these fields, and tell the shape of
    // its values. The text is the report author's; it is never put together from other input.
    virtual ErrorNumber checkSQLExpression(const CString& expression,
                                           const std::vector<RDFieldDefinition*>& fields, ValueType& type,
                                           DWORD& length);

    // Input parameters of stored procedures and queries, in the database's order.
    virtual ErrorNumber getParameters(std::vector<std::unique_ptr<DatabaseParameter>>& parameters);
    // Parameter fields that the database made itself, from settings stored with it. They pass to the caller.
    virtual std::vector<std::unique_ptr<RDPromptingVarFieldDefinition>> takeParameterFields();

protected:
    ~FieldDatabase() = default;
};

}  // namespace varnock
