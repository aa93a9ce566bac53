/*
 * Supplies the default behaviour of a report's database, built on the list that a derived class
 * returns from `getColumns`. Searches by name and conversions between columns and numbers each
 * fetch that list anew and scan it, so a column's number is its position and stays valid only
 * while the order does. The remaining defaults either report that an operation isn't supported or
 * return nothing.
 */
#include "fields/report/field_database.h"

#include <algorithm>

#include "fields/definitions/parameter_field.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/text_compare.h"

namespace varnock {

ErrorNumber FieldDatabase::findColumn(const CString& qualifiedName, DatabaseColumnPtr& column) {
    // Cleared first, so the caller gets null after any failure.
    column.reset();
    std::vector<DatabaseColumnPtr> columns;
    if (ErrorNumber error = getColumns(columns)) return error;
    const auto found = std::ranges::find_if(columns, [&](const DatabaseColumnPtr& one) {
        return compareStringsNoCase(one->qualifiedName(), qualifiedName) == 0;
    });
    if (found == columns.end()) return columnNotFound;
    column = *found;
    return errors::none;
}

ErrorNumber FieldDatabase::findColumn(const CString& table, const CString& name, DatabaseColumnPtr& column) {
    // Joins "Orders" and "Id" to "Orders.Id" and calls the other overload, so a class that
    // overrides that one changes this search too.
    return findColumn(table + u"." + name, column);
}

bool FieldDatabase::isTableName(TextView written, TextView alias) const {
    // Must compare as `findColumn` does, here without regard to case.
    return compareStringsNoCase(written, alias) == 0;
}

bool FieldDatabase::isColumnName(TextView written, TextView name) const {
    return compareStringsNoCase(written, name) == 0;
}

ErrorNumber FieldDatabase::getColumnNumber(const DatabaseColumn& column, DWORD& number) {
    std::vector<DatabaseColumnPtr> columns;
    if (ErrorNumber error = getColumns(columns)) return error;
    // `isSameColumn` decides here, and by default it respects case, unlike the search by name.
    const auto found = std::ranges::find_if(
        columns, [&](const DatabaseColumnPtr& one) { return one->isSameColumn(column); });
    if (found == columns.end()) return columnNotFound;
    number = static_cast<DWORD>(found - columns.begin());
    return errors::none;
}

ErrorNumber FieldDatabase::getColumnByNumber(DWORD number, DatabaseColumnPtr& column) {
    std::vector<DatabaseColumnPtr> columns;
    if (ErrorNumber error = getColumns(columns)) return error;
    // Numbers start at 0: of three columns, 2 is the last valid number. On failure `column` keeps
    // its former value.
    if (number >= columns.size()) return columnNotFound;
    column = columns[number];
    return errors::none;
}

ErrorNumber FieldDatabase::loadColumn(TslvStream&, ValueType, DWORD, DatabaseColumnPtr&) {
    return setError(errors::notSupported);
}

ErrorNumber FieldDatabase::loadColumn(CArchive&, ValueType, DWORD, DatabaseColumnPtr&) {
    return setError(errors::notSupported);
}

ErrorNumber FieldDatabase::checkSQLExpression(const CString&, const std::vector<RDFieldDefinition*>&,
                                              ValueType&, DWORD&) {
    return setError(errors::notSupported);
}

ErrorNumber FieldDatabase::getParameters(std::vector<std::unique_ptr<DatabaseParameter>>&) {
    // Succeeds without adding anything, so callers see a database without parameters.
    return errors::none;
}

std::vector<std::unique_ptr<RDPromptingVarFieldDefinition>> FieldDatabase::takeParameterFields() {
    return {};
}

}  // namespace varnock
