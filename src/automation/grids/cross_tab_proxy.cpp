// A cross-tab as a whole, and the switches of its style.
#include "automation/formats/condition_types_interfaces.h"
#include "automation/grids/cross_tab_parts.h"
#include "automation/grids/cross_tabs_faces.h"
#include "automation/objects/report_object_proxy.h"
#include "model/changes/change_records.h"
#include "model/grids/cross_tab_object.h"

namespace varnock {

namespace {

// Makes a change of the cross-tab's style, unless that already has the wanted value.
template <class Value>
void changeStyle(RDCrossTabObject& crossTab, Value present, Value wanted, ReportChange told,
                 const std::function<void()>& change) {
    requireDesign(sectionOf(crossTab));
    RDReportDocument& document = documentOf(crossTab);
    if (present == wanted || !reshapeCrossTab(crossTab, change)) return;
    told == ReportChange::objectChanged ? announceCrossTab(crossTab) : announce(document, told);
}

struct StyleSwitch {
    bool operator()(RDCrossTabObject& crossTab) const { return flag(crossTab.style()); }
    void operator()(RDCrossTabObject& crossTab, bool on) const {
        changeStyle(crossTab, flag(crossTab.style()), on, told, [&] { flag(crossTab.style()) = on; });
    }

    bool& (*flag)(RDGridStyle&);
    ReportChange told = ReportChange::objectChanged;
};

struct GrandTotalColour {
    COLORREF operator()(RDCrossTabObject& crossTab) const { return (crossTab.*get)(); }
    void operator()(RDCrossTabObject& crossTab, COLORREF given) const {
        const COLORREF colour = rgbOrNoneOf(given);
        changeStyle(crossTab, (*this)(crossTab), colour, ReportChange::objectDetails,
                    [&] { (crossTab.*set)(colour); });
    }

    COLORREF (RDCrossTabObject::*get)() const;
    void (RDCrossTabObject::*set)(COLORREF);
};

struct CrossTabMembers : ReportObjectMembers {
    static constexpr ObjectConditions ConditionFormula{[](LONG type) {
        return isObjectCondition(type) && (type <= host::qvEnableSuppressConditionFormulaType ||
                                           type == host::qvEnableCloseAtPageBreakConditionFormulaType ||
                                           type == host::qvToolTipTextConditionFormulaType ||
                                           type == host::qvHyperLinkConditionFormulaType);
    }};

    static auto SummaryFields(RDCrossTabObject& crossTab) { return createCrossTabSummaries(crossTab); }
    static auto RowGroups(RDCrossTabObject& crossTab) {
        return createCrossTabGroups(crossTab, GridAxis::rows);
    }
    static auto ColumnGroups(RDCrossTabObject& crossTab) {
        return createCrossTabGroups(crossTab, GridAxis::columns);
    }

    static bool EnableShowGrid(RDCrossTabObject& crossTab) { return crossTab.style().showGrid; }
    static void EnableShowGrid(RDCrossTabObject& crossTab, bool show) {
        RDGridStyle& style = crossTab.style();
        changeStyle(crossTab, std::pair(style.showGrid, style.gridLinesTakeSpace), std::pair(show, show),
                    ReportChange::margins, [&] { style.showGrid = style.gridLinesTakeSpace = show; });
    }
    static bool EnableShowCellMargins(RDCrossTabObject& crossTab) { return crossTab.getShowCellMargins(); }
    static void EnableShowCellMargins(RDCrossTabObject& crossTab, bool show) {
        changeStyle(crossTab, crossTab.getShowCellMargins(), show, ReportChange::margins,
                    [&] { crossTab.setShowCellMargins(show); });
    }

    static constexpr StyleSwitch EnableSuppressEmptyRows{
        [](RDGridStyle& style) -> bool& { return style.suppressEmpty.rows; }};
    static constexpr StyleSwitch EnableSuppressEmptyColumns{
        [](RDGridStyle& style) -> bool& { return style.suppressEmpty.columns; }};
    static constexpr StyleSwitch EnableKeepColumnsTogether{
        [](RDGridStyle& style) -> bool& { return style.keepColumnsTogether; }};
    static constexpr StyleSwitch EnableSuppressRowGrandTotals{
        [](RDGridStyle& style) -> bool& { return style.suppressRowGrandTotals; }};
    static constexpr StyleSwitch EnableSuppressColumnGrandTotals{
        [](RDGridStyle& style) -> bool& { return style.suppressColumnGrandTotals; }};
    static constexpr StyleSwitch EnableRepeatRowLabels{
        [](RDGridStyle& style) -> bool& { return style.repeatRowLabels; }, ReportChange::objectDetails};

    static constexpr GrandTotalColour RowGrandTotalColor{&RDCrossTabObject::getRowGrandTotalColor,
                                                         &RDCrossTabObject::setRowGrandTotalColor};
    static constexpr GrandTotalColour ColumnGrandTotalColor{&RDCrossTabObject::getColumnGrandTotalColor,
                                                            &RDCrossTabObject::setColumnGrandTotalColor};
};

using RDCrossTabObjectProxy =
    Proxy<RDCrossTabObject, ICrossTabObjectFace, CrossTabMembers, RDReportObjectProxy>;
const ProxyRegistration<RDCrossTabObject, RDCrossTabObjectProxy> crossTabRegistration;

}  // namespace

void announceCrossTab(RDCrossTabObject& crossTab) {
    CZTargetChangeData2 record(crossTab);
    announce(crossTab, ReportChange::objectChanged, &record);
}

bool reshapeCrossTab(RDCrossTabObject& crossTab, const std::function<void()>& change) {
    RDReportDocument& document = documentOf(crossTab);
    const ObservedPtr<RDCrossTabObject> living(&crossTab);
    dropPages(document);
    change();
    if (living) {
        crossTab.computeLayout();
        fitSection(sectionOf(crossTab));
    }
    if (living)
        announce(crossTab, ReportChange::untold);
    else
        markChanged(document);
    return static_cast<bool>(living);
}

}  // namespace varnock
