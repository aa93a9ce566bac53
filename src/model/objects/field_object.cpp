#include "model/objects/field_object.h"

#include <algorithm>

#include "fields/definitions/field_collector.h"
#include "fields/values/value_formatter.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/message_texts.h"
#include "model/objects/field_names.h"
#include "model/objects/section_summary.h"
#include "model/report/host_ids.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDFieldObject, RDReportObject)

namespace {

// Returns the message with the name of the type, for tool tips.
LONG typeMessage(ValueType type) {
    switch (type) {
        case ValueType::currency:
            return 16702;
        case ValueType::boolean:
            return 16701;
        case ValueType::date:
            return 16700;
        case ValueType::time:
            return 16699;
        case ValueType::string:
            return 16704;
        case ValueType::transientMemo:
        case ValueType::persistentMemo:
            return 16698;
        case ValueType::dateTime:
            return 17211;
        default:
            return isNumericType(type) ? 16703 : 0;
    }
}

bool isTextType(ValueType type) {
    return type == ValueType::string || type == ValueType::persistentMemo;
}

}  // namespace

RDFieldObject::RDFieldObject(RDSection* section, RDFieldDefinition* field, LogicalFont* font, COLORREF colour,
                             const FieldObjectFormats& formats)
    : RDReportObject(section, formats.object, formats.border),
      fontColour_(std::make_unique<RDFontColour>(font, colour)) {
    if (formats.field) *fieldFormat_ = *formats.field;
    // Ignores errors: formulas of formats that don't fit the field have no effect.
    setField(field).ignore();
    if (formats.field) {
        settle().ignore();
    } else {
        applySystemDefaults();
        applyGroupNameDefaults();
    }
    if (formats.object && isMemoType(valueType())) ownFormat().canGrow = true;
}

RDFieldObject::~RDFieldObject() = default;

const ReportObjectKind& RDFieldObject::kind() const {
    static constexpr ReportObjectKind field{.record = ReportObjectRecord::field,
                                            .nameKind = 0,
                                            .kindCode = 8,
                                            .pageRecordTag = 26,
                                            .namePrefix = u"Field",
                                            .kindWord = 25229,
                                            .outputName = u"FormattedField",
                                            .hostClass = &host_id::fieldObjectClass};
    return field;
}

void RDFieldObject::setContainerOwner(RDSection* section) {
    if (section == getSection()) return;
    RDReportObject::setContainerOwner(section);
    RDFieldDefinition* found = nullptr;
    // Keeps showing the old section's summary if the same summary can't be created for the new section.
    if (!section || findSummaryForSection(field_.get(), *section, found) || found == field_.get()) return;
    setField(found).ignore();
}

// --- Formats

ErrorNumber RDFieldObject::compileFormats() {
    ErrorNumber result;
    const auto compile = [&](auto& format) {
        if (ErrorNumber error = format.bindConditions(this, field_.get())) result = error;
    };
    compile(*fontColour_);
    compile(*fieldFormat_);
    compile(ownFormat());
    compile(ownBorder());
    return result;
}

ErrorNumber RDFieldObject::setFieldFormat(const RDFieldFormat& source) {
    return changeFormat(fieldFormat_, source);
}

ErrorNumber RDFieldObject::setFontColour(const RDFontColour& source) {
    if (ErrorNumber error = changeFormat(fontColour_, source)) return error;
    if (!isInFormatEvent()) rebuildHighlighting();
    return errors::none;
}

void RDFieldObject::releaseTemporaryState() {
    fontColour_.resume();
    fieldFormat_.resume();
    RDReportObject::releaseTemporaryState();
}

bool RDFieldObject::hasTemporaryState() const noexcept {
    return fontColour_.isShadowed() || fieldFormat_.isShadowed() || RDReportObject::hasTemporaryState();
}

// --- Size

bool RDFieldObject::getNaturalSize(SIZE& size) const {
    size = {};
    const RDReportDefinition* report = getReportDefinition();
    LogicalFont* const font = fontColour_->font.get();
    Printer* const printer = report ? report->page().printer() : nullptr;
    if (!font || !printer) return false;
    CZDrawContext& context = printer->getDrawContext();
    if (!context.selectFont(font)) return false;

    const ValueType type = valueType();
    const auto inBytes = [](DWORD characters) {
        return static_cast<DWORD>((characters + 1) * sizeof(char16_t));
    };
    const DWORD longest = inBytes(maxSampleLength());
    ValueBox box;
    box.fontColour = &*fontColour_;
    ValueFormatter formatter;
    const ErrorNumber error =
        isMemoType(type)
            ? formatter.formatSampleValue(ValueType::string, longest, box)
            : formatter.formatSampleValue(type, std::min(field_ ? field_->usualLength() : 0, longest), box);
    if (error) return false;
    size = {context.getTextExtent(formatter.getFormattedText()).cx, font->height()};
    return true;
}

LONG RDFieldObject::heightForLine(LONG height, LONG lineBefore, LONG line) {
    // Allows a tenth less than the line's height, because other programs round it differently.
    const bool hadRoom = height >= lineBefore - lineBefore / 10;
    if (!followsFont_ || !hadRoom) return height;
    if (!ownHeight_ || height != lineBefore) ownHeight_ = height;
    return std::max(*ownHeight_, line);
}

bool RDFieldObject::getBaseline(LONG& offset) const {
    offset = fontColour_->font ? fontColour_->font->ascent() : 0;
    return true;
}

void RDFieldObject::applyMinimumSize(LONG& width, LONG& height) const {
    if (!isTextType(valueType())) return;
    const RDStringFieldFormat& format = getFieldFormat()->string();
    const std::int64_t indents =
        std::int64_t{format.leftIndent} + format.rightIndent + std::max(format.firstLineIndent, 0);
    LONG& length = getObjectFormat().rotation != 0 ? height : width;
    constexpr std::int64_t longest = 0x7FFFFFFF;
    length = std::max(length, static_cast<LONG>(std::clamp<std::int64_t>(indents, 0, longest)));
}

// --- Questions

bool RDFieldObject::hasInterpretedText() const {
    if (!isTextType(valueType())) return false;
    const RDStringFieldFormat& format = getFieldFormat()->string();
    const RDFormulaFieldDefinition* formula = format.getConditionFormula(ConditionId::textInterpretation);
    return format.textFormat != TextFormat::standard || (formula && formula->code());
}

bool RDFieldObject::mayGrowWithContent() const {
    return isTextType(valueType());
}

bool RDFieldObject::isSummaryInHeader(bool isDataComplete) const {
    const RDSection* section = getSection();
    return field_ && field_->getKind() == FieldKind::summary && !isDataComplete &&
           valueType() != ValueType::string && section && section->code().isHeader;
}

void RDFieldObject::collectFields(FieldCollector& collector) const {
    RDReportObject::collectFields(collector);
    fontColour_->collectFields(collector);
    fieldFormat_->collectFields(collector);
    if (field_) field_->collectFields(collector);
}

CString RDFieldObject::getNamePrefix() const {
    return getFieldNamePrefix(field_.get());
}

CString RDFieldObject::getFormattedKindName() const {
    const ValueType type = valueType();
    if (isBlobOrGraphicType(type)) return u"FormattedPicture";
    return type <= ValueType::dateTime ? RDReportObject::getFormattedKindName() : CString(u"UnknownObject");
}

CString RDFieldObject::getToolTipText() const {
    CString text = RDReportObject::getToolTipText();
    if (!text.empty() || !field_) return text;
    CString type;
    loadMessageText(typeMessage(valueType()), type);
    return field_->getName() + u" (" + type + u")";
}

}  // namespace varnock
