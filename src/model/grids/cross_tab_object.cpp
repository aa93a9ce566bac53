/*
 * Builds a cross-tab and keeps its groups, summaries, labels and printed measures in step with one
 * another. Entry 0 on both axes is the grand total, and groups follow it from the outermost to the
 * innermost. Adding an entry or a summary first changes `definition_`, then dresses the new
 * elements, and last calls `rebuildSummaryLabels`, which also computes the layout. That order
 * matters, because the labels depend on the number of summaries and the layout on the final sizes.
 * The measures then leave out whatever the style or a group suppresses.
 */
#include "model/grids/cross_tab_object.h"

#include "fields/definitions/field_collector.h"
#include "fields/definitions/formula_field.h"
#include "fields/definitions/summary_field.h"
#include "foundation/text/message_texts.h"
#include "model/report/host_ids.h"
#include "model/report/report_definition.h"
#include "model/text/text_object.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDCrossTabObject, RDGridObject)

std::unique_ptr<RDCrossTabObject> RDCrossTabObject::create(RDSection& section) {
    const RDReportDefinition* report = section.getReportDefinition();
    // With 254 cross-tabs in the report one more can be created; with 255 none can.
    if (!report || report->grids().crossTabs().size() >= maxInReport) return nullptr;
    // `std::make_unique` can't call this constructor, because it is private.
    std::unique_ptr<RDCrossTabObject> crossTab(new RDCrossTabObject(section));
    if (crossTab->registerWithReport(true)) return nullptr;
    // Without a field the entry is a grand total. The axis is still empty, so it gets index 0,
    // which the other methods rely on.
    for (const GridAxis axis : gridAxes) {
        if (crossTab->addEntry(axis, nullptr)) return nullptr;
    }
    return crossTab;
}

// Leaves the report here, while calls to virtual methods still reach the overrides of this class.
// Also runs when `create` gives up halfway.
RDCrossTabObject::~RDCrossTabObject() {
    leaveReport();
}

const ReportObjectKind& RDCrossTabObject::kind() const {
    static constexpr ReportObjectKind crossTab{.record = ReportObjectRecord::crossTab,
                                               .nameKind = 8,
                                               .kindCode = 14,
                                               .pageRecordTag = 38,
                                               .namePrefix = u"CrossTab",
                                               .kindWord = 25225,
                                               .outputName = u"FormattedGrid",
                                               .hostClass = &host_id::crossTabObjectClass};
    return crossTab;
}

WORD RDCrossTabObject::getAreaGroupLevel() const {
    const RDSection* section = getSection();
    // Group numbers start at 0, so the first group gives level 1 and 0 remains free for "no
    // group".
    return section && section->code().kind == AreaPairKind::group ? section->code().groupNumber + 1 : 0;
}

CString RDCrossTabObject::getToolTipText() const {
    constexpr LONG crossTabMessage = 17073;
    const CString own = RDGridObject::getToolTipText();
    return own.empty() ? messageText(crossTabMessage) : own;
}

// --- Groups

ErrorNumber RDCrossTabObject::addEntry(GridAxis axis, RDFieldDefinition* field) {
    const SizingElements sizing(*this);
    auto group = std::make_unique<RDCrossTabGroup>(axis, this, field);
    // Inserts behind the last entry, which makes the group the innermost and leaves the grand
    // total at index 0.
    if (ErrorNumber error = definition_.insertGroup(getEntryCount(axis), std::move(group))) return error;
    // Also dresses the entry before the new one, which now contains a group and so shows totals.
    dressNewEntry(*definition_.groups(axis).back());
    return rebuildSummaryLabels();
}

ErrorNumber RDCrossTabObject::removeEntry(GridAxis axis, WORD index) {
    if (ErrorNumber error = RDGridObject::removeEntry(axis, index)) return error;
    // The count is already one lower here, so equality means that the innermost entry was removed.
    // Of entries 0 to 2, removing 2 leaves two, and entry 1 is dressed again because it no longer
    // holds totals. Removing 1 leaves the innermost entry as it was.
    if (index == getEntryCount(axis)) dressLine(*definition_.groups(axis).back());
    return errors::none;
}

ErrorNumber RDCrossTabObject::addGroup(GridAxis axis, RDFieldDefinition& field) {
    return addEntry(axis, &field);
}

// The pointers lead into the groups themselves, so they are valid only as long as these exist.
// Grand totals are left out.
std::vector<RDGroupOptions*> RDCrossTabObject::groupOptions() {
    std::vector<RDGroupOptions*> options;
    for (const GridAxis axis : gridAxes) {
        for (WORD i = 0; i < getGroupCount(axis); ++i)
            options.push_back(&getCrossTabGroup(axis, i)->options_);
    }
    return options;
}

bool RDCrossTabObject::usesSameFieldOnBothAxes() const {
    const auto& columns = definition_.groups(GridAxis::columns);
    return std::ranges::any_of(definition_.groups(GridAxis::rows), [&](const auto& row) {
        const RDFieldDefinition* field = row->getConditionField();
        // Skips rows without a field. The grand totals of both axes have none, so comparing null
        // with null would find a match in every cross-tab.
        return field && std::ranges::find(columns, field, &RDGridGroup::getConditionField) != columns.end();
    });
}

ErrorNumber RDCrossTabObject::pivot() {
    if (ErrorNumber error = RDGridObject::pivot()) return error;
    // Turns summaries that are percentages of their row's total into percentages of their column's total, and
    // vice versa.
    for (WORD i = 0; i < getSummaryFieldCount(); ++i) {
        auto* const summary = objectCast<RDSummaryFieldDefinition>(getSummaryField(i));
        if (!summary || summary->crossTabPercentageKind() == 0) continue;
        SummarySettings settings = summary->settings();
        // Swaps 1 and 2. The check above keeps out 0, which would become 3.
        settings.gridPercentageKind = 3 - settings.gridPercentageKind;
        summary->change(settings);
    }
    // Values computed before the pivot belong to the old arrangement of rows and columns.
    discardComputedGrid();
    return rebuildSummaryLabels();
}

// --- Summaries

ErrorNumber RDCrossTabObject::addSummary(SummarySettings settings) {
    const RDReportDefinition* report = getReportDefinition();
    if (!report) return setError(errors::notSupported);
    // `settings` is a copy, so binding the summary to this grid doesn't alter the caller's
    // settings.
    settings.areaPair = nullptr;
    settings.valueGrid = nullptr;
    settings.grid = &definition_;
    RDFieldDefinition* summary = nullptr;
    if (ErrorNumber error = report->getFieldManager()->createSummaryField(settings, summary)) return error;
    const SizingElements sizing(*this);
    if (ErrorNumber error = definition_.addSummaryToCells(*summary)) return error;
    // The new summary is the last object in each cell: the third one has index 2.
    dressNewSummary(getSummaryFieldCount() - 1);
    return rebuildSummaryLabels();
}

FieldArrangement RDCrossTabObject::getSummaryOrientation() const {
    const auto& cells = definition_.cells();
    // The first cell can speak for all, because `setSummaryOrientation` gives every cell the same
    // arrangement.
    return cells.empty() ? FieldArrangement::none : cells.front()->getSummaryOrientation();
}

ErrorNumber RDCrossTabObject::setSummaryOrientation(FieldArrangement orientation) {
    if (orientation == getSummaryOrientation()) return errors::none;
    for (const auto& cell : definition_.cells()) {
        if (ErrorNumber error = cell->objects_.setArrangement(orientation)) return error;
    }
    // The labels may have to change axis: summaries below one another are labelled on the rows,
    // those side by side on the columns.
    return rebuildSummaryLabels();
}

ErrorNumber RDCrossTabObject::setShowSummaryLabels(bool show) {
    style_.showSummaryLabels = show;
    return rebuildSummaryLabels();
}

// At most one axis has labels, because each needs a different orientation. Without cells neither
// has any.
bool RDCrossTabObject::hasSummaryLabels(GridAxis axis) const {
    return style_.showSummaryLabels &&
           getSummaryOrientation() ==
               (axis == GridAxis::rows ? FieldArrangement::belowOneAnother : FieldArrangement::sideBySide);
}

ErrorNumber RDCrossTabObject::rebuildSummaryLabels() {
    const SizingElements sizing(*this);
    ErrorNumber error;
    for (const GridAxis axis : gridAxes) {
        for (const auto& group : definition_.groups(axis)) {
            if (!hasSummaryLabels(axis)) {
                // Removes labels left from when the summaries were arranged differently or labels
                // were shown.
                group->labels_.clear();
            } else if (!error && group->labels_.size() != getSummaryFieldCount()) {
                error = group->createSummaryLabels();
            }
        }
    }
    computeLayout();
    return error;
}

// --- Measures

WORD RDCrossTabObject::getVisibleLabelCount(GridAxis axis) const {
    WORD count = 0;
    for (WORD i = 0; i < getGroupCount(axis); ++i) count += !getGroup(axis, i)->isLabelSuppressed();
    // The label of the grand total counts only if no group's label is visible. Three groups with
    // one suppressed give 2; no groups give 1, or 0 if the grand total is suppressed too.
    return count == 0 && !style_.suppressesGrandTotalLine(axis) ? 1 : count;
}

// Indented labels share one column, so the widest counts and not their sum. With an indent of 200,
// extents of 500, 400 and 300 reach 500, 600 and 700, which gives 700 before lines and summary
// labels are added.
GridLength RDCrossTabObject::getIndentedRowHeaderWidth() const {
    GridLength widest = 0;
    GridLength indent = 0;
    for (const auto& row : definition_.groups(GridAxis::rows)) {
        const bool isGrandTotal = row->index() == 0;
        // A skipped row adds no indent either, so the groups inside it move outwards. The grand
        // total among the rows is that of the columns.
        if (isGrandTotal ? style_.suppressColumnGrandTotals : row->isSubtotalSuppressed()) continue;
        widest =
            std::max(widest, indent + (isGrandTotal ? row->getTotalHeaderExtent() : row->getHeaderExtent()));
        indent += style_.rowLabelIndent;
    }
    widest += getGridLineWidth(grid_line::rowHeadersLeft) + getGridLineWidth(grid_line::rowHeadersRight);
    if (hasSummaryLabels(GridAxis::rows)) {
        widest += getEntry(GridAxis::rows, 0)->getLabelExtent(0) +
                  getGridLineWidth(grid_line::betweenRowHeaderLevels);
    }
    return widest;
}

SIZE RDCrossTabObject::getPrintedHeaderExtents() const {
    constexpr PerAxis<WORD> betweenLevels{grid_line::betweenRowHeaderLevels,
                                          grid_line::betweenColumnHeaderLevels};
    // Starts from the full extents and takes away each suppressed level together with the line
    // beside it.
    SIZE extents = headerExtents_;
    for (const GridAxis axis : gridAxes) {
        GridLength extent = depthOf(axis, extents);
        // Skips the innermost group, whose label is always printed.
        for (WORD i = 0; i + 1 < getGroupCount(axis); ++i) {
            const RDGridGroup& group = *getGroup(axis, i);
            if (group.isLabelSuppressed())
                extent -= group.getHeaderExtent() + getGridLineWidth(betweenLevels[axis]);
        }
        depthOf(axis, extents) = keptLength(extent);
    }
    // Replaces the width found above, because indented labels don't stand in one column per level.
    if (style_.indentRowLabels) extents.cx = keptLength(getIndentedRowHeaderWidth());
    return extents;
}

// Returns 0 if the line is shown only beside grand totals, and these are suppressed.
LONG RDCrossTabObject::getGridLineWidth(WORD line) const {
    using namespace grid_line;
    // Tests whether the line separates these rows or columns while neither their headers nor their
    // cells show such lines. Only the lines beside the totals could then remain.
    const auto withoutGrandTotals = [&](WORD inHeaders, WORD inCells, WORD besideTotals) {
        const bool isOfThese =
            line == inHeaders || line == inCells || line == besideTotals || line == besideTotals + 1;
        return isOfThese && !isGridLineShown(inHeaders) && !isGridLineShown(inCells);
    };
    // The grand totals of rows form a column, so this concerns lines between columns. Their two
    // lines come first, and those for the grand totals of columns start 2 later.
    if (style_.suppressRowGrandTotals &&
        withoutGrandTotals(betweenColumnHeaders, betweenColumns, firstOfGrandTotals)) {
        return 0;
    }
    if (style_.suppressColumnGrandTotals &&
        withoutGrandTotals(betweenRowHeaders, betweenRows, firstOfGrandTotals + 2)) {
        return 0;
    }
    return RDGridObject::getGridLineWidth(line);
}

// --- Values

bool RDCrossTabObject::testDefinitionFields() const {
    // Accepts null, because a group needn't have every one of these formulas.
    const auto isLate = [](const RDFieldDefinition* field) {
        return field && field->isEvaluatedWhilePrinting();
    };
    for (const GridAxis axis : gridAxes) {
        for (WORD i = 0; i < getGroupCount(axis); ++i) {
            const RDGroupOptions& options = getGroupOptions(axis, i);
            if (isLate(options.conditionField()) || isLate(options.orderFormula())) return false;
            // A formula for names that is set but not in use does no harm.
            if (options.useGroupNameFormula() && isLate(options.groupNameFormula())) return false;
        }
    }
    for (WORD i = 0; i < getSummaryFieldCount(); ++i) {
        const auto* summary = objectCast<RDSummaryFieldDefinitionBase>(getSummaryField(i));
        if (summary && (isLate(summary->getSummarizedField()) || isLate(summary->getSecondaryField())))
            return false;
    }
    return true;
}

// Adds the fields in the groups' options to those of the base class. Grand totals are passed over,
// as they group by no field.
void RDCrossTabObject::collectFields(FieldCollector& collector) const {
    RDGridObject::collectFields(collector);
    for (const GridAxis axis : gridAxes) {
        for (WORD i = 0; i < getGroupCount(axis); ++i)
            getGroupOptions(axis, i).collectFields(collector, true);
    }
}

}  // namespace varnock
