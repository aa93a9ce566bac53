// How a cube is looked at: which dimensions stand on the axes, which of their members are shown, and at which
// member the others are held.
//
// A view is a value that knows dimensions and members by their names. So it is read from a file before there
// is a connection, it follows a cube that gains members, and whoever wants a variant changes a copy.
#pragma once

#include "model/olap/cube_client.h"

namespace varnock {

// The members of a dimension that an axis shows: the top member, changed by each step in turn. Steps that
// name what the cube doesn't have are passed over.
class OlapMemberSelection {
public:
    enum class Change { clear, all, add, showChildren, hideDescendants, addLevel, removeLevel, keepLevel };
    struct Step {
        Change change;
        CString member{};
        LONG level = 0;

        friend bool operator==(const Step&, const Step&) = default;
    };

    void clear() { steps = {{Change::clear}}; }
    void selectAll() { steps = {{Change::all}}; }
    void add(const CString& member) { steps.push_back({Change::add, member}); }
    void showChildren(const CString& member) { steps.push_back({Change::showChildren, member}); }
    void hideDescendants(const CString& member) { steps.push_back({Change::hideDescendants, member}); }
    void addLevel(LONG level) { steps.push_back({Change::addLevel, {}, level}); }
    void removeLevel(LONG level) { steps.push_back({Change::removeLevel, {}, level}); }
    // All other levels go.
    void keepLevel(LONG level) { steps.push_back({Change::keepLevel, {}, level}); }

    // Parents come before their children.
    std::vector<OlapMemberIndex> listMembers(const OlapDimension& dimension) const;

    friend bool operator==(const OlapMemberSelection&, const OlapMemberSelection&) = default;

    std::vector<Step> steps;
};

// In a new view all dimensions are held at their top members.
class OlapView {
public:
    struct DimensionState {
        CString name;
        // None: it is held at one member.
        std::optional<GridAxis> axis{};
        OlapMemberSelection selection{};
        // Empty for the top member.
        CString currentMember{};
        // The members that a record chooses in place of the current one. This isn't saved.
        std::optional<std::vector<OlapMemberIndex>> slice{};

        friend bool operator==(const DimensionState&, const DimensionState&) = default;
    };

    // Valid until the view changes.
    DimensionState& dimension(const CString& name);
    const DimensionState* findDimension(const CString& name) const;
    // It becomes the innermost dimension of the axis; without one it is held at its current member.
    DimensionState& moveDimension(const CString& name, std::optional<GridAxis> axis);
    // From the outermost on.
    std::vector<CString> getAxisDimensions(GridAxis axis) const;
    void pivot();

    // A dimension on an axis that the cube lacks is an error, and so is a current member that it lacks.
    ErrorNumber readCells(const OlapConnection& cube, OlapCellSet& cells) const;

    // --- cube_view_xml.cpp
    CString toXml() const;
    // An error, and no change, for a damaged view and for what is no markup. None for another program's XML.
    static ErrorNumber fromXml(TextView text, std::optional<OlapView>& view);

    friend bool operator==(const OlapView&, const OlapView&) = default;

    PerAxis<bool> suppressEmpty;

private:
    std::vector<DimensionState> dimensions_;
};

}  // namespace varnock
