/*
 * Builds the plan that totallers follow: which summaries each level computes, where each one gets
 * its values, and how the groups are keyed and sorted. `create` goes through the levels of a
 * report from the innermost outwards, so that an outer summary can be linked to an equal one
 * further in. `createForGrid` makes the same kind of plan for a chart or map, but without such
 * links. Sort keys, feeds and percentages all refer to summaries by their position in a level's
 * list, so a summary has to be in its list before anything refers to it. Bases of percentages are
 * therefore added last, behind the summaries that are already numbered.
 */
#include "totals/tree/totaller_info.h"

#include "fields/definitions/formula_field.h"
#include "fields/definitions/summary_field.h"
#include "model/analysis/detail_value_grid.h"
#include "model/grids/cross_tab_object.h"
#include "model/groups/sort_field.h"
#include "model/report/report_definition.h"
#include "rows/buffers/group_names.h"
#include "rows/buffers/record_value_buffer.h"
#include "rows/context/report_context.h"

namespace varnock {

// --- Groups

// Keeps the fields of the options alive, because totals may still need them when a changed report no longer
// uses them.
DSGroupSubtotalInfo::DSGroupSubtotalInfo(const RDGroupOptions& groupOptions)
    : options(groupOptions, FieldClaim::hold) {}

RDFieldDefinition* DSGroupSubtotalInfo::groupField() const noexcept {
    return options.sortDirection() == QVSortDirection::specifiedOrder ? options.orderFormula()
                                                                      : options.conditionField();
}

RDFieldDefinition* DSGroupSubtotalInfo::othersConditionField() const noexcept {
    return options.isSpecifiedOrderKeepingOwnGroups() ? options.conditionField() : nullptr;
}

ErrorNumber DSGroupSubtotalInfo::discardsRecord(DSRecordValueBuffer& record, bool& discards) const {
    discards = false;
    // Groups of any other kind keep the record, and so do groups without an order formula, because
    // there is nothing to evaluate.
    if (!options.isSpecifiedOrderDiscardingOthers() || !options.orderFormula()) return errors::none;
    const void* code = nullptr;
    if (ErrorNumber error = record.getValue(*options.orderFormula(), code)) return error;
    // A null value counts as discarded too. It is tested first, so that `groupCodeOf` never gets a
    // null pointer.
    discards = !code || groupCodeOf(code) == groupCode::discarded;
    return errors::none;
}

// The two fields must differ: if one field served as both, each record would be its own parent and
// there would be no tree to build.
bool DSGroupSubtotalInfo::isHierarchical() const noexcept {
    return options.enableHierarchicalGroupSorting && options.parentIdField() && options.instanceIdField() &&
           options.parentIdField() != options.instanceIdField();
}

// --- Cross-tabs

DSCrossTabTotallerInfo::DSCrossTabTotallerInfo(RDCrossTabObject& crossTab, TextOrder texts)
    : gridId(crossTab.gridId()),
      level(crossTab.getAreaGroupLevel()),
      computableFromRecords(crossTab.testDefinitionFields()),
      texts(texts),
      crossTab_(&crossTab) {
    // Keeps the order of the cross-tab's cells, because the sort pairs below count in that order,
    // while `summaries` follows the report.
    std::vector<const RDFieldDefinition*> shown;
    for (WORD i = 0; i < crossTab.getSummaryFieldCount(); ++i) shown.push_back(crossTab.getSummaryField(i));
    for (RDFieldDefinition* field :
         crossTab.getReportDefinition()->getFieldManager()->getFields(FieldKind::summary)) {
        // Tests the report's fields against `shown` and not the reverse, which gives the report's
        // order. With report fields A, B, C and cells showing C, A, `summaries` becomes A, C.
        if (std::ranges::find(shown, field) != shown.end()) {
            summaries->add(DSSummaryInfo(static_cast<RDSummaryFieldDefinition&>(*field), texts));
        }
    }
    for (const GridAxis axis : gridAxes) {
        groups[axis].reserve(crossTab.getGroupCount(axis));
        for (WORD i = 0; i < crossTab.getGroupCount(axis); ++i) {
            DSGroupSubtotalInfo& group = groups[axis].emplace_back(crossTab.getGroupOptions(axis, i));
            for (const auto& [direction, index] : group.options.sortPairs()) {
                // An index outside the cells gives null, and the sort pair is then skipped instead
                // of reading past the end of `shown`.
                const RDFieldDefinition* field =
                    index >= 0 && index < std::ssize(shown) ? shown[index] : nullptr;
                if (const std::optional<WORD> summary =
                        field ? summaries->findSummaryIndex(*field) : std::nullopt) {
                    // Stores the position in `summaries`, not the one in the cells. In the example
                    // above, a sort pair with index 0 means C, which is summary 1.
                    group.sortKeys.push_back(
                        {*summary, direction == static_cast<LONG>(QVSortDirection::descending)});
                }
            }
        }
    }
}

bool DSCrossTabTotallerInfo::hasValues(const RDCrossTabObject& crossTab) {
    // Groups on one axis are enough: 2 rows and 0 columns give 2, but 0 and 0 leave no group to
    // total.
    return crossTab.getSummaryFieldCount() > 0 && crossTab.getRowCount() + crossTab.getColumnCount() > 0;
}

RDCrossTabObject* DSCrossTabTotallerInfo::crossTabObject() const noexcept {
    return crossTab_.get();
}

// --- Reports

DSTotallerInfo::DSTotallerInfo(WORD groupCount, TextOrder texts) : levels_(groupCount + 1u), texts_(texts) {}

ErrorNumber DSTotallerInfo::create(CountedPtr<DSTotallerInfo>& info, DSReportContext& context,
                                   bool requireAllSources, WORD firstTotalledLevel) {
    // Cleared here and set again only at the end, so that after an error the caller holds null and
    // not a half-built plan.
    info.reset();
    const auto groupCount = static_cast<WORD>(context.groups().size());
    const CountedPtr<DSTotallerInfo> made(new DSTotallerInfo(groupCount, context.getStringCompare()));
    // Counts the groups of the report, which can be more than the groups of `context` from which
    // the levels are made.
    made->reportLevelCount_ = static_cast<WORD>(context.report().getGroupCount() + 1);
    // Starts with the innermost level, because outer levels take their values from inner ones.
    for (WORD level = groupCount + 1; level-- > 0;) {
        // The loop condition lowers `level` before the body runs: with 2 groups it starts at 3,
        // and the body sees 2, 1 and 0.
        DSSubtotalInfo& subtotal = made->levels_[level];
        // Levels further out stay in the plan with all their summaries, but these are marked as
        // not computed. With 3 groups and a `firstTotalledLevel` of 2, levels 2 and 3 are
        // totalled, 0 and 1 aren't.
        subtotal.isTotalledHere = level >= firstTotalledLevel;
        if (level > 0) {
            // Level 0 is the whole report and has no group, so the groups are shifted by one:
            // level 1 belongs to `groups()[0]`.
            const RDGroupAreaPair& pair = *context.groups()[level - 1u];
            subtotal.group = std::make_unique<DSGroupSubtotalInfo>(pair.groupOptions());
            subtotal.group->hiddenForDrillDown = pair.isHiddenWithDrillDown();
        }
        for (RDSummaryFieldDefinition* field : context.collectGroupSummaries(level)) {
            if (ErrorNumber error =
                    made->addSummary(level, DSSummaryInfo(*field, made->texts_), requireAllSources)) {
                return error;
            }
        }
        // Must follow the summaries of the level, because a key whose summary isn't listed yet
        // would be dropped.
        for (const RDSortField* sortField : context.groupSortFields()) made->addSortKey(level, *sortField);
        made->collectLevelObjects(level, context);
    }
    // Must wait until every level has its own summaries, because it appends to outer levels, and
    // these are filled last.
    made->addPercentageBases(true);
    info = made;
    return errors::none;
}

CountedPtr<DSTotallerInfo> DSTotallerInfo::createForGrid(const RDDetailValueGridDefinition& definition,
                                                         TextOrder texts) {
    const WORD innermost = definition.getConditionCount();
    CountedPtr<DSTotallerInfo> made(new DSTotallerInfo(innermost, texts));
    made->isForGrid_ = true;
    const auto addValue = [&](WORD level, LONG index) {
        auto* field =
            objectCast<RDSummaryFieldDefinition>(definition.getSummaryField(static_cast<WORD>(index)));
        if (!field) return;
        DSSummaryInfo summary(*field, texts);
        summary.onRequestOnly =
            !definition.summarizesValues(static_cast<WORD>(index)) && !summary.restartsSummaries();
        DSSubtotalInfo& subtotal = made->levels_[level];
        // Unlike `addSummary`, doesn't look for an equal summary further in: on each level, the
        // summary takes its values from the records.
        subtotal.valueSummaryIndexes.push_back(subtotal.summaries->add(summary));
    };
    // Fills the innermost level before the loop below looks up its sort keys. Without conditions,
    // `innermost` is 0, so the values are totalled for the grid as a whole and that loop doesn't
    // run.
    for (WORD i = 0; i < definition.getSummaryFieldCount(); ++i) addValue(innermost, i);
    for (WORD level = 1; level <= innermost; ++level) {
        made->levels_[level].group =
            std::make_unique<DSGroupSubtotalInfo>(definition.getGroupOptions(level - 1));
        // The list of sort fields can be shorter than the list of conditions. The remaining levels
        // still get their group, but no sort keys.
        if (level > definition.groupSortFields.size()) continue;
        for (const auto& sortField : definition.groupSortFields[level - 1u]) {
            // For outer levels, computes only the summaries that sort the groups.
            if (level < innermost && sortField->getField())
                addValue(level, definition.findSummaryField(*sortField->getField()));
            // Comes after `addValue`, because on an outer level the key can only refer to the
            // summary that was just added.
            made->addSortKey(level, *sortField);
        }
    }
    made->addPercentageBases(false);
    return made;
}

std::optional<std::pair<WORD, WORD>> DSTotallerInfo::findSource(const DSSummaryInfo& summary,
                                                                WORD firstLevel) const {
    // Takes the match nearest to `firstLevel`, which has fewer groups to combine than one further
    // in. If levels 1 and 3 both have the sum that level 0 needs, level 1 feeds level 0 and is
    // itself fed by level 3.
    for (WORD level = firstLevel; level <= getGroupCount(); ++level) {
        const DSSummaryInfoList& list = *levels_[level].summaries;
        for (WORD i = 0; i < list.size(); ++i) {
            // Leaves out the bases that `addPercentageBases` has added, so only a level's own
            // summaries serve as sources.
            if (!list[i].percentageOff && list[i].computation() == summary.computation())
                return std::pair(level, i);
        }
    }
    return std::nullopt;
}

ErrorNumber DSTotallerInfo::addSummary(WORD level, DSSummaryInfo summary, bool requireAllSources) {
    DSSubtotalInfo& subtotal = levels_[level];
    // Read before the summary is added at the end, so this is the position that it will get. The
    // feed and `valueSummaryIndexes` below rely on it.
    const WORD index = subtotal.summaries->size();
    // Doesn't combine the results of inner groups for a summary of a running total, where each value replaces
    // the earlier ones.
    const auto source = summary.restartsSummaries() ? std::nullopt : findSource(summary, level + 1);
    if (!subtotal.isTotalledHere) {
        summary.sourceKind = SummarySource::notComputed;
    } else if (source) {
        summary.sourceKind = SummarySource::deeperLevel;
        // The feed is stored with the inner level and points outwards. If summary 0 of level 2
        // supplies summary 1 of level 1, level 2 gets the feed {0, 1, 1}.
        levels_[source->first].feeds.push_back({source->second, level, index});
    } else if (requireAllSources && level < getGroupCount()) {
        // Only the innermost level may lack a source here, because its values arrive already
        // summarised. A summary for which `restartsSummaries` holds never has a source, so on an
        // outer level it always ends here.
        return setError(errors::notSupported);
    } else {
        summary.sourceKind = requireAllSources ? SummarySource::preSummarised : SummarySource::records;
        subtotal.valueSummaryIndexes.push_back(index);
    }
    subtotal.summaries->add(summary);
    return errors::none;
}

// For each percentage of an outer group's total, adds a summary for this total to the outer group's level,
// after the level's own summaries.
void DSTotallerInfo::addPercentageBases(bool combineFromDeeper) {
    // Runs from the outside in, so a base always goes to a level that the loop has already left.
    // The added copy is thus never taken for another percentage that needs a base.
    for (WORD level = 0; level <= getGroupCount(); ++level) {
        DSSubtotalInfo& subtotal = levels_[level];
        for (WORD i = 0; i < subtotal.summaries->size() && subtotal.isTotalledHere; ++i) {
            // A copy, because `percentageOff` is set on it below, and the original has to remain a
            // percentage.
            DSSummaryInfo whole = (*subtotal.summaries)[i];
            if (!whole.isPercentage()) continue;
            const WORD baseLevel = whole.summaryField()->percentageOfLevel();
            // If the base isn't on an outer level, the summary is its own base and nothing is
            // added.
            if (baseLevel >= level) {
                subtotal.percentages.push_back({i, level, i});
                continue;
            }
            DSSubtotalInfo& base = levels_[baseLevel];
            // The size before adding is the position of the new base. For percentage 0 on level 2,
            // measured against a level 0 with 3 summaries, this stores {0, 0, 3}.
            subtotal.percentages.push_back({i, baseLevel, base.summaries->size()});
            whole.percentageOff = true;
            if (combineFromDeeper) {
                // Can't fail, because `requireAllSources` is false.
                addSummary(baseLevel, whole, false).ignore();
            } else {
                base.valueSummaryIndexes.push_back(base.summaries->add(whole));
            }
        }
    }
}

void DSTotallerInfo::addSortKey(WORD level, const RDSortField& sortField) {
    const DSSubtotalInfo& subtotal = levels_[level];
    if (!subtotal.group || !sortField.getField()) return;
    // A sort field that isn't among the level's summaries is ignored, so one list of sort fields
    // can be offered to every level.
    if (const std::optional<WORD> summary = subtotal.summaries->findSummaryIndex(*sortField.getField())) {
        subtotal.group->sortKeys.push_back(
            {*summary, sortField.getSortDirection() == QVSortDirection::descending});
    }
}

void DSTotallerInfo::collectLevelObjects(WORD level, DSReportContext& context) {
    const RDAreaPair* pair = context.getLevelState(level);
    for (RDGridObject* grid : context.crossTabs()) {
        RDCrossTabObject* crossTab = asCrossTab(grid);
        if (crossTab && crossTab->getSection()->getAreaPair() == pair &&
            DSCrossTabTotallerInfo::hasValues(*crossTab)) {
            levels_[level].crossTabInfos.push_back(
                std::make_unique<DSCrossTabTotallerInfo>(*crossTab, texts_));
        }
    }
}

WORD DSTotallerInfo::getLevelCount() const noexcept {
    // For a chart or map, `reportLevelCount_` remains 0 and its own levels count: 2 groups give 3.
    // For a report with 4 groups of which 2 are described here, the result is 5.
    return std::max<WORD>(reportLevelCount_, getGroupCount() + 1);
}

bool DSTotallerInfo::needsGroupReordering() const noexcept {
    return std::ranges::any_of(
        levels_, [](const DSSubtotalInfo& level) { return level.group && level.group->isReordered(); });
}

const DSCrossTabTotallerInfo* DSTotallerInfo::findCrossTabInfo(const RDCrossTabObject& crossTab) const {
    const WORD level = crossTab.getAreaGroupLevel();
    // Checked before `levels_` is indexed, because the cross-tab may be on a level that this
    // description doesn't have.
    if (level > getGroupCount()) return nullptr;
    const auto& infos = levels_[level].crossTabInfos;
    // Compares addresses. A deleted cross-tab gives null, which never equals the address of
    // `crossTab`.
    const auto found = std::ranges::find(infos, &crossTab, &DSCrossTabTotallerInfo::crossTabObject);
    return found == infos.end() ? nullptr : found->get();
}

}  // namespace varnock
