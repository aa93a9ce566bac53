/*
 * Holds the format options of areas and sections: their defaults, which of them can be set, how
 * they are stored, and how condition formulas change them. `RDSectionOptionsInstance` has the
 * plain values, and `RDSectionOptions` adds the formulas. `evaluateInto` runs the formulas into a
 * separate instance and marks the values that differ from the fixed ones; `continued` carries
 * those results over to a later instance. The table in `description` ties each option to its bit
 * and condition.
 */
#include "model/areas/section_options.h"

#include "foundation/text/text_compare.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDSectionOptionsInstance, RDFormatOptionsBase)
VARNOCK_STORED_CLASS_RECORD(RDSectionOptions, RDSectionOptionsInstance)

namespace {

constexpr WORD withGuidelineSetting = 0x0501;  // the first archive version with this setting
// Keeps the low 24 bits: 0x12FF8040 becomes 0x00FF8040.
constexpr LONG colourBits = 0x00FFFFFF;

// Clears the bits outside `colourBits`, which have no meaning.
void dropUnknownBits(LONG& colour) {
    // The value for no colour is left out, so that masking can't turn it into a colour.
    if (colour != RDSectionOptionsInstance::noBackColor) colour &= colourBits;
}

}  // namespace

// Both tables and the description are static, so the returned reference stays valid and all
// instances share it. The last three options have a bit but no condition.
const FormatDescription& RDSectionOptionsInstance::description() {
    using Self = RDSectionOptionsInstance;
    using Id = ConditionId;
    static constexpr FormatOption options[] = {
        invertedOption<&Self::visible>(0x001, Id::sectionVisibility),
        invertedOption<&Self::showArea>(0x002, Id::showArea),
        formatOption<&Self::newPageBefore>(0x004, Id::newPageBefore),
        formatOption<&Self::newPageAfter>(0x008, Id::newPageAfter),
        formatOption<&Self::keepTogether>(0x010, Id::keepAreaOrSectionTogether),
        formatOption<&Self::suppressIfBlank>(0x020, Id::suppressBlankSection),
        formatOption<&Self::resetPageNumberAfter>(0x040, Id::resetPageNumberAfter),
        formatOption<&Self::printAtBottomOfPage>(0x080, Id::printAtBottomOfPage),
        formatOption<&Self::underlaySection>(0x100, Id::underlaySection),
        formatOption<&Self::backColor>(0x200, Id::sectionBackgroundColour),
        formatOption<&Self::horizontalOffset>(0x400, Id::areaNumber),
        formatOption<&Self::cssClass>(0x800, Id::cssClassText),
        formatOption<&Self::guidelineSetting>(0x1000),
        formatOption<&Self::settingA>(0x2000),
        formatOption<&Self::followsPreviousObject>(0x4000)};
    // Keep the order: `oldestConditions` below is a count, and its 10 entries end with
    // `sectionBackgroundColour`.
    static constexpr Id stored[] = {Id::sectionVisibility,
                                    Id::showArea,
                                    Id::newPageBefore,
                                    Id::newPageAfter,
                                    Id::keepAreaOrSectionTogether,
                                    Id::suppressBlankSection,
                                    Id::resetPageNumberAfter,
                                    Id::printAtBottomOfPage,
                                    Id::underlaySection,
                                    Id::sectionBackgroundColour,
                                    Id::areaNumber,
                                    Id::cssClassText};
    static constexpr FormatDescription description{.options = options,
                                                   .valuesRecord = {.tag = 254, .width = LengthWidth::one},
                                                   .record = {.tag = 255},
                                                   .storedConditions = stored,
                                                   .oldestConditions = 10,
                                                   .pageRecord = {.tag = 92, .version = formatPageVersion}};
    return description;
}

// Sets only the defaults that depend on the place. A page footer area, for example, gets
// `newPageAfter`, `keepTogether` and `printAtBottomOfPage`, while a section of any kind gets only
// `keepTogether`.
RDSectionOptionsInstance::RDSectionOptionsInstance(AreaPairKind kind, bool header, bool section)
    : areaKind(kind), isHeader(header), isSection(section) {
    const bool isPageArea = kind == AreaPairKind::page && !section;
    const bool isReportArea = kind == AreaPairKind::report && !section;
    newPageBefore = isReportArea && header;
    newPageAfter = (isReportArea || isPageArea) && !header;
    keepTogether = isPageArea || section;
    printAtBottomOfPage = isPageArea && !header;
}

// The order of the checks matters. `areaRestrictFlag` rules out everything, but `restrictFlag` is
// tested only after `visible` and `showArea`, which it therefore doesn't affect.
bool RDSectionOptionsInstance::isAvailable(SectionOption option) const noexcept {
    const bool isPage = areaKind == AreaPairKind::page;
    const bool isReportArea = areaKind == AreaPairKind::report && !isSection;
    if (areaRestrictFlag) return false;
    if (option == SectionOption::visible) return true;
    if (option == SectionOption::showArea) return !isSection && !isPage;
    if (restrictFlag) return false;
    switch (option) {
        // The report header area can't change this, because the constructor fixes it as on. The
        // same goes for `newPageAfter` in the report footer area.
        case SectionOption::newPageBefore:
            return !isPage && !(isReportArea && isHeader);
        case SectionOption::newPageAfter:
            return !isPage && !(isReportArea && !isHeader);
        case SectionOption::keepTogether:
        case SectionOption::printAtBottomOfPage:
            return !isPage;
        case SectionOption::resetPageNumberAfter:
            return true;
        case SectionOption::horizontalOffset:
            return !isSection;
        case SectionOption::settingD:
            return isPage && !isSection && !isHeader;
        // The options not named above belong to sections, not to areas.
        default:
            return isSection;
    }
}

// The order and widths of these calls are the layout of the record, so a field can't be moved or
// resized without making stored reports unreadable.
void RDSectionOptionsInstance::fields(RecordFields& record) {
    record.packed15(areaKind);
    record.int16(isHeader);
    record.int16(isSection);
    record.int16(visible);
    record.int16(showArea);
    record.int16(newPageBefore);
    record.int16(newPageAfter);
    record.int16(keepTogether);
    record.int16(suppressIfBlank);
    record.int16(resetPageNumberAfter);
    record.int16(printAtBottomOfPage);
    record.int16(underlaySection);
    record.int32(backColor);
    record.int16(guidelineSetting);
    record.whileBytesRemain();
    record.int16(settingA);
    record.int32(horizontalOffset);
    record.string(cssClass);
    record.int16(settingB);
    record.int16(settingC);
    record.int16(followsPreviousObject);
    // Only on loading, so saving doesn't alter the options.
    if (record.loading()) dropUnknownBits(backColor);
}

// The archive has its own layout, with fewer fields than the record in `fields`. Here too, the
// order is the format.
void RDSectionOptionsInstance::archiveFields(ArchiveFields& archive) {
    const WORD version = archive.version(withGuidelineSetting);
    archive.int16(areaKind);
    for (bool* flag :
         {&isHeader, &isSection, &visible, &showArea, &newPageBefore, &newPageAfter, &keepTogether,
          &suppressIfBlank, &resetPageNumberAfter, &printAtBottomOfPage, &underlaySection}) {
        archive.int16(*flag);
    }
    archive.int32(backColor);
    // Doesn't depend on the direction, unlike in `fields`, and comes after the transfer so that it
    // applies to a value just read.
    dropUnknownBits(backColor);
    // An archive of version 0x0500 has no such value; the member then keeps the one it had.
    if (version >= withGuidelineSetting) archive.int16(guidelineSetting);
}

// Writes only the index of the CSS class and the mask of overridden options, not the values
// themselves.
ErrorNumber RDSectionOptionsInstance::writeFormattedRecord(TslvStream& stream, WORD cssClassIndex) const {
    return saveRecord(stream, description().pageRecord, [&](RecordFields& record) {
        // A copy, because the member is const in this method.
        DWORD overridden = overriddenMask;
        record.int16(cssClassIndex);
        record.int32(overridden);
    });
}

RDSectionOptions::RDSectionOptions(AreaPairKind kind, bool header, bool section, bool areaRestricted) {
    // Goes through a temporary instance, so the defaults are decided in one constructor only. The
    // flag is set afterwards, so the copy can't overwrite it.
    copyOptions(RDSectionOptionsInstance(kind, header, section));
    areaRestrictFlag = areaRestricted;
}

namespace {

// The range check relies on the order of `ConditionId`: a new condition placed between the two
// limits becomes reachable as well, provided it belongs to the section options.
bool isReachedById(ConditionId id) {
    return describeCondition(id).record == FormatRecordKind::sectionOptions &&
           id >= ConditionId::sectionVisibility && id <= ConditionId::sectionBackgroundColour;
}

}  // namespace

// Ignores an id that can't be reached without any message, and `getConditionFormula` returns null
// for it.
void RDSectionOptions::setConditionFormula(RDFormulaFieldDefinition* formula, ConditionId id) {
    if (isReachedById(id)) conditions_.set(id, formula);
}

RDFormulaFieldDefinition* RDSectionOptions::getConditionFormula(ConditionId id) const {
    return isReachedById(id) ? conditions_.get(id) : nullptr;
}

// On an error this returns before the mask is set, so `result` must not be used then.
ErrorNumber RDSectionOptions::evaluateInto(DSRecordCursor* records, const EvaluationContext& context,
                                           RDSectionOptionsInstance& result) const {
    if (ErrorNumber error = conditions_.evaluate(records, context, *this, result)) return error;
    // Compares values instead of checking for formulas: a formula that yields the fixed value
    // doesn't count as overriding it. `showArea` has no entry here, so a change to it isn't
    // reported in the mask.
    result.overriddenMask = maskOf({
        {visibleOverridden, result.visible != visible},
        {newPageBeforeOverridden, result.newPageBefore != newPageBefore},
        {newPageAfterOverridden, result.newPageAfter != newPageAfter},
        {keepTogetherOverridden, result.keepTogether != keepTogether},
        {suppressIfBlankOverridden, result.suppressIfBlank != suppressIfBlank},
        {resetPageNumberAfterOverridden, result.resetPageNumberAfter != resetPageNumberAfter},
        {printAtBottomOfPageOverridden, result.printAtBottomOfPage != printAtBottomOfPage},
        {underlaySectionOverridden, result.underlaySection != underlaySection},
        {backColorOverridden, result.backColor != backColor},
        {horizontalOffsetOverridden, result.horizontalOffset != horizontalOffset},
        {cssClassOverridden, result.cssClass != cssClass},
    });
    return errors::none;
}

// Without conditions the result is this object itself, not a copy, so later changes to the options
// show through it.
CountedPtr<const RDSectionOptionsInstance> RDSectionOptions::continued(
    const RDSectionOptionsInstance& begun) const {
    if (conditions_.empty()) return CountedPtr<const RDSectionOptionsInstance>(this);
    const CountedPtr<RDSectionOptionsInstance> result = newResult();
    conditions_.copyDecided(begun, *result);
    // Copied along with the decided values, because the mask is computed only in `evaluateInto`.
    result->overriddenMask = begun.overriddenMask;
    return result;
}

// Ignores case and turns the place in the list into the enum's value: "backcolor" gives 8, and
// "Suppress" gives 0. For an unknown name, `type` is left unchanged.
HRESULT parseConditionFormulaType(TextView name, QVSectionAreaFormatConditionFormulaType& type) {
    // In the order of `QVSectionAreaFormatConditionFormulaType`.
    static constexpr TextView names[] = {
        u"Suppress",        u"PrintAtBottomOfPage",  u"NewPageAfter",    u"NewPageBefore", u"KeepTogether",
        u"SuppressIfBlank", u"ResetPageNumberAfter", u"UnderlaySection", u"BackColor",     u"ShowArea"};
    LONG number = 0;
    for (const TextView known : names) {
        if (compareStringsNoCase(name, known) == 0) {
            type = static_cast<QVSectionAreaFormatConditionFormulaType>(number);
            return S_OK;
        }
        ++number;
    }
    return E_INVALIDARG;
}

}  // namespace varnock
