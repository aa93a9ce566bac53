// Reads one line of a report of version 4 or earlier. It consists of text that is typed into the line, and of
// items such as fields. These become separate objects, which a guideline keeps on the same baseline.
#include "document/legacy_reader/legacy_item_format.h"
#include "document/legacy_reader/legacy_line_metrics.h"
#include "document/legacy_reader/legacy_report_reader.h"
#include "foundation/drawing/type_face.h"
#include "model/areas/guideline.h"
#include "model/objects/field_object.h"
#include "model/text/text_object.h"

namespace varnock::legacy {

namespace {

constexpr LONG itemShadowWidth = 60;
constexpr LONG lineTabWidth = 360;

LONG itemBorderWidth(QVLineStyle style) {
    if (style == QVLineStyle::none) return 0;
    return style == QVLineStyle::twofold ? 80 : 40;
}

RDAdornmentType itemBorderOf(const Record& record, bool whiteIsTransparent) {
    RDAdornmentType border;
    std::size_t offset = 0;
    for (QVLineStyle* side :
         {&border.leftLineStyle, &border.rightLineStyle, &border.topLineStyle, &border.bottomLineStyle}) {
        setKnown(*side, QVLineStyle::dotted, record.word(std::exchange(offset, offset + 2)));
    }
    border.tightHorizontal = record.flag(8);
    border.dropShadow = record.flag(12);
    border.borderColor = record.dword(14);
    constexpr COLORREF white = 0x00FFFFFF;
    const COLORREF back = record.dword(18);
    border.backColor = whiteIsTransparent && back == white ? RDAdornmentOptions::noBackColor : back;
    return border;
}

// Replaces line breaks and tabs with blanks. A carriage return and a line feed together are one break.
CString withBlanksForBreaks(TextView text) {
    std::u16string plain;
    for (std::size_t index = 0; index < text.size(); ++index) {
        const TextView pair = text.substr(index, 2);
        if (pair == u"\r\n" || pair == u"\n\r") ++index;
        plain += TextView(u"\r\n\t").find(text[index]) == TextView::npos ? text[index] : u' ';
    }
    return CString(plain);
}

// Creates a text that is read from left to right, because authors arranged these texts for this direction.
std::unique_ptr<RDTextObject> makeStoredText(RDSection& section, const CString& text, LogicalFont& font,
                                             COLORREF colour) {
    auto made = std::make_unique<RDTextObject>(&section, text, &font, colour);
    for (const auto& paragraph : made->content().paragraphs()) paragraph->format.rightToLeft = false;
    return made;
}

bool growsDownwards(const RDReportObject& object) {
    if (object.isTextObject()) return object.getObjectFormat().canGrow;
    const RDFieldDefinition* field = object.getFieldDefinition();
    return field && plainType(field->valueType()) == ValueType::string &&
           object.getFieldFormat()->string().wordWrap;
}

using LineObjects = std::span<const std::unique_ptr<RDReportObject>>;

void standOnGuideline(RDSection& section, LONG baseline, LineObjects objects) {
    RDHorizontalGuideline* guideline = section.addGuideline(baseline, false);
    for (const auto& object : objects) guideline->adjustForObject(*object, false);
}

// Cuts off the tops of objects that would begin above the section, because the line's height is fixed.
void layOutFixedLine(RDSection& section, LONG baseline, LineObjects objects) {
    standOnGuideline(section, baseline, objects);
    for (const auto& object : objects) {
        const LONG excess = -object->getBorderRect().top;
        if (excess <= 0) continue;
        object->setTop(object->getPosition().y + excess);
        object->setHeight(boundedLength(object->getHeight() - excess));
    }
}

// Returns the height that the line needs.
LONG layOutFreeLine(RDSection& section, LONG top, const LineMetrics& metrics, LineObjects objects) {
    LONG baseline = metrics.topBorder + metrics.ascent;
    LONG height = metrics.ascent + metrics.descent;
    for (const auto& object : objects) {
        baseline = std::max(baseline, baselineOffset(*object));
        height = std::max(height, object->getHeight());
    }
    standOnGuideline(section, top + baseline, objects);
    return height + metrics.topBorder + metrics.bottomBorder + metrics.shadow;
}

LONG widthOnPrinter(const RDReportDefinition& report, LogicalFont* font, TextView text) {
    CZDrawContext& context = report.page().printer()->getDrawContext();
    if (!context.selectFont(font)) fail(errors::resourcesExhausted);
    return boundedLength(context.getTextExtent(text).cx);
}

}  // namespace

LogicalFont& LegacyReportReader::readFont() {
    const Record record = records_.read(RecordTag::font, 43);
    const BYTE styles = record.byte(40);
    const FontStyle style{.size = record.word(38) * FontStyle::twipsPerPoint,
                          .italic = (styles & 2) != 0,
                          .underline = (styles & 4) != 0,
                          .strikeout = record.byte(41) != 0,
                          .weight = static_cast<WORD>(styles & 1 ? boldWeight : normalWeight)};
    // Rejects sizes above the limit of signed 16-bit numbers, which the file uses for all lengths.
    require(style.size <= std::numeric_limits<std::int16_t>::max());
    constexpr WORD variablePitch = 2;
    const WORD pitch = record.word(34) <= variablePitch ? record.word(34) : 0;
    LogicalFont* font =
        report().getFontCache()->getFont(record.text(0, 32), familyOf(record.word(32)), pitch, style);
    if (!font) throwErrorCode(failWithoutFont());
    return *font;
}

COLORREF LegacyReportReader::readColour() {
    const std::optional<Record> record = records_.readIfNext(RecordTag::itemColour, 4);
    return record ? record->dword(0) : 0;
}

LegacyReportReader::Line LegacyReportReader::readLine(RDSection& section, LONG top) {
    const Record record = records_.read(RecordTag::line);
    require(record.size() == 4 || record.size() == 8);
    const std::size_t firstObject = section.objects().size();
    LineMetrics metrics;
    readLineText(record.word(0), section, top, metrics);
    for (WORD left = record.word(2); left > 0; --left) readItem(section, top, metrics, false);
    const LineObjects objects = std::span(section.objects()).subspan(firstObject);

    Line line{.canGrow =
                  std::ranges::any_of(objects, [](const auto& object) { return growsDownwards(*object); })};
    if (record.size() == 8 && record.signedWord(4) > 0) {
        line.height = record.signedWord(4);
        layOutFixedLine(section, boundedLength(top + record.signedWord(6)), objects);
    } else if (metrics.ascent == 0 && metrics.descent == 0) {
        line.height = metrics.droppedAscent + metrics.droppedDescent;
        layOutFixedLine(section, top + metrics.droppedAscent, objects);
    } else {
        line.height = layOutFreeLine(section, top, metrics, objects);
    }
    return line;
}

void LegacyReportReader::readLineText(WORD runs, RDSection& section, LONG top, LineMetrics& metrics) {
    std::unique_ptr<RDTextObject> object;
    LONG width = 0;
    LONG leading = 0;
    bool isBlank = true;
    for (WORD left = runs; left > 0; --left) {
        const Record run = records_.readAny();
        LogicalFont& font = readFont();
        metrics.add(font);
        leading = std::max(leading, font.externalLeading());
        const COLORREF colour = readColour();

        CString text;
        if (run.tag == RecordTag::tabRun) {
            text = u"\t";
            width = boundedLength(width + lineTabWidth);
        } else if (run.tag == RecordTag::textRun) {
            const WORD length = run.word(0);
            const Record stored = records_.readAny();
            if (stored.tag == RecordTag::text && length > 0)
                text = CString(stored.text().view().substr(0, length));
            width = boundedLength(width + widthOnPrinter(report(), &font, text));
        } else {
            continue;
        }
        isBlank = isBlank && text.view().find_first_not_of(u' ') == TextView::npos;
        if (object) {
            object->content().paragraphs().front()->addElement(
                std::make_unique<RDTextElement>(text, &font, colour));
        } else {
            object = makeStoredText(section, text, font, colour);
        }
    }
    // Creates no text object for a single run: every line, even an empty one, has a run for the font at its
    // end.
    if (runs < 2 || isBlank) {
        metrics.droppedAscent = std::exchange(metrics.ascent, 0);
        metrics.droppedDescent = std::exchange(metrics.descent, 0);
        return;
    }
    object->contentChanged();
    object->setRect({0, top, width, top + metrics.ascent + metrics.descent - leading});
    section.addObject(std::move(object));
}

// Whether the field may grow. A text field only grows if its longest value needs more than one line.
bool LegacyReportReader::canGrow(const RDFieldObject& object, const ItemFormat& format) const {
    const RDFieldDefinition& field = *object.getFieldDefinition();
    if (!format.wrapsWords(field.valueType())) return false;
    if (isMemoType(field.valueType())) return true;
    constexpr DWORD maxSampleLength = 256;
    const DWORD units = std::min<DWORD>(field.valueLength() / sizeof(char16_t), maxSampleLength);
    return units > 1 && widthOnPrinter(report(), object.getFontColour()->font.get(),
                                       std::u16string(units - 1, u'X')) > object.getWidth();
}

RDReportObject* LegacyReportReader::readItem(RDSection& section, LONG top, LineMetrics& metrics,
                                             bool isCell) {
    const bool isBeforeVersion2 = header_.format.major < 2;
    const ItemFormat format(records_.read(RecordTag::itemFormat), isBeforeVersion2);
    const std::optional<Record> borderRecord = records_.readIfNext(RecordTag::border, 22);
    const RDAdornmentType border =
        borderRecord ? itemBorderOf(*borderRecord, isBeforeVersion2) : RDAdornmentType();
    const LONG shadow = border.dropShadow ? itemShadowWidth : 0;
    metrics.topBorder = std::max(metrics.topBorder, itemBorderWidth(border.topLineStyle));
    metrics.bottomBorder = std::max(metrics.bottomBorder, itemBorderWidth(border.bottomLineStyle));
    metrics.shadow = std::max(metrics.shadow, shadow);
    LogicalFont& font = readFont();
    metrics.add(font);
    const COLORREF colour = readColour();
    const Referent shown = readFieldReference();
    if (!shown.field && !shown.text) return nullptr;

    // Leaves out the border and the shadow, which the item's position and width in the file include.
    const LONG leftBorder = itemBorderWidth(border.leftLineStyle);
    const LONG left = boundedLength(format.left() + leftBorder);
    const LONG width =
        boundedLength(format.width() - leftBorder - itemBorderWidth(border.rightLineStyle) - shadow);
    const RECT rect{left, top, left + width, top + font.ascent() + font.descent()};

    std::unique_ptr<RDReportObject> object;
    QVAlignment alignment = format.alignment();
    bool grows = false;
    if (shown.field) {
        auto field = std::make_unique<RDFieldObject>(&section, shown.field.get(), &font, colour);
        field->setRect(rect);
        format.fill(field->fieldFormatToChange(), shown.field->valueType());
        grows = canGrow(*field, format);
        object = std::move(field);
    } else {
        auto text = makeStoredText(section, withBlanksForBreaks(*shown.text), font, colour);
        text->setRect(rect);
        if (alignment == QVAlignment::standard) alignment = QVAlignment::left;
        text->setHorAlignment(alignment);
        text->setSuppressIfDuplicated(format.suppressesDuplicates());
        text->setMaxNumberOfLines(format.maximumLines());
        grows = format.textMode() == ItemFormat::TextMode::wrapped;
        object = std::move(text);
    }
    if (borderRecord) orThrow(object->setBorderFormat(border));
    RDReportObjectFormat& options = object->formatToChange();
    options.horAlignment = alignment;
    options.visible = format.isVisible();
    options.canGrow = grows && !isCell;

    section.addObject(std::move(object));
    return section.objects().back().get();
}

}  // namespace varnock::legacy
