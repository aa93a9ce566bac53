// What a report asks of the cross-tabs, OLAP grids, charts and maps in it. Their classes derive from these.
#pragma once

#include "fields/report/report_interface.h"
#include "model/objects/report_object.h"

namespace varnock {

class RDGroupOptions;

// A table of totals. Its elements are report objects that the grid places itself.
class RDGridObject : public RDReportObject, public ReportGridHolder {
    VARNOCK_RUNTIME_CLASS(RDGridObject)

    using RDReportObject::RDReportObject;

    bool isGridObject() const override { return true; }
    virtual bool isOlapGrid() const = 0;
    // Unique among the report's grids of the same kind.
    BYTE gridId() const noexcept { return gridId_; }
    void setGridId(BYTE id) noexcept { gridId_ = id; }

    virtual bool demandsGroupOrder() const { return false; }
    // False when a group field of the definition doesn't fit any more.
    virtual bool testDefinitionFields() const { return true; }
    virtual std::vector<RDGroupOptions*> groupOptions() { return {}; }
    // After loading, and before saved data is read.
    virtual ErrorNumber initGroups() { return errors::none; }
    virtual bool needsRefresh() const { return false; }
    virtual ErrorNumber refresh() { return errors::none; }

    // One element grows by so much, and what is beside it moves; answers the grid's new border rectangle.
    virtual RECT resizeElement(RDReportObject& element, LONG width, LONG height) = 0;
    virtual void layOutElements() = 0;
    // What the groups that hold the element demand of it; 0 when none does.
    virtual LONG getRequiredCellHeight(const RDReportObject&) const { return 0; }
    // The field of an element has values of another type now.
    virtual void elementTypeChanged(RDReportObject&) {}

    // OLAP grids: members of the cube that conditions name, and the cube itself.
    virtual void renameMember(const CString&, const CString&) {}
    virtual ErrorNumber readCubeDefinition() { return errors::none; }

private:
    BYTE gridId_ = 0;
};

// A chart or map.
class RDAnalysisObject : public RDReportObject {
    VARNOCK_RUNTIME_CLASS(RDAnalysisObject)

    using RDReportObject::RDReportObject;

    bool isAnalysisObject() const override { return true; }
    virtual bool isChart() const = 0;
    // Groups of the values shown; empty unless the object shows details.
    virtual std::vector<RDGroupOptions*> detailGroupOptions() { return {}; }
    // Summaries of values that the object draws as numbers; empty for other kinds of values.
    virtual std::vector<RDFieldDefinition*> drawnSummaries() const { return {}; }
};

}  // namespace varnock
