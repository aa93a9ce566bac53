#include "fields/formats/string_format.h"

#include "fields/definitions/formula_field.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDStringFieldFormatInstance, RDFormatOptionsBase)
VARNOCK_CLASS_RECORD(RDStringFieldFormat, RDStringFieldFormatInstance)

const FormatDescription& RDStringFieldFormatInstance::description() {
    using Self = RDStringFieldFormatInstance;
    using Id = ConditionId;
    // Only files can have formulas for the options with the condition bit 0. Comparisons between formats
    // ignore these formulas.
    static constexpr FormatOption options[] = {
        withConditionBit(formatOption<&Self::wordWrap>(0x01, Id::wordWrap), 0),
        withConditionBit(formatOption<&Self::firstLineIndent>(0x02, Id::firstLineIndent), 0),
        withConditionBit(formatOption<&Self::leftIndent>(0x02, Id::leftIndent), 0),
        withConditionBit(formatOption<&Self::rightIndent>(0x02, Id::rightIndent), 0),
        withConditionBit(formatOption<&Self::maximumLines>(0x10, Id::maxLines, 0, 0xFFFF), 0),
        withConditionBit(formatOption<&Self::textFormat>(0x20, Id::textInterpretation, 0, 2), 0x10000),
        formatOption<&Self::lineSpacing>(0x04),
        formatOption<&Self::lineSpacingType>(0x04),
        formatOption<&Self::characterSpacing>(0x08),
        formatOption<&Self::furtherSetting>(0x40)};
    static constexpr ConditionId stored[] = {Id::wordWrap,    Id::firstLineIndent, Id::leftIndent,
                                             Id::rightIndent, Id::maxLines,        Id::textInterpretation};
    static constexpr FormatDescription description{.options = options,
                                                   .valuesRecord = {.tag = 250, .width = LengthWidth::one},
                                                   .record = {.tag = 251},
                                                   .storedConditions = stored,
                                                   .oldestConditions = 5,
                                                   .pageRecord = {.tag = 21, .version = formatPageVersion}};
    return description;
}

void RDStringFieldFormatInstance::fields(RecordFields& record) {
    record.packed15(wordWrap);
    record.int32(firstLineIndent);
    record.int32(leftIndent);
    record.int32(rightIndent);
    record.int16(maximumLines);
    record.whileBytesRemain();
    record.packed15(textFormat);
    record.packed15(lineSpacingType);
    record.int32(lineSpacing);
    record.int32(characterSpacing);
    record.packed15(furtherSetting);
}

void RDStringFieldFormatInstance::archiveFields(ArchiveFields& archive) {
    archive.version();
    archive.int16(wordWrap);
    archive.int32(firstLineIndent);
    archive.int32(leftIndent);
    archive.int32(rightIndent);
    archive.int16(maximumLines);
}

void RDStringFieldFormatInstance::pageFields(RecordFields& record) {
    LONG unused = 0;
    record.packed31(unused);
    record.packed31(leftIndent);
    record.packed31(rightIndent);
    record.int32(firstLineIndent);
}

ErrorNumber RDStringFieldFormat::load(TslvStream& stream, const RDFieldManagerBase& manager) {
    const ErrorNumber error = ConditionedFormat::load(stream, manager);
    // Drops a formula that doesn't return a number: in older reports, it may compute something else.
    const RDFormulaFieldDefinition* formula = conditions_.get(ConditionId::textInterpretation);
    if (formula && formula->valueType() != ValueType::number) {
        conditions_.set(ConditionId::textInterpretation, nullptr);
    }
    return error;
}

}  // namespace varnock
