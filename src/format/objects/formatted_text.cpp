#include "format/objects/formatted_text.h"

#include "fields/definitions/formula_field_base.h"
#include "format/objects/field_value.h"
#include "format/objects/record_text.h"
#include "format/records/format_registry.h"
#include "foundation/errors/error_chain.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

constexpr ErrorNumber textNotFormatted{29789};

constexpr WORD storedTextRecordTag = 49;
constexpr WORD designedTextRecordTag = 51;
constexpr WORD storedCellTextRecordTag = 59;
constexpr WORD designedCellTextRecordTag = 61;

}  // namespace

PFFormattedTextObject::PFFormattedTextObject(RDTextObject& object, const RecordCursor& cursor)
    : PFFormattedReportObject(object),
      isShown_(!object.getSuppressIfDuplicated() || showsValuesInFull(cursor, object) ||
               !object.isPlainText()) {}

const RDTextObject& PFFormattedTextObject::textObject() const noexcept {
    return static_cast<const RDTextObject&>(reportObject());
}

ErrorNumber PFFormattedTextObject::format(const FormatArguments& arguments) {
    const EvaluationContext context{.gridCell = arguments.cellBounds ? &reportObject() : nullptr};
    if (ErrorNumber error = evaluateFormats(arguments.cursor, context))
        return setError(textNotFormatted, error);
    setDesignedBounds(arguments);
    // Ends the object at the page's margin if it can grow or has fields: otherwise, numbers could lose digits
    // beyond the margin.
    if (objectFormat().canGrow || !textObject().isPlainText()) endAtMargin(arguments);
    return isVisible() ? layoutText(arguments) : errors::none;
}

bool PFFormattedTextObject::isSameForAllRecords() const {
    const RDTextObject& object = textObject();
    bool isSame = !object.hasTemporaryState() && object.insets() == RECT{} &&
                  getBounds().width() == object.getWidth() &&
                  objectFormat().rotation == object.getObjectFormat().rotation;
    object.content().forEachElement([&](const RDParagraphElement& element) {
        isSame = isSame && element.isText() && !element.fontColour().hasConditions();
    });
    return isSame;
}

ErrorNumber PFFormattedTextObject::layoutText(const FormatArguments& arguments) {
    const RDTextObject& object = textObject();
    hasOwnLayout_ = replacement_ || !isSameForAllRecords();
    if (arguments.state) return text_.resume(*this, arguments, object.getMaxNumberOfLines());
    if (hasOwnLayout_) {
        StyledText text;
        // If the text grows without limit, numbers that are too wide wrap to the next line. Otherwise they
        // must fit into one line, because the next one may not be shown.
        const bool showsAllLines =
            objectFormat().canGrow && objectFormat().rotation == 0 && object.getMaxNumberOfLines() == 0;
        const LONG room = showsAllLines ? maxLength : FlowingText::lineLength(*this);
        if (ErrorNumber error =
                buildRecordText(object, arguments.cursor, arguments.environment, text, replacement_, room))
            return error;
        return text_.begin(*this, arguments, std::move(text), object.getMaxNumberOfLines());
    }
    CountedPtr<const RDTextLayout> designed;
    if (ErrorNumber error = object.getLayout(designed)) return error;
    const auto* layout = dynamic_cast<const ScriptTextLayout*>(designed.get());
    if (!layout) return setError(errors::notSupported);
    text_.begin(*this, layout, object.getMaxNumberOfLines());
    return errors::none;
}

// --- Page data

void PFFormattedTextObject::recordFormatUse(FormatRegistry& registry) const {
    PFFormattedReportObject::recordFormatUse(registry);
    text_.registerFonts(registry);
    // For a text without fields, also registers the fonts of the design: page data contains the text's
    // designed lines, even if this page shows others.
    if (!textObject().isPlainText()) return;
    textObject().content().forEachElement(
        [&](const RDParagraphElement& element) { registry.addFontColour(TextStyle::of(element)); });
}

ErrorNumber PFFormattedTextObject::writeRecords(FormatRegistry& registry, const GridCellPlace* cell) const {
    if (!isInPageData(registry)) return errors::none;
    const LineRange lines = text_.lines();
    // Stores the lines with their text if they differ from those of the design. Otherwise, their numbers are
    // enough, unless these need more than 15 bits.
    const bool isStored = hasOwnLayout_ || lines.count == 0 || lines.end() > 0x7FFF;
    const WORD tag = cell ? (isStored ? storedCellTextRecordTag : designedCellTextRecordTag)
                          : (isStored ? storedTextRecordTag : designedTextRecordTag);
    const std::size_t firstNumber = isStored && !cell ? 1 : lines.first + 1;

    PageRecord record = registry.beginValueRecord(tag, LengthWidth::two);
    writeCommonRecordPart(record, registry, cell ? cell->offset : POINT{});
    record.packed15(firstNumber).packed15(firstNumber + lines.count - 1);
    if (cell) record.packed15(cell->rowLine).packed15(cell->columnLine);
    writeLinkTexts(record);
    record.packed31(text_.firstLineTop()).int8(0);
    saveLinkRecord(record);
    if (ErrorNumber error = record.end(); error || !isStored) return error;

    if (ErrorNumber error = text_.writeLines(registry)) return error;
    return registry.writeMark(tag + 1);
}

}  // namespace varnock
