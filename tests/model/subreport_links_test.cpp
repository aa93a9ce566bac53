/*
 * Checks how the links between a main report and a subreport are saved, loaded, resolved and
 * cleaned up. A link joins a field of the main report to a parameter of the subreport and, if
 * there is one, to a field there. Loading finds the main report's field at once, but the
 * subreport's side stays open until resolveLinks gets the field manager of the subreport. The
 * tests therefore load first and resolve second, and compare saved bytes to see that nothing is
 * lost on the way.
 */
#include "model/objects/subreport_links.h"

#include "fields/definitions/parameter_field.h"
#include "support/field_records.h"
#include "support/formula_fixture.h"

namespace varnock {
namespace {

// Links from the main report, `report`, to a subreport with its own fields.
class SubreportLinks : public FormulaTest {
protected:
    // The two reports have different tables, so a name from one can't be found in the other by
    // chance.
    SubreportLinks() {
        addColumn(u"Customers", u"Id", ValueType::number);
        addColumn(u"Customers", u"Name", ValueType::string);
        subreport.database.addColumn(u"Orders", u"Customer", ValueType::number);
    }
    // Finds the column in the given report, or makes its field on first use. The result belongs to
    // that report's field manager.
    static RDFieldDefinition& column(MemoryReport& of, const CString& name) {
        RDFieldDefinition* field = nullptr;
        EXPECT_EQ(of.getFieldManager()->findOrCreateDatabaseFieldByName(name, field), errors::none);
        return *field;
    }
    RDPromptingVarFieldDefinition& addParameter(const CString& name) {
        ParameterSettings settings;
        settings.name = name;
        settings.valueType = ValueType::number;
        RDPromptingVarFieldDefinition* parameter = nullptr;
        EXPECT_EQ(subreport.getFieldManager()->createParameterField(settings, parameter), errors::none);
        return *parameter;
    }
    // Returns the raw bytes, so two lists can be compared as a whole or cut short.
    static RecordBytes saved(const RDSubreportPromptingVarLinkObject& links) {
        TslvStream stream = memoryStream();
        EXPECT_EQ(links.save(stream), errors::none);
        return bytesOfStream(stream);
    }
    // Passes on the fields of the main report only. The error is left to the caller, because cut
    // lists may fail.
    ErrorNumber load(const RecordBytes& bytes, RDSubreportPromptingVarLinkObject& links) {
        TslvStream stream = streamOverBytes(bytes);
        return links.load(stream, fields());
    }

    MemoryReport subreport;
    RDSubreportPromptingVarLinkObject links;
};

TEST_F(SubreportLinks, ComeBackWithTheirFields) {
    RDFieldDefinition& id = column(report, u"Customers.Id");
    RDFieldDefinition& customer = column(subreport, u"Orders.Customer");
    RDPromptingVarFieldDefinition& parameter = addParameter(u"Pm-Customers.Id");
    links.addLink(&parameter, &id, &customer);
    const RecordBytes bytes = saved(links);

    RDSubreportPromptingVarLinkObject loaded;
    ASSERT_EQ(load(bytes, loaded), errors::none);
    ASSERT_EQ(loaded.links().size(), 1u);
    const RDPromptingVarLinkItem& link = *loaded.links()[0];
    EXPECT_EQ(link.mainField(), &id);
    // The parameter isn't known yet, so the link doesn't count as complete although its main field
    // is there.
    EXPECT_FALSE(loaded.allLinksComplete());
    // The links can be saved before they are resolved, because a report may be saved before its subreports
    // are read.
    EXPECT_EQ(saved(loaded), bytes);

    // Fills in the links in place, so the reference taken above stays good.
    loaded.resolveLinks(*subreport.getFieldManager());
    EXPECT_EQ(link.parameterField(), &parameter);
    EXPECT_EQ(link.subreportField(), &customer);
    EXPECT_TRUE(loaded.allLinksComplete());
    EXPECT_EQ(saved(loaded), bytes);

    // Reads the list cut off at each byte, which must give an error or a shorter list.
    for (std::size_t length = 0; length < bytes.size(); ++length) {
        RDSubreportPromptingVarLinkObject cut;
        // Either result is fine, so the error is dropped. What counts is that loading and then
        // resolving a damaged list both come to an end.
        load(RecordBytes(bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(length)), cut).ignore();
        cut.resolveLinks(*subreport.getFieldManager());
    }
}

TEST_F(SubreportLinks, OfOldVersionsFindTheirFieldByTheParametersName) {
    const struct {
        const char16_t* parameter;
        bool isFound;
    } cases[] = {{u"Pm-Orders.Customer", true},
                 {u"Pm-Orders.Customer??2", true},
                 {u"Pm-Customers.Id", false},
                 {u"Pm-Orders.Nothing", false}};
    RDFieldDefinition& customer = column(subreport, u"Orders.Customer");
    const FieldReference used(&customer);
    for (const auto& one : cases) {
        RDSubreportPromptingVarLinkObject old;
        // Saved without a subreport field, so resolving has nothing but the parameter's name to go
        // by.
        old.addLink(&addParameter(one.parameter), &column(report, u"Customers.Id"), nullptr);
        RDSubreportPromptingVarLinkObject loaded;
        ASSERT_EQ(load(saved(old), loaded), errors::none);
        loaded.resolveLinks(*subreport.getFieldManager());
        EXPECT_EQ(loaded.links()[0]->subreportField(), one.isFound ? &customer : nullptr)
            << narrow(one.parameter);
    }
}

TEST_F(SubreportLinks, LoseTheirParameterWithTheirField) {
    RDFieldDefinition& id = column(report, u"Customers.Id");
    RDFieldDefinition& name = column(report, u"Customers.Name");
    RDPromptingVarFieldDefinition& first = addParameter(u"First");
    RDPromptingVarFieldDefinition& second = addParameter(u"Second");
    links.setLink(first, &id, nullptr, -1);
    // Position 0 puts this link ahead of the first one, so `second` is at index 0 and `first` at
    // index 1 from here on.
    links.setLink(second, &name, nullptr, 0);
    ASSERT_EQ(links.links().size(), 2u);
    EXPECT_EQ(links.findLink(second.parameterNumber()), links.links()[0].get());
    // Removes nothing: a link without a subreport field still counts as complete.
    links.removeIncompleteLinks();
    EXPECT_TRUE(links.allLinksComplete());

    fields().deleteField(id);
    EXPECT_FALSE(links.allLinksComplete());
    // When its main field is deleted, the link loses its parameter too, but it keeps its place in
    // the list until it is removed.
    EXPECT_EQ(links.links()[1]->parameterField(), nullptr);
    RDSubreportPromptingVarLinkObject loaded;
    ASSERT_EQ(load(saved(links), loaded), errors::none);
    // The broken link doesn't come back from the saved list, so one of the two remains.
    EXPECT_EQ(loaded.links().size(), 1u);

    links.removeIncompleteLinks();
    EXPECT_TRUE(links.allLinksComplete());
    // Setting a link without a main field removes it.
    links.setLink(second, nullptr, nullptr, -1);
    EXPECT_TRUE(links.links().empty());
}

}  // namespace
}  // namespace varnock
