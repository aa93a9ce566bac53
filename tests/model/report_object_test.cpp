// The common features of all report objects, shown with lines and boxes: places, formats, names, links, and
// how objects are saved.
#include "model/objects/report_object.h"

#include "fields/format_component.h"
#include "model/objects/drawing_object.h"
#include "model/objects/field_object.h"
#include "model/objects/link_formulas.h"
#include "model/report/host_ids.h"
#include "support/stored_report.h"

namespace varnock {
namespace {

// The document owns the report, and the sections own the objects added to them. The helpers take a
// reference before the unique_ptr is moved into the section; it stays valid because the object
// itself doesn't move.
class ReportObjects : public testing::Test {
protected:
    RDSection& section(std::size_t index) { return *report().sections()[index]; }
    RDReportDefinition& report() { return document_->report(); }

    // A shape without an end section gets the section of the box itself, so a test can leave it
    // out. addLine passes its shape on unchanged, so lines have to name theirs.
    RDBoxObject& addBox(RDSection& place, const DrawingShape& shape = {}) {
        DrawingShape inPlace = shape;
        if (!inPlace.endSection) inPlace.endSection = &place;
        auto made = std::make_unique<RDBoxObject>(&place, inPlace);
        RDBoxObject& box = *made;
        place.addObject(std::move(made));
        return box;
    }
    RDLineObject& addLine(RDSection& place, const DrawingShape& shape) {
        auto made = std::make_unique<RDLineObject>(&place, shape);
        RDLineObject& line = *made;
        place.addObject(std::move(made));
        return line;
    }
    RDFieldObject& addField(RDSection& place, const CString& name) {
        auto made = std::make_unique<RDFieldObject>(&place, &document_->field(name), nullptr, 0);
        RDFieldObject& object = *made;
        place.addObject(std::move(made));
        return object;
    }
    // Saves the object, and returns a copy that is read from its record.
    std::unique_ptr<RDReportObject> copyOf(const RDReportObject& object) {
        // Writing leaves the stream at its end, so it is rewound before the record is read. The
        // copy belongs to the caller and is not added to the section, and finishReading() hasn't
        // run on it yet.
        TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
        EXPECT_EQ(object.save(stream), errors::none);
        EXPECT_EQ(stream.rewind(), errors::none);
        std::unique_ptr<RDReportObject> copy;
        EXPECT_EQ(RDReportObject::readObject(stream, *object.getSection(), copy), errors::none);
        return copy;
    }

    CountedPtr<StoredReport> document_ = StoredReport::create();
};

TEST_F(ReportObjects, DropWhatAHostSetsWhileFormatting) {
    RDBoxObject& box = addBox(section(0));
    box.setRect({100, 200, 1100, 400});
    // Until endFormatEvent() setters change a temporary state, which then stays in effect until
    // resume(). The width of 500 and the top of 50 turn {100, 200, 1100, 400} into {100, 50, 600,
    // 250}: right and bottom follow, so the height is still 200.
    section(0).beginFormatEvent();
    box.setWidth(500);
    box.setTop(50);
    RDAdornmentType border;
    border.lineWidth = 77;
    EXPECT_EQ(box.setBorderFormat(border), errors::none);
    EXPECT_TRUE(box.hasTemporaryState());
    section(0).endFormatEvent();
    EXPECT_EQ(box.getRect(), (RECT{100, 50, 600, 250}));
    EXPECT_EQ(box.getBorderFormat().lineWidth, 77);
    // After the event, callers change the stored height again, but the host's height stays in effect.
    box.setHeight(300);
    // The temporary place holds the whole rectangle, so its height counts although the event set
    // just the width and the top. After resume() the stored height of 300 gives a bottom of 200 +
    // 300 = 500.
    EXPECT_EQ(box.getHeight(), 200);
    section(0).resume();
    EXPECT_EQ(box.getRect(), (RECT{100, 200, 1100, 500}));
    EXPECT_EQ(box.getBorderFormat().lineWidth, 20);
    EXPECT_FALSE(box.hasTemporaryState());
}

TEST_F(ReportObjects, FindOutTheKindOfTheirHyperlinkWhenRead) {
    struct Case {
        const char16_t* text;
        // Null in the first place means no link formulas at all; an empty text there still makes
        // the object, with the first link empty.
        const char16_t* links[3];
        LONG type;
    };
    const Case cases[] = {{u"", {}, 6},
                          {u"http://varnock", {}, 0},
                          {u"mailto:a", {}, 1},
                          {u"HTTP://varnock", {}, 2},
                          {u"http://varnock", {u"", u"plain", u""}, 7},
                          {u"", {u"a", u"b", u""}, 8},
                          {u"", {u"a", u"", u"c"}, 6}};  // without the second text, no link is saved
    for (const Case& c : cases) {
        RDBoxObject& box = addBox(section(0));
        RDReportObjectFormat format;
        format.hyperlinkText = c.text;
        EXPECT_EQ(box.setObjectFormat(format), errors::none);
        if (c.links[0]) {
            auto links = std::make_unique<RDObjectLinkFormulas>(&box);
            for (std::size_t i = 0; i < 3; ++i) links->setText(i, c.links[i]);
            box.setLinkFormulas(std::move(links));
        }
        const auto copy = copyOf(box);
        ASSERT_TRUE(copy);
        EXPECT_EQ(copy->getObjectFormat().hyperlinkSetting, c.type) << narrow(c.text);
    }
}

TEST_F(ReportObjects, ReadLinksAsFormulasWhereTheyLookLikeThem) {
    RDBoxObject& box = addBox(section(0));
    RDObjectLinkFormulas links(&box);
    links.setText(0, u"{Orders.Region}");
    RDFormulaFieldDefinition* const formula = links.formula(0);
    ASSERT_TRUE(formula);
    // The same text again must keep the formula that is there, so pointers to it stay valid.
    links.setText(0, u"{Orders.Region}");
    EXPECT_EQ(links.formula(0), formula);
    links.setText(1, u"\"a\" & \"b\"");
    EXPECT_TRUE(links.formula(1));
    // A text that looks like a formula but doesn't compile, here for lack of the field, gives no
    // formula. It is kept as text, so nothing that was entered is lost.
    links.setText(2, u"{Orders.Missing}");
    EXPECT_FALSE(links.formula(2));
    EXPECT_EQ(links.text(2), u"{Orders.Missing}");
    links.setText(0, u"Region");
    EXPECT_FALSE(links.formula(0));
    links.recompile();
    EXPECT_TRUE(links.formula(1));
}

TEST_F(ReportObjects, AreNamedInFormattedOutput) {
    RDReportObject& line = addLine(section(0), {.endSection = &section(0), .end = {100, 0}});
    RDReportObject& field = addField(section(0), u"Orders.Region");
    line.assignDefaultTagName();
    field.assignDefaultTagName();
    EXPECT_EQ(line.tag().name(), u"UnknownObject");
    EXPECT_EQ(field.tag().name(), u"FormattedField");
    EXPECT_TRUE(line.tag().output);
    EXPECT_FALSE(field.tag().output);

    report().names().settings.descriptive = true;
    RDReportObject& again = addField(section(0), u"Orders.Region");
    // The order matters: field comes before again, so it gets the bare name and again, which shows
    // the same field, gets "_1". The default names given above are replaced in the process.
    for (RDReportObject* object : {&line, &field, &again}) object->assignDefaultTagName();
    EXPECT_EQ(line.tag().name(), u"Line");
    EXPECT_EQ(field.tag().name(), u"Orders.Region");
    EXPECT_EQ(again.tag().name(), u"Orders.Region_1");
}

TEST_F(ReportObjects, AreNotReadFromRecordsOfOtherKinds) {
    // The object must stay null after an error, so callers can't go on with half of one. For 170
    // any error will do, for 174 it must be notSupported.
    const auto errorOf = [&](WORD tag) {
        TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
        EXPECT_EQ(saveRecord(stream, {.tag = tag}, [](RecordFields& record) { record.spare32(); }),
                  errors::none);
        EXPECT_EQ(stream.rewind(), errors::none);
        std::unique_ptr<RDReportObject> object;
        const ErrorNumber error = RDReportObject::readObject(stream, section(0), object);
        EXPECT_FALSE(object);
        return error;
    };
    EXPECT_EQ(errorOf(174), errors::notSupported);
    EXPECT_NE(errorOf(170), errors::none);

    // A record of another kind is refused where the place of an object is expected.
    TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
    EXPECT_EQ(saveRecord(stream, {.tag = 191}, [](RecordFields& record) { record.spare32(); }), errors::none);
    EXPECT_EQ(stream.rewind(), errors::none);
    std::unique_ptr<RDContainerRef> container;
    EXPECT_EQ(RDContainerRef::read(stream, container), errors::notSupported);
}

TEST_F(ReportObjects, MoveWithTheGridThatContainsThem) {
    // The grid is held here and not added to the section, so the test can destroy it while the
    // element lives on.
    auto grid = std::make_unique<RDBoxObject>(&section(0), DrawingShape{.start = {100, 200}});
    RDBoxObject element;
    element.setContainerRef(std::make_unique<RDGridObjectContainerRef>(grid.get(), POINT{10, 20}));
    EXPECT_EQ(element.getSection(), &section(0));
    EXPECT_TRUE(element.isInGrid());
    grid->setTop(500);
    // The place follows the grid: 100 + 10 across and, now that the grid has moved to 500, 500 +
    // 20 down.
    EXPECT_EQ(element.getPosition(), (POINT{110, 520}));
    grid.reset();
    // With the grid gone only the offset remains. The reference must notice that the grid is
    // destroyed instead of using its pointer.
    EXPECT_EQ(element.getPosition(), (POINT{10, 20}));

    element.setContainerRef(std::make_unique<RDTextContainerRef>());
    TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
    EXPECT_EQ(element.save(stream), errors::notImplemented);
}

TEST_F(ReportObjects, AreExchangedWithComponents) {
    const FormatComponent component;
    const CountedPtr<OutsidePlacedObject> outside(new OutsidePlacedObject);
    RDBoxObject& box = addBox(section(0), {.lineStyle = QVLineStyle::dashed});
    box.setRect({100, 200, 1100, 500});
    section(0).beginFormatEvent();
    // This width is temporary, so the export must give the stored one: 1100 - 100 = 1000.
    box.setWidth(7);
    EXPECT_EQ(box.exportToExchange(outside.get()), S_OK);
    section(0).resume();
    // Left and Top are 0 although the box is at {100, 200}: the size goes out, the place doesn't.
    EXPECT_EQ(outside->calls, "Left=0 Top=0 Width=1000 Height=300 Border=object Format=object ");

    RDBoxObject& other = addBox(section(0));
    EXPECT_EQ(other.importFromExchange(outside.get(), false), S_OK);
    EXPECT_EQ(other.getSize(), (SIZE{1000, 300}));
    EXPECT_EQ(other.getBorderFormat().leftLineStyle, QVLineStyle::dashed);
    EXPECT_EQ(other.importFromExchange(nullptr, false), E_INVALIDARG);
    CString text;
    EXPECT_EQ(box.writeExchangeDescription(text), errors::notSupported);
}

TEST_F(ReportObjects, AreKnownToHostsByTheirClass) {
    CLSID id{};
    EXPECT_TRUE(section(0).getCoclassId(id));
    EXPECT_EQ(id, host_id::sectionClass);
    EXPECT_TRUE(addBox(section(0)).getCoclassId(id));
    EXPECT_EQ(id, host_id::boxObjectClass);
}

// --- Lines and boxes

TEST_F(ReportObjects, LinesKeepTheirStyleOnOneSide) {
    const DrawingShape across{.start = {100, 200}, .endSection = &section(0), .end = {3000, 200}};
    // The ends of this line differ in both x and y. It counts as vertical all the same, because y
    // differs, and its style then goes to the left side instead of the top.
    DrawingShape down = across;
    down.end.y = 900;
    down.lineStyle = QVLineStyle::dashed;
    const RDLineObject& horizontal = addLine(section(0), across);
    const RDLineObject& vertical = addLine(section(0), down);
    EXPECT_TRUE(horizontal.isHorizontal());
    EXPECT_EQ(horizontal.getBorderFormat().topLineStyle, QVLineStyle::single);
    EXPECT_FALSE(vertical.isHorizontal());
    EXPECT_EQ(vertical.getBorderFormat().leftLineStyle, QVLineStyle::dashed);
    EXPECT_EQ(vertical.getLineStyle(), QVLineStyle::dashed);
}

TEST_F(ReportObjects, LinesAndBoxesEndInSoundPlacesWhenRead) {
    RDSection& first = section(0);
    RDSection& second = section(1);
    first.setHeight(1000);
    second.setHeight(1000);
    struct Case {
        bool isLine;
        DrawingShape shape;
        POINT changedEnd;  // set after the object is made, as if its record were damaged
        POINT start;
        POINT end;
        RDSection* endSection;
    };
    // A line keeps its direction: in the first row {700, 300} becomes {500, 300} and, lying above
    // the start at 800, changes places with it. An end at 5000 is cut to the section height of
    // 1000. In the fourth row the box swaps x but not y, because 1000 and 500 are heights in
    // different sections; in the last, with one section, y is swapped.
    const Case cases[] = {
        {true, {{500, 800}, &first, {500, 900}}, {700, 300}, {500, 300}, {500, 800}, &first},
        {true, {{500, 100}, &second, {500, 200}}, {500, 5000}, {500, 100}, {500, 1000}, &second},
        {true, {{500, 100}, &first, {900, 100}}, {200, 700}, {200, 100}, {500, 100}, &first},
        {false, {{500, 2000}, &second, {100, 500}}, {100, 500}, {100, 1000}, {500, 500}, &second},
        {false, {{500, 800}, &first, {900, 100}}, {900, 100}, {500, 100}, {900, 800}, &first}};
    for (const Case& c : cases) {
        RDDrawingObject& drawn = c.isLine ? static_cast<RDDrawingObject&>(addLine(first, c.shape))
                                          : static_cast<RDDrawingObject&>(addBox(first, c.shape));
        drawn.setEndPoint(c.changedEnd);
        const auto copy = copyOf(drawn);
        ASSERT_TRUE(copy);
        auto& read = static_cast<RDDrawingObject&>(*copy);
        // Reading leaves the end section open; finishReading() finds it and corrects the points,
        // so the place is sound only after that call.
        EXPECT_FALSE(read.endSection());
        EXPECT_EQ(read.finishReading(), errors::none);
        EXPECT_EQ(read.getPosition(), c.start);
        EXPECT_EQ(read.endPoint(), c.end);
        EXPECT_EQ(read.endSection(), c.endSection);
    }
}

TEST_F(ReportObjects, AreWrittenIntoPagesWithTheirVisiblePart) {
    RDBoxObject& box = addBox(section(0));
    // Only the part from 0 down is written: the height of 300 loses the 100 above the section and
    // becomes 200.
    box.setRect({50, -100, 450, 200});
    TslvStream stream(std::make_unique<CZMemoryFile>(), formatPageVersion);
    ASSERT_EQ(box.writeGeometry(stream), errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);
    EXPECT_EQ(loadRecord(stream, {.tag = 44, .version = formatPageVersion},
                         [](RecordFields& record) {
                             RECT place;
                             RECT other;
                             BYTE flag = 0;
                             CString name;
                             record.packed31(place.left);
                             record.packed31(place.top);
                             // The pair holds width and height rather than right and bottom: 450 -
                             // 50 = 400.
                             record.packedPair(place.right, place.bottom);
                             record.packedRect(other);
                             record.int8(flag);
                             record.string(name);
                             EXPECT_EQ(place, (RECT{50, 0, 400, 200}));
                             EXPECT_EQ(flag, 1);
                             EXPECT_EQ(name, u"Box1");
                         }),
              errors::none);
}

}  // namespace
}  // namespace varnock
