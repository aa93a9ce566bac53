// The format of a report object: its visibility, alignment, page breaks, growth, rotation and links.
#pragma once

#include "fields/formats/conditioned_format.h"
#include "fields/formats/format_types.h"
#include "platform/base/results.h"

namespace varnock {

class IOutsideObjectFormat;
class RDFieldManager;

class RDReportObjectFormatInstance : public FormatRecord<RDReportObjectFormatInstance> {
    VARNOCK_RUNTIME_CLASS(RDReportObjectFormatInstance)

    // Bits of `changes`.
    static constexpr DWORD visibleChanged = 0x01;
    static constexpr DWORD openAtPageBreakChanged = 0x02;
    static constexpr DWORD canGrowChanged = 0x04;
    static constexpr DWORD horAlignmentChanged = 0x08;
    static constexpr DWORD rotationChanged = 0x10;
    static constexpr DWORD cssClassChanged = 0x20;

    static constexpr LONG defaultVerAlignment = 6;
    static constexpr WORD noCssClass = 0xFFFF;

    static const FormatDescription& description();

    bool visible = true;
    QVAlignment horAlignment = QVAlignment::standard;
    LONG verAlignment = defaultVerAlignment;  // never changes, but files contain it
    bool keepTogether = true;
    bool openAtPageBreak = false;  // whether the border stays open at a page break
    bool canGrow = false;
    CString toolTipText;  // from a formula or an old file; not saved
    CString hyperlinkText;
    LONG hyperlinkSetting = 6;
    WORD rotation = 0;  // in degrees: 0, 90 or 270
    CString cssClass;
    CString displayString;
    // The tool tip that is saved with the report. It is shown if `toolTipText` is empty.
    CString secondText;
    bool flagA = false;
    bool flagB = false;
    WORD valueC = 0;
    WORD valueD = 0;
    LONG valueE = 0;
    // The options that formulas have changed, as bits such as `visibleChanged`.
    DWORD changes = 0;

    void fields(RecordFields& record);
    void archiveFields(ArchiveFields& archive);
    // Writes the record for a report's formatted pages. `cssClassIndex` is the position of the style class in
    // the pages' list, or noCssClass.
    ErrorNumber writePageRecord(TslvStream& stream, WORD cssClassIndex) const;

    // Exchange the options with the format object of a COM component outside the library. The first failed
    // call ends the exchange.
    HRESULT readFromComponent(IOutsideObjectFormat* component);
    HRESULT writeToComponent(IOutsideObjectFormat* component) const;
};

class RDReportObjectFormat : public ConditionedFormat<RDReportObjectFormatInstance> {
    VARNOCK_RUNTIME_CLASS(RDReportObjectFormat)

    // Sets the formula for the rotation, which `setConditionFormula` ignores.
    void setRotationFormula(RDFormulaFieldDefinition* formula) {
        conditions_.set(ConditionId::rotation, formula);
    }
    RDFormulaFieldDefinition* rotationFormula() const { return conditions_.get(ConditionId::rotation); }
    // Whether the object can grow, always or by a formula.
    bool mayGrow() const { return canGrow || conditions_.isActive(ConditionId::expand); }
    bool mayBeVisible() const { return visible || conditions_.isActive(ConditionId::objectVisibility); }
    // Whether a formula uses values that depend on the page, such as the page number.
    bool hasFlaggedConditions() const;

    ErrorNumber loadArchive(CArchive& archive) override;

    // Exchange the options and the formulas, except those for the rotation and the display string. New
    // formulas belong to `manager`.
    HRESULT readFromComponent(IOutsideObjectFormat* component, RDFieldManager* manager);
    HRESULT writeToComponent(IOutsideObjectFormat* component) const;

protected:
    ErrorNumber evaluateInto(DSRecordCursor* records, const EvaluationContext& context,
                             RDReportObjectFormatInstance& result) const override;
};

}  // namespace varnock
