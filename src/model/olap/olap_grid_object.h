// A grid whose rows and columns are dimensions of a cube, and whose cells show the cube's values.
#pragma once

#include "fields/report/olap_cubes.h"
#include "model/grids/grid_object.h"
#include "model/olap/cube_view.h"
#include "model/olap/olap_grid_group.h"
#include "model/olap/qualify_condition.h"

namespace varnock {

class RDOlapGridSectionHeadingObject;

// Notifications from OLAP grids to their dependants.
namespace hint {
inline constexpr DWORD olapConditionsChanged = 13;
inline constexpr DWORD olapGridPivoted = 1071;
}  // namespace hint

// The levels of a dimension that an axis shows. Level 1 has only the top member.
struct OlapAxisDimension {
    CString name;
    LONG firstLevel = 1;
    LONG lastLevel = 1;
};

class RDOlapGridObject final : public RDGridObject {
    VARNOCK_RUNTIME_CLASS(RDOlapGridObject)

    // For each axis, its dimensions from the outermost to the innermost.
    using Dimensions = PerAxis<std::vector<OlapAxisDimension>>;

    // Creates an empty object for loading.
    RDOlapGridObject();
    // Creates a grid that shows all members of the levels, without opening the cube. The caller must insert
    // the grid into the section. Each axis needs at least one dimension.
    static ErrorNumber create(RDSection& section, const OlapCubeSource& cube, const Dimensions& dimensions,
                              const RDGridStyle& style, std::unique_ptr<RDOlapGridObject>& grid);
    ~RDOlapGridObject() override;

    const ReportObjectKind& kind() const override;
    bool isOlapGrid() const override { return true; }
    CString getToolTipText() const override;
    // None if the cube has been removed from the report.
    RDOlapCubeInfo* getCubeInfo() const noexcept { return cube_.get(); }
    // Whether members are shown by their captions instead of their unique names.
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
    // Returns the dimensions with the levels that the open cube shows, or else with those in the design.
    std::vector<OlapAxisDimension> getDimensions(GridAxis axis) const;
    ErrorNumber pivot() override;

    // --- The other dimensions. Those without a condition are fixed at their top members.
    const QualifyDimConditions& qualifyDimConditions() const noexcept { return conditions_; }
    // Adds a condition. Fails if the condition's dimension already has one or is on an axis.
    ErrorNumber addQualifyDimCondition(const RDOlapGridQualifyDimCondition& condition);
    // Whether the grid's content depends on the record.
    bool isDataDependent() const override;
    void renameParameter(const CString& oldName, const CString& newName) override;
    // Stores the member that the condition's parameter has selected, for use while the cube is unavailable.
    void rememberParameterMember(std::size_t condition, const CString& member);
    RDOlapGridSectionHeadingObject& getSectionHeading() const noexcept { return *heading_; }

    // --- The view of its cube (olap_grid_view.cpp).
    // None if another program has written the view. The grid then shows only its saved data.
    const OlapView* getView() const noexcept { return view_ ? &*view_ : nullptr; }
    // Sets a view with the grid's dimensions, and discards the grid's values.
    void setView(const OlapView& view);
    // Whether the grid still has the selections of an older file, which its view must take over.
    bool hasPendingSelections() const;
    // Opens the cube, and makes sure that the view fits both the cube and the grid. An error leaves the grid
    // unchanged.
    ErrorNumber prepareView();
    // Opens the cube and adapts the view like `prepareView`. Also adds a condition for each dimension that
    // isn't on an axis. Fails with `sliceRemoved` if conditions were removed because the cube no longer has
    // their dimensions.
    ErrorNumber readCubeDefinition() override;
    // Returns the text that the grid shows for the member. None if the cube isn't open or has no such member.
    std::optional<CString> findMemberText(const CString& dimension, const CString& member) const;
    // Converts the members selected in an older file to specified groups, if the report groups by a level of
    // the cube (specified_groups.cpp).
    ErrorNumber initGroups() override;

    // --- Measures and elements. The heading and its labels count among the elements.
    WORD getVisibleLabelCount(GridAxis axis) const override { return getEntryCount(axis); }
    SIZE getPrintedHeaderExtents() const override;
    // Returns the width of the column that all levels of a dimension share if labels are indented.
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
    // Returns the index of each dimension's first group on the axis and, at the end, the number of groups.
    std::vector<WORD> getDimensionBounds(GridAxis axis) const;
    void setBodySize(const SIZE& size) override;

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
    // The text of another program's view, preceded by those of the views from which it is derived.
    std::vector<CString> foreignViewTexts_;
    SIZE bodySize_{};
    // Null only until the grid is loaded.
    std::unique_ptr<RDOlapGridSectionHeadingObject> heading_;
};

// Returns null if the object isn't an OLAP grid.
inline RDOlapGridObject* asOlapGrid(RDReportObject* object) {
    return objectCast<RDOlapGridObject>(object);
}

}  // namespace varnock
