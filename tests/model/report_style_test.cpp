// The ready-made looks of a report, and how objects change their size with their font.
#include "model/styles/report_style.h"

#include <gmock/gmock.h>

#include "fields/definitions/special_variable_field.h"
#include "foundation/drawing/font_description.h"
#include "model/areas/ruler.h"
#include "model/objects/blob_field_object.h"
#include "model/objects/drawing_object.h"
#include "model/objects/value_room.h"
#include "model/styles/font_resize.h"
#include "support/grouped_report.h"

namespace varnock {
namespace {

using testing::Contains;

constexpr COLORREF black = 0x000000;
constexpr COLORREF navy = 0x800000;
constexpr COLORREF teal = 0x808000;
constexpr COLORREF maroon = 0x000080;
constexpr COLORREF silver = 0xC0C0C0;

class ReportStyles : public testing::Test {
protected:
    void apply(QVReportFormatStyle style) {
        report.reportFormatStyle = static_cast<LONG>(style);
        applyReportStyle(report);
    }
    RDFieldObject* findSpecial(AreaPairKind kind, bool isHeader, QVSpecialVarType type) const {
        RDFieldDefinition* field = nullptr;
        EXPECT_EQ(made.document->fieldsOf().getOrCreateSpecialVarField(type, field), errors::none);
        return made.section(kind, isHeader).findFieldObject(*field);
    }
    RDTextObject* findTotalLabel() const {
        for (const auto& object : made.section(AreaPairKind::report, false).objects()) {
            if (!object->isTextObject()) continue;
            auto* text = static_cast<RDTextObject*>(object.get());
            if (text->getText() == u"Grand Total:") return text;
        }
        return nullptr;
    }
    std::pair<std::size_t, std::size_t> countLinesAndBoxes() const {
        std::vector<RDReportObject*> lines;
        std::vector<RDReportObject*> boxes;
        report.collectLines(lines);
        report.collectBoxes(boxes);
        return {lines.size(), boxes.size()};
    }
    // Returns the heights of all sections, and the kinds and places of all objects.
    std::vector<std::string> layout() const {
        std::vector<std::string> texts;
        for (const RDSection* section : report.sections()) {
            texts.push_back("section " + std::to_string(section->getHeight()));
            for (const auto& object : section->objects()) {
                const RECT rect = object->getRect();
                std::string text = narrow(CString(object->kind().namePrefix));
                for (const LONG number : {rect.left, rect.top, rect.right, rect.bottom}) {
                    text += " " + std::to_string(number);
                }
                texts.push_back(text);
            }
        }
        return texts;
    }

    GroupedReport made;
    RDReportDefinition& report = made.report();
};

TEST_F(ReportStyles, HaveTheirOwnLinesBordersAndColours) {
    made.document->summaryInfo()->setTitle(u"Sales by Region");
    struct Case {
        QVReportFormatStyle style;
        // Lines that are drawn separately. Those below the names of groups are borders here, because these
        // names may grow.
        std::size_t lines;
        std::size_t boxes;
        // The title's border and colours.
        QVLineStyle titleBox;
        COLORREF titleColour;
        COLORREF titleBack;
        // The top and bottom borders of the inner group's total, and of the grand total.
        std::array<QVLineStyle, 2> totalTopBottom;
        std::array<QVLineStyle, 2> grandTopBottom;
        COLORREF totalColour;
        // The bottom border of the label beside the grand total, or empty if the style has no such label.
        std::optional<QVLineStyle> labelBottom;
    };
    using enum QVLineStyle;
    using Style = QVReportFormatStyle;
    constexpr COLORREF clear = RDAdornmentOptions::noBackColor;
    const Case cases[] = {
        {Style::standard, 0, 0, none, black, clear, {single, none}, {none, twofold}, black, twofold},
        {Style::leadingBreak, 5, 0, none, black, clear, {single, none}, {single, twofold}, black, none},
        {Style::trailingBreak, 5, 0, none, black, clear, {single, none}, {none, twofold}, black, {}},
        {Style::table, 5, 1, none, black, clear, {none, none}, {none, none}, black, {}},
        {Style::dropTable, 3, 3, none, black, clear, {none, none}, {none, none}, black, {}},
        {Style::executiveLeadingBreak,
         5,
         0,
         single,
         black,
         clear,
         {single, single},
         {twofold, twofold},
         black,
         twofold},
        {Style::executiveTrailingBreak,
         5,
         0,
         single,
         black,
         clear,
         {single, single},
         {twofold, twofold},
         black,
         {}},
        {Style::shading, 5, 0, none, black, silver, {none, none}, {none, none}, black, none},
        {Style::redBlueBorder, 5, 0, none, navy, clear, {single, none}, {single, twofold}, black, none},
        {Style::maroonTealBox,
         5,
         0,
         single,
         navy,
         clear,
         {single, single},
         {twofold, twofold},
         teal,
         twofold},
        // The standard style removes everything that the styles before it have added.
        {Style::standard, 0, 0, none, black, clear, {single, none}, {none, twofold}, black, twofold}};
    for (const Case& c : cases) {
        SCOPED_TRACE(static_cast<LONG>(c.style));
        apply(c.style);
        EXPECT_EQ(countLinesAndBoxes(), std::pair(c.lines, c.boxes));
        const RDFieldObject* title = findSpecial(AreaPairKind::page, true, QVSpecialVarType::reportTitle);
        ASSERT_TRUE(title);
        EXPECT_EQ(title->getFontColour()->font->size(), 320);
        EXPECT_EQ(title->getFontColour()->colour, c.titleColour);
        EXPECT_EQ(title->getBorderFormat().leftLineStyle, c.titleBox);
        EXPECT_EQ(title->getBorderFormat().backColor, c.titleBack);

        const auto topBottom = [](const RDFieldObject& object) {
            return std::array{object.getBorderFormat().topLineStyle,
                              object.getBorderFormat().bottomLineStyle};
        };
        const RDFieldObject& total =
            *made.section(AreaPairKind::group, false, 1).findFieldObject(made.total(2));
        EXPECT_EQ(topBottom(total), c.totalTopBottom);
        EXPECT_EQ(total.getFontColour()->colour, c.totalColour);
        EXPECT_EQ(total.getFontColour()->font->weight(), boldWeight);
        EXPECT_EQ(topBottom(*made.section(AreaPairKind::report, false).findFieldObject(made.total(0))),
                  c.grandTopBottom);
        const RDTextObject* label = findTotalLabel();
        ASSERT_EQ(label != nullptr, c.labelBottom.has_value());
        if (label) {
            EXPECT_EQ(label->getBorderFormat().bottomLineStyle, *c.labelBottom);
        }
    }
    EXPECT_THAT(made.document->changes, Contains(DWORD{1040}));
}

TEST_F(ReportStyles, LayTheReportOutInColumns) {
    apply(QVReportFormatStyle::leadingBreak);
    RDSection& details = made.section(AreaPairKind::details, true);
    const RDFieldObject& city = *details.findFieldObject(made.document->field(u"Orders.City"));
    const RDFieldObject& amount = *details.findFieldObject(made.document->field(u"Orders.Amount"));
    RDFieldDefinition& cityName = *report.getGroupAreaPair(1)->groupOptions().groupNameField();
    const RDFieldObject* name = made.section(AreaPairKind::group, true, 1).findFieldObject(cityName);
    ASSERT_TRUE(name);
    EXPECT_EQ(name->getPosition().x, city.getPosition().x);
    EXPECT_EQ(name->getRect().right, amount.getRect().right);
    for (const auto& object : made.section(AreaPairKind::page, true).objects()) {
        if (!object->isTextObject() || static_cast<RDTextObject&>(*object).getText() != u"Amount") continue;
        EXPECT_EQ(object->getPosition().x, amount.getPosition().x);
        EXPECT_EQ(static_cast<RDTextObject&>(*object).getHorAlignment(), QVAlignment::right);
    }
    const RDFieldObject* number = findSpecial(AreaPairKind::page, false, QVSpecialVarType::pageNumber);
    ASSERT_TRUE(number);
    EXPECT_EQ(number->getRect().right, amount.getRect().right);
    EXPECT_EQ(report.horizontalRuler()->guidelines().size(), 4u);
    // The report header is hidden because it is empty.
    EXPECT_FALSE(made.section(AreaPairKind::report, true).getOptions().visible);
    // The lines across the page are the widest objects, and end 60 twips behind the last column.
    EXPECT_EQ(getWidestSectionContent(report), amount.getRect().right + 60);

    for (const RDSection* section : report.sections()) {
        EXPECT_LE(section->getRequiredHeight(false), section->getHeight());
    }
}

TEST_F(ReportStyles, MoveNothingWhenAppliedAgain) {
    made.document->summaryInfo()->setTitle(u"Sales by Region");
    made.addText(made.section(AreaPairKind::page, false), u"Confidential", {0, 0, 1000, 220});
    std::map<LONG, std::vector<std::string>> settled;
    for (const bool isFirst : {true, false}) {
        for (LONG style = 0; style < 10; ++style) {
            for (int times = 0; times < 2; ++times) {
                apply(static_cast<QVReportFormatStyle>(style));
                if (isFirst && times == 0) settled[style] = layout();
                ASSERT_THAT(layout(), testing::UnorderedElementsAreArray(settled[style])) << style;
            }
        }
    }
}

TEST_F(ReportStyles, KeepTitleDateHeadingsAndLinesApart) {
    made.document->summaryInfo()->setTitle(u"Sales of every region and city");
    // Adds a title that a user has typed in a larger font, above the headings.
    const RDSection& header = made.section(AreaPairKind::page, true);
    FontDescription large;
    large.mask = fontGroup::size;
    large.size = 280;
    applyFontAndColour(made.addText(made.section(AreaPairKind::page, true), u"Leeds", {0, 0, 3000, 220}),
                       large, black);
    for (LONG style = 0; style < 10; ++style) {
        SCOPED_TRACE(style);
        apply(static_cast<QVReportFormatStyle>(style));
        const RDFieldObject* title = findSpecial(AreaPairKind::page, true, QVSpecialVarType::reportTitle);
        const RDFieldObject* date = findSpecial(AreaPairKind::page, true, QVSpecialVarType::printDate);
        ASSERT_TRUE(title && date);
        EXPECT_LE(title->getBorderRect().bottom, date->getRect().top);
        EXPECT_GE(title->getWidth(), 4500);
        EXPECT_GE(date->getWidth(), widthOfUsualValues(*date, ValueType::date, 0));
        for (const auto& object : header.objects()) {
            EXPECT_TRUE(!object->isTextObject() || object->getRect().top >= date->getRect().bottom);
            if (!object->isDrawingObject()) continue;
            const LONG y = object->getPosition().y;
            for (const auto& words : header.objects())
                EXPECT_TRUE(words->isDrawingObject() || y <= words->getRect().top ||
                            y >= words->getRect().bottom)
                    << y;
        }
    }
}

TEST_F(ReportStyles, KeepALongTitleWholeOnThePage) {
    const CString title = u"Deliveries and payments by region and customer, January to June 2026";
    for (const CString& words : {title, title + u", " + title}) {
        made.document->summaryInfo()->setTitle(words);
        for (LONG style = 0; style < 10; ++style) {
            apply(static_cast<QVReportFormatStyle>(style));
            const RDFieldObject* shown = findSpecial(AreaPairKind::page, true, QVSpecialVarType::reportTitle);
            ASSERT_TRUE(shown);
            EXPECT_GE(shown->getWidth(), widthOfWords(*shown, words)) << style;
            EXPECT_LE(shown->getBorderRect().right, shown->getSection()->getWidth()) << style;
        }
    }
}

TEST_F(ReportStyles, KeepHeadingsFromTheTopOfThePageOverWholeValues) {
    RDSection& header = made.section(AreaPairKind::page, true);
    for (const auto& object : header.objects()) {
        const RECT rect = object->getRect();
        object->setRect({rect.left, 0, rect.right, rect.bottom - rect.top});
    }
    apply(QVReportFormatStyle::standard);
    const RDFieldObject* printed = findSpecial(AreaPairKind::page, true, QVSpecialVarType::printDate);
    ASSERT_TRUE(printed);
    for (const auto& object : header.objects()) {
        if (!object->isTextObject()) continue;
        const CString& heading = static_cast<RDTextObject&>(*object).getText();
        const RDFieldObject* values = made.section(AreaPairKind::details, true)
                                          .findFieldObject(made.document->field(u"Orders." + heading));
        ASSERT_TRUE(values);
        EXPECT_EQ(object->getPosition().x, values->getPosition().x);
        EXPECT_GE(object->getPosition().y, printed->getRect().bottom);
        EXPECT_TRUE(heading != u"Date" ||
                    values->getWidth() >= widthOfUsualValues(*values, ValueType::date, 0));
    }
}

TEST_F(ReportStyles, KeepTotalsAndTheirLabelWholeOnAFullPage) {
    constexpr LONG numberWidth = 1300;
    for (const RDSection* section : report.sections()) {
        for (const auto& object : section->objects()) object->setLeft(object->getPosition().x + 1000);
    }
    RDSection& details = made.section(AreaPairKind::details, true);
    const auto addNarrow = [&](LONG x) -> const RDFieldObject& {
        return made.addField(details, made.document->field(u"Orders.Amount"), {x, 0, x + 400, 220});
    };
    const RDFieldObject& narrow = addNarrow(0);
    addNarrow(500);
    for (LONG x = 6000; x < 9000; x += 1000)
        made.addField(details, made.document->field(u"Orders.City"), {x, 0, x + 900, 220});
    RDFieldObject& total = *made.section(AreaPairKind::report, false).findFieldObject(made.total(0));
    total.setWidth(numberWidth);
    for (int times = 0; times < 3; ++times) {
        apply(QVReportFormatStyle::standard);
        EXPECT_GE(total.getWidth(), numberWidth);
        const RDTextObject* label = findTotalLabel();
        ASSERT_TRUE(label);
        EXPECT_EQ(label->getPosition().x, narrow.getPosition().x);
        EXPECT_LT(narrow.getWidth(), widthOfWords(*label));
        EXPECT_GE(label->getWidth(), widthOfWords(*label));
        EXPECT_LE(details.getObjectsRight(), report.page().getPrintableSize().cx);
    }
    // The double frame of the label stays on the page, too.
    apply(QVReportFormatStyle::maroonTealBox);
    EXPECT_GE(findTotalLabel()->getBorderRect().left, 0);
}

TEST_F(ReportStyles, PutTheLabelOfTotalsBeforeTheFirstTotal) {
    RDSection& footer = made.section(AreaPairKind::report, false);
    const RDFieldObject& count = made.addField(footer, made.total(0), {0, 0, 600, 220});
    const RDTextObject& unit = made.addText(footer, u"orders", {700, 0, 1500, 220});
    for (const auto style : {QVReportFormatStyle::standard, QVReportFormatStyle::maroonTealBox}) {
        apply(style);
        const RDTextObject* const label = findTotalLabel();
        ASSERT_TRUE(label);
        EXPECT_LT(label->getRect().right, count.getPosition().x);
        EXPECT_LT(count.getRect().right, unit.getPosition().x);
    }
}

TEST_F(ReportStyles, DropATitleThatTheDocumentLost) {
    made.document->summaryInfo()->setTitle(u"Sales");
    apply(QVReportFormatStyle::table);
    const RDFieldObject* title = findSpecial(AreaPairKind::page, true, QVSpecialVarType::reportTitle);
    ASSERT_TRUE(title);
    EXPECT_EQ(title->getObjectFormat().horAlignment, QVAlignment::centred);
    made.document->summaryInfo()->setTitle({});
    apply(QVReportFormatStyle::table);
    EXPECT_FALSE(findSpecial(AreaPairKind::page, true, QVSpecialVarType::reportTitle));
}

TEST_F(ReportStyles, LeaveLabelsAsTheyAre) {
    RDSection& details = made.section(AreaPairKind::details, true);
    report.insertObject(
        std::make_unique<RDLineObject>(&details, DrawingShape{.endSection = &details, .end = {900, 0}}),
        details, {0, 0, 900, 0});
    report.reportKind = ReportKind::label;
    made.document->changes.clear();
    apply(QVReportFormatStyle::shading);
    EXPECT_EQ(countLinesAndBoxes(), std::pair(std::size_t{1}, std::size_t{0}));
    EXPECT_FALSE(findTotalLabel());
    EXPECT_THAT(made.document->changes, Contains(DWORD{1040}));
}

TEST_F(ReportStyles, ObjectsKeepTheirTextInAnotherFont) {
    RDSection& details = made.section(AreaPairKind::details, true);
    LogicalFont& usual = *made.font(object_font::field);
    FontDescription large;
    large.mask = fontGroup::size;
    large.size = 400;
    LogicalFont& font = *report.getFontCache()->getFontForFontRecord(large, usual);
    const auto lineOf = [](const LogicalFont& one) {
        return one.ascent() + one.descent() + one.externalLeading();
    };
    const LONG line = lineOf(font);
    const LONG wider = 1000 * font.averageWidth() / usual.averageWidth();

    struct Case {
        const char16_t* field;  // null for a text object
        bool canGrow;
        WORD rotation;
        SIZE before;
        SIZE after;
    };
    const LONG lines3 = 3 * lineOf(usual);
    const Case cases[] = {{u"Amount", false, 0, {1000, 220}, {wider, line}},
                          {u"Amount", true, 0, {1000, lines3}, {wider, 3 * line}},
                          {u"Amount", true, 0, {1000, 10}, {wider, line}},
                          {u"Amount", false, 90, {220, 1000}, {line, wider}},
                          {u"Region", false, 0, {1000, 220}, {1000, 220}},
                          {nullptr, false, 0, {1000, 220}, {1000, 220}},
                          {nullptr, true, 0, {1000, 220}, {1000, 220}}};
    for (const Case& c : cases) {
        const RECT rect{50, 60, 50 + c.before.cx, 60 + c.before.cy};
        RDReportObject& object =
            c.field ? static_cast<RDReportObject&>(
                          made.addField(details, made.document->field(u"Orders." + CString(c.field)), rect))
                    : made.addText(details, u"Text", rect);
        RDReportObjectFormat format(object.getObjectFormat());
        format.canGrow = c.canGrow;
        format.rotation = c.rotation;
        ASSERT_EQ(object.setObjectFormat(format), errors::none);
        EXPECT_TRUE(applyFontAndColour(object, large, maroon));
        EXPECT_EQ(object.getPosition(), (POINT{50, 60}));
        EXPECT_EQ(object.getSize().cx, c.after.cx)
            << narrow(CString(c.field ? c.field : u"text")) << c.rotation;
        EXPECT_EQ(object.getSize().cy, c.after.cy)
            << narrow(CString(c.field ? c.field : u"text")) << c.rotation;
    }
}

TEST_F(ReportStyles, IndentInnerGroupsWhateverTheOrderOfTheirColumns) {
    const RDSection& details = made.section(AreaPairKind::details, true);
    details.findFieldObject(made.document->field(u"Orders.Region"))->setLeft(1200);
    details.findFieldObject(made.document->field(u"Orders.City"))->setLeft(0);
    for (const auto style : {QVReportFormatStyle::standard, QVReportFormatStyle::maroonTealBox}) {
        apply(style);
        for (const bool isHeader : {true, false}) {
            LONG before = -1;
            for (WORD group = 0; group < 2; ++group) {
                RDFieldDefinition& name = *report.getGroupAreaPair(group)->groupOptions().groupNameField();
                const RDFieldObject* shown =
                    made.section(AreaPairKind::group, isHeader, group).findFieldObject(name);
                ASSERT_TRUE(shown);
                EXPECT_LT(before, shown->getPosition().x);
                before = shown->getPosition().x;
            }
        }
    }
}

TEST_F(ReportStyles, TableLinesRunBehindWideObjects) {
    RDSection& details = made.section(AreaPairKind::details, true);
    RDReportObject& photograph = report.insertObject(
        std::make_unique<RDBlobFieldObject>(&details, &made.document->field(u"Orders.Region")), details,
        {0, 300, 4000, 900});
    RDSection& footer = made.section(AreaPairKind::group, false);
    RDReportObject& below = report.insertObject(
        std::make_unique<RDBlobFieldObject>(&footer, &made.document->field(u"Orders.Region")), footer,
        {9000, 0, 10000, 900});
    apply(QVReportFormatStyle::leadingBreak);
    EXPECT_EQ(photograph.getBorderFormat().backColor, RDAdornmentOptions::noBackColor);
    EXPECT_EQ(below.getPosition().y, 0);
    apply(QVReportFormatStyle::table);
    EXPECT_EQ(photograph.getBorderFormat().backColor, white);
    // The line below each record extends into the next section, so that section's objects move down.
    const LONG top = below.getPosition().y;
    EXPECT_GT(top, 0);
    apply(QVReportFormatStyle::table);
    EXPECT_EQ(below.getPosition().y, top);
}

TEST_F(ReportStyles, TheLineOfThePageFooterIsWholeAboveALogo) {
    RDSection& footer = made.section(AreaPairKind::page, false);
    const RDReportObject& logo = report.insertObject(
        std::make_unique<RDBlobFieldObject>(&footer, &made.document->field(u"Orders.Region")), footer,
        {3000, 0, 4000, 300});
    for (LONG style = 0; style < 10; ++style) {
        apply(static_cast<QVReportFormatStyle>(style));
        for (const auto& object : footer.objects())
            EXPECT_TRUE(!object->isDrawingObject() || object->getPosition().y + 20 <= logo.getPosition().y)
                << style;
        std::vector<RDReportObject*> boxes;
        report.collectBoxes(boxes);
        for (const RDReportObject* box : boxes) {
            const auto& frame = static_cast<const RDDrawingObject&>(*box);
            EXPECT_TRUE(frame.endSection() != &footer || frame.endPoint().y <= logo.getPosition().y) << style;
        }
        const LONG height = footer.getHeight();
        apply(static_cast<QVReportFormatStyle>(style));
        EXPECT_EQ(footer.getHeight(), height) << style;
    }
}

TEST_F(ReportStyles, ATableWithoutHeadingsBeginsBelowTheDate) {
    RDSection& header = made.section(AreaPairKind::page, true);
    while (!header.objects().empty()) report.deleteObject(*header.objects().back(), true);
    apply(QVReportFormatStyle::table);
    std::vector<RDReportObject*> boxes;
    report.collectBoxes(boxes);
    ASSERT_FALSE(boxes.empty());
    EXPECT_GE(boxes.front()->getPosition().y,
              findSpecial(AreaPairKind::page, true, QVSpecialVarType::printDate)->getRect().bottom);
}

}  // namespace
}  // namespace varnock
