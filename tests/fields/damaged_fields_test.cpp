// Damaged records of fields: whichever byte is wrong, reading gives an error or a field that can be used.
#include "fields/definitions/custom_function_field.h"
#include "fields/definitions/database_field.h"
#include "fields/definitions/field_collector.h"
#include "fields/definitions/group_name_field.h"
#include "fields/definitions/parameter_field.h"
#include "fields/definitions/running_total_field.h"
#include "fields/definitions/special_variable_field.h"
#include "fields/definitions/sql_expression_field.h"
#include "support/field_records.h"
#include "support/memory_report.h"

namespace varnock {
namespace {

// Calls what a report may ask of a loaded field and drops the answers. With damaged contents no
// particular result can be expected; what matters is that each call returns.
void askEverything(RDFieldDefinition& field) {
    field.getName();
    field.getFormulaForm();
    field.getShortName();
    field.getHeadingName(false);
    field.getQualifiedName();
    field.getEvaluationTime();
    field.dependsOnStringComparison();
    // The field is given itself to look for, so the search runs even when the record left it with
    // no other fields.
    field.dependsOnAnyOf({&field});
    field.isTemplateField();
    FieldCollector collector;
    field.collectFields(collector);
    TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
    // Saving may fail for a damaged field, which is acceptable, so the error is deliberately
    // ignored.
    field.save(stream).ignore();
}

// `Field` is the kind to load and has to match the kind of `saved`, which is passed as the base
// class and so doesn't reveal it.
template <class Field>
void loadDamaged(const RDFieldDefinition& saved, RDFieldManager& owner) {
    const RecordBytes record = recordOf(saved);
    for (std::size_t i = 0; i < record.size(); ++i) {
        // Flips the lowest bit, the highest bit, then all bits: 0x05 becomes 0x04, 0x85 and 0xFA.
        // XOR with a nonzero value always changes the byte, so no load is wasted on an intact
        // record. A record of 100 bytes is loaded 300 times.
        for (const BYTE change : {0x01, 0x80, 0xFF}) {
            // A new copy each time keeps the damage to a single byte, and the copy can then be
            // moved into the load.
            RecordBytes damaged = record;
            damaged[i] ^= change;
            Field loaded(&owner);
            // A field whose load failed may be half filled, so it is destroyed without being asked
            // anything.
            if (!loadFrom(std::move(damaged), loaded)) askEverything(loaded);
        }
    }
}

TEST(DamagedFields, AreRefusedOrSound) {
    MemoryReport report;
    RDFieldManager& fields = *report.getFieldManager();
    // The column has to exist before the field can be found by its name in the next statement.
    report.database.addColumn(u"Orders", u"Amount", ValueType::number);
    RDFieldDefinition* amount = nullptr;
    ASSERT_EQ(fields.findOrCreateDatabaseFieldByName(u"Orders.Amount", amount), errors::none);
    const FieldReference used(amount);
    // The group must be added before the group name field with number 0 and the summary's area
    // pair 0 are made below, since both refer to it.
    report.addGroup(*amount);

    loadDamaged<RDDatabaseFieldDefinition>(*amount, fields);
    // The temporary field lives until the end of the whole statement, so the reference to it stays
    // valid throughout `loadDamaged`.
    loadDamaged<RDSpecialVarFieldDefinition>(RDSpecialVarFieldDefinition(&fields, QVSpecialVarType::pageNofM),
                                             fields);
    loadDamaged<RDGroupNameFieldDefinition>(RDGroupNameFieldDefinition(&fields, GroupKind::report, 0),
                                            fields);

    ParameterSettings parameter;
    parameter.name = u"Since";
    // One default value with a description, so that the record has bytes of both to damage.
    parameter.defaultValues = {{ValueCopy(ValueType::string, u"now"), u"today"}};
    loadDamaged<RDPromptingVarFieldDefinition>(RDPromptingVarFieldDefinition(&fields, parameter), fields);

    SummarySettings summary;
    summary.field = amount;
    summary.areaPair = report.getGroupAreaPair(0);
    loadDamaged<RDSummaryFieldDefinition>(RDSummaryFieldDefinition(&fields, summary), fields);

    RunningTotalSettings total;
    total.name = u"Total";
    total.field = amount;
    total.evaluateCondition = new RDRunningTotalCondition;
    // With this kind the condition has a field of its own, so the record refers to fields in two
    // places: the one totalled and the one watched for changes.
    total.evaluateCondition->setKind(QVRunningTotalCondition::changeOfField);
    total.evaluateCondition->setField(amount);
    loadDamaged<RDRunningTotalFieldDefinition>(RDRunningTotalFieldDefinition(&fields, total), fields);

    RDSQLExpressionFieldDefinition expression(&fields, u"Net");
    expression.setSQLText(u"Amount");
    // Held until the end of the test, like the reference to `amount` above, so the expression
    // counts as used while its record is written.
    const FieldReference expressionInUse(&expression);
    loadDamaged<RDSQLExpressionFieldDefinition>(expression, fields);

    RDCustomFunctionFieldDefinition function(&fields, u"Half");
    function.setFormulaText(u"Function (numberVar x) x / 2", QVFormulaSyntax::varnock);
    loadDamaged<RDCustomFunctionFieldDefinition>(function, fields);
}

}  // namespace
}  // namespace varnock
