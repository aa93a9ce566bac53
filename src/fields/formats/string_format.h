// How texts are laid out.
#pragma once

#include "fields/formats/conditioned_format.h"
#include "fields/formats/format_types.h"

namespace varnock {

class RDStringFieldFormatInstance : public FormatRecord<RDStringFieldFormatInstance> {
    VARNOCK_RUNTIME_CLASS(RDStringFieldFormatInstance)

    static constexpr LONG singleLineSpacing = 0x10000;

    static const FormatDescription& description();

    bool wordWrap = true;
    LONG firstLineIndent = 0;
    LONG leftIndent = 0;
    LONG rightIndent = 0;
    LONG lineSpacing = singleLineSpacing;  // a multiple of the line height in 16.16 fixed point, or twips
    LineSpacingType lineSpacingType = LineSpacingType::multiple;
    LONG characterSpacing = 0;
    WORD maximumLines = 0;
    TextFormat textFormat = TextFormat::standard;
    LONG furtherSetting = 0;  // not used, only loaded and saved for other programs

    void fields(RecordFields& record);
    void archiveFields(ArchiveFields& archive);
    void pageFields(RecordFields& record);
};

class RDStringFieldFormat : public ConditionedFormat<RDStringFieldFormatInstance> {
    VARNOCK_RUNTIME_CLASS(RDStringFieldFormat)

    ErrorNumber load(TslvStream& stream, const RDFieldManagerBase& manager);
};

}  // namespace varnock
