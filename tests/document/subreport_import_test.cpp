#include "document/report_document/link_selection.h"
#include "fields/definitions/parameter_field.h"
#include "running_report.h"
#include "support/last_error.h"

namespace varnock {

// A report of regions with an imported subreport, which lists the orders of each region.
class SubreportImport : public RunningReportTest {
protected:
    void SetUp() override {
        writeSource(u"Item", {});
        RunningDocument* subreport = nullptr;
        ASSERT_EQ(main_->importSubreport(folder_.text("orders.rpt"), subreport), errors::none);
        subreport->reportName = u"Orders of the region";
        RDReportDefinition& report = *main_->reportDefinition();
        RDSection& details = detailsOf(*main_);
        RDSubreportObject& object = report.insertObject(
            std::make_unique<RDSubreportObject>(&details, fontOf(*main_), 0, subreport->subdocumentNumber()),
            details, {3000, 0, 6000, 220});
        ParameterSettings settings;
        settings.name = u"Pm-Region";
        RDPromptingVarFieldDefinition* parameter = nullptr;
        ASSERT_EQ(subreport->reportDefinition()->getFieldManager()->createParameterField(settings, parameter),
                  errors::none);
        report.subreports().setLink(*parameter, &fieldOf(*main_, u"Regions.Region"),
                                    &fieldOf(*subreport, u"Orders.Region"), object, -1);
        report.subreports().removeIncompleteLinks();
        select(*subreport, u"{Orders.Region} = {?Pm-Region}");
    }

    void writeSource(const CString& column, const CString& selection) const {
        const Document source = createListing(u"Orders", column);
        select(*source, selection);
        ASSERT_EQ(source->saveToFile(folder_.text("orders.rpt"), false), errors::none);
    }
    static RDSubreportObject& objectOf(const RunningDocument& main) {
        return *main.reportDefinition()->subreports().all().at(0);
    }
    static RunningDocument& subreportOf(const RunningDocument& main) {
        return static_cast<RunningDocument&>(*objectOf(main).getSubreportDocument());
    }

    Document main_ = createListing(u"Regions", u"Region");
};

TEST_F(SubreportImport, TheSubreportAndItsDataGoIntoTheMainReportsFile) {
    EXPECT_EQ(wordsOf(*main_), "North apples South pears plums");
    ASSERT_EQ(main_->saveToFile(folder_.text("main.rpt"), true), errors::none);
    removeDatabase();
    std::filesystem::remove(folder_.path("orders.rpt"));
    ASSERT_EQ(open("main.rpt")->saveToFile(folder_.text("main.rpt"), false), errors::none);
    EXPECT_EQ(wordsOf(*open("main.rpt")), "North apples South pears plums");
}

TEST_F(SubreportImport, ItsOutputIsNamedAsThatOfTheMainReport) {
    RDReportDefinition& subreport = *subreportOf(*main_).reportDefinition();
    subreport.assignDefaultNames();
    EXPECT_EQ(subreport.tag().name(), u"FormattedReport");
    main_->reportDefinition()->names().settings.descriptive = true;
    subreport.assignDefaultNames();
    EXPECT_EQ(subreport.tag().name(), u"Report");
}

TEST_F(SubreportImport, ANewImportKeepsNameLinksAndOptions) {
    ASSERT_EQ(wordsOf(*main_), "North apples South pears plums");
    main_->setSaveDataWithReport(true);
    writeSource(u"Item", u"{Orders.Item} < 'b' or {Orders.Item} > 'pi' // pears are not in season");
    RunningDocument::Reimport outcome;
    ASSERT_EQ(main_->reimportSubreport(objectOf(*main_), true, outcome), errors::none);
    EXPECT_TRUE(outcome.imported && outcome.changedLinks);
    EXPECT_EQ(main_->subdocuments().size(), 1u);
    EXPECT_TRUE(main_->getSaveDataWithReport());
    EXPECT_EQ(subreportOf(*main_).reportName, u"Orders of the region");
    EXPECT_EQ(selectionOf(subreportOf(*main_)).text(),
              u"({Orders.Item} < 'b' or {Orders.Item} > 'pi' // pears are not in "
              u"season\r\n)\r\nand\r\n({Orders.Region} = {?Pm-Region})");
    EXPECT_EQ(wordsOf(*main_), "North apples South plums");
}

TEST_F(SubreportImport, LinksAreAddedToTheSelection) {
    RunningDocument& subreport = subreportOf(*main_);
    const RDFieldManager& fields = *subreport.reportDefinition()->getFieldManager();
    const CString condition = u"{Orders.Region}={?Pm-Region}";
    const std::pair<CString, CString> selections[] = {
        {u"", u""},
        {u" ", u" \r\n"},
        {u"// {Orders.Item} = 'pears'", u"// {Orders.Item} = 'pears'\r\n"},
        {u"{Orders.Item} = 'pears'", u"{Orders.Item} = 'pears'\r\nand\r\n"},
        {u"{Orders.Item} = 'pears' or", u"({Orders.Item} = 'pears' or)\r\nand\r\n"}};
    for (const auto& [text, begin] : selections) {
        selectionOf(subreport).setFormulaText(text, QVFormulaSyntax::varnock);
        addLinkSelection(*subreport.reportDefinition(), fieldOf(subreport, u"Orders.Region"),
                         *fields.findParameterFieldByName(u"Pm-Region"))
            .ignore();
        EXPECT_EQ(selectionOf(subreport).text(), begin + condition);
    }
}

TEST_F(SubreportImport, AFailedImportLeavesTheOldSubreport) {
    RunningDocument::Reimport outcome;
    // The new source has a parameter with the name of the link's, but its type can't be compared with the
    // linked field.
    const Document source = createListing(u"Orders", u"Item");
    ParameterSettings settings;
    settings.name = u"Pm-Region";
    settings.valueType = ValueType::date;
    RDPromptingVarFieldDefinition* parameter = nullptr;
    ASSERT_EQ(source->reportDefinition()->getFieldManager()->createParameterField(settings, parameter),
              errors::none);
    ASSERT_EQ(source->saveToFile(folder_.text("orders.rpt"), false), errors::none);
    EXPECT_NE(main_->reimportSubreport(objectOf(*main_), true, outcome), errors::none);

    // The new source lacks the column by which the subreport is linked, or has it with another type.
    changeDatabase("CREATE TABLE Stock(Item TEXT); CREATE TABLE Days(Region DATE, Item TEXT);");
    for (const char16_t* table : {u"Stock", u"Days"}) {
        ASSERT_EQ(createListing(table, u"Item")->saveToFile(folder_.text("orders.rpt"), false), errors::none);
        EXPECT_NE(main_->reimportSubreport(objectOf(*main_), true, outcome), errors::none);
        EXPECT_NE(lastErrorChain().find("linked by {Orders.Region}"), std::string::npos) << lastErrorChain();
    }

    folder_.write("orders.rpt", "no report");
    EXPECT_EQ(main_->reimportSubreport(objectOf(*main_), true, outcome), errors::fileFailed);
    EXPECT_EQ(folder_.read("orders.rpt"), "no report");
    EXPECT_FALSE(outcome.imported);
    EXPECT_EQ(main_->subdocuments().size(), 1u);
    EXPECT_EQ(wordsOf(*main_), "North apples South pears plums");
}

TEST_F(SubreportImport, OpeningImportsAChangedSourceUnlessTheSubreportIsFrozen) {
    RDImportSource& source = subreportOf(*main_).importSource;
    // The source file now seems a day newer than what was imported.
    --source.date;
    --source.fileDate;
    for (const bool isFrozen : {false, true}) {
        source.isFrozen = isFrozen;
        ASSERT_EQ(main_->saveToFile(folder_.text(isFrozen ? "frozen.rpt" : "following.rpt"), false),
                  errors::none);
    }
    writeSource(u"Region", {});
    EXPECT_EQ(wordsOf(*open("frozen.rpt")), "North apples South pears plums");
    for (const AccessMode mode : {AccessMode::edit, AccessMode::readOnly})
        EXPECT_EQ(wordsOf(*open("following.rpt", mode)), "North North South South South");
}

}  // namespace varnock
