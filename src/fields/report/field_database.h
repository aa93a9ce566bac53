// The interface through which fields use the report's database. The classes in `database/definition`
// implement it.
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
    // Returns the length that the database declares for the values, although it may store longer ones.
    virtual DWORD usualLength() const { return valueLength(); }
    virtual bool isKnownBeforeReading() const { return false; }
    // Whether `other` is the same column, even if it is another object.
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
    // `allowsDiscreteValues` is called only if the parameter allows multiple values.
    virtual bool allowsDiscreteValues() const = 0;
    virtual bool allowsRangeValues() const = 0;
    virtual bool isPlacedInGroup() const = 0;
    virtual WORD groupNumber() const = 0;
    virtual bool isExclusiveGroup() const = 0;
    // Gets the default value, which stays empty if the database has none.
    virtual ErrorNumber getDefaultValue(ValueCopy& value) const = 0;
    // Returns the "ServerType" of the parameter's connection; empty if it has none.
    virtual CString serverType() const = 0;
};

// The prefixes of references to fields that aren't columns.
inline constexpr TextView otherFieldPrefixes = u"?@%!#";

// Returns where the table name ends in "table.column". Older texts have ":" instead of the point.
inline std::size_t findColumnSeparator(TextView qualifiedName) noexcept {
    const std::size_t point = qualifiedName.find(u'.');
    return point == TextView::npos ? qualifiedName.find(u':') : point;
}

// How columns that have a description are displayed.
enum class ColumnDisplay : LONG { name = 0, description = 1, nameAndDescription = 2 };

// The database of a report. By default, it is only a list of columns.
class FieldDatabase {
public:
    static constexpr LONG columnNotFound = 31811;

    // Gets all columns, table by table.
    virtual ErrorNumber getColumns(std::vector<DatabaseColumnPtr>& columns) = 0;
    // Find a column by "table.column" or by both names. Return columnNotFound if there is none.
    virtual ErrorNumber findColumn(const CString& qualifiedName, DatabaseColumnPtr& column);
    virtual ErrorNumber findColumn(const CString& table, const CString& name, DatabaseColumnPtr& column);
    // Whether `findColumn` would take `written`, a name in a formula, for the table `alias` or the column
    // `name`.
    virtual bool isTableName(TextView written, TextView alias) const;
    virtual bool isColumnName(TextView written, TextView name) const;
    virtual ColumnDisplay getColumnDisplay() const { return ColumnDisplay::name; }

    // Whether loaded records refer to columns by number. Older files have other references, which
    // `loadColumn` reads.
    virtual bool usesColumnNumbers() const { return true; }
    virtual ErrorNumber getColumnNumber(const DatabaseColumn& column, DWORD& number);
    virtual ErrorNumber getColumnByNumber(DWORD number, DatabaseColumnPtr& column);
    virtual ErrorNumber loadColumn(TslvStream& stream, ValueType type, DWORD length,
                                   DatabaseColumnPtr& column);
    virtual ErrorNumber loadColumn(CArchive& archive, ValueType type, DWORD length,
                                   DatabaseColumnPtr& column);

    // Lets the database check an SQL expression that uses `fields`, and gets the type and length of its
    // values. The text comes from the report's author; it is never composed from other input.
    virtual ErrorNumber checkSQLExpression(const CString& expression,
                                           const std::vector<RDFieldDefinition*>& fields, ValueType& type,
                                           DWORD& length);

    // Gets the input parameters of stored procedures and queries, in the database's order.
    virtual ErrorNumber getParameters(std::vector<std::unique_ptr<DatabaseParameter>>& parameters);
    // Returns parameter fields that the database itself has created from stored settings. The caller owns
    // them.
    virtual std::vector<std::unique_ptr<RDPromptingVarFieldDefinition>> takeParameterFields();

protected:
    ~FieldDatabase() = default;
};

}  // namespace varnock
