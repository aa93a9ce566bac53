#include "fields/formats/object_format.h"

#include <algorithm>

#include "fields/definitions/formula_field.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDReportObjectFormatInstance, RDFormatOptionsBase)
VARNOCK_STORED_CLASS_RECORD(RDReportObjectFormat, RDReportObjectFormatInstance)

namespace {

constexpr WORD withToolTip = 0x0501;  // the first archive version with a tool tip
constexpr LONG maxAlignment = 8;      // the largest that a formula may return

void dropUnknownAlignment(QVAlignment& alignment) {
    if (alignment < QVAlignment::standard || alignment > QVAlignment::justified) {
        alignment = QVAlignment::standard;
    }
}

}  // namespace

const FormatDescription& RDReportObjectFormatInstance::description() {
    using Self = RDReportObjectFormatInstance;
    using Id = ConditionId;
    static constexpr FormatOption rotated = [] {
        FormatOption option = formatOption<&Self::rotation>(0x080, Id::rotation, 0, 0xFFFF);
        option.form = OptionForm::wholePart;
        return option;
    }();
    static constexpr FormatOption options[] = {
        invertedOption<&Self::visible>(0x001, Id::objectVisibility),
        formatOption<&Self::horAlignment>(0x002, Id::horAlignment, 0, maxAlignment),
        withConditionBit(formatOption<&Self::verAlignment>(0x004), 0x40000),
        formatOption<&Self::keepTogether>(0x008, Id::keepObjectTogether),
        invertedOption<&Self::openAtPageBreak>(0x010, Id::splitAdornment),
        formatOption<&Self::canGrow>(0x020, Id::expand),
        withConditionBit(formatOption<&Self::toolTipText>(0, Id::toolTipText), 0x400000),
        withConditionBit(formatOption<&Self::hyperlinkText>(0x040, Id::hyperlinkText), 0x1000000),
        withConditionBit(rotated, 0x800000),
        withConditionBit(formatOption<&Self::cssClass>(0x100, Id::cssClassText), 0x2000000),
        withConditionBit(formatOption<&Self::displayString>(0, Id::displayString), 0x4000000),
        formatOption<&Self::hyperlinkSetting>(0x040),
        formatOption<&Self::flagA>(0x200),
        formatOption<&Self::flagB>(0x400),
        formatOption<&Self::secondText>(0x800)};
    // Includes the vertical alignment, because files have a place for its formula. Loading drops this
    // formula, as the vertical alignment never changes.
    static constexpr ConditionId stored[] = {Id::objectVisibility,   Id::horAlignment,   Id::verAlignment,
                                             Id::keepObjectTogether, Id::splitAdornment, Id::expand,
                                             Id::toolTipText,        Id::hyperlinkText,  Id::rotation,
                                             Id::cssClassText,       Id::displayString};
    static constexpr FormatDescription description{.options = options,
                                                   .valuesRecord = {.tag = 252, .width = LengthWidth::four},
                                                   .record = {.tag = 253, .width = LengthWidth::four},
                                                   .storedConditions = stored,
                                                   .oldestConditions = 7,
                                                   .pageRecord = {.tag = 14, .version = formatPageVersion}};
    return description;
}

void RDReportObjectFormatInstance::fields(RecordFields& record) {
    record.int16(visible);
    record.packed15(horAlignment);
    record.packed15(verAlignment);
    record.int16(keepTogether);
    record.int16(openAtPageBreak);
    record.int16(canGrow);
    record.spareString();
    if (record.loading()) {
        dropUnknownAlignment(horAlignment);
        verAlignment = defaultVerAlignment;
        toolTipText.clear();
    }
    record.whileBytesRemain();
    record.string(hyperlinkText);
    record.int16(rotation);
    record.string(cssClass);
    record.int16(valueC);
    record.int16(valueD);
    record.string(secondText);
    record.packed15(hyperlinkSetting);
    record.int32(valueE);
}

void RDReportObjectFormatInstance::archiveFields(ArchiveFields& archive) {
    const WORD version = archive.version(withToolTip);
    archive.int16(visible);
    archive.int16(horAlignment);
    archive.int16(verAlignment);
    dropUnknownAlignment(horAlignment);
    verAlignment = defaultVerAlignment;
    archive.int16(keepTogether);
    archive.int16(openAtPageBreak);
    archive.int16(canGrow);
    if (version >= withToolTip) archive.string(toolTipText);
}

ErrorNumber RDReportObjectFormatInstance::writePageRecord(TslvStream& stream, WORD cssClassIndex) const {
    return saveRecord(stream, description().pageRecord, [&](RecordFields& record) {
        BYTE flags = packFlags({visible, openAtPageBreak, canGrow, flagA, flagB});
        QVAlignment alignment = horAlignment;
        WORD degrees = rotation;
        DWORD changed = changes;
        record.int8(flags);
        record.packed15(alignment);
        record.packed15(degrees);
        record.int16(cssClassIndex);
        record.int32(changed);
    });
}

bool RDReportObjectFormat::hasFlaggedConditions() const {
    return std::ranges::any_of(description().storedConditions, [this](ConditionId id) {
        return conditions_.isActive(id) && conditions_.get(id)->facts().usesPageTimeSpecials;
    });
}

ErrorNumber RDReportObjectFormat::evaluateInto(DSRecordCursor* records, const EvaluationContext& context,
                                               RDReportObjectFormatInstance& result) const {
    if (ErrorNumber error = conditions_.evaluate(records, context, *this, result)) return error;
    if (result.rotation != 0) result.canGrow = false;
    result.changes = maskOf({
        {visibleChanged, result.visible != visible},
        {openAtPageBreakChanged, result.openAtPageBreak != openAtPageBreak},
        {canGrowChanged, result.canGrow != canGrow},
        {horAlignmentChanged, result.horAlignment != horAlignment},
        {rotationChanged, result.rotation != rotation},
        {cssClassChanged, result.cssClass != cssClass},
    });
    return errors::none;
}

ErrorNumber RDReportObjectFormat::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDReportObjectFormatInstance::loadArchive(archive));
    const WORD version = fields.version(withToolTip);
    conditions_.archiveFields(fields,
                              version >= withToolTip ? ConditionId::toolTipText : ConditionId::expand);
    return fields.error();
}

}  // namespace varnock
