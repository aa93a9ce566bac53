// Guidelines: their distances, the objects that move with them, and how they are saved.
#include "model/areas/guideline.h"

#include "model/areas/ruler.h"
#include "model/objects/drawing_object.h"
#include "model/objects/field_object.h"
#include "model/settings/new_object_defaults.h"
#include "support/fonts.h"
#include "support/stored_report.h"

namespace varnock {
namespace {

class Guidelines : public testing::Test {
protected:
    static void SetUpTestSuite() { pinFonts(); }

    void SetUp() override {
        section().setHeight(3000);
        setMovesAttachedOnly(false);
    }
    RDReportDefinition& report() { return document_->report(); }
    RDSection& section() { return *report().sections()[0]; }
    void setMovesAttachedOnly(bool on) { section().ownOptions().guidelineSetting = on; }

    RDFieldObject& addField(LONG top) {
        LogicalFont* font = getDefaultObjectFont(*report().getFontCache(), object_font::field);
        auto made = std::make_unique<RDFieldObject>(&section(), &document_->field(u"Orders.Region"), font, 0);
        RDFieldObject& object = *made;
        section().addObject(std::move(made));
        object.setRect({720, top, 2160, top + 300});
        return object;
    }
    static LONG baselineOf(const RDReportObject& object) {
        LONG offset = 0;
        EXPECT_TRUE(object.getBaseline(offset));
        return object.getRect().top + offset;
    }

    CountedPtr<StoredReport> document_ = StoredReport::create();
};

TEST_F(Guidelines, AreFoundByPosition) {
    RDVerticalRulerDefinition ruler;
    for (const LONG position : {300, 100, 0, 100, -50}) ruler.addGuideline(position, false);
    const auto& lines = ruler.guidelines();
    EXPECT_EQ(ruler.getFirst(), lines[4].get());
    EXPECT_EQ(ruler.getLast(), lines[0].get());
    EXPECT_EQ(ruler.findPrevious(300), lines[1].get());
    EXPECT_EQ(ruler.findPrevious(100), lines[2].get());
    EXPECT_EQ(ruler.findPrevious(0), nullptr);
    EXPECT_EQ(ruler.findNext(0), lines[1].get());
    EXPECT_EQ(ruler.getByRank(4), lines[0].get());
    EXPECT_EQ(ruler.getByRank(3), lines[1].get());
    EXPECT_EQ(lines[0]->getSpacing(), 200);
    EXPECT_EQ(lines[2]->getSpacing(), 0);
}

TEST_F(Guidelines, LimitTheLengthsThatTheyReadFromFiles) {
    section().addGuideline(500, false)->fixedExtentAbove = std::numeric_limits<LONG>::max();
    section().setHeight(std::numeric_limits<LONG>::max());
    const CountedPtr<StoredReport> again = document_->savedAndLoaded();
    const RDSection& loaded = *again->report().sections()[0];
    EXPECT_EQ(loaded.getHeight(), maxLength);
    EXPECT_EQ(loaded.verticalRuler()->guidelines()[0]->getExtentAbove(), maxLength);
}

TEST_F(Guidelines, AttachObjectsByTheEdgeThatLiesOnThem) {
    RDFieldObject& field = addField(1000);
    struct Case {
        LONG position;
        HorizontalAnchor anchor;
    };
    for (const Case& c : {Case{720, HorizontalAnchor::left}, Case{1440, HorizontalAnchor::centre},
                          Case{2160, HorizontalAnchor::right}}) {
        RDVerticalGuideline& guideline = *report().addVerticalGuideline(c.position, -1);
        ASSERT_TRUE(field.connectToGuidelineIfAligned(guideline));
        EXPECT_EQ(guideline.connections()[0]->horizontalAnchor(), c.anchor);
    }
    EXPECT_FALSE(field.connectToGuidelineIfAligned(*report().addVerticalGuideline(1000, -1)));

    RDHorizontalGuideline& line = *section().addGuideline(baselineOf(field), false);
    ASSERT_TRUE(field.connectToGuidelineIfAligned(line));
    EXPECT_EQ(field.getBaselineGuideline(), &line);
    field.disconnectGuidelines(false);
    EXPECT_EQ(field.connections().size(), 1u);
    // Deleting the object or the guideline ends the connection between them.
    section().deleteObject(field);
    EXPECT_TRUE(line.connections().empty());
    RDFieldObject& other = addField(1000);
    ASSERT_TRUE(other.connectToGuidelineIfAligned(line));
    section().pruneGuidelines(true);
    EXPECT_TRUE(other.connections().empty());
}

TEST_F(Guidelines, MoveWhatLiesBelow) {
    RDFieldObject& attached = addField(1000);
    RDFieldObject& loose = addField(1500);
    RDHorizontalGuideline& line = *section().addGuideline(baselineOf(attached), false);
    ASSERT_TRUE(attached.connectToGuidelineIfAligned(line));
    const LONG position = line.position();

    RDHorizontalGuideline& top = *section().insertGuidelineAt(0);
    const LONG lineAbove = top.getDefaultAscent();
    EXPECT_GT(lineAbove, 100);
    EXPECT_EQ(top.position(), lineAbove);
    const LONG moved = lineAbove - 1;
    EXPECT_EQ(line.position(), position + moved);
    EXPECT_EQ(attached.getRect().top, 1000 + moved);
    EXPECT_EQ(loose.getRect().top, 1500 + moved);

    setMovesAttachedOnly(true);
    line.setSpacing(line.getSpacing() - moved);
    EXPECT_EQ(attached.getRect().top, 1000);
    EXPECT_EQ(loose.getRect().top, 1500 + moved);
    EXPECT_EQ(section().getHeight(), 3000 - moved);
}

TEST_F(Guidelines, GiveObjectsTheRoomThatTheyNeed) {
    RDHorizontalGuideline& first = *section().addGuideline(400, false);
    RDHorizontalGuideline& second = *section().addGuideline(500, false);
    EXPECT_EQ(second.getLineSpacing(), second.getLineHeight());
    EXPECT_TRUE(second.resizeToRequiredHeight());
    EXPECT_EQ(second.getSpacing(), second.getLineHeight());
    EXPECT_FALSE(second.resizeToRequiredHeight());

    RDFieldObject& field = addField(2000);
    EXPECT_TRUE(first.adjustForObject(field, true));
    EXPECT_EQ(baselineOf(field), 400);
    RDBoxObject box(&section(), {.endSection = &section()});
    EXPECT_FALSE(first.adjustForObject(box, true));

    // If one text has moved down, its guideline follows, and so do the other texts on this guideline.
    RDFieldObject& neighbour = addField(2000);
    EXPECT_TRUE(first.adjustForObject(neighbour, false));
    field.setTop(field.getRect().top + 150);
    const LONG distance = second.position() - first.position();
    EXPECT_EQ(first.alignAttachedObjects(), errors::none);
    EXPECT_EQ(first.position(), 550);
    EXPECT_EQ(second.position() - first.position(), distance);
    EXPECT_EQ(baselineOf(field), 550);
    EXPECT_EQ(baselineOf(neighbour), 550);
}

TEST_F(Guidelines, ComeBackWithTheirObjects) {
    RDFieldObject& field = addField(1000);
    RDHorizontalGuideline& line = *section().addGuideline(baselineOf(field), false);
    line.fixedExtentAbove = 333;
    RDVerticalGuideline& side = *report().addVerticalGuideline(2160, -1);
    ASSERT_TRUE(field.connectToGuidelineIfAligned(line) && field.connectToGuidelineIfAligned(side));

    // Gives the object its name before saving, because loading would do so and change the records.
    field.getName();
    const std::vector<BYTE> saved = document_->saved();
    const CountedPtr<StoredReport> again = StoredReport::loaded(saved);
    const RDSection& loaded = *again->report().sections()[0];
    ASSERT_EQ(loaded.objects().size(), 1u);
    const RDReportObject& object = *loaded.objects()[0];
    ASSERT_EQ(object.connections().size(), 2u);
    ASSERT_TRUE(object.getBaselineGuideline());
    EXPECT_EQ(object.getBaselineGuideline()->position(), line.position());
    EXPECT_EQ(loaded.verticalRuler()->guidelines()[0]->fixedExtentAbove, 333);
    EXPECT_EQ(again->report().horizontalRuler()->guidelines()[0]->connections()[0]->horizontalAnchor(),
              HorizontalAnchor::right);
    EXPECT_EQ(again->saved(), saved);
    // Reads damaged files, which must give an error or a sound report.
    for (std::size_t i = saved.size() / 2; i < saved.size(); ++i) {
        std::vector<BYTE> damaged = saved;
        damaged[i] ^= static_cast<BYTE>(0x81 << i % 8);
        ErrorNumber error;
        StoredReport::loaded(damaged, &error);
    }
}

}  // namespace
}  // namespace varnock
