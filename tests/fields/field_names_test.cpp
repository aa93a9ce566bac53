// The names that each kind of field has in different places, and when it is evaluated.
#include "fields/definitions/custom_function_field.h"
#include "fields/definitions/database_field.h"
#include "fields/definitions/group_name_field.h"
#include "fields/definitions/parameter_field.h"
#include "fields/definitions/running_total_field.h"
#include "fields/definitions/special_variable_field.h"
#include "fields/definitions/sql_expression_field.h"
#include "support/field_records.h"
#include "support/memory_report.h"

namespace varnock {
namespace {

class FieldNames : public testing::Test {
protected:
    FieldNames() {
        report.database.addColumn(u"Orders", u"Amount", ValueType::currency);
        report.database.addColumn(u"Orders", u"Date", ValueType::date);
    }
    RDFieldDefinition& column(const CString& name) {
        RDFieldDefinition* field = nullptr;
        EXPECT_EQ(fields.findOrCreateDatabaseFieldByName(name, field), errors::none);
        return *field;
    }

    MemoryReport report;
    RDFieldManager& fields = *report.getFieldManager();
};

TEST_F(FieldNames, FollowTheKind) {
    RDFieldDefinition& amount = column(u"Orders.Amount");
    RDCustomFunctionFieldDefinition function(&fields, u"Discount");
    ParameterSettings region;
    region.name = u"Region";
    RDPromptingVarFieldDefinition parameter(&fields, region);
    RunningTotalSettings sum;
    sum.name = u"RTotal0";
    sum.field = &amount;
    RDRunningTotalFieldDefinition total(&fields, sum);
    RDSQLExpressionFieldDefinition expression(&fields, u"Net");
    RDSpecialVarFieldDefinition pages(&fields, QVSpecialVarType::totalPageCount);
    RDSpecialVarFieldDefinition made(&fields, QVSpecialVarType::fileCreationDate);
    RDSpecialVarFieldDefinition pageNofM(&fields, QVSpecialVarType::pageNofM);

    struct Case {
        const RDFieldDefinition& field;
        FieldKind kind;
        const char16_t* name;
        const char16_t* braceName;
        const char16_t* formulaForm;
        const char16_t* shortName;
        EvaluationTime time;
    };
    const Case cases[]{
        {amount, FieldKind::database, u"Orders.Amount", u"Amount", u"{Orders.Amount}", u"Amount",
         EvaluationTime::whileReading},
        {function, FieldKind::customFunction, u"Discount", u"Discount", u"{Discount}", u"Discount",
         EvaluationTime::unknown},
        {parameter, FieldKind::parameter, u"?Region", u"?Region", u"{?Region}", u"Region",
         EvaluationTime::beforeReading},
        {total, FieldKind::runningTotal, u"#RTotal0", u"#RTotal0", u"{#RTotal0}", u"RTotal0",
         EvaluationTime::whilePrinting},
        {expression, FieldKind::sqlExpression, u"%Net", u"%Net", u"{%Net}", u"Net",
         EvaluationTime::whileReading},
        {pages, FieldKind::specialVariable, u"Total Page Count", u"Total Page Count", u"TotalPageCount",
         u"Total Page Count", EvaluationTime::whilePrinting},
        {made, FieldKind::specialVariable, u"File Creation Date", u"File Creation Date", u"FileCreationDate",
         u"File Creation Date", EvaluationTime::beforeReading},
        {pageNofM, FieldKind::specialVariable, u"Page N of M", u"Page N of M", u"PageNofM", u"Page N of M",
         EvaluationTime::whilePrinting},
    };
    for (const Case& expected : cases) {
        SCOPED_TRACE(narrow(expected.name));
        EXPECT_EQ(expected.field.getKind(), expected.kind);
        EXPECT_EQ(expected.field.getName(), expected.name);
        EXPECT_EQ(expected.field.getBraceName(), expected.braceName);
        EXPECT_EQ(expected.field.getFormulaForm(), expected.formulaForm);
        EXPECT_EQ(expected.field.getShortName(), expected.shortName);
        EXPECT_EQ(expected.field.getEvaluationTime(), expected.time);
    }
    CString description;
    total.getNameAndValueType(description);
    EXPECT_EQ(description, u"#RTotal0: Sum of Orders.Amount");
    EXPECT_EQ(pages.valueType(), ValueType::int32u);
    EXPECT_EQ(made.valueLength(), 4u);
}

TEST_F(FieldNames, ColumnsShowTheirDescriptionsAsTheOptionsSay) {
    const struct {
        ColumnDisplay display;
        const char16_t* description;
        const char16_t* plain;
        const char16_t* qualified;
    } cases[]{
        {ColumnDisplay::name, u"What it costs", u"Amount", u"Orders.Amount"},
        {ColumnDisplay::description, u"What it costs", u"What it costs", u"What it costs"},
        {ColumnDisplay::nameAndDescription, u"What it costs", u"Amount [What it costs]",
         u"Orders.Amount [What it costs]"},
        {ColumnDisplay::description, u"", u"Amount", u"Orders.Amount"},
    };
    const RDFieldDefinition& amount = column(u"Orders.Amount");
    for (const auto& expected : cases) {
        report.database.display = expected.display;
        report.database.description = expected.description;
        EXPECT_EQ(amount.getDatabaseDisplayName(false), expected.plain);
        EXPECT_EQ(amount.getDatabaseDisplayName(true), expected.qualified);
        EXPECT_EQ(amount.getFormulaForm(), u"{Orders.Amount}");
    }
}

TEST_F(FieldNames, ColumnsAreFoundAgainByTheirNumbers) {
    const RDFieldDefinition& date = column(u"Orders.Date");
    RDDatabaseFieldDefinition loaded(&fields);
    ASSERT_EQ(loadFrom(recordOf(date), loaded), errors::none);
    EXPECT_EQ(loaded.getName(), u"Orders.Date");
    EXPECT_EQ(loaded.tableName(), u"Orders");
    EXPECT_EQ(loaded.valueType(), ValueType::date);

    MemoryReport other;
    RDDatabaseFieldDefinition lost(other.getFieldManager());
    EXPECT_EQ(loadFrom(recordOf(date), lost), FieldDatabase::columnNotFound);
}

TEST_F(FieldNames, GroupsAreNamedByTheirFieldAndCondition) {
    constexpr LONG monthly = 4;
    report.addGroup(column(u"Orders.Date"), monthly);
    report.addGroup(column(u"Orders.Amount"));
    MemoryGrid grid(2);
    grid.rows = {nullptr, &column(u"Orders.Amount")};
    grid.columns = {nullptr, &column(u"Orders.Date")};
    report.grid = &grid;

    const struct {
        GroupKind kind;
        WORD number;
        const char16_t* name;
        const char16_t* formulaForm;
        const char16_t* displayText;
        ValueType type;
    } cases[]{
        {GroupKind::report, 0, u"Group #1 Name", u"GroupName ({Orders.Date}, \"monthly\")",
         u"Group #1 Name: Orders.Date", ValueType::date},
        {GroupKind::report, 1, u"Group #2 Name", u"GroupName ({Orders.Amount})",
         u"Group #2 Name: Orders.Amount", ValueType::currency},
        {GroupKind::report, 2, u"Group #3 Name", u"GroupName ()", u"Group #1 Name: ", ValueType::string},
        {GroupKind::gridColumn, 0x0201, u"Column #2 Name", u"", u"", ValueType::date},
        {GroupKind::gridRow, 0x0201, u"Row #2 Name", u"", u"", ValueType::currency},
        {GroupKind::gridRow, 0x0202, u"Row #3 Name", u"", u"", ValueType::string},
        {GroupKind::gridRow, 0x0301, u"Row #2 Name", u"", u"", ValueType::string},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(testing::Message() << LONG(expected.kind) << ", " << expected.number);
        const RDGroupNameFieldDefinition name(&fields, expected.kind, expected.number);
        EXPECT_EQ(name.getName(), expected.name);
        EXPECT_EQ(name.getFormulaForm(), expected.formulaForm);
        EXPECT_EQ(name.getGroupDisplayText(), expected.displayText);
        EXPECT_EQ(name.valueType(), expected.type);

        RDGroupNameFieldDefinition loaded(&fields);
        ASSERT_EQ(loadFrom(recordOf(name), loaded), errors::none);
        EXPECT_TRUE(loaded.isEqual(name));
    }
}

TEST_F(FieldNames, GroupNamesLoseADeletedFormula) {
    RDGroupNameFieldDefinition name(&fields, GroupKind::report, 0);
    auto formula =
        std::make_unique<RDFormulaFieldDefinition>(&fields, u"GroupNameFormula", FormulaKind::groupName);
    name.setConditionFormula(formula.get());
    formula.reset();
    EXPECT_EQ(name.getConditionFormula(), nullptr);
}

TEST_F(FieldNames, UnusedGroupNamesAreDeleted) {
    RDFieldDefinition* name = nullptr;
    ASSERT_EQ(fields.getOrCreateGroupNameField(GroupKind::report, 0, name), errors::none);
    FieldReference held(name, FieldClaim::hold);
    FieldReference used(name);
    used.set(nullptr);
    EXPECT_EQ(fields.getFields(FieldKind::groupName).size(), 1u);
    held.set(nullptr);
    EXPECT_TRUE(fields.getFields(FieldKind::groupName).empty());
}

TEST_F(FieldNames, PageNofMKeepsPageNumberAndCountInUse) {
    const auto claims = [&](QVSpecialVarType variable) {
        RDFieldDefinition* field = nullptr;
        EXPECT_EQ(fields.getOrCreateSpecialVarField(variable, field), errors::none);
        return std::pair(field->useCount(), field->holdCount());
    };
    using Claims = std::pair<DWORD, DWORD>;
    RDFieldDefinition* pages = nullptr;
    ASSERT_EQ(fields.getOrCreateSpecialVarField(QVSpecialVarType::pageNofM, pages), errors::none);
    FieldReference held(pages, FieldClaim::hold);
    {
        const FieldReference used(pages);
        const FieldReference again(pages);
        EXPECT_EQ(claims(QVSpecialVarType::pageNumber), Claims(1, 1));
        EXPECT_EQ(claims(QVSpecialVarType::totalPageCount), Claims(1, 1));
    }
    EXPECT_EQ(claims(QVSpecialVarType::pageNumber), Claims(0, 1));
    held.set(nullptr);
    EXPECT_EQ(claims(QVSpecialVarType::totalPageCount), Claims(0, 0));
}

}  // namespace
}  // namespace varnock
