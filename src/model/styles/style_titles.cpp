// Title, print date and page number, and the label in front of the grand totals.
#include <algorithm>
#include <array>

#include "fields/definitions/special_variable_field.h"
#include "foundation/document/summary_info.h"
#include "foundation/drawing/font_description.h"
#include "foundation/text/message_texts.h"
#include "model/areas/shown_width.h"
#include "model/objects/field_object.h"
#include "model/objects/value_room.h"
#include "model/styles/column_needs.h"
#include "model/styles/font_resize.h"
#include "model/styles/style_placement.h"
#include "model/styles/style_steps.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

using namespace style_colour;

constexpr LONG grandTotalLabel = 16946;
constexpr DWORD titleSize = 320, minTitleSize = 160;

struct HeadingLook {
    QVLineStyle box = QVLineStyle::none;
    QVLineStyle bottom = QVLineStyle::none;
    COLORREF lineColour = black;
    bool dropShadow = false;
    COLORREF backColour = RDAdornmentOptions::noBackColor;
    COLORREF textColour = black;
};

// Indexed by style. Unknown styles look like the first.
constexpr std::array<HeadingLook, 10> titleLooks{
    {{},
     {},
     {},
     {},
     {},
     {.box = QVLineStyle::single, .dropShadow = true},
     {.box = QVLineStyle::single, .dropShadow = true},
     {.lineColour = grey, .dropShadow = true, .backColour = silver},
     {.textColour = navy},
     {.box = QVLineStyle::single, .lineColour = teal, .dropShadow = true, .textColour = navy}}};
constexpr std::array<HeadingLook, 10> totalLooks{
    {{.bottom = QVLineStyle::twofold},
     {},
     {},
     {},
     {},
     {.box = QVLineStyle::twofold, .dropShadow = true},
     {},
     {.lineColour = grey, .dropShadow = true, .backColour = silver},
     {.textColour = navy},
     {.box = QVLineStyle::twofold, .lineColour = maroon, .dropShadow = true, .textColour = navy}}};

const HeadingLook& lookOf(const std::array<HeadingLook, 10>& looks, QVReportFormatStyle style) {
    const auto index = static_cast<std::size_t>(style);
    return looks[index < looks.size() ? index : 0];
}

void applyLook(RDReportObject& object, const HeadingLook& look, const FontDescription& font) {
    applyFontAndColour(object, font, look.textColour);
    RDAdornmentType border;
    border.setAllLineStyles(look.box);
    if (look.bottom != QVLineStyle::none) border.bottomLineStyle = look.bottom;
    border.borderColor = look.lineColour;
    border.backColor = look.backColour;
    border.dropShadow = look.dropShadow;
    object.applyBorder(border).ignore();
}

void setAlignment(const StylePass& pass, RDReportObject& object) {
    RDReportObjectFormat format(object.getObjectFormat());
    format.horAlignment = pass.isTable() ? QVAlignment::centred : QVAlignment::standard;
    object.setObjectFormat(format).ignore();
}

RDFieldObject* findSpecialField(const RDSection& section, QVSpecialVarType type) {
    const auto found = std::ranges::find_if(section.objects(), [type](const auto& object) {
        const RDFieldDefinition* field = object->isFieldObject() ? object->getFieldDefinition() : nullptr;
        return field && field->getSpecialVarType() == type;
    });
    return found == section.objects().end() ? nullptr : static_cast<RDFieldObject*>(found->get());
}

// Places the field at the left end of the guideline. Creates it if it is missing.
RDFieldObject* placeSpecialField(const StylePass& pass, RDSection& section, RDHorizontalGuideline& guideline,
                                 QVSpecialVarType type) {
    if (RDFieldObject* object = findSpecialField(section, type)) {
        attachToGuideline(*object, guideline);
        object->setLeft(0);
        return object;
    }
    RDFieldDefinition* field = nullptr;
    RDFieldManager& fields = *pass.report.getFieldManager();
    if (fields.getOrCreateSpecialVarField(type, field)) return nullptr;
    RDFieldObject* const made = makeFieldObject(*field, section, guideline, 0);
    if (made && type == QVSpecialVarType::printDate)
        made->setWidth(std::max(made->getWidth(), widthOfUsualValues(*made, field->valueType(), 0)));
    return made;
}

CString documentTitle(const RDReportDefinition& report) {
    const CZSummaryInfo* summary = report.document() ? report.document()->summaryInfo() : nullptr;
    return summary ? summary->getTitle() : CString();
}

// Makes the field as wide as the title.
void fitToWords(RDReportDefinition& report, RDFieldObject& object, const CString& title) {
    Printer* printer = report.page().printer();
    LogicalFont* font = object.getFontColour()->font.get();
    if (!printer || !font || !printer->getDrawContext().selectFont(font)) return;
    const SIZE size = printer->getDrawContext().getTextExtent(title + u" ");
    const POINT position = object.getPosition();
    report.setObjectRect(object, {position.x, position.y, position.x + size.cx, position.y + size.cy})
        .ignore();
}

// Reduces the font size of long titles, because a second line would cover the date.
void fitToTitle(RDReportDefinition& report, RDFieldObject& object, const CString& title) {
    FontDescription font = headingFont();
    font.mask |= fontGroup::size;
    font.size = titleSize;
    applyFontAndColour(object, font);
    fitToWords(report, object, title);
    while (object.getBorderRect().width() > shownWidthOf(*object.getSection()) && font.size > minTitleSize) {
        font.size -= FontStyle::twipsPerPoint;
        applyFontAndColour(object, font);
        fitToWords(report, object, title);
    }
}

RDFieldObject* styleTitle(const StylePass& pass, RDSection& header, RDHorizontalGuideline& guideline) {
    const CString title = documentTitle(pass.report);
    if (title.empty()) {
        if (RDFieldObject* object = findSpecialField(header, QVSpecialVarType::reportTitle)) {
            pass.report.deleteObject(*object, true);
        }
        return nullptr;
    }
    RDFieldObject* object = placeSpecialField(pass, header, guideline, QVSpecialVarType::reportTitle);
    if (!object) return nullptr;
    applyLook(*object, lookOf(titleLooks, pass.style), headingFont());
    setAlignment(pass, *object);
    fitToTitle(pass.report, *object, title);
    return object;
}

// Reserves two lines above all column headings, for the title and the date. Beside the headings, they would
// be treated as headings of columns.
void makeRoomForTitles(RDSection& header) {
    ensureGuidelines(header, 4);
    const auto holdsText = [&](std::size_t rank) {
        return std::ranges::any_of(attachedObjects(*header.verticalRuler()->getByRank(rank)),
                                   &RDReportObject::isTextObject);
    };
    for (int missing = holdsText(0) ? 2 : holdsText(1) ? 1 : 0; missing > 0; --missing)
        header.insertGuidelineAt(0);
}

}  // namespace

void stylePageTexts(const StylePass& pass) {
    RDPageAreaPair* page = pass.report.getPageAreaPair();
    if (!page) return;
    if (RDSection* header = lastSection(page->headerArea())) {
        makeRoomForTitles(*header);
        const RDFieldObject* title = styleTitle(pass, *header, *header->verticalRuler()->getByRank(0));
        RDHorizontalGuideline& second = *header->verticalRuler()->getByRank(1);
        // Moves the date's line down if the title's frame extends into it. Otherwise, title and date would be
        // arranged on one line.
        const LONG missing =
            title ? title->getBorderRect().bottom + second.getExtentAbove() - second.position() : 0;
        if (missing > 0) second.setSpacing(second.getSpacing() + missing);
        if (RDFieldObject* date = placeSpecialField(pass, *header, second, QVSpecialVarType::printDate)) {
            const bool isRedBlue = pass.style == QVReportFormatStyle::redBlueBorder;
            date->setColour(isRedBlue                                          ? navy
                            : pass.style == QVReportFormatStyle::maroonTealBox ? maroon
                                                                               : black);
            setAlignment(pass, *date);
        }
    }
    RDSection* footer = pass.report.getMainReport() ? nullptr : firstSection(page->footerArea());
    RDHorizontalGuideline* last =
        footer && footer->verticalRuler() ? footer->verticalRuler()->getLast() : nullptr;
    if (!last) return;
    // Keeps an existing page number on its line. If a tall one were moved to the last line, each new style
    // would add another line.
    RDFieldObject* number = findSpecialField(*footer, QVSpecialVarType::pageNumber);
    if (!number) number = placeSpecialField(pass, *footer, *last, QVSpecialVarType::pageNumber);
    if (number) {
        const bool isBlue =
            pass.isOneOf(QVReportFormatStyle::redBlueBorder, QVReportFormatStyle::maroonTealBox);
        number->setColour(isBlue ? navy : black);
    }
}

void followTitle(RDReportDefinition& report, const CString& before) {
    RDPageAreaPair* const page = report.getPageAreaPair();
    RDSection* const header = page ? lastSection(page->headerArea()) : nullptr;
    RDFieldObject* const object = header ? findSpecialField(*header, QVSpecialVarType::reportTitle) : nullptr;
    const CString title = documentTitle(report);
    if (!object || object->getWidth() != widthOfWords(*object, before + u" ")) return;
    LONG left = object->getPosition().x + object->getWidth() / 2;
    fitToTitle(report, *object, title);
    const bool isCentred = object->getObjectFormat().horAlignment == QVAlignment::centred;
    left = isCentred ? left - object->getWidth() / 2 : object->getPosition().x;
    object->setLeft(
        std::max<LONG>(std::min(left, shownWidthOf(*header) - object->getBorderRect().width()), 0));
}

void styleTotalLabel(const StylePass& pass) {
    RDSection* section = firstSection(pass.report.getReportAreaPair()->footerArea());
    if (!section) return;
    if (sectionHasSummaryField(*section)) ensureEmptyFirstLine(*section);
    const CString text = messageText(grandTotalLabel);
    const auto found = std::ranges::find_if(section->objects(), [&](const auto& object) {
        return object->isTextObject() && static_cast<const RDTextObject&>(*object).getText() == text;
    });
    auto* label = found == section->objects().end() ? nullptr : static_cast<RDTextObject*>(found->get());

    const bool hasLabel = !pass.isTable() && !pass.isOneOf(QVReportFormatStyle::trailingBreak,
                                                           QVReportFormatStyle::executiveTrailingBreak);
    RDHorizontalGuideline* const totals = findSummaryGuideline(*section);
    std::vector<RDReportObject*> beside = totals ? attachedObjects(*totals) : std::vector<RDReportObject*>();
    std::erase(beside, label);
    const auto leftOf = [](const RDReportObject* object) { return object->getPosition().x; };
    std::ranges::sort(beside, {}, leftOf);
    // Whether the author has placed words beside the totals: at the left or, in reports that are read from
    // right to left, as a right-aligned text.
    const bool hasWords = std::ranges::any_of(beside, [&](const RDReportObject* object) {
        return object->isTextObject() && (object == beside.front() || standsRight(*object));
    });
    if (!hasLabel || hasWords || !totals) {
        if (label) pass.report.deleteObject(*label, true);
        return;
    }
    if (!label) label = makeTextObject(text, *section, *totals, 0);
    if (!label) return;
    attachToGuideline(*label, *totals);
    applyLook(*label, lookOf(totalLooks, pass.style), headingFont());
    // Begins the label at the left edge, or a little further left if the first total begins there.
    label->setLeft(std::min<LONG>(leftOf(beside.front()) - 1, 0));
}

FontDescription headingFont() {
    FontDescription font;
    font.mask = fontGroup::weight | fontGroup::underline;
    font.weight = boldWeight;
    return font;
}

}  // namespace varnock
