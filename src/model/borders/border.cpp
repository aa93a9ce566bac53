#include "model/borders/border.h"

#include <algorithm>

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDAdornmentTypeInstance, RDFormatOptionsBase)
VARNOCK_STORED_CLASS_RECORD(RDAdornmentType, RDAdornmentTypeInstance)

namespace {

constexpr LONG minGap = 20;
// The bit of `tightVertical`, which `mergeSetOptions` doesn't copy.
constexpr DWORD tightVerticalBit = 0x0020;
// Wider than any paper. Limits widths from files, so that they can be added without overflow.
constexpr LONG widestLine = 1 << 20;

}  // namespace

const FormatDescription& RDAdornmentTypeInstance::description() {
    using Self = RDAdornmentTypeInstance;
    using Id = ConditionId;
    constexpr LONG lastLineStyle = static_cast<LONG>(QVLineStyle::dotted);
    constexpr LONG lastFillStyle = 8;
    static constexpr FormatOption options[] = {
        formatOption<&Self::leftLineStyle>(0x0001, Id::leftLineStyle, 0, lastLineStyle),
        formatOption<&Self::rightLineStyle>(0x0002, Id::rightLineStyle, 0, lastLineStyle),
        formatOption<&Self::topLineStyle>(0x0008, Id::topLineStyle, 0, lastLineStyle),
        formatOption<&Self::bottomLineStyle>(0x0004, Id::bottomLineStyle, 0, lastLineStyle),
        formatOption<&Self::tightHorizontal>(0x0010, Id::tightHorizontal),
        withConditionBit(formatOption<&Self::tightVertical>(tightVerticalBit), 0x200000),
        formatOption<&Self::dropShadow>(0x0040, Id::dropShadow),
        formatOption<&Self::borderColor>(0x0080, Id::borderColour),
        formatOption<&Self::backColor>(0x0100, Id::backgroundColour),
        formatOption<&Self::lineWidth>(0x0200, Id::lineWidth),
        formatOption<&Self::fillStyle>(0x0400, Id::fillStyle, 0, lastFillStyle),
        formatOption<&Self::gapToContent>(0x0800),
        formatOption<&Self::linePlacement>(0x1000),
        formatOption<&Self::cornerWidth>(0x2000),
        formatOption<&Self::cornerHeight>(0x2000)};
    // Files have a place for a formula for `tightVertical`, but the formula is ignored.
    static constexpr ConditionId stored[] = {Id::leftLineStyle,   Id::rightLineStyle,  Id::topLineStyle,
                                             Id::bottomLineStyle, Id::tightHorizontal, Id::tightVertical,
                                             Id::dropShadow,      Id::borderColour,    Id::backgroundColour,
                                             Id::lineWidth,       Id::fillStyle};
    static constexpr FormatDescription description{.options = options,
                                                   .valuesRecord = {.tag = 236, .width = LengthWidth::one},
                                                   .record = {.tag = 237, .width = LengthWidth::two},
                                                   .storedConditions = stored,
                                                   .oldestConditions = std::size(stored),
                                                   .pageRecord = {.tag = 15, .version = formatPageVersion}};
    return description;
}

RDAdornmentTypeInstance::RDAdornmentTypeInstance(const RDAdornmentTypeInstance& other)
    : RDAdornmentOptions(other), changedOptions(other.changedOptions) {
    if (isRounded()) dropShadow = false;
}

RDAdornmentTypeInstance& RDAdornmentTypeInstance::operator=(const RDAdornmentTypeInstance& other) {
    RDAdornmentOptions::operator=(other);
    changedOptions = other.changedOptions;
    if (isRounded()) dropShadow = false;
    return *this;
}

void RDAdornmentTypeInstance::setAllLineStyles(QVLineStyle style) {
    leftLineStyle = rightLineStyle = topLineStyle = bottomLineStyle = style;
}

bool RDAdornmentTypeInstance::hasSameValues(const RDAdornmentTypeInstance& other) const {
    return changedOptions == other.changedOptions &&
           std::ranges::none_of(options(),
                                [&](const FormatOption& option) { return option.isDifferent(*this, other); });
}

void RDAdornmentTypeInstance::mergeSetOptions(const RDAdornmentTypeInstance& other) {
    const DWORD merged = other.optionMask() & 0xFFFF & ~tightVerticalBit;
    for (const FormatOption& option : options()) {
        if (merged & option.bit) option.setNumber(*this, option.number(other));
    }
    setOptionMask(optionMask() | merged);
}

bool RDAdornmentTypeInstance::isOptionValueDifferent(DWORD bit, const RDFormatOptionsBase& other) const {
    return bit != tightVerticalBit && RDAdornmentOptions::isOptionValueDifferent(bit, other);
}

bool RDAdornmentTypeInstance::isRounded() const {
    return leftLineStyle == rightLineStyle && leftLineStyle == topLineStyle &&
           leftLineStyle == bottomLineStyle && leftLineStyle != QVLineStyle::unseen && cornerWidth != 0 &&
           cornerHeight != 0;
}

LONG RDAdornmentTypeInstance::singleLineWidth() const {
    return std::clamp(lineWidth, LONG{0}, widestLine);
}

LONG RDAdornmentTypeInstance::lineGap() const {
    const LONG width = singleLineWidth();
    return width >= 1 ? width : minGap;
}

void RDAdornmentTypeInstance::fields(RecordFields& record) {
    record.packed15(leftLineStyle);
    record.packed15(rightLineStyle);
    record.packed15(topLineStyle);
    record.packed15(bottomLineStyle);
    record.int16(tightHorizontal);
    record.int16(tightVertical);
    record.int16(dropShadow);
    record.int32(borderColor);
    record.int32(backColor);
    record.int32(lineWidth);
    record.packed15(fillStyle);
    record.int16(gapToContent);
    record.packed15(linePlacement);
    if (record.loading() && backColor != noBackColor) backColor &= 0xFFFFFF;
    record.whileBytesRemain();
    record.packedPair(cornerWidth, cornerHeight);
    record.int32(auxValue_);
}

void RDAdornmentTypeInstance::archiveFields(ArchiveFields& archive) {
    archive.version();
    archive.int16(leftLineStyle);
    archive.int16(rightLineStyle);
    archive.int16(topLineStyle);
    archive.int16(bottomLineStyle);
    archive.int16(tightHorizontal);
    archive.int16(tightVertical);
    archive.int16(dropShadow);
    archive.int32(borderColor);
    archive.int32(backColor);
    archive.int32(lineWidth);
    archive.int16(fillStyle);
    archive.int16(gapToContent);
    archive.int16(linePlacement);
    if (backColor != noBackColor) backColor &= 0xFFFFFF;
}

void RDAdornmentTypeInstance::pageFields(RecordFields& record) {
    BYTE flags = packFlags({tightHorizontal, tightVertical, dropShadow, gapToContent});
    record.packed15(leftLineStyle);
    record.packed15(rightLineStyle);
    record.packed15(topLineStyle);
    record.packed15(bottomLineStyle);
    record.int8(flags);
    record.int32(borderColor);
    record.int32(backColor);
    record.packed31(lineWidth);
    record.packed15(fillStyle);
    record.packed15(linePlacement);
    const LONG line = singleLineWidth();
    for (LONG width :
         {lineGap(), line, line, lineGap() + line, doubleLineWidth(), cornerWidth, cornerHeight}) {
        record.packed31(width);
    }
    record.int32(changedOptions);
}

}  // namespace varnock
