// Subreports in a main report: their objects, documents and links, and how they are saved.
#include "model/objects/subreport_object.h"

#include <gmock/gmock.h>

#include "fields/definitions/field_collector.h"
#include "support/conditions.h"
#include "support/fonts.h"
#include "support/stored_report.h"
#include "support/temp_folder.h"

namespace varnock {
namespace {

// Sets up a main report with one linked document and the object that shows it in the details
// section. The main document owns both, so child and object are plain pointers that are good only
// while main keeps them.
class Subreports : public testing::Test {
protected:
    static void SetUpTestSuite() { pinFonts(); }
    // The order matters: the new document provides the details section, and the child must exist
    // before the object, which refers to it by its subdocument number.
    Subreports() {
        EXPECT_TRUE(main->newDocument());
        child = static_cast<StoredReport*>(main->createSubdocument());
        auto made =
            std::make_unique<RDSubreportObject>(&details(*main), font(), 0xFF, child->subdocumentNumber());
        // Kept before the object is moved into the report, because made is empty afterwards.
        object = made.get();
        main->report().insertObject(std::move(made), details(*main), {100, 0, 1540, 300});
    }
    static RDSection& details(const StoredReport& document) {
        return *document.report().getSection(AreaPairKind::details, 0, 0, true);
    }
    LogicalFont* font() const {
        LOGFONTW wanted;
        wanted.lfHeight = 200;
        return main->report().getFontCache()->getFontForLogFont(wanted);
    }
    // Makes a parameter in the subreport and links the given field of the main report to it and to
    // Orders.City. For Orders.Region the parameter is named "Pm-Orders.Region".
    RDPromptingVarFieldDefinition& link(const CString& mainField) {
        ParameterSettings settings;
        settings.name = u"Pm-" + mainField;
        settings.valueType = ValueType::string;
        RDPromptingVarFieldDefinition* parameter = nullptr;
        EXPECT_EQ(child->fieldsOf().createParameterField(settings, parameter), errors::none);
        main->report().subreports().setLink(*parameter, &main->field(mainField),
                                            &child->field(u"Orders.City"), *object, -1);
        return *parameter;
    }

    CountedPtr<StoredReport> main{new StoredReport};
    StoredReport* child = nullptr;
    RDSubreportObject* object = nullptr;
};

TEST_F(Subreports, AreFoundThroughTheirObject) {
    EXPECT_EQ(object->getSubreportDocument(), child);
    EXPECT_EQ(object->getSubreportDefinition(), &child->report());
    EXPECT_EQ(main->report().subreports().find(child), object);
    EXPECT_TRUE(object->getObjectFormat().canGrow);
    EXPECT_EQ(object->getObjectFormat().horAlignment, QVAlignment::left);
    EXPECT_EQ(object->getName(), u"Subreport1");
    child->reportName = u"Cities";
    // The tool tip follows the name of the child's report, while the name of the object stays its
    // own. Only the words in front change for an on-demand subreport.
    EXPECT_EQ(object->getToolTipText(), u"Subreport:Cities");
    object->setOnDemand(true);
    EXPECT_EQ(object->getToolTipText(), u"On-demand subreport:Cities");
}

TEST_F(Subreports, NeedOtherDataForEachRecordWhenTheyAreLinked) {
    // A source with saved records whose completeness the test can switch, so that this one
    // condition is seen at work.
    struct Source : RDSubreportObject::RecordSource {
        bool hasSavedRecords() const override { return true; }
        bool isDataComplete() const override { return isComplete; }
        bool isComplete = false;
    } source;
    EXPECT_FALSE(object->isDataDependent());
    // Without links the answer is no, even with a source whose data is incomplete.
    EXPECT_FALSE(object->checkSectionAndLinks(&source));
    link(u"Orders.Region");
    EXPECT_TRUE(object->isDataDependent());
    EXPECT_FALSE(object->isPageDependent());
    // With a link, the answer is yes only as long as the saved data is incomplete. Without a
    // source it is no again, unless the subreport is on demand.
    EXPECT_TRUE(object->checkSectionAndLinks(&source));
    source.isComplete = true;
    EXPECT_FALSE(object->checkSectionAndLinks(&source));
    EXPECT_FALSE(object->checkSectionAndLinks(nullptr));
    object->setOnDemand(true);
    EXPECT_TRUE(object->checkSectionAndLinks(nullptr));

    // The main report's field is used only through the link, so it must be collected for its
    // values to be read.
    FieldCollector collector;
    object->collectFields(collector);
    EXPECT_THAT(collector.fields(), testing::Contains(&main->field(u"Orders.Region")));
}

TEST_F(Subreports, DependOnThePageIfTheirLinksDo) {
    // Being evaluated while records are printed isn't enough: "Late" only reads a column and
    // doesn't depend on the page. "Page" uses the page number, and "Counter" changes a global
    // variable each time it is evaluated, so both do.
    const struct {
        const char16_t* name;
        const char16_t* formula;
        bool isPageDependent;
    } cases[] = {{u"Page", u"PageNumber", true},
                 {u"Late", u"WhilePrintingRecords; {Orders.Region}", false},
                 {u"Counter", u"WhilePrintingRecords; Global NumberVar n := n + 1", true}};
    for (const auto& one : cases) {
        ASSERT_EQ(main->addFormula(one.name, one.formula).compile(), errors::none) << narrow(one.formula);
        // Drops the link of the previous case, which would otherwise still count in this one.
        object->setLinks(nullptr);
        // The @ marks the name as that of a formula.
        link(u"@" + CString(one.name));
        EXPECT_EQ(object->isPageDependent(), one.isPageDependent) << narrow(one.formula);
    }
}

TEST_F(Subreports, ComeBackFromTheFileWithTheirLinks) {
    const TempFolder folder;
    const CString path = folder.text("report");
    link(u"Orders.Region");
    RDFormulaFieldDefinition* const tab =
        addCondition(main->fieldsOf(), ConditionId::subreportTabText, u"'Cities'");
    // Objects take the condition as a plain number, hence the cast.
    object->setConditionFormula(tab, static_cast<LONG>(ConditionId::subreportTabText));
    EXPECT_EQ(object->tabTextFormula(), tab);
    object->setOnDemand(true);
    ASSERT_TRUE(main->saveDocument(path, 0));
    // The file is closed before it is opened again, and a new document reads it, so what is
    // checked below comes from the file.
    main->closeDocument();

    const CountedPtr<StoredReport> opened(new StoredReport);
    ASSERT_EQ(opened->openReport(path, AccessMode::edit, false), errors::none);
    ASSERT_EQ(opened->report().subreports().all().size(), 1u);
    RDSubreportObject& loaded = *opened->report().subreports().all()[0];
    EXPECT_EQ(&details(*opened), loaded.getSection());
    EXPECT_TRUE(loaded.isOnDemandSubreport());
    EXPECT_EQ(loaded.getFontColour()->colour, 0xFFu);
    ASSERT_TRUE(loaded.tabTextFormula());
    // The new document has its own formula object, so the texts are compared, not the pointers.
    EXPECT_EQ(loaded.tabTextFormula()->text(), u"'Cities'");
    ASSERT_TRUE(loaded.links());
    ASSERT_EQ(loaded.links()->links().size(), 1u);
    const RDPromptingVarLinkItem& link = *loaded.links()->links()[0];
    EXPECT_EQ(link.mainField(), &opened->field(u"Orders.Region"));
    const auto* document = static_cast<StoredReport*>(loaded.getSubreportDocument());
    ASSERT_TRUE(document);
    EXPECT_EQ(link.subreportField(), &document->field(u"Orders.City"));
    // Nobody calls resolveLinks here: opening the report has already read the subreport and
    // completed its links.
    EXPECT_TRUE(link.isComplete());
    // A report that was just opened can be saved over the file it came from.
    EXPECT_TRUE(opened->saveDocument(path, 0));
}

TEST_F(Subreports, AreDeletedWithTheirObject) {
    // Destroys the object and its document, so neither object nor child may be used after this.
    main->report().deleteObject(*object, false);
    EXPECT_TRUE(main->subdocuments().empty());
    EXPECT_TRUE(main->report().subreports().all().empty());
    // The subreport must leave nothing in the storage of the main document either, or a deleted
    // subreport would still take up room there.
    std::vector<ElementInfo> elements;
    ASSERT_EQ(main->rootStorage()->EnumElements(&elements), S_OK);
    EXPECT_TRUE(elements.empty());
}

}  // namespace
}  // namespace varnock
