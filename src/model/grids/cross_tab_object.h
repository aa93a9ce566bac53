// A grid whose rows and columns are groups of the report's records, with totals of every group.
#pragma once

#include "model/grids/grid_object.h"

namespace varnock {

struct SummarySettings;

// A cross-tab. Each axis has an entry for the grand total, which always exists, and then one for each group.
class RDCrossTabObject : public RDGridObject {
    VARNOCK_RUNTIME_CLASS(RDCrossTabObject)

    static constexpr std::size_t maxInReport = 255;

    // Creates an empty object for loading.
    RDCrossTabObject() = default;
    // Creates a cross-tab with only the grand totals, which is registered with the report but not yet
    // inserted into the section. Returns null after an error, or if the report can't have more cross-tabs.
    static std::unique_ptr<RDCrossTabObject> create(RDSection& section);
    ~RDCrossTabObject() override;

    const ReportObjectKind& kind() const override;
    bool isOlapGrid() const override { return false; }
    bool hasGrandTotalEntries() const override { return true; }
    // Returns the level of the group whose records the cross-tab shows, counted from 1; 0 outside group
    // areas.
    WORD getAreaGroupLevel() const;
    CString getToolTipText() const override;

    // --- Groups. A new group becomes the innermost of its axis.
    ErrorNumber addGroup(GridAxis axis, RDFieldDefinition& field);
    ErrorNumber addRow(RDFieldDefinition& field) { return addGroup(GridAxis::rows, field); }
    ErrorNumber addColumn(RDFieldDefinition& field) { return addGroup(GridAxis::columns, field); }
    ErrorNumber removeEntry(GridAxis axis, WORD index) override;
    // Returns the group with this index, not counting the grand total. Returns null past the end.
    RDCrossTabGroup* getCrossTabGroup(GridAxis axis, WORD index) const {
        return static_cast<RDCrossTabGroup*>(getGroup(axis, index));
    }
    // Only for an index below `getGroupCount(axis)`.
    const RDGroupOptions& getGroupOptions(GridAxis axis, WORD index) const {
        return getCrossTabGroup(axis, index)->groupOptions();
    }
    // Returns the options of the rows, then those of the columns.
    std::vector<RDGroupOptions*> groupOptions() override;
    // Makes room for the group's labels after its field or condition has changed (cross_tab_look.cpp).
    void makeRoomForLabels(RDCrossTabGroup& group);
    bool usesSameFieldOnBothAxes() const;
    ErrorNumber pivot() override;

    // The grand totals of the rows are a column, so entry 0 of the columns has their colour, and vice versa.
    COLORREF getRowGrandTotalColor() const { return getEntry(GridAxis::columns, 0)->backColor(); }
    void setRowGrandTotalColor(COLORREF colour) { getEntry(GridAxis::columns, 0)->setBackColor(colour); }
    COLORREF getColumnGrandTotalColor() const { return getEntry(GridAxis::rows, 0)->backColor(); }
    void setColumnGrandTotalColor(COLORREF colour) { getEntry(GridAxis::rows, 0)->setBackColor(colour); }

    // --- Summaries.
    // Adds a summary to this cross-tab. Ignores a grid or group that `settings` name.
    ErrorNumber addSummary(SummarySettings settings);
    FieldArrangement getSummaryOrientation() const;
    ErrorNumber setSummaryOrientation(FieldArrangement orientation);
    // Shows or hides the names of the summaries: before the rows if the summaries are below one another,
    // otherwise above the columns.
    ErrorNumber setShowSummaryLabels(bool show);
    bool hasSummaryLabels(GridAxis axis) const override;

    // --- Measures.
    // Resizes the element like a new one, so that it fits values of the new type.
    void elementTypeChanged(RDReportObject& element) override;
    WORD getVisibleLabelCount(GridAxis axis) const override;
    SIZE getPrintedHeaderExtents() const override;
    LONG getGridLineWidth(WORD line) const override;

    // --- Values.
    bool testDefinitionFields() const override;
    // Tells dependants that grids computed for this cross-tab are out of date.
    void discardComputedGrid() { notifyDependants(hint::gridValuesDiscarded); }
    void collectFields(FieldCollector& collector) const override;

    // --- Records.
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber loadBody(TslvStream& stream, RDSection& section) override;
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    explicit RDCrossTabObject(RDSection& section) : RDGridObject(&section) {}

    ErrorNumber addEntry(GridAxis axis, RDFieldDefinition* field);
    // Set the look of elements when groups or summaries are added or removed (cross_tab_look.cpp).
    void dressNewEntry(RDGridGroup& entry);
    void dressNewSummary(WORD index);
    static void dressLine(RDGridGroup& line);
    static void makeRoomForValues(RDGridGroup& column, WORD index);
    // Updates the labels of summaries and the layout after any change of groups or summaries.
    ErrorNumber rebuildSummaryLabels();
    GridLength getIndentedRowHeaderWidth() const;
    void fields(RecordFields& record, StoredCounts& counts);
    ErrorNumber loadParts(TslvStream& stream, const StoredCounts& counts);
};

// Returns null if the object isn't a cross-tab.
inline RDCrossTabObject* asCrossTab(RDReportObject* object) {
    return objectCast<RDCrossTabObject>(object);
}

}  // namespace varnock
