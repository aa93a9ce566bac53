// Parts of a report's database definition, without a database: the links of its tables, and the values of its
// procedures.
#include "database/engine/engine_connection.h"
#include "database/engine/engine_errors.h"
#include "database/tables/parameter_sets.h"
#include "database/tables/table_links.h"
#include "fields/definitions/parameter_field.h"
#include "fields/manager/field_manager.h"
#include "formula/value.h"
#include "foundation/records/record_fields.h"
#include "rows/parameters/prompting_value.h"
#include "support/memory_stream.h"
#include "support/stored_report.h"

namespace varnock {
namespace {

QETablePtr namedTable(const CString& alias) {
    QETablePtr table(new QETable);
    table->alias = alias;
    return table;
}

QEColumn columnOf(const QETablePtr& table, const CString& name) {
    QEColumn column{table, {}};
    column.field.name = name;
    return column;
}

TEST(TableLinks, FollowTheirTablesAndColumns) {
    const QETablePtr a = namedTable(u"a"), b = namedTable(u"b"), c = namedTable(u"c");
    TableLinks links;
    ASSERT_EQ(links.add({columnOf(a, u"x"), columnOf(b, u"x")}), errors::none);
    ASSERT_EQ(links.add({columnOf(b, u"y"), columnOf(c, u"x")}), errors::none);
    ASSERT_EQ(links.add({columnOf(b, u"z"), columnOf(a, u"z")}), errors::none);
    EXPECT_EQ(links.add({columnOf(a, u"x"), columnOf(a, u"z")}), errors::engineError);
    const auto text = [&] {
        std::string all;
        for (const QELinkList& group : links.groups()) {
            for (const QELink& link : group.links)
                all += toUtf8(link.from.fullName()) + "-" + toUtf8(link.to.fullName()) + " ";
            all += "| ";
        }
        return all;
    };
    EXPECT_EQ(text(), "a.x-b.x b.z-a.z | b.y-c.x | ");

    links.replaceColumn(columnOf(b, u"x"), columnOf(b, u"new"));
    EXPECT_EQ(text(), "a.x-b.new b.z-a.z | b.y-c.x | ");
    links.replaceTable(a, namedTable(u"d"));
    EXPECT_EQ(text(), "d.x-b.new b.z-d.z | b.y-c.x | ");
    links.removeBetween(c, b);
    EXPECT_EQ(text(), "d.x-b.new b.z-d.z | ");
    links.removeTable(b);
    EXPECT_EQ(text(), "");
}

class ParameterSetsTest : public testing::Test {
protected:
    RDPromptingVarFieldDefinition* addParameter(const CString& name) {
        ParameterSettings settings;
        settings.name = name;
        settings.parameterType = QVParameterFieldType::storedProcedure;
        RDPromptingVarFieldDefinition* field = nullptr;
        EXPECT_EQ(document->fieldsOf().createParameterField(settings, field), errors::none);
        return field;
    }
    static ParameterValueList valuesOf(RDPromptingVarFieldDefinition* field, const char16_t* value) {
        ParameterValueList values;
        values.push_back(std::make_unique<DSPromptingVarValue>(field, value));
        return values;
    }
    // Returns the table's arguments in their order. The first one for each parameter counts.
    static std::string arguments(const ProcedureParameterSets& sets, const QETable& table,
                                 const ProcedureParameterValues* run = nullptr) {
        QEArguments arguments;
        EXPECT_EQ(sets.argumentsFor(table, run, arguments), errors::none);
        std::string text;
        for (const QEArgument& argument : arguments) text += toUtf8(argument.values.at(0).text) + " ";
        return text;
    }

    CountedPtr<StoredReport> document = StoredReport::create();
};

TEST_F(ParameterSetsTest, ATableKeepsItsValuesUntilARunHasItsOwn) {
    RDPromptingVarFieldDefinition* field = addParameter(u"who");
    const QETablePtr table = namedTable(u"calls");
    table->parameters.emplace_back().name = u"who";
    ProcedureParameterSets sets;
    sets.replace(u"calls", valuesOf(field, u"Al"));
    sets.replace(u"calls", valuesOf(field, u"Bo"));
    EXPECT_EQ(arguments(sets, *table), "Bo ");
    ProcedureParameterValues run;
    run.add(DSPromptingVarValue(field, u"Cy"));
    EXPECT_EQ(arguments(sets, *table, &run), "Cy Bo ");

    sets.replace(u"others", valuesOf(field, u"Di"));
    EXPECT_EQ(sets.find(field->parameterNumber())->getValueCount(), 1u);
    table->alias = u"renamed";
    sets.renameTable(u"calls", u"renamed");
    EXPECT_EQ(arguments(sets, *table), "Bo ");

    TslvStream stream = memoryStream();
    ASSERT_EQ(saveFields(stream, sets), errors::none);
    TslvStream stored = readAgain(stream);
    ProcedureParameterSets loaded;
    ASSERT_EQ(loadFields(stored, loaded), errors::none);
    EXPECT_EQ(arguments(loaded, *table), "");
    ASSERT_EQ(loaded.findFields(document->fieldsOf()), errors::none);
    EXPECT_EQ(arguments(loaded, *table), "Bo ");

    sets.remove(u"renamed");
    EXPECT_EQ(arguments(sets, *table), "");
}

TEST_F(ParameterSetsTest, ATableGetsNoValueOfAParameterInOtherLetterCase) {
    RDPromptingVarFieldDefinition* other = addParameter(u"City");
    other->setName(u"Town");
    ProcedureParameterValues run;
    run.add(DSPromptingVarValue(other, u"Rome"));
    run.add(DSPromptingVarValue(addParameter(u"city"), u"Oslo"));
    const QETablePtr table = namedTable(u"calls");
    table->parameters.emplace_back().name = u"city";
    EXPECT_EQ(arguments({}, *table, &run), "Oslo ");
}

TEST_F(ParameterSetsTest, OnlyAClosedRangeOfOneValueIsAValue) {
    RDPromptingVarFieldDefinition* field = addParameter(u"since");
    field->setDiscreteOrRangeKind(false, true, false);
    const QETablePtr table = namedTable(u"calls");
    table->parameters.emplace_back().name = u"since";
    DSPromptingVarValue range(field);
    const auto pass = [&](BYTE flags) {
        EXPECT_EQ(range.addRange(u"2020", u"2020", flags), errors::none);
        QEArguments passed;
        return passParameterValuesToQueryEngine(range, *table, passed);
    };
    EXPECT_EQ(pass(rangeFlag::closed), errors::none);
    EXPECT_EQ(pass(rangeFlag::lowerIncluded | rangeFlag::noUpper), errors::engineError);
}

}  // namespace
}  // namespace varnock
