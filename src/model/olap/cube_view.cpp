/*
 * Keeps the state of a cube's view and turns it into a query. `listMembers` replays the steps of a
 * selection as numbers, so that the latest step that concerns a member decides whether it is
 * shown. The order of `dimensions_` is also the nesting order on each axis, which is why
 * `moveDimension` takes a state out and appends it again. `readCells` resolves the stored names
 * against the open cube, puts each dimension either on an axis or in the slice, and passes the
 * query on.
 */
#include "model/olap/cube_view.h"

#include "model/olap/olap_errors.h"

namespace varnock {

namespace {

// The numbers of the last step that showed a member and of the last one that hid it: the higher number
// decides. Steps are those of a selection. Before them, step 1 shows the top member.
struct LastSteps {
    std::size_t showing = 0;
    std::size_t hiding = 0;

    void include(const LastSteps& other) {
        showing = std::max(showing, other.showing);
        hiding = std::max(hiding, other.hiding);
    }
};

}  // namespace

// Goes only once through the steps, which show or hide members, and once through the members, because a file
// may have many of both.
std::vector<OlapMemberIndex> OlapMemberSelection::listMembers(const OlapDimension& dimension) const {
    const std::vector<OlapMember>& members = dimension.members();
    if (members.empty()) return {};
    LastSteps ofAll;
    std::vector<LastSteps> ofMember(members.size());
    std::vector<LastSteps> belowMember(members.size());
    // Levels count from 1, so the list has one entry more than there are levels, and the entry at
    // 0 stays unused.
    std::vector<LastSteps> ofLevel(std::ranges::max(members, {}, &OlapMember::level).level + 1u);
    // The first step gets number 2, so it overrides the top member's initial 1. The number 0 means
    // that no step has applied.
    std::size_t number = ofMember.front().showing = 1;
    for (const auto& [change, name, level] : steps) {
        ++number;
        const std::optional<OlapMemberIndex> member = dimension.findMember(name);
        if (change == Change::clear) ofAll.hiding = number;
        if (change == Change::all) ofAll.showing = number;
        if (member && change == Change::add) ofMember[*member].showing = number;
        if (member && change == Change::showChildren) belowMember[*member].showing = number;
        if (member && change == Change::hideDescendants) belowMember[*member].hiding = number;
        for (LONG each = 1; each < std::ssize(ofLevel); ++each) {
            LastSteps& last = ofLevel[static_cast<std::size_t>(each)];
            if (each == level && change == Change::addLevel) last.showing = number;
            // `keepLevel` hides every level but its own and shows nothing. If the cube lacks the
            // level, it therefore hides all members.
            if (change == (each == level ? Change::removeLevel : Change::keepLevel)) last.hiding = number;
        }
    }

    std::vector<OlapMemberIndex> shown;
    for (OlapMemberIndex index = 0; index < members.size(); ++index) {
        LastSteps last = ofMember[index];
        last.include(ofAll);
        last.include(ofLevel[members[index].level]);
        if (const OlapMemberIndex parent = members[index].parent; parent != OlapMember::noParent) {
            last.include(belowMember[parent]);
            // Passes on only the hiding, because `showChildren` reaches just one level down.
            // Parents come first, so their entry already includes what hides their ancestors'
            // descendants. For the steps all (2), hideDescendants (3) and showChildren (4) on the
            // top member, its children have 4 against 3 and are shown; their children have 2
            // against 3 and are hidden.
            belowMember[index].include({0, belowMember[parent].hiding});
        }
        // The numbers can be equal only if both are 0, since a step either shows or hides. Such
        // members stay hidden.
        if (last.showing > last.hiding) shown.push_back(index);
    }
    return shown;
}

const OlapView::DimensionState* OlapView::findDimension(const CString& name) const {
    const auto found = std::ranges::find(dimensions_, name, &DimensionState::name);
    return found == dimensions_.end() ? nullptr : &*found;
}

OlapView::DimensionState& OlapView::dimension(const CString& name) {
    const auto found = std::ranges::find(dimensions_, name, &DimensionState::name);
    return found == dimensions_.end() ? dimensions_.emplace_back(DimensionState{name}) : *found;
}

OlapView::DimensionState& OlapView::moveDimension(const CString& name, std::optional<GridAxis> axis) {
    DimensionState moved = dimension(name);
    // Compares with the copy's name, because `name` may refer to the very state that is erased
    // here.
    std::erase_if(dimensions_, [&](const DimensionState& state) { return state.name == moved.name; });
    moved.axis = axis;
    return dimensions_.emplace_back(std::move(moved));
}

std::vector<CString> OlapView::getAxisDimensions(GridAxis axis) const {
    std::vector<CString> names;
    for (const DimensionState& state : dimensions_) {
        if (state.axis == axis) names.push_back(state.name);
    }
    return names;
}

void OlapView::pivot() {
    for (DimensionState& state : dimensions_) {
        if (state.axis) state.axis = otherAxis(*state.axis);
    }
    // The settings move along with the dimensions, so the same members stay suppressed after the
    // swap.
    suppressEmpty.swapAxes();
}

ErrorNumber OlapView::readCells(const OlapConnection& cube, OlapCellSet& cells) const {
    OlapQuery query;
    query.suppressEmpty = suppressEmpty;
    for (const DimensionState& state : dimensions_) {
        if (!state.axis) continue;
        const OlapDimension* shown = cube.findDimension(state.name);
        if (!shown) return setError(olapErrors::dimensionsMissing);
        query.axes[*state.axis].push_back({shown, state.selection.listMembers(*shown)});
    }
    // Goes through the cube's dimensions rather than the view's, so that those the view doesn't
    // mention are fixed too, at their top member with index 0.
    for (const OlapDimension& held : cube.dimensions()) {
        const DimensionState* state = findDimension(held.name());
        if (state && state->axis) continue;
        std::vector<OlapMemberIndex>& members =
            query.slice.emplace_back(OlapQuery::Fixed{&held, {0}}).members;
        // An empty list is passed on as it is: the values selected no member, so the query must
        // find no facts instead of falling back to the top member.
        if (state && state->slice) {
            members = *state->slice;
        } else if (state && !state->currentMember.empty()) {
            const std::optional<OlapMemberIndex> member = held.findMember(state->currentMember);
            if (!member) return setError(olapErrors::notInCube, errors::none, state->currentMember);
            members = {*member};
        }
    }
    return cube.readCells(query, cells);
}

}  // namespace varnock
