// OLAP grids, and the charts on them, for a cursor's current record.
#pragma once

#include "model/olap/section_heading.h"
#include "records/instances/object_instance.h"
#include "totals/olap/olap_slices.h"

namespace varnock {

class DSStatusSink;
class DSValueGrid;

// The instance of an OLAP grid. Contains only an unused text from the file, which is saved again.
class DSOlapGridInstance final : public DSGridInstance {
    VARNOCK_RUNTIME_CLASS(DSOlapGridInstance)

    bool hasOwnState() const override { return !viewText_.empty(); }
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream) override;

private:
    void fields(RecordFields& record);

    CString viewText_;
};

// Returns the object itself, or the grid that a chart or map shows; null for other objects.
RDOlapGridObject* findOlapGridOf(RDReportObject& object);

ErrorNumber readSliceMembers(RecordCursor& cursor, const RDOlapGridObject& grid, OlapSliceMembers& members);
ErrorNumber getOlapGrid(RecordCursor& cursor, RDOlapGridObject& object, CountedPtr<DSValueGrid>& grid,
                        DSStatusSink* sink = nullptr);
// Returns the text of one of the grid's labels.
ErrorNumber getOlapLabelText(RecordCursor& cursor, RDOlapGridObject& grid,
                             const RDOlapGridSectionHeadingObject::Element& label, CString& text);

}  // namespace varnock
