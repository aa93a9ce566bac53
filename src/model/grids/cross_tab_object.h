// A grid whose rows and columns are groups of the report's records, with totals of every group.
#pragma once

#include "model/grids/grid_object.h"

namespace varnock {

struct SummarySettings;

// Entry 0 of each axis is its grand total, which is always there.
class RDCrossTabObject : public RDGridObject {
    VARNOCK_RUNTIME_CLASS(RDCrossTabObject)

    static constexpr std::size_t mostInReport = 255;

    // For reading.
    RDCrossTabObject() = default;
    // With nothing but the grand totals, known to the report but not yet in the section. None when the report
    // has as many as it can.
    static std::unique_ptr<RDCrossTabObject> create(RDSection& section);
    ~RDCrossTabObject() override;

    const ReportObjectKind& kind() const override;
    bool isOlapGrid() const override { return false; }
    bool hasGrandTotalEntries() const override { return true; }
    // The level of the groups whose records it shows: 0 outside the areas of groups.
    WORD getAreaGroupLevel() const;
    CString getToolTipText() const override;

    // --- Groups. A new one is the innermost of its axis.
    ErrorNumber addGroup(GridAxis axis, RDFieldDefinition& field);
    ErrorNumber addRow(RDFieldDefinition& field) { return addGroup(GridAxis::rows, field); }
    ErrorNumber addColumn(RDFieldDefinition& field) { return addGroup(GridAxis::columns, field); }
    ErrorNumber removeEntry(GridAxis axis, WORD index) override;
    // From 0, without the grand total; none past the end.
    RDCrossTabGroup* getCrossTabGroup(GridAxis axis, WORD index) const {
        return static_cast<RDCrossTabGroup*>(getGroup(axis, index));
    }
    // Only for an index below `getGroupCount(axis)`.
    const RDGroupOptions& getGroupOptions(GridAxis axis, WORD index) const {
        return getCrossTabGroup(axis, index)->groupOptions();
    }
    // Those of the rows, then those of the columns.
    std::vector<RDGroupOptions*> groupOptions() override;
    // For a group whose field or condition is new (cross_tab_look.cpp).
    void makeRoomForLabels(RDCrossTabGroup& group);
    bool usesSameFieldOnBothAxes() const;
    ErrorNumber pivot() override;

    // The totals of the rows stand in a column, and those of the columns in a row.
    COLORREF getRowGrandTotalColor() const { return getEntry(GridAxis::columns, 0)->backColor(); }
    void setRowGrandTotalColor(COLORREF colour) { getEntry(GridAxis::columns, 0)->setBackColor(colour); }
    COLORREF getColumnGrandTotalColor() const { return getEntry(GridAxis::rows, 0)->backColor(); }
    void setColumnGrandTotalColor(COLORREF colour) { getEntry(GridAxis::rows, 0)->setBackColor(colour); }

    // --- Summaries.
    // Whatever place the settings name, the summary belongs to this cross-tab.
    ErrorNumber addSummary(SummarySettings settings);
    FieldArrangement getSummaryOrientation() const;
    ErrorNumber setSummaryOrientation(FieldArrangement orientation);
    // The labels stand before the rows when the summaries are below one another, else above the columns.
    ErrorNumber setShowSummaryLabels(bool show);
    bool hasSummaryLabels(GridAxis axis) const override;

    // --- Measures.
    // The element gets the room that a new one would have.
    void elementTypeChanged(RDReportObject& element) override;
    WORD getVisibleLabelCount(GridAxis axis) const override;
    SIZE getPrintedHeaderExtents() const override;
    LONG getGridLineWidth(WORD line) const override;

    // --- Values.
    bool testDefinitionFields() const override;
    // Tells those who keep grids that were computed for it.
    void discardComputedGrid() { notifyDependants(hint::gridValuesDiscarded); }
    void collectFields(FieldCollector& collector) const override;

    // --- Records.
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber loadBody(TslvStream& stream, RDSection& section) override;
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    explicit RDCrossTabObject(RDSection& section) : RDGridObject(&section) {}

    ErrorNumber addEntry(GridAxis axis, RDFieldDefinition* field);
    // Give elements their look when they are new, or become or cease to be totals (cross_tab_look.cpp).
    void dressNewEntry(RDGridGroup& entry);
    void dressNewSummary(WORD index);
    static void dressLine(RDGridGroup& line);
    static void makeRoomForValues(RDGridGroup& column, WORD index);
    // After any change of groups or summaries.
    ErrorNumber rebuildSummaryLabels();
    GridLength getIndentedRowHeaderWidth() const;
    void fields(RecordFields& record, StoredCounts& counts);
    ErrorNumber loadParts(TslvStream& stream, const StoredCounts& counts);
};

// None for other objects.
inline RDCrossTabObject* asCrossTab(RDReportObject* object) {
    return objectCast<RDCrossTabObject>(object);
}

}  // namespace varnock
