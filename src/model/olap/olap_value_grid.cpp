/*
 * Selects the part of an OLAP grid that a chart shows, and turns the grid's view into the one that
 * the chart needs. The settings name up to two dimensions with a level each; `arrangeView` puts
 * these on the columns and rows and takes the rest off the axes. The object is a dependant of its
 * grid, whose notifications make it drop a deleted grid or adjust its axes. Files hold only the
 * grid's number, so `fields` keeps that until `finishReading` looks up the grid.
 */
#include "model/olap/olap_value_grid.h"

#include "model/olap/olap_errors.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDOlapValueGridDefinition, RDValueGridDefinitionBase)

void OlapChartSettings::axisFields(RecordFields& record) {
    std::vector<LONG> levels{axes[0].level, axes[1].level};
    std::vector<CString> names{axes[0].dimension, axes[1].dimension};
    record.list16(levels, [&](LONG& level) { record.int32(level); });
    record.list16(names, [&](CString& name) { record.string(name); });
    // The lists in a file can have any length, but the next line needs two elements of each. A
    // single name Year without levels gives Year with level 0 and an empty second axis; a third
    // element is dropped.
    levels.resize(axes.size());
    names.resize(axes.size());
    axes = {Axis{names[0], levels[0]}, Axis{names[1], levels[1]}};
}

bool OlapChartSettings::showsTheSame(const OlapChartSettings& other) const {
    return layout == other.layout && levelMode == other.levelMode && subdivide == other.subdivide &&
           axes == other.axes && qualifyDimConditionsEqual(conditions, other.conditions);
}

RDOlapValueGridDefinition::RDOlapValueGridDefinition(RDReportDefinition& report, RDOlapGridObject* grid,
                                                     OlapChartSettings settings)
    : RDValueGridDefinitionBase(&report), settings(std::move(settings)) {
    // Uses the setter because it also registers this object with the grid, without which `update`
    // would hear nothing from it.
    setGridObject(grid);
}

void RDOlapValueGridDefinition::setGridObject(RDOlapGridObject* grid) {
    if (grid_) grid_->removeDependant(this);
    grid_ = grid;
    if (grid_) grid_->addDependant(this);
}

void RDOlapValueGridDefinition::collectFields(FieldCollector& collector) const {
    if (grid_) grid_->collectFields(collector);
}

// --- Its dimensions

std::optional<OlapAxisDimension> RDOlapValueGridDefinition::findAxisDimension(std::size_t axis) const {
    for (const GridAxis ofGrid : gridAxes) {
        for (const OlapAxisDimension& dimension :
             grid_ ? grid_->getDimensions(ofGrid) : std::vector<OlapAxisDimension>()) {
            if (dimension.name == settings.axes.at(axis).dimension) return dimension;
        }
    }
    return std::nullopt;
}

bool RDOlapValueGridDefinition::showsOneDimensionTwice() const {
    return settings.axes[0].dimension == settings.axes[1].dimension;
}

// Finds the chart's dimensions by its layout, such as "rows by columns", as older files require. Levels in
// these files count from the first level that the grid shows.
void RDOlapValueGridDefinition::chooseAxesByLayout() {
    using enum ValueGridLayout;
    const ValueGridLayout layout = settings.layout;
    const GridAxis ofGroups = layout == rows || layout == rowsByColumns ? GridAxis::rows : GridAxis::columns;
    // Empties both axes but keeps the old ones, in which `choose` looks up the level by the name
    // of the dimension. An axis stays empty if the layout or the grid has no dimension for it.
    const auto former = std::exchange(settings.axes, {});
    const auto choose = [&](GridAxis axis, std::size_t index) -> OlapChartSettings::Axis {
        const std::vector<OlapAxisDimension> dimensions = grid_->getDimensions(axis);
        if (index >= dimensions.size()) return {};
        const OlapAxisDimension& chosen = dimensions[index];
        const auto known = std::ranges::find(former, chosen.name, &OlapChartSettings::Axis::dimension);
        // If the grid shows a dimension from level 2 on, a stored level of 1 becomes 3, and a
        // dimension that wasn't in the settings gets level 2. With `allLevels` the result is 0.
        const GridLength level = GridLength{chosen.firstLevel} + (known == former.end() ? 0 : known->level);
        return {chosen.name, settings.levelMode == OlapChartSettings::allLevels ? 0 : keptLength(level)};
    };
    if (layout > columnsByRows) return;
    settings.axes[0] = choose(ofGroups, 0);
    // Layouts with two axes take the series from the other axis; a subdivided layout with one axis
    // takes them from the second dimension there. With Year and Product on the rows, `rows` gives
    // groups of Year and series of Product.
    if (layout >= rowsByColumns) {
        settings.axes[1] = choose(otherAxis(ofGroups), 0);
    } else if (settings.subdivide) {
        settings.axes[1] = choose(ofGroups, 1);
    }
}

void RDOlapValueGridDefinition::followGrid() {
    auto& [groups, series] = settings.axes;
    const std::optional<OlapAxisDimension> ofGroups = findAxisDimension(0);
    const std::optional<OlapAxisDimension> ofSeries = findAxisDimension(1);
    if (ofGroups) {
        groups.level = std::min(groups.level, ofGroups->lastLevel);
    } else if (const auto columns = grid_->getDimensions(GridAxis::columns); !columns.empty()) {
        groups = {columns.front().name, columns.front().firstLevel};
    }
    if (ofSeries) series.level = std::min(series.level, ofSeries->lastLevel);
    // Drops the series if either dimension has left the grid or if both axes have become equal.
    // Levels 2 and 3 of one dimension, for instance, both end up as 2 if the grid's last level is
    // now 2.
    if (!ofGroups || !ofSeries || series == groups) series = {};
}

void RDOlapValueGridDefinition::update(CZObject* sender, DWORD hint1, WordParam) {
    if (sender != grid_) return;
    if (hint1 == hint::deleted) setGridObject(nullptr);
    if (hint1 == hint::olapConditionsChanged || hint1 == hint::olapGridPivoted) followGrid();
}

// --- Its view

ErrorNumber RDOlapValueGridDefinition::arrangeView(OlapView& view) const {
    const auto& [groups, series] = settings.axes;
    std::vector<CString> others = view.getAxisDimensions(GridAxis::columns);
    std::ranges::copy(view.getAxisDimensions(GridAxis::rows), std::back_inserter(others));
    // `others` holds the dimensions still to be placed. A missing group dimension is reported
    // here, before the view has been changed, and the checked name makes it valid to dereference
    // its axis below.
    if (std::erase(others, groups.dimension) == 0) return setError(olapErrors::dimensionsMissing);
    const auto show = [&](const OlapChartSettings::Axis& shown, GridAxis axis) {
        OlapMemberSelection& selection = view.moveDimension(shown.dimension, axis).selection;
        if (shown.level > 0) selection.keepLevel(shown.level);
    };
    // Suppresses empty columns of the chart if the grid suppresses empty lines on the axis with the dimension
    // of the chart's groups.
    const PerAxis<bool> suppressed = view.suppressEmpty;
    // Must come before `show`, which moves the dimension and so changes its axis. The copy in
    // `suppressed` keeps the grid's flags, because the one for the rows is looked up after this
    // line has overwritten that of the columns.
    view.suppressEmpty.columns = suppressed[*view.dimension(groups.dimension).axis];
    show(showsOneDimensionTwice() ? series : groups, GridAxis::columns);

    // If the chart has no series, puts another dimension of the grid on the rows.
    OlapChartSettings::Axis ofRows = series;
    // With Year on the columns, Product and Region on the rows and a chart of Year alone, Region
    // goes on the rows and Product is left in `others`. If both axes name one dimension, its name
    // is already erased and the rows stay empty.
    if (std::erase(others, series.dimension) == 0) {
        ofRows = {others.empty() || showsOneDimensionTwice() ? CString() : others.back()};
        std::erase(others, ofRows.dimension);
    }
    if (!ofRows.dimension.empty()) {
        view.suppressEmpty.rows = suppressed[*view.dimension(ofRows.dimension).axis];
        show(ofRows, GridAxis::rows);
        const auto* condition = findQualifyDimCondition(settings.conditions, ofRows.dimension);
        // Without a level of its own, the dimension on the rows is cut down to the one member of
        // its condition.
        if (condition && ofRows.level <= 0) {
            OlapMemberSelection& selection = view.dimension(ofRows.dimension).selection;
            selection.clear();
            selection.add(condition->memberName);
        }
    }
    // What is left goes off the axes. A dimension without a condition in the chart keeps the
    // current member that the view has for it.
    for (const CString& name : others) {
        OlapView::DimensionState& held = view.moveDimension(name, std::nullopt);
        if (const auto* condition = findQualifyDimCondition(settings.conditions, name))
            held.currentMember = condition->memberName;
    }
    return errors::none;
}

// Called through the grid while it applies its pending selections. Stops at the first member that
// the cube lacks; conditions before it are already changed.
ErrorNumber RDOlapValueGridDefinition::resolveConditionMembers(const OlapConnection& cube) {
    for (RDOlapGridQualifyDimCondition& condition : settings.conditions) {
        if (condition.memberName.empty()) continue;
        const OlapDimension* dimension = cube.findDimension(condition.dimensionName());
        const auto member = dimension ? dimension->findMember(condition.memberName) : std::nullopt;
        if (!member) return setError(olapErrors::notInCube, errors::none, condition.memberName);
        condition.memberName = dimension->member(*member).uniqueName;
    }
    return errors::none;
}

// --- Records

void RDOlapValueGridDefinition::fields(RecordFields& record) {
    auto conditionCount = static_cast<WORD>(settings.conditions.size());
    record.record({.tag = firstTag, .width = LengthWidth::four}, [&](RecordFields& inner) {
        BYTE gridId = grid_ ? grid_->gridId() : 0;
        // Starts as true on loading, so a record that ends before this flag counts as having a
        // grid.
        bool hasGrid = inner.loading() || grid_;
        inner.int8(gridId);
        inner.packed15(settings.layout);
        inner.packed15(settings.levelMode);
        inner.int16(settings.subdivide);
        inner.list16(settings.conditionNames, [&](CString& name) { inner.string(name); });
        inner.int16(conditionCount);
        inner.whileBytesRemain();
        inner.int16(hasGrid);
        if (inner.loading() && hasGrid) storedGridId_ = gridId;
        // If the grid still has the selections of an older file, stores levels as in that file: relative to
        // the first level that the grid shows.
        OlapChartSettings stored = settings;
        for (std::size_t axis = 0; grid_ && grid_->hasPendingSelections() && axis < stored.axes.size();
             ++axis) {
            // Reverses the sum in `chooseAxesByLayout`: level 3 with a first level of 2 is stored
            // as 1. Only the copy changes, so the chart in memory keeps its level.
            if (const auto dimension = findAxisDimension(axis))
                stored.axes[axis].level -= dimension->firstLevel;
        }
        (inner.loading() ? settings : stored).axisFields(inner);
    });
    record.elements(settings.conditions, conditionCount, [&](RDOlapGridQualifyDimCondition& condition) {
        condition.fields(record, *report().getFieldManager());
    });
    record.mark(firstTag + 1);
}

ErrorNumber RDOlapValueGridDefinition::finishReading() {
    // The exchange clears the number, so the grid is looked up only once.
    if (const std::optional<BYTE> gridId = std::exchange(storedGridId_, std::nullopt); gridId && !grid_) {
        if (report().grids().olapGrids().empty()) return setError(errors::notSupported);
        RDGridObject* named = report().grids().findOlapGrid(*gridId);
        // If no grid has the stored number, the last OLAP grid is taken; the test above ensures
        // that there is one.
        setGridObject(asOlapGrid(named ? named : report().grids().olapGrids().back()));
    } else if (!settings.axes[0].dimension.empty()) {
        return errors::none;
    }
    if (grid_ && grid_->hasPendingSelections()) chooseAxesByLayout();
    return errors::none;
}

}  // namespace varnock
