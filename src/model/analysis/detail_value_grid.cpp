/*
 * Keeps the groups, summaries and sort fields that a chart or map owns itself, and reads and
 * writes them. Three lists must stay in step: the "as they are" flags follow the summaries, the
 * sort field lists follow the first two groups, and each group's number follows its index. The
 * methods that add or remove an item therefore adjust the related lists as well. Loading reads the
 * counts first, then summaries, groups and sort fields, because the sort fields name summaries by
 * index. For charts from the oldest files, `finishReading` builds summaries and a group from the
 * fields that `setArchivedFields` stored.
 */
#include "model/analysis/detail_value_grid.h"

#include "fields/definitions/formula_field.h"
#include "fields/definitions/summary_field.h"
#include "fields/manager/stored_references.h"
#include "foundation/records/record_fields.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDDetailValueGridDefinition, RDStandardValueGridDefinition)

namespace {

// Closes the records of this definition, and is also the stop tag when `sortListFields` looks for
// an optional list.
constexpr WORD endOfDetailValueGrid = 295;

// A null field counts as known early, so callers can pass optional fields without a check.
bool isKnownOnlyWhilePrinting(const RDFieldDefinition* field) {
    return field && field->isEvaluatedWhilePrinting();
}

// Copies the settings of a group. A plain copy would share the group's name field and order formula.
std::unique_ptr<RDGroupOptions> copyOfGroupSettings(const RDGroupOptions& source) {
    auto copy =
        std::make_unique<RDGroupOptions>(source.conditionField(), source.condition(), source.sortDirection());
    copy->setSpecifiedGroups(source.specifiedGroups());
    copy->setSpecifiedOthersName(source.specifiedOthersName());
    copy->setTopOrBottomN(source.topN(), source.discardOtherGroups(), source.topNExtra());
    copy->setTopNValue(source.topNValue());
    copy->setTopNOthersName(source.topNOthersName());
    copy->setSortPairs(source.sortPairs());
    copy->setGroupNameFormula(source.groupNameFormula());
    copy->setUseGroupNameFormula(source.useGroupNameFormula());
    return copy;
}

}  // namespace

RDDetailValueGridDefinition::~RDDetailValueGridDefinition() = default;

// --- Groups

void RDDetailValueGridDefinition::setAnalysisId(WORD id) {
    analysisId_ = id;
    // Also attaches the groups that were added before the id was known, which `attachCondition`
    // had skipped.
    for (WORD i = 0; i < getConditionCount(); ++i) attachCondition(i);
}

void RDDetailValueGridDefinition::attachCondition(WORD index) {
    if (!analysisId_) return;
    // With id 3, the group at index 0 gets number 6 and a group after it gets 7.
    const auto number = static_cast<WORD>(2 * *analysisId_ + (index == 0 ? 0 : 1));
    conditions_[index]->attach(&report(), number, GroupKind::unnamed, true);
}

void RDDetailValueGridDefinition::removeGroupOptions(WORD index) {
    if (index >= getConditionCount()) return;
    RDStandardValueGridDefinition::removeGroupOptions(index);
    // Removes the sort fields of the removed group, and moves up those of the group after it.
    if (index < groupSortFields.size()) {
        // Removing index 0 turns the lists A, B into B, A, and clearing the last one leaves B and
        // an empty list. For index 1 the rotation changes nothing, and only its own list is
        // cleared.
        std::rotate(groupSortFields.begin() + index, groupSortFields.begin() + index + 1,
                    groupSortFields.end());
        groupSortFields.back().clear();
    }
    // The groups behind the removed one now have a lower index, so their numbers must be derived
    // again.
    for (WORD i = index; i < getConditionCount(); ++i) attachCondition(i);
}

void RDDetailValueGridDefinition::setForEachRecord(bool each) {
    forEachRecord_ = each;
    removeAllGroupOptions();
}

void RDDetailValueGridDefinition::setGroupOptions(WORD index, const RDGroupOptions& options) {
    if (index > 1 || index >= getConditionCount()) return;
    // The new copy replaces the attached group options and is itself not attached yet, hence the
    // call below.
    conditions_[index] = copyOfGroupSettings(options);
    attachCondition(index);
}

void RDDetailValueGridDefinition::addGroupOptions(const RDGroupOptions& options) {
    if (getConditionCount() >= maxConditions) return;
    conditions_.push_back(copyOfGroupSettings(options));
    attachCondition(getConditionCount() - 1);
}

std::vector<RDGroupOptions*> RDDetailValueGridDefinition::groupOptions() {
    std::vector<RDGroupOptions*> all;
    for (const auto& options : conditions_) all.push_back(options.get());
    return all;
}

std::vector<RDFormulaFieldDefinition*> RDDetailValueGridDefinition::collectGroupOrderFormulas(
    bool withSpecialOrder) const {
    std::vector<RDFormulaFieldDefinition*> formulas;
    for (const auto& options : conditions_) {
        if (options->orderFormula() && options->hasSpecialGroupOrder() == withSpecialOrder) {
            formulas.push_back(options->orderFormula());
        }
    }
    return formulas;
}

// --- Values

ErrorNumber RDDetailValueGridDefinition::addSummary(SummarySettings settings) {
    // Overrides the owner in the caller's settings, so the new summary is tied to this value grid
    // and not to a report group or a grid object.
    settings.areaPair = nullptr;
    settings.grid = nullptr;
    settings.valueGrid = this;
    RDFieldDefinition* summary = nullptr;
    if (ErrorNumber error = report().getFieldManager()->createSummaryField(settings, summary)) return error;
    addSummaryField(summary);
    return errors::none;
}

void RDDetailValueGridDefinition::addSummaryField(RDFieldDefinition* field) {
    RDStandardValueGridDefinition::addSummaryField(field);
    // A new summary takes the setting of the first one: with flags {1}, the second summary also
    // gets 1. No flag is added if one is already waiting, either left by `removeSummaryField` or
    // read from a file ahead of the summaries.
    if (asTheyAre_.size() < getSummaryFieldCount()) asTheyAre_.push_back(!summarizesValues(0));
}

void RDDetailValueGridDefinition::removeSummaryField(WORD index) {
    // Holds a reference to the field until the sort fields that may name it have been removed.
    const FieldReference removed(getSummaryField(index));
    // Never removes the last flag, because the next summary that is added takes it over.
    if (index < asTheyAre_.size() && asTheyAre_.size() > 1) asTheyAre_.erase(asTheyAre_.begin() + index);
    RDStandardValueGridDefinition::removeSummaryField(index);
    // Removes the sort fields of the removed summary.
    for (SortFields& list : groupSortFields) {
        // A negative index means that the field is no longer a summary of this definition. This
        // has to run after the base class has removed the summary, or the search would still find
        // it.
        std::erase_if(list, [this](const auto& sort) {
            return !sort->getField() || findSummaryField(*sort->getField()) < 0;
        });
    }
}

void RDDetailValueGridDefinition::setSummarizesValues(bool summarize) {
    // Writes one flag even if there are no summaries yet. The first summary takes it over, and
    // `addSummaryField` copies it for later ones.
    asTheyAre_.assign(std::max<std::size_t>(getSummaryFieldCount(), 1), !summarize);
}

bool RDDetailValueGridDefinition::isSingleSeries() const {
    // Two groups, or one group with two summaries, give several series. With a point for each
    // record, only the number of summaries counts.
    return (forEachRecord_ || getConditionCount() == 1) && getSummaryFieldCount() == 1;
}

bool RDDetailValueGridDefinition::summarizesPrintTimeField() const {
    for (WORD i = 0; i < getSummaryFieldCount(); ++i) {
        const auto* summary = objectCast<RDSummaryFieldDefinition>(getSummaryField(i));
        if (summary && (isKnownOnlyWhilePrinting(summary->getSummarizedField()) ||
                        isKnownOnlyWhilePrinting(summary->getSecondaryField()))) {
            return true;
        }
    }
    return false;
}

bool RDDetailValueGridDefinition::hasLevelRelativeSummary() const {
    for (WORD i = 0; i < getSummaryFieldCount(); ++i) {
        const auto* summary = objectCast<RDSummaryFieldDefinition>(getSummaryField(i));
        if (summary && summary->isPercentage()) return true;
    }
    return false;
}

bool RDDetailValueGridDefinition::isComputableWhileReading() const {
    // One late field is enough to rule out computing while reading. A group name formula counts
    // only while it is in use.
    const auto isLate = [](const auto& options) {
        return isKnownOnlyWhilePrinting(options->conditionField()) ||
               isKnownOnlyWhilePrinting(options->orderFormula()) ||
               (options->useGroupNameFormula() && isKnownOnlyWhilePrinting(options->groupNameFormula()));
    };
    return std::ranges::none_of(conditions_, isLate) && !summarizesPrintTimeField() &&
           !hasLevelRelativeSummary() && !isKnownOnlyWhilePrinting(getConditionFormula());
}

void RDDetailValueGridDefinition::collectFields(FieldCollector& collector) const {
    RDStandardValueGridDefinition::collectFields(collector);
    if (conditionFormula_) conditionFormula_->collectFields(collector);
}

// --- Records

void RDDetailValueGridDefinition::fields(RecordFields& record) {
    DWORD summaryCount = getSummaryFieldCount();
    DWORD conditionCount = getConditionCount();
    record.record({.tag = firstTag, .width = LengthWidth::four}, [&](RecordFields& inner) {
        StoredFieldReference formula(getConditionFormula());
        inner.int32(summaryCount);
        inner.int32(conditionCount);
        // Must come before the counts are used: they control the loops below, and the summary
        // index is cast to a WORD there.
        inner.check(summaryCount <= 0xFFFF && conditionCount <= maxConditions);
        inner.whileBytesRemain();
        inner.int16(forEachRecord_);
        inner.spare16(1);
        inner.list16(asTheyAre_, [&](DWORD& flag) { inner.int32(flag); });
        // Must be tested before the next read, which would use up the bytes that show whether the
        // setting is present.
        if (inner.loading()) optionMissing_ = !inner.more();
        inner.int16(summariesAsCategories);
        if (!inner.more()) return;
        formula.fields(inner);
        // Only loading has to turn the stored reference into a field of the report; saving ends
        // here.
        if (!inner.loading() || inner.error()) return;
        RDFieldDefinition* field = nullptr;
        inner.fail(formula.resolve(*report().getFieldManager(), field));
        setConditionFormula(field);
    });
    // When loading, the count comes from the record above, and `loadSummary` appends each summary
    // in turn. When saving, a missing summary is an error, because the count has already been
    // written.
    for (DWORD i = 0; i < summaryCount && !record.error(); ++i) {
        const RDFieldDefinition* summary = getSummaryField(static_cast<WORD>(i));
        record.custom([this](TslvStream& stream) { return loadSummary(stream); },
                      [&](TslvStream& stream) {
                          return summary ? summary->save(stream) : setError(errors::notSupported);
                      });
    }
    record.elements(conditions_, conditionCount, [&](std::unique_ptr<RDGroupOptions>& options) {
        if (!options) options = std::make_unique<RDGroupOptions>();
        record.custom([&](TslvStream& stream) { return options->load(stream, report()); },
                      [&](TslvStream& stream) { return options->saveRecord(stream); });
    });
    // Handles both lists, even if there are fewer groups. The summaries must be loaded by now,
    // because the lists refer to them by index.
    for (SortFields& list : groupSortFields) sortListFields(record, list);
    record.mark(endOfDetailValueGrid);
}

ErrorNumber RDDetailValueGridDefinition::loadSummary(TslvStream& stream) {
    // Reads into a temporary summary. If a summary field already in the report accepts the stored
    // place, that field is added, which avoids a duplicate; otherwise a new one is created from
    // the settings read.
    RDSummaryFieldDefinition stored(report().getFieldManager());
    if (ErrorNumber error = stored.load(stream)) return error;
    for (RDFieldDefinition* field : report().getFieldManager()->getFields(FieldKind::summary)) {
        if (static_cast<RDSummaryFieldDefinition*>(field)->takeStoredPlace(*this, stored)) {
            addSummaryField(field);
            return errors::none;
        }
    }
    return addSummary(stored.settings());
}

// Reads or writes the sort fields of one group: first the indexes of the summaries that sort it, then a
// record with the sort direction for each summary.
void RDDetailValueGridDefinition::sortListFields(RecordFields& record, SortFields& list) {
    constexpr RecordKind indexRecord{.tag = 319, .width = LengthWidth::four, .stopTag = endOfDetailValueGrid};
    constexpr RecordKind endOfList{.tag = 320, .width = LengthWidth::one};

    std::vector<WORD> indexes;
    // A sort field without a field gives -1, which becomes 65535 as a WORD. The check below
    // rejects it, because a WORD count cannot exceed 65535.
    for (const auto& sort : list)
        indexes.push_back(static_cast<WORD>(sort->getField() ? findSummaryField(*sort->getField()) : -1));
    bool present = true;
    record.optionalRecord(indexRecord, present, [&](RecordFields& inner) {
        inner.list16(indexes, [&](WORD& index) {
            inner.int16(index);
            // Protects the lookup by index below, where the sort fields are created.
            if (index >= getSummaryFieldCount()) inner.fail(errors::notSupported);
        });
    });
    if (!present) return;
    for (std::size_t i = 0; i < indexes.size() && !record.error(); ++i) {
        // Carries only the direction, so its field is null. When saving, `list[i]` belongs to
        // `indexes[i]`, because the indexes were built from the list in the same order.
        RDSortField plain(nullptr,
                          record.loading() ? QVSortDirection::ascending : list[i]->getSortDirection());
        record.custom([&](TslvStream& stream) { return plain.load(stream, *report().getFieldManager()); },
                      [&](TslvStream& stream) { return plain.save(stream); });
        if (record.loading())
            list.push_back(
                std::make_unique<RDSortField>(getSummaryField(indexes[i]), plain.getSortDirection()));
    }
    record.mark(endOfList);
}

// --- Charts of the oldest files

void RDDetailValueGridDefinition::setArchivedFields(const std::vector<RDFieldDefinition*>& values,
                                                    RDFieldDefinition* conditionField) {
    archivedValues_ = std::vector<FieldReference>(values.begin(), values.end());
    archivedCondition_.set(conditionField);
}

ErrorNumber RDDetailValueGridDefinition::finishReading() {
    // Takes the stored values out of the member, so a second call does not add the summaries
    // again.
    for (const FieldReference& value : std::exchange(archivedValues_, {})) {
        if (!value) continue;
        const auto* summary = objectCast<RDSummaryFieldDefinition>(value.get());
        // A summary field contributes the field it summarizes and its operation, so the chart gets
        // its own equivalent. For a field that is not a summary, the chart shows the sum.
        const SummarySettings settings{.field = summary ? summary->getSummarizedField() : value.get(),
                                       .operation = summary ? summary->operation() : QVSummaryType::sum};
        if (ErrorNumber error = addSummary(settings)) return error;
    }
    // Runs after the summaries are added, because the copied sort fields must refer to them.
    if (archivedCondition_) takeArchivedCondition(*archivedCondition_.get());
    archivedCondition_.set(nullptr);
    return errors::none;
}

// Adds a group by `field` to a chart from the oldest files. Copies the settings and sort fields of the
// report's group by the same field, if there is one.
void RDDetailValueGridDefinition::takeArchivedCondition(RDFieldDefinition& field) {
    const std::vector<RDGroupAreaPair*> groups = report().groups();
    // Takes the first group by this field, skipping groups whose name comes from a formula.
    const auto model = std::ranges::find_if(groups, [&](const RDGroupAreaPair* group) {
        return group->groupField() == &field && !group->groupOptions().useGroupNameFormula();
    });
    if (model == groups.end())
        return addGroupOptions(RDGroupOptions(&field, 0, QVSortDirection::recordOrder));

    SortFields& sorts = groupSortFields[0];
    sorts.clear();
    for (const auto& sort : report().groupSort().all()) {
        const auto* ofReport = objectCast<RDSummaryFieldDefinition>(sort->getField());
        // The report's sort field refers to a summary of the report's group, not to one of this
        // chart. The chart's own summary with the same summarized field and operation stands in
        // for it, and the sort direction is kept. Sort fields of other groups, or without a
        // counterpart here, are left out.
        for (WORD i = 0; ofReport && ofReport->areaPair() == *model && i < getSummaryFieldCount(); ++i) {
            auto* own = objectCast<RDSummaryFieldDefinition>(getSummaryField(i));
            if (own && own->getSummarizedField() == ofReport->getSummarizedField() &&
                own->operation() == ofReport->operation()) {
                sorts.push_back(std::make_unique<RDSortField>(own, sort->getSortDirection()));
                break;
            }
        }
    }
    RDGroupOptions options = (*model)->groupOptions();
    // Without sort fields there is no summary to rank the groups by, so the copied top or bottom N
    // setting is reset.
    if (sorts.empty()) options.setTopOrBottomN(0, false, 0);
    addGroupOptions(options);
}

}  // namespace varnock
