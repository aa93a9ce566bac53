// A grid whose rows and columns are dimensions of a cube, and whose cells show the cube's values.
#pragma once

#include "fields/report/olap_cubes.h"
#include "model/grids/grid_object.h"
#include "model/olap/cube_view.h"
#include "model/olap/olap_grid_group.h"
#include "model/olap/qualify_condition.h"

namespace varnock {

class RDOlapGridSectionHeadingObject;

// What OLAP grids tell their dependants.
namespace hint {
inline constexpr DWORD olapConditionsChanged = 13;
inline constexpr DWORD olapGridPivoted = 1071;
}  // namespace hint

// The levels of a dimension that an axis shows. They count from 1, where the member for all stands.
struct OlapAxisDimension {
    CString name;
    LONG firstLevel = 1;
    LONG lastLevel = 1;
};

class RDOlapGridObject final : public RDGridObject {
    VARNOCK_RUNTIME_CLASS(RDOlapGridObject)

    // Of each axis, from the outermost on.
    using Dimensions = PerAxis<std::vector<OlapAxisDimension>>;

    // For reading.
    RDOlapGridObject();
    // It shows all members of those levels, and is known to the report but not yet in the section. Each axis
    // needs a dimension. The cube isn't opened for this.
    static ErrorNumber create(RDSection& section, const OlapCubeSource& cube, const Dimensions& dimensions,
                              const RDGridStyle& style, std::unique_ptr<RDOlapGridObject>& grid);
    ~RDOlapGridObject() override;

    const ReportObjectKind& kind() const override;
    bool isOlapGrid() const override { return true; }
    CString getToolTipText() const override;
    // None when the report has lost it.
    RDOlapCubeInfo* getCubeInfo() const noexcept { return cube_.get(); }
    // Members are shown by their captions, or else by their unique names.
    bool getShowCaptions() const noexcept { return showCaptions_; }
    void setShowCaptions(bool show);

    // --- Dimensions, from the outermost on.
    WORD getDimensionCount(GridAxis axis) const override;
    WORD getFirstEntryOfDimension(GridAxis axis, WORD dimension) const override;
    WORD getEntryCountOfDimension(GridAxis axis, WORD dimension) const override;
    WORD getDimensionOfEntry(GridAxis axis, WORD entry) const override;
    // None past the end.
    RDOlapGridGroup* getOlapGroup(GridAxis axis, std::size_t entry) const {
        return static_cast<RDOlapGridGroup*>(getEntry(axis, entry));
    }
    // With the levels that the open cube shows, or else with those that the design knows.
    std::vector<OlapAxisDimension> getDimensions(GridAxis axis) const;
    ErrorNumber pivot() override;

    // --- The other dimensions. Those without a condition are held at their top members.
    const QualifyDimConditions& qualifyDimConditions() const noexcept { return conditions_; }
    // For a dimension that has none yet, and isn't on an axis.
    ErrorNumber addQualifyDimCondition(const RDOlapGridQualifyDimCondition& condition);
    // What it shows depends on the record.
    bool isDataDependent() const override;
    void renameParameter(const CString& oldName, const CString& newName) override;
    // The member that a condition's parameter has named, for when the cube is out of reach.
    void rememberParameterMember(std::size_t condition, const CString& member);
    RDOlapGridSectionHeadingObject& getSectionHeading() const noexcept { return *heading_; }

    // --- The view of its cube (olap_grid_view.cpp).
    // None for one that another program has written. Such a grid shows its saved data only.
    const OlapView* getView() const noexcept { return view_ ? &*view_ : nullptr; }
    // For other members of the same dimensions.
    void setView(const OlapView& view);
    // An older file names the members beside the view, which hasn't taken them over yet.
    bool hasPendingSelections() const;
    // Opens the cube, and makes sure that the view fits both the cube and the grid. After an error the grid
    // is as it was.
    ErrorNumber prepareView();
    // As `prepareView`, and the conditions follow the cube: each dimension that isn't shown gets one, and
    // those of dimensions that have gone are removed, which is reported as an error.
    ErrorNumber readCubeDefinition() override;
    // How the grid would show the member; none while the cube isn't open, and when it has no such member.
    std::optional<CString> findMemberText(const CString& dimension, const CString& member) const;
    // Groups of the report by levels of a cube get the members of older files (specified_groups.cpp).
    ErrorNumber initGroups() override;

    // --- Measures and elements. The heading and its labels count among the elements.
    WORD getVisibleLabelCount(GridAxis axis) const override { return getEntryCount(axis); }
    SIZE getPrintedHeaderExtents() const override;
    // With indented labels, the width of the column that all levels of a dimension share.
    LONG getIndentedDimensionWidth(WORD dimension) const;
    POINT getBodyOffset() const override;
    RECT resizeElement(RDReportObject& element, LONG width, LONG height) override;
    ErrorNumber refresh() override;
    void forEachElement(const std::function<void(RDReportObject&)>& visit) const override;
    bool locateObject(const RDReportObject& object, ObjectPosition& position) const override;
    RDReportObject* getObjectAt(const ObjectPosition& position) const override;
    void collectFields(FieldCollector& collector) const override;

    // --- olap_grid_records.cpp
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber loadBody(TslvStream& stream, RDSection& section) override;
    ErrorNumber loadArchive(CArchive& archive) override;
    ErrorNumber finishReadingArchive() override;

private:
    struct StoredParts;

    explicit RDOlapGridObject(RDSection& section);

    ErrorNumber addDimension(GridAxis axis, const OlapAxisDimension& dimension, bool isInnermost);
    // The first entry of each dimension, and the number of entries.
    std::vector<WORD> getDimensionBounds(GridAxis axis) const;
    void takeBodySize(const SIZE& size) override;

    ErrorNumber checkDimensions(const OlapView& view) const;
    ErrorNumber applySelectionsToView();
    ErrorNumber resolveAnalysisConditions();
    ErrorNumber convertSpecifiedGroups();

    void fields(RecordFields& record, StoredParts& parts);
    void viewFields(RecordFields& record);
    void cellFields(RecordFields& record, RDGridCell& cell, PerAxis<WORD>& place);
    ErrorNumber loadElements(TslvStream& stream, StoredParts& parts);

    OlapCubePtr cube_;
    QualifyDimConditions conditions_;
    bool showCaptions_ = true;
    std::optional<OlapView> view_{std::in_place};
    // The text of another program's view, behind those of the views that it is derived from.
    std::vector<CString> foreignViewTexts_;
    SIZE bodySize_{};
    // None only while the oldest files are read.
    std::unique_ptr<RDOlapGridSectionHeadingObject> heading_;
};

// None for other objects.
inline RDOlapGridObject* asOlapGrid(RDReportObject* object) {
    return objectCast<RDOlapGridObject>(object);
}

}  // namespace varnock
