// The widths and positions that objects get in columns.
#include "model/styles/column_guidelines.h"

#include <gmock/gmock.h>

#include "model/areas/ruler.h"
#include "model/objects/drawing_object.h"
#include "support/grouped_report.h"

namespace varnock {
namespace {

using testing::ElementsAre;

class Columns : public testing::Test {
protected:
    static void SetUpTestSuite() { pinFonts(); }
    Columns() {
        document->kind = ReportKind::multiColumn;
        EXPECT_TRUE(document->newDocument());
    }
    RDReportDefinition& report() const { return document->report(); }
    RDSection& section(AreaPairKind kind, bool isHeader) const {
        return *report().getSection(kind, 0, 0, isHeader);
    }
    // Adds a text that needs a width of 100 twips for each character.
    RDTextObject& addText(RDSection& section, const CString& text, LONG x) const {
        auto object = std::make_unique<RDTextObject>(
            &section, text, getDefaultObjectFont(*report().getFontCache(), object_font::text), 0);
        RDTextObject& added = *object;
        report().insertObject(std::move(object), section, {x, 0, x + 200, 220});
        return added;
    }
    void build(LONG usableWidth, ColumnAlignment alignment) const {
        report().detailColumnLayout.detailWidth = usableWidth + 120;
        for (RDSection* one : report().sections()) one->arrangeOnGuidelines(true, true);
        ColumnGuidelineBuilder(report()).build(ColumnAlignment::left, ColumnAlignment::right, alignment);
    }
    static std::vector<LONG> places(const std::vector<RDReportObject*>& objects) {
        std::vector<LONG> result;
        for (const RDReportObject* object : objects) result.push_back(object->getPosition().x);
        return result;
    }

    CountedPtr<StoredReport> document{new StoredReport};
};

TEST_F(Columns, FillThePage) {
    struct Case {
        LONG usableWidth;
        ColumnAlignment alignment;
        LONG width;
        LONG gap;
        LONG start;
    };
    const Case cases[] = {{10000, ColumnAlignment::left, 1000, 960, 60},
                          {10000, ColumnAlignment::standard, 1000, 960, 2540},
                          {10000, ColumnAlignment::right, 1000, 960, 5080},
                          {1860, ColumnAlignment::standard, 500, 120, 60},
                          {20000, ColumnAlignment::standard, 1000, 960, 120},
                          {3600, ColumnAlignment::left, 1000, 200, 60},
                          {100, ColumnAlignment::standard, 1000, 120, 60}};
    std::vector<RDReportObject*> objects;
    for (const LONG x : {0, 300, 600}) {
        objects.push_back(&addText(section(AreaPairKind::details, true), u"ten digits", x));
    }
    for (const Case& c : cases) {
        report().deleteHorizontalRuler();
        build(c.usableWidth, c.alignment);
        const LONG next = c.width + c.gap;
        EXPECT_THAT(places(objects), ElementsAre(c.start, c.start + next, c.start + 2 * next))
            << c.usableWidth;
        EXPECT_EQ(objects[1]->getWidth(), c.width) << c.usableWidth;
        const auto& guidelines = report().horizontalRuler()->guidelines();
        ASSERT_EQ(guidelines.size(), 3u);
        EXPECT_EQ(guidelines[2]->position(), c.start + 2 * next);
        EXPECT_EQ(guidelines[2]->connections().size(), 1u);
    }
}

TEST_F(Columns, AttractTheNearestHeadingsLinesAndBoxes) {
    RDSection& details = section(AreaPairKind::details, true);
    for (const LONG x : {0, 1000, 2000}) addText(details, u"ten digits", x);
    RDSection& header = section(AreaPairKind::page, true);
    std::vector<RDReportObject*> headings;
    for (const LONG x : {1010, 20, 1990, 5000}) headings.push_back(&addText(header, u"Heading", x));
    auto line = std::make_unique<RDLineObject>(
        &details, DrawingShape{.start = {950, 0}, .endSection = &details, .end = {950, 200}});
    auto box = std::make_unique<RDBoxObject>(
        &details, DrawingShape{.start = {10, 0}, .endSection = &details, .end = {2900, 200}});
    const auto* const addedLine = line.get();
    const auto* const addedBox = box.get();
    report().insertObject(std::move(line), details, addedLine->getRect());
    report().insertObject(std::move(box), details, addedBox->getRect());

    build(10000, ColumnAlignment::left);
    // The last heading begins to the right of all columns, so it is put into the third one, beside the
    // heading that is already there.
    EXPECT_THAT(places(headings), ElementsAre(2440, 480, 4400, 4720));
    EXPECT_EQ(addedLine->getPosition().x, 1960);
    EXPECT_EQ(addedLine->endPoint().x, 1960);
    EXPECT_EQ(addedBox->getPosition().x, 0);
    EXPECT_EQ(addedBox->endPoint().x, 5939);
    EXPECT_EQ(addedBox->getWidth(), 5939);
}

TEST_F(Columns, AreAsWideAsTheValuesOfAField) {
    RDSection& details = section(AreaPairKind::details, true);
    LogicalFont* font = getDefaultObjectFont(*report().getFontCache(), object_font::field);
    // The length of 22 bytes includes a closing zero, which counts as an eleventh character.
    RDFormulaFieldDefinition& formula = document->addFormula(u"Text", u"'ten digits'");
    auto object = std::make_unique<RDFieldObject>(&details, &formula, font, 0);
    RDFieldObject& added = *object;
    report().insertObject(std::move(object), details, {0, 0, 200, 220});
    formula.setValueLength(22);
    build(10000, ColumnAlignment::left);
    EXPECT_EQ(added.getWidth(), 11 * font->averageWidth());
}

TEST_F(Columns, NeedALineOfObjects) {
    RDTextObject& heading = addText(section(AreaPairKind::page, true), u"Heading", 700);
    build(10000, ColumnAlignment::left);
    EXPECT_EQ(heading.getPosition().x, 700);
    EXPECT_EQ(report().horizontalRuler(), nullptr);
}

}  // namespace
}  // namespace varnock
