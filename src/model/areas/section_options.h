// The options for printing an area or a section: shown or not, with page breaks, kept together, underlaid,
// coloured.
#pragma once

#include "fields/formats/conditioned_format.h"
#include "fields/report/report_interface.h"
#include "platform/base/results.h"

namespace varnock {

// The options of areas and sections, in the order that hosts use.
enum class SectionOption : BYTE {
    visible,
    showArea,
    newPageBefore,
    newPageAfter,
    keepTogether,
    suppressIfBlank,
    resetPageNumberAfter,
    printAtBottomOfPage,
    underlaySection,
    backColor,
    horizontalOffset,
    cssClass,
    guidelineSetting,
    settingA,
    settingD
};

class RDSectionOptionsInstance : public FormatRecord<RDSectionOptionsInstance> {
    VARNOCK_RUNTIME_CLASS(RDSectionOptionsInstance)

    static constexpr LONG noBackColor = -1;
    static constexpr WORD noCssClass = 0xFFFF;
    // Bits of `overriddenMask`.
    static constexpr DWORD visibleOverridden = 0x001;
    static constexpr DWORD newPageBeforeOverridden = 0x002;
    static constexpr DWORD newPageAfterOverridden = 0x004;
    static constexpr DWORD keepTogetherOverridden = 0x008;
    static constexpr DWORD suppressIfBlankOverridden = 0x010;
    static constexpr DWORD resetPageNumberAfterOverridden = 0x020;
    static constexpr DWORD printAtBottomOfPageOverridden = 0x040;
    static constexpr DWORD underlaySectionOverridden = 0x080;
    static constexpr DWORD backColorOverridden = 0x100;
    static constexpr DWORD horizontalOffsetOverridden = 0x200;
    static constexpr DWORD cssClassOverridden = 0x400;
    static constexpr DWORD settingDOverridden = 0x800;

    static const FormatDescription& description();

    RDSectionOptionsInstance() = default;
    // Sets the options that are fixed for some areas, such as page breaks before the report header and after
    // the report and page footers.
    RDSectionOptionsInstance(AreaPairKind areaKind, bool isHeader, bool isSection);

    // Adapts options that were copied from another area or section.
    void setPlace(AreaPairKind kind, bool header, bool section) noexcept {
        areaKind = kind;
        isHeader = header;
        isSection = section;
    }
    // Which options the area or section can have at all.
    bool isAvailable(SectionOption option) const noexcept;

    AreaPairKind areaKind = AreaPairKind::none;
    bool isHeader = false;
    bool isSection = false;
    bool visible = true;
    bool showArea = true;  // false: only in drill-down views
    bool newPageBefore = false;
    bool newPageAfter = false;
    bool keepTogether = false;
    bool suppressIfBlank = false;
    bool resetPageNumberAfter = false;
    bool printAtBottomOfPage = false;
    bool underlaySection = false;
    LONG backColor = noBackColor;
    CString cssClass;
    // Whether unused guidelines are deleted, and moving a guideline moves only the objects connected to it.
    bool guidelineSetting = true;
    // Whether the page footer is as high as its highest section, not as all sections together.
    bool settingA = false;
    // Whether the formatter handles the objects from left to right instead of in the order in which they are
    // drawn, and keeps each object's distance to the one before it.
    bool followsPreviousObject = false;
    // With `restrictFlag`, only `visible` and `showArea` can be set; with `areaRestrictFlag`, no option.
    // Sections have `areaRestrictFlag` if their area has `restrictFlag`. Not saved.
    bool restrictFlag = false;
    bool areaRestrictFlag = false;
    // How far an area moves its sections to the right, in twips.
    LONG horizontalOffset = 0;
    // Saved, but not used.
    bool settingB = false;
    bool settingC = false;
    // Options that formulas have changed: `visibleOverridden` and the bits that follow it.
    DWORD overriddenMask = 0;

    void fields(RecordFields& record);
    void archiveFields(ArchiveFields& archive);
    // Writes to a formatted page which options formulas have changed. `cssClassIndex` is the place of the
    // style class in the page's list, or noCssClass.
    ErrorNumber writeFormattedRecord(TslvStream& stream, WORD cssClassIndex) const;
};

class RDSectionOptions : public ConditionedFormat<RDSectionOptionsInstance> {
    VARNOCK_RUNTIME_CLASS(RDSectionOptions)

    RDSectionOptions() = default;
    RDSectionOptions(AreaPairKind areaKind, bool isHeader, bool isSection, bool areaRestrictFlag);

    // Accepts only the ids from `sectionVisibility` to `sectionBackgroundColour`. The formulas for the
    // horizontal offset and the style class have functions of their own.
    void setConditionFormula(RDFormulaFieldDefinition* formula, ConditionId id) override;
    RDFormulaFieldDefinition* getConditionFormula(ConditionId id) const override;
    void setHorizontalOffsetFormula(RDFormulaFieldDefinition* formula) {
        conditions_.set(ConditionId::areaNumber, formula);
    }
    RDFormulaFieldDefinition* horizontalOffsetFormula() const {
        return conditions_.get(ConditionId::areaNumber);
    }
    void setCssClassFormula(RDFormulaFieldDefinition* formula) {
        conditions_.set(ConditionId::cssClassText, formula);
    }
    RDFormulaFieldDefinition* cssClassFormula() const { return conditions_.get(ConditionId::cssClassText); }
    // Whether a compiled formula decides the option.
    bool isConditionActive(ConditionId id) const { return conditions_.isActive(id); }
    // Returns the options of a section that continues from an earlier page. Keeps what formulas decided
    // there, but uses the current values of the other options, because a host may have changed them for this
    // page.
    CountedPtr<const RDSectionOptionsInstance> continued(const RDSectionOptionsInstance& begun) const;
    // Whether the area or section may be visible, if only by a formula.
    bool mayBeVisible() const { return visible || isConditionActive(ConditionId::sectionVisibility); }

protected:
    ErrorNumber evaluateInto(DSRecordCursor* records, const EvaluationContext& context,
                             RDSectionOptionsInstance& result) const override;
};

// The formulas of areas and sections, as hosts number and name them.
enum class QVSectionAreaFormatConditionFormulaType : LONG {
    suppress = 0,
    printAtBottomOfPage = 1,
    newPageAfter = 2,
    newPageBefore = 3,
    keepTogether = 4,
    suppressIfBlank = 5,
    resetPageNumberAfter = 6,
    underlaySection = 7,
    backColor = 8,
    showArea = 9
};
// Ignores case. Returns E_INVALIDARG for unknown names.
HRESULT parseConditionFormulaType(TextView name, QVSectionAreaFormatConditionFormulaType& type);

}  // namespace varnock
