// The view of a cube: which dimensions are on the axes, which of their members are shown, and at which member
// each other dimension is fixed.
//
// A view is a value that refers to dimensions and members by name. So it can be read from a file before the
// cube is open, it stays valid when the cube gets new members, and a copy can be changed to get a variant.
#pragma once

#include "model/olap/cube_client.h"

namespace varnock {

// The members of a dimension that an axis shows. Begins with the top member; then each step shows or hides
// members. Ignores steps for members that the cube doesn't have.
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
    // Hides all other levels.
    void keepLevel(LONG level) { steps.push_back({Change::keepLevel, {}, level}); }

    // Returns the indexes of the shown members, parents before their children.
    std::vector<OlapMemberIndex> listMembers(const OlapDimension& dimension) const;

    friend bool operator==(const OlapMemberSelection&, const OlapMemberSelection&) = default;

    std::vector<Step> steps;
};

// A view of a cube. At first, each dimension is fixed at its top member.
class OlapView {
public:
    struct DimensionState {
        CString name;
        // None if the dimension is fixed at one member.
        std::optional<GridAxis> axis{};
        OlapMemberSelection selection{};
        // Empty for the top member.
        CString currentMember{};
        // If set, the dimension is fixed at these members instead of `currentMember`. They are selected by
        // the values of fields or of a parameter, and aren't saved.
        std::optional<std::vector<OlapMemberIndex>> slice{};

        friend bool operator==(const DimensionState&, const DimensionState&) = default;
    };

    // Returns the state of the dimension, and adds it if missing. The reference is valid until the view
    // changes.
    DimensionState& dimension(const CString& name);
    const DimensionState* findDimension(const CString& name) const;
    // Makes the dimension the innermost one of the axis. Without an axis, fixes it at its current member.
    DimensionState& moveDimension(const CString& name, std::optional<GridAxis> axis);
    // The outermost dimension comes first.
    std::vector<CString> getAxisDimensions(GridAxis axis) const;
    void pivot();

    // Fails if the cube lacks a dimension that is on an axis, or a member at which another dimension is
    // fixed.
    ErrorNumber readCells(const OlapConnection& cube, OlapCellSet& cells) const;

    // --- cube_view_xml.cpp
    CString toXml() const;
    // Reads a view. If `text` is another program's XML, sets `view` to none. If the view is damaged or the
    // text isn't markup, fails and changes nothing.
    static ErrorNumber fromXml(TextView text, std::optional<OlapView>& view);

    friend bool operator==(const OlapView&, const OlapView&) = default;

    PerAxis<bool> suppressEmpty;

private:
    std::vector<DimensionState> dimensions_;
};

}  // namespace varnock
