/*
 * Decides whether a field whose numbers are too long may still serve as a key, and otherwise sets
 * an error that suggests an SQL expression. The decision follows formulas down to the columns and
 * SQL expressions that they use.
 */
#include "database/definition/long_keys.h"

#include <algorithm>

#include "database/definition/database_definition.h"
#include "fields/definitions/formula_field_base.h"
#include "fields/manager/field_manager_base.h"
#include "foundation/errors/error_chain.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

bool isMeasure(const DBDatabaseDefinition& database, RDFieldDefinition& field) {
    if (field.getKind() == FieldKind::database || field.getKind() == FieldKind::sqlExpression) {
        QEOperand operand;
        return !database.getFieldObject(field, operand) && operand.field().holdsBinaryNumbers();
    }
    // The fields that a formula uses don't tell what its variables contain, so a formula that
    // reaches variables doesn't qualify.
    if (!field.isFormulaBased() || static_cast<const RDFormulaFieldDefinitionBase&>(field).reachesVariables())
        return false;
    const std::vector<RDFieldDefinition*> used = field.usedFields();
    // The test for an empty list is needed because `all_of` is true for one, which would let
    // constant formulas pass.
    return !used.empty() &&
           std::ranges::all_of(used, [&](RDFieldDefinition* each) { return isMeasure(database, *each); });
}

}  // namespace

ErrorNumber checkLongKeys(RDFieldDefinition& field) {
    const auto* report =
        field.owner() ? static_cast<const RDReportDefinition*>(field.owner()->getReport()) : nullptr;
    // Without a report or database, nothing is known about the field's columns, so the check
    // fails.
    const DBDatabaseDefinition* database = report ? DBDatabaseDefinition::of(*report) : nullptr;
    if (database && isMeasure(*database, field)) return errors::none;
    return setError(errors::notSupported, errors::none,
                    field.getName() +
                        u" has whole numbers that are too long to tell apart. Use an SQL expression that "
                        u"converts them to texts, such as CAST(Orders.Customer AS CHAR(20)).");
}

}  // namespace varnock
