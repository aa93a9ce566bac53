// Objects in sections: how they are placed, moved, found and saved.
#include <gmock/gmock.h>

#include "fields/definitions/parameter_field.h"
#include "model/areas/guideline.h"
#include "model/areas/ruler.h"
#include "model/changes/change_records.h"
#include "model/objects/drawing_object.h"
#include "model/objects/subreport_object.h"
#include "support/placed_objects.h"
#include "support/temp_folder.h"

namespace varnock {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class ObjectPlacement : public PlacedObjects {
protected:
    ObjectPlacement() {
        report().setSectionHeight(details(), 900, true);
        document_->changes.clear();
    }
    template <class Object>
    Object& placeIn(RDSection& section, std::unique_ptr<Object> object, const RECT& rect) {
        Object& placed = *object;
        report().insertObject(std::move(object), section, rect);
        document_->changes.clear();
        return placed;
    }
    RDTextObject& addText(const CString& text, const RECT& rect, RDSection* section = nullptr) {
        RDSection& place = section ? *section : details();
        return placeIn(place, std::make_unique<RDTextObject>(&place, text, font(), 0), rect);
    }
    RDFieldObject& addField(const CString& name, const RECT& rect) {
        return placeIn(details(),
                       std::make_unique<RDFieldObject>(&details(), &document_->field(name), font(), 0), rect);
    }
};

TEST_F(ObjectPlacement, MoveBetweenSectionsThatGrow) {
    RDTextObject& text = addText(u"Total", {100, 100, 700, 300});
    EXPECT_EQ(report().setObjectRect(text, text.getRect()), errors::none);
    EXPECT_THAT(document_->changes, IsEmpty());

    RDAdornmentType border(text.getBorderFormat());
    border.setAllLineStyles(QVLineStyle::single);
    ASSERT_EQ(text.setBorderFormat(border), errors::none);
    const RECT low{100, 800, 700, 1000};
    EXPECT_EQ(report().setObjectRect(text, low), errors::none);
    EXPECT_EQ(details().getHeight(), text.getBorderRect().bottom);
    EXPECT_GT(details().getHeight(), 1000);
    EXPECT_THAT(document_->changes, ElementsAre(1003u));

    RDSection& header = *report().sections()[0];
    EXPECT_EQ(report().placeObjectAt(text, header, 50, 60, ObjectPosition::none, 0), errors::none);
    EXPECT_EQ(text.getSection(), &header);
    EXPECT_TRUE(details().objects().empty());
    EXPECT_EQ(text.getRect(), (RECT{50, 60, 650, 260}));

    report().setSectionHeight(header, 100, false);
    EXPECT_GE(header.getHeight(), 260);
    report().setSectionHeight(header, 100, true);
    EXPECT_EQ(header.getHeight(), 100);
    report().deleteObject(text, false);
    EXPECT_TRUE(header.objects().empty());
}

TEST_F(ObjectPlacement, AreCutToTheColumnsOfLabels) {
    document_ = StoredReport::create(ReportKind::label);
    report().detailColumnLayout.detailWidth = 2880;
    ASSERT_EQ(details().getWidth(), 2880);
    RDTextObject& text = addText(u"Name", {0, 0, 500, 200});
    const struct {
        RECT wanted;
        RECT placed;
    } cases[] = {{{1000, 0, 3000, 200}, {1000, 0, 2880, 200}}, {{2879, 0, 3000, 200}, {2878, 0, 2880, 200}}};
    for (const auto& one : cases) {
        EXPECT_EQ(report().setObjectRect(text, one.wanted), errors::none);
        EXPECT_EQ(text.getRect(), one.placed);
    }
}

TEST_F(ObjectPlacement, ComeBackFromTheReportsFile) {
    addText(u"Region:", {0, 0, 900, 240});
    RDFieldObject& field = addField(u"Orders.Region", {1000, 0, 3000, 240});
    addField(u"Orders.Amount", {3100, 0, 4500, 240});
    RDSection& footer = *report().sections()[3];
    placeIn(details(),
            std::make_unique<RDLineObject>(
                &details(), DrawingShape{.start = {0, 300}, .endSection = &details(), .end = {4500, 300}}),
            {0, 300, 4500, 300});
    RDGuideline* line = report().addVerticalGuideline(1000, -1);
    EXPECT_TRUE(field.connectToGuidelineIfAligned(*line));
    RDHorizontalGuideline* base = details().addGuideline(240, false);
    EXPECT_TRUE(base);
    report().setSectionHeight(footer, 700, true);
    report().assignDefaultNames();

    const auto again = document_->savedAndLoaded();
    RDSection& section = *again->report().sections()[2];
    ASSERT_EQ(section.objects().size(), 4u);
    EXPECT_EQ(static_cast<RDTextObject&>(*section.objects()[0]).getText(), u"Region:");
    EXPECT_EQ(section.objects()[1]->getFieldDefinition(), &again->field(u"Orders.Region"));
    EXPECT_EQ(section.objects()[1]->getRect(), field.getRect());
    EXPECT_TRUE(section.objects()[3]->isLineObject());
    EXPECT_EQ(again->report().findFieldObject(again->field(u"Orders.Amount")), section.objects()[2].get());
    ASSERT_TRUE(again->report().horizontalRuler());
    const auto& guidelines = again->report().horizontalRuler()->guidelines();
    ASSERT_EQ(guidelines.size(), 1u);
    ASSERT_EQ(guidelines[0]->connections().size(), 1u);
    EXPECT_EQ(guidelines[0]->connections()[0]->object(), section.objects()[1].get());
    // Compares two saves of the loaded report. They differ from the save before it was loaded, because
    // loading gives names and the formats of the user's locale to the objects.
    const std::vector<BYTE> bytes = again->saved();
    EXPECT_TRUE(StoredReport::loaded(bytes)->saved() == bytes);
}

TEST_F(ObjectPlacement, SurviveDamagedFiles) {
    addText(u"Region:", {0, 0, 900, 240});
    addField(u"Orders.Region", {1000, 0, 3000, 240});
    const std::vector<BYTE> bytes = document_->saved();
    for (std::size_t i = bytes.size() / 3; i < bytes.size(); i += 7) {
        std::vector<BYTE> damaged = bytes;
        damaged[i] ^= static_cast<BYTE>(1u << i / 7 % 8);
        ErrorNumber error;
        const auto loaded = StoredReport::loaded(damaged, &error);
        if (!error) loaded->saved();
    }
}

TEST_F(ObjectPlacement, HoldSubreports) {
    const TempFolder folder;
    const CString path = folder.text("report");
    {
        const CountedPtr<StoredReport> main(new StoredReport);
        ASSERT_TRUE(main->newDocument());
        RDReportDefinition& mainReport = main->report();
        auto* child = static_cast<StoredReport*>(main->createSubdocument());
        ASSERT_TRUE(child);
        ParameterSettings settings;
        settings.name = u"Pm-Orders.Region";
        settings.valueType = ValueType::string;
        RDPromptingVarFieldDefinition* parameter = nullptr;
        ASSERT_EQ(child->fieldsOf().createParameterField(settings, parameter), errors::none);

        RDSection& section = *mainReport.sections()[2];
        LogicalFont* usual = mainReport.getFontCache()->getFont(u"Arial", 0, 0, {.size = 200});
        auto made = std::make_unique<RDSubreportObject>(&section, usual, 0, child->subdocumentNumber());
        RDSubreportObject& object = *made;
        mainReport.insertObject(std::move(made), section, {0, 0, 5000, 300});
        EXPECT_EQ(mainReport.subreports().find(child), &object);
        mainReport.subreports().setLink(*parameter, &main->field(u"Orders.Region"),
                                        &child->field(u"Orders.Region"), object, -1);
        // A new link is incomplete until the caller has confirmed the list by removing incomplete links.
        EXPECT_FALSE(mainReport.subreports().areLinksComplete());
        mainReport.subreports().removeIncompleteLinks();
        EXPECT_TRUE(mainReport.subreports().areLinksComplete());
        ASSERT_TRUE(main->saveDocument(path, 0));
    }
    const CountedPtr<StoredReport> main(new StoredReport);
    ASSERT_EQ(main->openReport(path, AccessMode::edit, false), errors::none);
    ASSERT_EQ(main->report().subreports().all().size(), 1u);
    ASSERT_EQ(main->subdocuments().size(), 1u);
    const RDPromptingVarLinkObject* links = main->report().subreports().findLinks(main->subdocuments()[0]);
    ASSERT_TRUE(links);
    ASSERT_EQ(links->links().size(), 1u);
    EXPECT_TRUE(links->links()[0]->isComplete());
    main->report().deleteAllSubreports();
    EXPECT_TRUE(main->subdocuments().empty());
    EXPECT_TRUE(main->report().subreports().all().empty());
}

TEST_F(ObjectPlacement, AreFoundByTheirPosition) {
    RDTextObject& first = addText(u"A", {0, 0, 100, 100});
    RDTextObject& second = addText(u"B", {0, 200, 100, 300});
    ObjectPosition position;
    EXPECT_TRUE(report().getObjectPosition(second, position));
    EXPECT_EQ(position.section, 2);
    EXPECT_EQ(position.object, 1);
    EXPECT_EQ(report().getObjectAtPosition(position), &second);
    position.object = 2;
    EXPECT_EQ(report().getObjectAtPosition(position), nullptr);
    EXPECT_EQ(report().getObjectAtPosition({}), nullptr);
    EXPECT_EQ(report().placeObjectAt(second, details(), 0, 200, 0, 0), errors::none);
    EXPECT_EQ(details().objects()[1].get(), &first);
}

TEST_F(ObjectPlacement, LeaveThePageWhenTheReportBecomesASubreport) {
    RDSection& header = *report().getPageAreaPair()->headerArea().sections()[0];
    report().setSectionHeight(header, 777, true);
    RDTextObject& first = addText(u"1", {0, 0, 100, 100}, &header);
    RDTextObject& second = addText(u"2", {50, 50, 100, 100}, &header);
    EXPECT_EQ(report().convertPageAreaToReportArea(), errors::none);
    EXPECT_EQ(report().getPageAreaPair(), nullptr);
    EXPECT_EQ(report().sections().size(), 5u);
    const RDSection& moved = *report().getReportAreaPair()->headerArea().sections()[1];
    EXPECT_EQ(moved.getHeight(), 777);
    EXPECT_TRUE(moved.getOptions().isAvailable(SectionOption::newPageBefore));
    ASSERT_EQ(moved.objects().size(), 2u);
    EXPECT_EQ(moved.objects()[0].get(), &first);
    EXPECT_EQ(moved.objects()[1].get(), &second);
}

TEST_F(ObjectPlacement, TakeTheirHeadingsAlongToNewNames) {
    auto heading = std::make_unique<RDFieldHeadingObject>(&details(), u"Region", font(), 0);
    heading->setHeadingText(u"Region1");
    RDFieldHeadingObject& placed = placeIn(details(), std::move(heading), {0, 0, 100, 100});
    RDFieldObject& field = addField(u"Orders.Region", {0, 200, 100, 300});
    const CString old = field.getName();
    placed.setHeadingText(old);
    EXPECT_FALSE(report().renameObject(field, u"not valid"));
    EXPECT_EQ(placed.headingText(), old);
    EXPECT_TRUE(report().renameObject(field, u"Land"));
    EXPECT_EQ(placed.headingText(), u"Land");
}

}  // namespace
}  // namespace varnock
