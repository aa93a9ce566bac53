// Writes field objects as page data, which viewers read (docs/page-data.md).
#include "fields/values/stored_parts.h"
#include "format/objects/formatted_field.h"
#include "format/objects/shown_parts.h"
#include "format/records/format_registry.h"
#include "model/objects/report_object.h"

namespace varnock {

namespace {

constexpr WORD fieldRecordTag = 48;
constexpr WORD richFieldRecordTag = 49;
constexpr WORD cellFieldRecordTag = 58;
constexpr WORD richCellFieldRecordTag = 59;

void writeNumberParts(PageRecord& record, const FormattedParts& parts) {
    for (const SymbolPart* symbol :
         {&parts.leadingFixed, &parts.trailingFixed, &parts.leadingFloating, &parts.trailingFloating}) {
        record.string(symbol->full).string(symbol->shown);
    }
    record.string({}).string({});
}

FormatRegistry::FieldLook lookOf(const PFFormattedFieldObject& field) {
    return {&field.objectFormat(), &field.borderFormat(), &field.fieldFormat(),
            &field.fontColour(),   field.valueType(),     field.getBounds()};
}

}  // namespace

void PFFormattedFieldObject::recordFormatUse(FormatRegistry& registry) const {
    const bool isRich = hasRichText(registry);
    if (!isRich) {
        FormatRegistry::LastField& last = registry.lastFieldOf(reportObject());
        const FormatRegistry::FieldLook now = lookOf(*this);
        if (last.look == now) return;
        last.look = now;
    }
    PFFormattedReportObject::recordFormatUse(registry);
    registry.addFontColour(*fontColour_);
    registry.addFieldFormat(*fieldFormat_);
    if (isRich) flowingText()->registerFonts(registry);
}

bool PFFormattedFieldObject::hasRichText(const FormatRegistry& registry) const {
    const ScriptTextLayout* layout = flowingText() ? flowingText()->layout() : nullptr;
    if (!layout || layout->lines().empty() ||
        !registry.hasOption(pageOption::values, pageOption::richStrings)) {
        return false;
    }
    const StyledParagraph& paragraph = layout->text().paragraphs().front();
    const TextStyle& style = paragraph.spans.front().style;
    ParagraphFormat plain;
    plain.setAlignment(objectFormat().horAlignment);
    return !layout->isSimple() || paragraph.format.alignment() != plain.alignment() ||
           style.font != fontColour_->font || style.colour != fontColour_->colour;
}

ErrorNumber PFFormattedFieldObject::writePageRecord(FormatRegistry& registry) const {
    const bool isWhole = hasValue_ && objectFormat().visible && !isSplitAtTop() && !isSplitAtBottom();
    const std::optional<TextView> text =
        isWhole && !hasRichText(registry) && !wholeText(registry) ? onlyText() : std::nullopt;
    if (!text) return writeRecords(registry, nullptr);

    FormatRegistry::LastField& last = registry.lastFieldOf(reportObject());
    const FormatRegistry::FieldLook look = lookOf(*this);
    if (last.look == look && registry.writePattern(last.record, *text)) return errors::none;

    const DWORD start = registry.getPosition();
    TextPlace textPlace;
    if (ErrorNumber error = writeRecords(registry, nullptr, &textPlace)) return error;
    if (hasHyperlink() || reportObject().hasTemporaryState() ||
        registry.hasOption(pageOption::values, pageOption::rawValues)) {
        return errors::none;
    }
    last.look = look;
    last.record = registry.makePattern(start, textPlace);
    return errors::none;
}

ErrorNumber PFFormattedFieldObject::writeRecords(FormatRegistry& registry, const GridCellPlace* cell,
                                                 TextPlace* text) const {
    if (!isInPageData(registry)) return errors::none;
    const bool wantsRawValues = registry.hasOption(pageOption::values, pageOption::rawValues);
    // An object that continues from the previous page has written its value there.
    const bool withRawValue = wantsRawValues && hasValue_ && !isSplitAtTop();
    const bool isRich = hasRichText(registry);
    const WORD tag = cell ? (isRich ? richCellFieldRecordTag : cellFieldRecordTag)
                          : (isRich ? richFieldRecordTag : fieldRecordTag);

    PageRecord record = registry.beginValueRecord(tag, wantsRawValues ? LengthWidth::four : LengthWidth::two);
    writeCommonRecordPart(record, registry, cell ? cell->offset : POINT{});
    if (isRich) {
        record.packed15(1).packed15(flowingText()->lines().first);
    } else {
        const DWORD textStart = writeFieldPart(record, registry, withRawValue);
        if (text) *text = {textStart, registry.getPosition()};
    }
    if (cell) record.packed15(cell->rowLine).packed15(cell->columnLine);
    writeLinkTexts(record);
    if (isRich && !cell) record.packed31(flowingText()->firstLineTop()).int8(withRawValue);
    if (withRawValue) writeRawValue(record);
    saveLinkRecord(record);
    if (ErrorNumber error = record.end(); error || !isRich) return error;

    // Also writes the lines that don't fit into the object if `emptyCells` is set, because this option asks
    // for whole texts.
    const bool withRest =
        !isSplitAtBottom() && registry.hasOption(pageOption::values, pageOption::emptyCells);
    if (ErrorNumber error = flowingText()->writeLines(registry, TextRecordFamily::standard, withRest))
        return error;
    return PageRecord(registry, tag + 1, LengthWidth::four).end();
}

DWORD PFFormattedFieldObject::writeFieldPart(PageRecord& record, const FormatRegistry& registry,
                                             bool withRawValue) const {
    const bool isShown = isVisible();
    ShownParts parts;
    if (isShown && !isSplitAtTop()) findParts(parts);
    const FormattedParts& symbols = parts.symbols ? *parts.symbols : parts.hiddenSymbols;
    const bool isNumber = isShown && isNumericType(type_);

    record.packed15(registry.findFieldFormat(*fieldFormat_))
        .packed15(registry.findFontColourIndex(*fontColour_));
    record.int16(isShown ? 1 : 0);
    record.int8((parts.symbols && symbols.leadingFixedSignInside ? 0x01 : 0) |
                (parts.symbols && symbols.trailingFixedSignInside ? 0x02 : 0) | (isNumber ? 0x04 : 0) |
                (withRawValue ? 0x08 : 0) | (isShown && mustStayWhole() ? 0x10 : 0));
    if (isNumber) writeNumberParts(record, symbols);
    const DWORD textStart = registry.getPosition();
    if (const std::optional<TextView> whole = isShown ? wholeText(registry) : std::nullopt) {
        record.string(*whole);
    } else if (parts.symbols) {
        record.string(parts.text);
    } else if (isShown) {
        record.string(getText());
    }
    return textStart;
}

std::optional<TextView> PFFormattedFieldObject::wholeText(const FormatRegistry& registry) const {
    const std::optional<TextView> text = isSplitAtTop() ? std::nullopt : cutText();
    // If a date-time has only room for its date, adds the time only for readers of plain text: all others get
    // what the page shows.
    const DWORD readers = type_ == ValueType::dateTime ? pageOption::textsOnly : pageOption::emptyCells;
    return text && registry.hasOption(pageOption::values, readers) ? text : std::nullopt;
}

void PFFormattedFieldObject::writeRawValue(PageRecord& record) const {
    const void* const stored = storedValue();
    if (plainType(type_) == ValueType::string) {
        record.string(static_cast<const char16_t*>(stored));
    } else if (type_ == ValueType::number || type_ == ValueType::currency) {
        record.float64(readStored<double>(stored) / 100);
    } else if (type_ == ValueType::dateTime) {
        record.int32(readStored<LONG>(stored)).int32(readStored<LONG>(stored, 1));
    } else if (storedLength(type_) == 1) {
        record.int8(readStored<BYTE>(stored));
    } else if (storedLength(type_) == 2) {
        record.int16(readStored<WORD>(stored));
    } else {
        record.int32(readStored<LONG>(stored));
    }
}

}  // namespace varnock
