// Adapts an OLAP grid, its view and its cube to each other.
#include "fields/definitions/olap_fields.h"
#include "model/analysis/analysis_object.h"
#include "model/olap/cube_access.h"
#include "model/olap/olap_errors.h"
#include "model/olap/olap_grid_object.h"
#include "model/olap/olap_value_grid.h"
#include "model/report/report_definition.h"

namespace varnock {

void RDOlapGridObject::setView(const OlapView& view) {
    view_ = view;
    // `viewFields` writes these texts only if there is no view, so they are dropped as soon as one
    // is set.
    foreignViewTexts_.clear();
    notifyDependants(hint::gridValuesDiscarded);
}

// Looks at the first column group only; `applySelectionsToView` clears the selections of all
// groups together. A grid without column groups counts as having none pending.
bool RDOlapGridObject::hasPendingSelections() const {
    const RDOlapGridGroup* first = getOlapGroup(GridAxis::columns, 0);
    return first && first->selection;
}

std::optional<CString> RDOlapGridObject::findMemberText(const CString& dimension,
                                                        const CString& member) const {
    // There is no text if the cube isn't connected or lacks the dimension or the member.
    const OlapDimension* ofCube =
        cube_ && cube_->connection() ? cube_->connection()->findDimension(dimension) : nullptr;
    const std::optional<OlapMemberIndex> found = ofCube ? ofCube->findMember(member) : std::nullopt;
    if (!found) return std::nullopt;
    return showCaptions_ ? ofCube->member(*found).caption : ofCube->member(*found).uniqueName;
}

// Succeeds only with an open cube and a view that matches the grid's axes. The view is either
// built from pending selections or, if it exists already, checked. Both ways use the connection
// without testing it, so it is opened first.
ErrorNumber RDOlapGridObject::prepareView() {
    const RDReportDefinition* report = getReportDefinition();
    if (!report || !report->document() || !cube_ || (!view_ && !hasPendingSelections()))
        return setError(olapErrors::cubeNotOpened);
    if (ErrorNumber error = olapOpenConnection(*cube_, *report->document())) return error;
    return hasPendingSelections() ? applySelectionsToView() : checkDimensions(*view_);
}

// Compares the names in order, so a view with Product, Year doesn't match a grid axis with Year,
// Product. The first entry of a dimension stands for all its groups.
ErrorNumber RDOlapGridObject::checkDimensions(const OlapView& view) const {
    for (const GridAxis axis : gridAxes) {
        std::vector<CString> names;
        for (WORD dimension = 0; dimension < getDimensionCount(axis); ++dimension) {
            names.push_back(getOlapGroup(axis, getFirstEntryOfDimension(axis, dimension))->dimensionName());
            if (!cube_->connection()->findDimension(names.back()))
                return setError(olapErrors::dimensionsMissing);
        }
        if (names != view.getAxisDimensions(axis)) return setError(olapErrors::dimensionsMissing);
    }
    return errors::none;
}

// Builds the view from the grid's axes and the selections of its groups. Works on a local view and
// a copy of the conditions; the originals and the groups' selections are replaced here only after
// the last step that can fail, so the selections are still pending after an error.
ErrorNumber RDOlapGridObject::applySelectionsToView() {
    OlapView view;
    view.suppressEmpty = style_.suppressEmpty;
    for (const GridAxis axis : gridAxes) {
        for (WORD dimension = 0; dimension < getDimensionCount(axis); ++dimension) {
            const RDOlapGridGroup& first = *getOlapGroup(axis, getFirstEntryOfDimension(axis, dimension));
            OlapMemberSelection& shown = view.moveDimension(first.dimensionName(), axis).selection;
            if (first.selection) first.selection->applyTo(shown);
        }
    }
    if (ErrorNumber error = checkDimensions(view)) return error;

    QualifyDimConditions conditions = conditions_;
    for (RDOlapGridQualifyDimCondition& condition : conditions) {
        const OlapDimension* held = cube_->connection()->findDimension(condition.dimensionName());
        if (!held) return setError(olapErrors::notInCube, errors::none, condition.dimensionName());
        OlapView::DimensionState& state = view.dimension(held->name());
        // Takes the selection out of the copied condition in any case, but applies it only to a
        // dimension that isn't on an axis. Dimensions on an axis got the selection of their groups
        // above.
        if (const OlapSelectionPtr selection = std::exchange(condition.selection, nullptr);
            selection && !state.axis)
            selection->applyTo(state.selection);
        if (!condition.isFixed() || condition.memberName.empty()) continue;
        const std::optional<OlapMemberIndex> member = held->findMember(condition.memberName);
        if (!member) return setError(olapErrors::notInCube, errors::none, condition.memberName);
        // The view and the condition both get the unique name, whichever text `findMember`
        // recognized.
        state.currentMember = condition.memberName = held->member(*member).uniqueName;
    }
    if (ErrorNumber error = resolveAnalysisConditions()) return error;
    if (ErrorNumber error = cube_->isOleDbForOlap() ? convertSpecifiedGroups() : errors::none) return error;

    conditions_ = std::move(conditions);
    for (const GridAxis axis : gridAxes) {
        // Once these are gone, `hasPendingSelections` returns false and `prepareView` only checks
        // the view.
        for (WORD entry = 0; entry < getEntryCount(axis); ++entry)
            getOlapGroup(axis, entry)->selection.reset();
    }
    style_.totalsFirst = {true, true};
    computeLayout();
    // `setView` also discards the saved values, which don't fit the new layout: there, totals come first.
    setView(view);
    return errors::none;
}

ErrorNumber RDOlapGridObject::resolveAnalysisConditions() {
    for (const RDAnalysisObject* object : getReportDefinition()->grids().analysisObjects()) {
        auto* values = objectCast<RDOlapValueGridDefinition>(object->getValueGridDefinition());
        // Skips objects with another kind of values or on another grid. An error ends the loop,
        // but charts handled before it keep their resolved names.
        if (!values || values->gridObject() != this) continue;
        if (ErrorNumber error = values->resolveConditionMembers(*cube_->connection())) return error;
    }
    return errors::none;
}

// Brings the conditions in line with the cube: removes those whose dimension is gone, then adds
// one for each dimension that is neither on an axis nor has a condition.
ErrorNumber RDOlapGridObject::readCubeDefinition() {
    const RDReportDefinition* report = getReportDefinition();
    if (!report || !report->document() || !cube_) return setError(olapErrors::cubeNotOpened);
    if (ErrorNumber error = olapOpenConnection(*cube_, *report->document())) return error;
    const OlapConnection& cube = *cube_->connection();
    const bool anyRemoved = std::erase_if(conditions_, [&](const RDOlapGridQualifyDimCondition& condition) {
        return !cube.findDimension(condition.dimensionName());
    });
    // Charts on this grid answer this hint by fitting their axes to the grid again, in
    // `followGrid`.
    if (anyRemoved) notifyDependants(hint::olapConditionsChanged);
    if (ErrorNumber error = refresh()) return error;
    if (ErrorNumber error = prepareView())
        return anyRemoved ? setError(olapErrors::sliceRemoved, error) : error;

    for (const OlapDimension& dimension : cube.dimensions()) {
        const OlapView::DimensionState state = view_->dimension(dimension.name());
        if (state.axis || findQualifyDimCondition(conditions_, state.name)) continue;
        const CString member =
            state.currentMember.empty() ? dimension.member(0).uniqueName : state.currentMember;
        RDOlapDimensionFieldDefinition* field = nullptr;
        ErrorNumber error =
            report->getFieldManager()->getOrCreateOlapDimensionField(*cube_, state.name, field);
        if (!error) error = addQualifyDimCondition(RDOlapGridQualifyDimCondition(*field, member));
        if (error) return error;
    }
    // Here the code only reports the removal and doesn't mean that a step failed: the new
    // conditions are in place.
    return anyRemoved ? setError(olapErrors::sliceRemoved) : errors::none;
}

}  // namespace varnock
