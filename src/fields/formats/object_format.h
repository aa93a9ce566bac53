// How an object stands in the report: shown or not, aligned, kept together, growing, turned, with its links.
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

    static constexpr LONG usualVerAlignment = 6;
    static constexpr WORD noCssClass = 0xFFFF;

    static const FormatDescription& description();

    bool visible = true;
    QVAlignment horAlignment = QVAlignment::standard;
    LONG verAlignment = usualVerAlignment;  // always this
    bool keepTogether = true;
    bool openAtPageBreak = false;  // its border is not closed where a page ends
    bool canGrow = false;
    CString toolTipText;  // not stored
    CString hyperlinkText;
    LONG hyperlinkSetting = 6;
    WORD rotation = 0;  // in degrees: 0, 90 or 270
    CString cssClass;
    CString displayString;
    // Kept for page formatting, outside components and other readers of the report.
    CString secondText;
    bool flagA = false;
    bool flagB = false;
    WORD valueC = 0;
    WORD valueD = 0;
    LONG valueE = 0;
    // Which parts of the object's own format the formulas have changed.
    DWORD changes = 0;

    void fields(RecordFields& record);
    void archiveFields(ArchiveFields& archive);
    // The formatted pages of a report know its style classes by their place in a list; noCssClass for none.
    ErrorNumber writePageRecord(TslvStream& stream, WORD cssClassIndex) const;

    // Exchange with the format object of an outside component. The first call that fails ends it.
    HRESULT readFromComponent(IOutsideObjectFormat* component);
    HRESULT writeToComponent(IOutsideObjectFormat* component) const;
};

class RDReportObjectFormat : public ConditionedFormat<RDReportObjectFormatInstance> {
    VARNOCK_RUNTIME_CLASS(RDReportObjectFormat)

    // The formula for the rotation isn't reached by its id.
    void setRotationFormula(RDFormulaFieldDefinition* formula) {
        conditions_.set(ConditionId::rotation, formula);
    }
    RDFormulaFieldDefinition* rotationFormula() const { return conditions_.get(ConditionId::rotation); }
    // A formula may let grow, or show, what doesn't by default.
    bool mayGrow() const { return canGrow || conditions_.isActive(ConditionId::expand); }
    bool mayBeVisible() const { return visible || conditions_.isActive(ConditionId::objectVisibility); }
    // Whether a formula depends on the page that the object comes to stand on.
    bool hasFlaggedConditions() const;

    ErrorNumber loadArchive(CArchive& archive) override;

    // The formulas are exchanged, too, except for those of the rotation and the display string. New ones
    // belong to the manager.
    HRESULT readFromComponent(IOutsideObjectFormat* component, RDFieldManager* manager);
    HRESULT writeToComponent(IOutsideObjectFormat* component) const;

protected:
    ErrorNumber evaluateInto(DSRecordCursor* records, const EvaluationContext& context,
                             RDReportObjectFormatInstance& result) const override;
};

}  // namespace varnock
