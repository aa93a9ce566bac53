/*
 * Builds an OLAP grid and keeps its parts in step: the design, with one group for each level; the
 * view, with the selected members of each dimension; and the heading, which shares the grid's area
 * with the body. create() fills design and view together through addDimension(), without opening
 * the cube. Where a dimension begins and ends isn't stored: getDimensionBounds() derives it from
 * neighbouring groups, and the other dimension queries build on that. Dimensions off the axes are
 * handled by conditions. For the layout, setBodySize() places the heading first and then derives
 * the size of the whole grid.
 */
#include "model/olap/olap_grid_object.h"

#include "fields/definitions/olap_fields.h"
#include "foundation/text/message_texts.h"
#include "model/olap/section_heading.h"
#include "model/report/host_ids.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDOlapGridObject, RDGridObject)

namespace {

// Grids with the same source share one cube object. The new cube is fetched with back(), which
// relies on add() appending it.
RDOlapCubeInfo& findOrAddCube(RDOLAPCubeManager& cubes, const OlapCubeSource& source) {
    for (const OlapCubePtr& cube : cubes.cubes()) {
        if (cube->matches(source)) return *cube;
    }
    cubes.add(new RDOlapCubeInfo(source));
    return *cubes.cubes().back();
}

}  // namespace

// Defined here because the header only declares the heading's class, and std::unique_ptr needs the
// complete class to delete it. The heading stays null until loading creates it.
RDOlapGridObject::RDOlapGridObject() = default;

RDOlapGridObject::RDOlapGridObject(RDSection& section)
    : RDGridObject(&section), heading_(std::make_unique<RDOlapGridSectionHeadingObject>(*this)) {}

// Works on `made` and hands it over as the last step, so `grid` is untouched after an error and
// the destructor takes the unfinished grid out of the report.
ErrorNumber RDOlapGridObject::create(RDSection& section, const OlapCubeSource& cube,
                                     const Dimensions& dimensions, const RDGridStyle& style,
                                     std::unique_ptr<RDOlapGridObject>& grid) {
    const RDReportDefinition* report = section.getReportDefinition();
    if (!report || dimensions.rows.empty() || dimensions.columns.empty())
        return setError(errors::notSupported);
    std::unique_ptr<RDOlapGridObject> made(new RDOlapGridObject(section));
    if (ErrorNumber error = made->registerWithReport(true)) return error;
    made->cube_ = &findOrAddCube(*report->getOlapCubes(), cube);
    made->style_ = style;
    made->style_.totalsFirst = {true, true};
    made->view_->suppressEmpty = style.suppressEmpty;
    {
        // The block ends the life of `sizing` before computeLayout() runs, and early returns end
        // it as well.
        const SizingElements sizing(*made);
        for (const GridAxis axis : gridAxes) {
            for (const OlapAxisDimension& dimension : dimensions[axis]) {
                if (ErrorNumber error =
                        made->addDimension(axis, dimension, &dimension == &dimensions[axis].back()))
                    return error;
            }
        }
        RDOlapGridSummaryFieldDefinition* value = nullptr;
        if (ErrorNumber error = report->getFieldManager()->getOlapGridSummaryField(value)) return error;
        if (ErrorNumber error = made->definition_.addSummaryToCells(*value)) return error;
    }
    made->computeLayout();
    grid = std::move(made);
    return errors::none;
}

ErrorNumber RDOlapGridObject::addDimension(GridAxis axis, const OlapAxisDimension& dimension,
                                           bool isInnermost) {
    const auto& [name, firstLevel, lastLevel] = dimension;
    // The view already knows a dimension that was added before, so naming one twice fails, on the
    // same axis or on both. The upper limit of 255 also keeps the cast to std::int16_t below from
    // losing anything.
    if (firstLevel < 1 || lastLevel < firstLevel || lastLevel > 0xFF || view_->findDimension(name))
        return setError(errors::notSupported);
    RDFieldManager& manager = *getReportDefinition()->getFieldManager();
    RDOlapDimensionFieldDefinition* field = nullptr;
    if (ErrorNumber error = manager.getOrCreateOlapDimensionField(*cube_, name, field)) return error;
    OlapMemberSelection& selection = view_->moveDimension(name, axis).selection;
    // The selection is rebuilt from whole levels: levels 1 to 3 give three calls of addLevel() and
    // three groups.
    selection.clear();
    for (LONG level = firstLevel; level <= lastLevel; ++level) {
        selection.addLevel(level);
        RDOlapGenerationFieldDefinition* generation = nullptr;
        ErrorNumber error =
            manager.getOrCreateOlapGenerationField(*field, static_cast<std::int16_t>(level), generation);
        if (!error) {
            // Inserting at the current count appends the group, so outer levels come before inner
            // ones. All levels of the innermost dimension take cells, not just the last.
            error = definition_.insertGroup(getEntryCount(axis), std::make_unique<RDOlapGridGroup>(
                                                                     axis, *this, *generation, isInnermost));
        }
        if (error) return error;
    }
    return errors::none;
}

RDOlapGridObject::~RDOlapGridObject() {
    // Must be called here and not left to the base class: by then the heading, view and conditions
    // would be destroyed, and virtual calls would no longer reach this class.
    leaveReport();
}

const ReportObjectKind& RDOlapGridObject::kind() const {
    static constexpr ReportObjectKind grid{.record = ReportObjectRecord::olapGrid3,
                                           .nameKind = 10,
                                           .kindCode = 3,
                                           .pageRecordTag = 38,
                                           .namePrefix = u"OlapGrid",
                                           .kindWord = 25226,
                                           .outputName = u"FormattedGrid",
                                           .hostClass = &host_id::olapGridObjectClass};
    return grid;
}

CString RDOlapGridObject::getToolTipText() const {
    constexpr LONG gridMessage = 17131;
    // A text of the grid's own takes precedence over the general message.
    const CString own = RDGridObject::getToolTipText();
    return own.empty() ? messageText(gridMessage) : own;
}

void RDOlapGridObject::setShowCaptions(bool show) {
    // The new value is stored before dependants hear of it, and setting the same value again
    // doesn't discard anything.
    if (std::exchange(showCaptions_, show) != show) notifyDependants(hint::gridValuesDiscarded);
}

// --- Dimensions

std::vector<WORD> RDOlapGridObject::getDimensionBounds(GridAxis axis) const {
    // A group without a total is the last of its dimension, so the next index starts another one.
    // Three levels of Time and two of Product give {0, 3, 5}; an axis without groups gives {0}.
    // The values ascend strictly, which getDimensionOfEntry() needs for its search.
    std::vector<WORD> bounds{0};
    for (const auto& group : definition_.groups(axis)) {
        if (!group->hasTotal()) bounds.push_back(group->index() + 1);
    }
    return bounds;
}

WORD RDOlapGridObject::getDimensionCount(GridAxis axis) const {
    // The final bound is the number of groups and starts no dimension, hence the minus one.
    return static_cast<WORD>(getDimensionBounds(axis).size() - 1);
}

WORD RDOlapGridObject::getFirstEntryOfDimension(GridAxis axis, WORD dimension) const {
    const std::vector<WORD> bounds = getDimensionBounds(axis);
    // A dimension past the end gives the number of groups, the position just behind the last one.
    return dimension < bounds.size() ? bounds[dimension] : bounds.back();
}

WORD RDOlapGridObject::getEntryCountOfDimension(GridAxis axis, WORD dimension) const {
    const std::vector<WORD> bounds = getDimensionBounds(axis);
    // The next bound must exist too, so a dimension past the end has 0 entries.
    return dimension + 1u < bounds.size() ? bounds[dimension + 1] - bounds[dimension] : 0;
}

WORD RDOlapGridObject::getDimensionOfEntry(GridAxis axis, WORD entry) const {
    const std::vector<WORD> bounds = getDimensionBounds(axis);
    // Finds the first bound above the entry and goes back one. With {0, 3, 5}, entry 3 finds the 5
    // at index 2 and gives dimension 1. An entry past the end gives the number of dimensions.
    return static_cast<WORD>(std::ranges::upper_bound(bounds, entry) - bounds.begin() - 1);
}

std::vector<OlapAxisDimension> RDOlapGridObject::getDimensions(GridAxis axis) const {
    std::vector<OlapAxisDimension> dimensions;
    const std::vector<WORD> bounds = getDimensionBounds(axis);
    for (std::size_t index = 0; index + 1 < bounds.size(); ++index) {
        const RDOlapGridGroup& first = *getOlapGroup(axis, bounds[index]);
        // Starts with the levels of the design's first and last group. The names are references
        // into the new element, so the assignments below overwrite its levels directly.
        auto& [name, firstLevel, lastLevel] = dimensions.emplace_back(OlapAxisDimension{
            first.dimensionName(), first.level(), getOlapGroup(axis, bounds[index + 1] - 1u)->level()});
        const OlapDimension* ofCube =
            cube_ && cube_->connection() ? cube_->connection()->findDimension(name) : nullptr;
        const OlapView::DimensionState* state = ofCube && view_ ? view_->findDimension(name) : nullptr;
        // A selection still waiting to be taken over comes first, then the members shown in the
        // open cube, then the saved level range. If none of them is there, the levels of the
        // design stay.
        if (first.selection) {
            std::tie(firstLevel, lastLevel) =
                std::pair(first.selection->firstLevel, first.selection->lastLevel);
        } else if (const auto shown =
                       state ? state->selection.listMembers(*ofCube) : std::vector<OlapMemberIndex>();
                   !shown.empty()) {
            const auto levelOf = [ofCube](OlapMemberIndex member) { return ofCube->member(member).level; };
            // The search needs at least one member, which the condition above ensures. Members
            // that aren't empty also imply that `ofCube` isn't null. It returns members, not
            // levels, so levelOf() is applied again.
            const auto [highest, deepest] = std::ranges::minmax(shown, {}, levelOf);
            std::tie(firstLevel, lastLevel) = std::pair(levelOf(highest), levelOf(deepest));
        } else if (first.levelRange) {
            std::tie(firstLevel, lastLevel) = std::pair(first.levelRange->first, first.levelRange->second);
        }
    }
    return dimensions;
}

ErrorNumber RDOlapGridObject::pivot() {
    // Both steps that can fail come before the view is turned, so an error can't leave the view
    // pivoted while the design isn't. Dependants are told last, when design and view agree again.
    if (ErrorNumber error = prepareView()) return error;
    if (ErrorNumber error = RDGridObject::pivot()) return error;
    view_->pivot();
    notifyDependants(hint::gridValuesDiscarded);
    notifyDependants(hint::olapGridPivoted);
    return errors::none;
}

// --- Conditions

ErrorNumber RDOlapGridObject::addQualifyDimCondition(const RDOlapGridQualifyDimCondition& condition) {
    const CString name = condition.dimensionName();
    // The test for a view must come first, as the last test uses it. A dimension on an axis
    // already shows its members there and can't be fixed by a condition as well.
    if (!view_ || !condition.dimensionField() || findQualifyDimCondition(conditions_, name) ||
        view_->dimension(name).axis) {
        return setError(errors::notSupported);
    }
    // Just a fixed condition knows its member now; the other forms leave the view's current member
    // alone.
    if (condition.isFixed()) view_->dimension(name).currentMember = condition.memberName;
    conditions_.push_back(condition);
    notifyDependants(hint::olapConditionsChanged);
    return errors::none;
}

bool RDOlapGridObject::isDataDependent() const {
    // Conditions with a fixed member or a parameter don't vary with the record; those that take
    // their member from a field do.
    return std::ranges::any_of(conditions_, &RDOlapGridQualifyDimCondition::isFieldForm);
}

void RDOlapGridObject::renameParameter(const CString& oldName, const CString& newName) {
    for (RDOlapGridQualifyDimCondition& condition : conditions_) {
        // An empty old name must not match, or conditions without a parameter could be given one.
        // The loop goes on after a match because several conditions may use the same parameter.
        if (!oldName.empty() && condition.parameterName() == oldName) condition.setParameterName(newName);
    }
}

void RDOlapGridObject::rememberParameterMember(std::size_t condition, const CString& member) {
    RDOlapGridQualifyDimCondition& kept = conditions_.at(condition);
    // Member and caption change together or not at all: if the cube can't supply the text, the
    // pair stored earlier remains usable.
    if (const std::optional<CString> text = findMemberText(kept.dimensionName(), member)) {
        kept.memberName = member;
        kept.memberCaption = *text;
    }
}

// --- Measures

LONG RDOlapGridObject::getIndentedDimensionWidth(WORD dimension) const {
    const WORD first = getFirstEntryOfDimension(GridAxis::rows, dimension);
    GridLength widest = 0;
    // Each level is indented one step more than the level outside it. Header extents of 900, 800
    // and 700 with an indent of 200 need 900, 1000 and 1100, so the shared column is 1100 wide.
    // The result is 0 for a dimension past the end.
    for (WORD step = getEntryCountOfDimension(GridAxis::rows, dimension); step-- > 0;) {
        widest = std::max(widest, getEntry(GridAxis::rows, first + step)->getHeaderExtent() +
                                      GridLength{step} * style_.rowLabelIndent);
    }
    return keptLength(widest);
}

SIZE RDOlapGridObject::getPrintedHeaderExtents() const {
    // Without indentation the stored extents already hold. Otherwise the levels of a dimension
    // share one column, and the width is summed anew.
    if (!style_.indentRowLabels) return headerExtents_;
    GridLength width =
        getGridLineWidth(grid_line::rowHeadersLeft) + getGridLineWidth(grid_line::rowHeadersRight);
    for (WORD dimension = getDimensionCount(GridAxis::rows); dimension-- > 0;) {
        // The outermost dimension has no line before it: two dimensions add one line between them,
        // besides the left and right lines.
        width += getIndentedDimensionWidth(dimension) +
                 (dimension > 0 ? getGridLineWidth(grid_line::betweenRowHeaderLevels) : 0);
    }
    return {keptLength(width), headerExtents_.cy};
}

POINT RDOlapGridObject::getBodyOffset() const {
    // The heading can still be null while the grid is being loaded; the body then starts at the
    // origin.
    if (!heading_ || !heading_->isShown()) return {};
    const RECT rect = heading_->getBorderRect();
    return heading_->place == OlapHeadingPlace::above ? POINT{0, rect.height()} : POINT{rect.width(), 0};
}

void RDOlapGridObject::setBodySize(const SIZE& size) {
    bodySize_ = size;
    // The heading must be laid out before getBodyOffset(), which reads its rectangle.
    if (heading_) heading_->layOut();
    const POINT body = getBodyOffset();
    const RECT labels = heading_ && heading_->isShown() ? heading_->getBorderRect() : RECT{};
    // The grid must hold both parts. With a heading 3000 wide and 200 high above a body of 2500 by
    // 1000, the grid becomes 3000 by 1200.
    setSize({std::max(keptLength(GridLength{body.x} + size.cx), labels.width()),
             std::max(keptLength(GridLength{body.y} + size.cy), labels.height())});
}

RECT RDOlapGridObject::resizeElement(RDReportObject& element, LONG width, LONG height) {
    ObjectPosition position;
    // An element outside the heading belongs to the base class. A change in the heading moves the
    // body, so the whole layout is computed again and the grid's new rectangle is returned.
    if (!heading_->locateObject(element, position))
        return RDGridObject::resizeElement(element, width, height);
    heading_->resizeObject(element, {width, height});
    computeLayout();
    return getBorderRect();
}

ErrorNumber RDOlapGridObject::refresh() {
    const ErrorNumber error = heading_->refresh();
    // The layout is computed even after an error, since the heading may have changed in part; the
    // error is returned afterwards.
    computeLayout();
    return error;
}

// --- Elements

void RDOlapGridObject::forEachElement(const std::function<void(RDReportObject&)>& visit) const {
    RDGridObject::forEachElement(visit);
    if (!heading_) return;
    // The heading is visited before its labels, and labels without a text object are skipped.
    visit(*heading_);
    for (const auto& element : heading_->elements()) {
        if (element.text) visit(*element.text);
    }
}

bool RDOlapGridObject::locateObject(const RDReportObject& object, ObjectPosition& position) const {
    return RDGridObject::locateObject(object, position) ||
           (heading_ && heading_->locateObject(object, position));
}

RDReportObject* RDOlapGridObject::getObjectAt(const ObjectPosition& position) const {
    // Reverses locateObject(): flag 0 marks a position in the grid proper, other values one in the
    // heading. There, an unset first sub-index stands for the heading itself.
    if (position.flag == 0) return RDGridObject::getObjectAt(position);
    return position.sub[0] == ObjectPosition::none ? heading_.get() : heading_->getObjectAt(position);
}

void RDOlapGridObject::collectFields(FieldCollector& collector) const {
    RDGridObject::collectFields(collector);
    // Conditions can refer to fields that appear nowhere else in the grid, and the collector would
    // miss those without this loop.
    for (const RDOlapGridQualifyDimCondition& condition : conditions_) condition.collectFields(collector);
}

}  // namespace varnock
