/*
 * Checks how a report's parameters are kept in step with those its database declares. Each test
 * changes the lists in report.database, calls a refresh, and then looks at the names, the order
 * and the options of the parameter fields. Most tests go through refresh() of the fixture, which
 * also returns the changes announced meanwhile. Parameters that the user added must survive each
 * refresh.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "support/memory_report.h"
#include "support/memory_stream.h"
#include "support/text.h"

namespace varnock {
namespace {

// The changes that refresh() is expected to return. Both lie below hint::fieldUseStarted, since
// refresh() removes everything from that value upwards.
constexpr DWORD parametersAdded = 1015;
constexpr DWORD parameterRemoved = 1016;

class ParameterRefresh : public testing::Test {
protected:
    // Refreshes the parameters, and returns the changes that are announced to the document.
    std::vector<DWORD> refresh() {
        // Forgets what earlier steps announced, such as the creation of own parameters, so the
        // result belongs to this refresh alone.
        report.changes.clear();
        EXPECT_EQ(fields.refreshParameters(true), errors::none);
        std::erase_if(report.changes, [](DWORD hint) { return hint >= hint::fieldUseStarted; });
        return report.changes;
    }
    // Returns the names in the order of the field manager, which the tests compare as well.
    std::vector<CString> names() const {
        std::vector<CString> all;
        for (const RDFieldDefinition* field : fields.getFields(FieldKind::parameter))
            all.push_back(field->storedName());
        return all;
    }
    // The parameter must exist, because the pointer found is dereferenced without a check.
    RDPromptingVarFieldDefinition& parameter(const CString& name) {
        return *fields.findParameterFieldByName(name);
    }
    RDPromptingVarFieldDefinition& addOwn(const CString& name) {
        ParameterSettings settings;
        settings.name = name;
        RDPromptingVarFieldDefinition* added = nullptr;
        EXPECT_EQ(fields.createParameterField(settings, added), errors::none);
        return *added;
    }

    MemoryReport report;
    // Refers to the manager inside report, so report has to be declared first.
    RDFieldManager& fields = *report.getFieldManager();
    using Names = std::vector<CString>;
    using Hints = std::vector<DWORD>;
};

TEST_F(ParameterRefresh, FollowsTheProceduresOfTheDatabase) {
    addOwn(u"Region");
    EXPECT_EQ(refresh(), Hints());

    // A reference to the database's own list: each assignment to it below changes what the next
    // refresh finds.
    std::vector<MemoryParameter>& declared = report.database.parameters;
    declared = {{u"@from", ValueType::string, ValueCopy(ValueType::string, u"now")},
                {u"@to", ValueType::date}};
    // Two parameters are new, but the addition is announced once.
    EXPECT_EQ(refresh(), Hints{parametersAdded});
    EXPECT_EQ(names(), (Names{u"Region", u"@from", u"@to"}));
    EXPECT_EQ(parameter(u"@from").defaultValues().size(), 1u);
    EXPECT_TRUE(parameter(u"@to").defaultValues().empty());
    // No object of the report shows the parameter; the one use comes from the refresh, which keeps
    // the field alive.
    EXPECT_EQ(parameter(u"@to").useCount(), 1u);

    // If a parameter gets another type in the database, its field stays, even if it has been renamed.
    parameter(u"@from").setName(u"From");
    // Type and order both change, and @from is now called From. The field is still recognised as
    // that of @from, moves behind @to like its declaration, and nothing is announced as added or
    // removed.
    declared = {{u"@to", ValueType::date}, {u"@from", ValueType::number}};
    EXPECT_EQ(refresh(), Hints());
    EXPECT_EQ(names(), (Names{u"Region", u"@to", u"From"}));
    EXPECT_EQ(parameter(u"From").valueType(), ValueType::number);

    declared = {{u"@to", ValueType::date}};
    EXPECT_EQ(refresh(), Hints{parameterRemoved});
    EXPECT_EQ(names(), (Names{u"Region", u"@to"}));
}

// Names are compared without regard to case, so Region collides with the user's REGION. The new
// field keeps its six letters and gets something appended, and the user's field stays as it is.
TEST_F(ParameterRefresh, NamesStayUnique) {
    addOwn(u"REGION");
    report.database.parameters = {{u"Region", ValueType::string}};
    refresh();
    ASSERT_EQ(names().size(), 2u);
    EXPECT_EQ(names()[1].left(6), u"Region");
    EXPECT_GT(names()[1].length(), 6);
}

TEST_F(ParameterRefresh, TakesOverTheFieldsOfTheDatabase) {
    report.database.parameters = {{u"@from", ValueType::string}};
    refresh();
    ParameterSettings settings;
    settings.name = u"@from";
    settings.promptText = u"Since when?";
    settings.parameterType = QVParameterFieldType::storedProcedure;
    // The database now supplies a complete field of its own. It replaces the one made from the
    // declaration, which is why a removal and an addition are announced and the prompt text is the
    // supplied one.
    report.database.parameterFields.push_back(
        std::make_unique<RDPromptingVarFieldDefinition>(&fields, settings));
    EXPECT_EQ(refresh(), (Hints{parameterRemoved, parametersAdded}));
    EXPECT_EQ(names(), Names{u"@from"});
    EXPECT_EQ(parameter(u"@from").options().promptText, u"Since when?");
}

// A file lists the report's own parameters before those of the database. Refreshing the latter must not
// change the order, because other records refer to it.
TEST_F(ParameterRefresh, KeepsTheOrderOfALoadedReport) {
    report.database.parameters = {{u"@from", ValueType::string}};
    refresh();
    // Keeps a reference to Region as a record would store it. Region is second in this report but
    // first in the file, so if the refresh after loading moved @from to the front, the reference
    // would resolve to the wrong parameter.
    const StoredFieldReference region(&addOwn(u"Region"));
    TslvStream saved = memoryStream();
    ASSERT_EQ(fields.save(saved), errors::none);

    MemoryReport other;
    other.database.parameters = {{u"@from", ValueType::string}};
    RDFieldManager& loaded = *other.getFieldManager();
    TslvStream stream = readAgain(saved);
    ASSERT_EQ(loaded.load(stream), errors::none);
    ASSERT_EQ(loaded.refreshDatabaseParameters(), errors::none);
    RDFieldDefinition* found = nullptr;
    ASSERT_EQ(region.resolve(loaded, found), errors::none);
    EXPECT_EQ(found->storedName(), u"Region");
}

TEST_F(ParameterRefresh, OffersOnlyColumnsThatAreThere) {
    report.database.addColumn(u"Orders", u"City", ValueType::string);
    addOwn(u"Here").setBrowseFieldName(u"Orders.City");
    addOwn(u"Gone").setBrowseFieldName(u"Orders.Town");
    refresh();
    EXPECT_EQ(parameter(u"Here").options().browseFieldName, u"Orders.City");
    // The database has no column Town, so the refresh clears the name instead of leaving one that
    // can't be browsed.
    EXPECT_EQ(parameter(u"Gone").options().browseFieldName, u"");
    // The column is saved, although only the parameter needs it.
    const RDFieldDefinition* city = fields.findDatabaseFieldByName(u"Orders.City");
    ASSERT_TRUE(city);
    EXPECT_EQ(city->useCount(), 0u);
    // Index 0 means that the field is among those that are saved, even though its use count is 0.
    // Once the parameter lets go of the column, it loses that place.
    EXPECT_EQ(fields.getFieldIndex(*city), 0);
    parameter(u"Here").setBrowseFieldName({});
    EXPECT_NE(fields.getFieldIndex(*city), 0);
}

}  // namespace
}  // namespace varnock
