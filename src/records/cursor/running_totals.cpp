#include "records/cursor/running_totals.h"

#include "fields/definitions/formula_field.h"
#include "fields/definitions/running_total_field.h"
#include "fields/report/report_interface.h"
#include "platform/memory/reused_memory.h"
#include "records/analysis/first_pass_analysis.h"
#include "records/cursor/record_cursor.h"
#include "records/source/data_source_base.h"
#include "rows/buffers/record_value_cache.h"

namespace varnock {

namespace {

ErrorNumber testConditionFormula(RDFormulaFieldDefinition& formula, RecordCursor& cursor, bool& holds) {
    DSRecordValueCache& record = *cursor.currentRecord();
    const FieldSlot* slot = record.layout().find(formula);
    // Evaluates a condition that runs while printing. The section that shows a formula usually does this, but
    // no section shows a condition.
    if (slot && slot->area == RecordArea::printTime) {
        if (ErrorNumber error = record.evaluateFormula(*slot, &cursor)) return error;
    }
    const void* value = nullptr;
    if (ErrorNumber error = cursor.getValue(RecordPlace::current, formula, value)) return error;
    holds = value && formula.valueType() == ValueType::boolean &&
            loadLittle<WORD>(static_cast<const BYTE*>(value)) != 0;
    return errors::none;
}

// Tests a condition of a running total for the cursor's current record. Leaves `holds` unchanged if there is
// no condition.
ErrorNumber testTotalCondition(const RDRunningTotalCondition* condition, RecordCursor& cursor, bool& holds) {
    switch (condition ? condition->kind() : QVRunningTotalCondition::none) {
        case QVRunningTotalCondition::changeOfField: {
            if (!condition->field()) break;
            // For the first record, the field has changed if it has a value.
            const void* value = nullptr;
            bool same = false;
            const ErrorNumber error = cursor.hasPreviousRecord()
                                          ? cursor.isSameAsPrevious(*condition->field(), same)
                                          : cursor.getValue(RecordPlace::current, *condition->field(), value);
            holds = cursor.hasPreviousRecord() ? !same : value != nullptr;
            return error;
        }
        case QVRunningTotalCondition::changeOfGroup:
            // The first record always begins a group, even in a drill-down, which starts inside its outer
            // groups.
            holds = !cursor.hasPreviousRecord() ||
                    (cursor.startsGroups() && cursor.startLevel() <= condition->groupLevel());
            break;
        case QVRunningTotalCondition::formula:
            if (condition->formula() && condition->formula()->code()) {
                return testConditionFormula(*condition->formula(), cursor, holds);
            }
            break;
        case QVRunningTotalCondition::none:
            break;
    }
    return errors::none;
}

ErrorNumber addRecordToTotal(const RDRunningTotalFieldDefinition& total, RecordCursor& cursor,
                             DSSummaryValues& values, WORD index) {
    // Evaluates fields that are computed while printing, because some of them need the cursor, which
    // `addValue` doesn't get.
    for (const RDFieldDefinition* field : {total.getSummarizedField(), total.getSecondaryField()}) {
        const void* value = nullptr;
        if (!field || !field->isEvaluatedWhilePrinting()) continue;
        if (ErrorNumber error = cursor.getValue(RecordPlace::current, *field, value)) return error;
    }
    return values.addValue(index, *cursor.currentRecord());
}

// Whether the total includes only the first record of each group on this level or an outer one.
bool numbersGroups(const RDRunningTotalFieldDefinition& total, const ReportInterface& report, WORD level) {
    const RDRunningTotalCondition* const condition = total.evaluateCondition();
    if (!condition) return false;
    if (condition->kind() == QVRunningTotalCondition::changeOfGroup) return condition->groupLevel() <= level;
    const RDFieldDefinition* const field = condition->field();
    if (condition->kind() != QVRunningTotalCondition::changeOfField || !field) return false;
    for (WORD group = 0; group < level; ++group) {
        const ReportAreaPair& pair = *report.getGroupAreaPair(group);
        // Condition 0 makes a group for each value, except for dates with times, of which it makes days.
        if (pair.groupField() == field && pair.groupCondition() == 0 &&
            field->valueType() != ValueType::dateTime) {
            return true;
        }
    }
    return false;
}

}  // namespace

DSGroupSummaries::DSGroupSummaries(const DSSummaryInfoList& list) : results_(list.size()) {
    summaries_.build(list);
}

std::shared_ptr<const DSGroupSummaries> DSGroupSummaries::atGroupStart(const ReportInterface& report,
                                                                       WORD level) const {
    auto start = std::make_shared<DSGroupSummaries>(*this);
    if (!groupStart_) return start;
    DSSummaryValues& values = start->summaries_.values;
    values = *groupStart_;
    for (WORD index = 0; index < values.size(); ++index) {
        const auto* total = static_cast<const RDRunningTotalFieldDefinition*>(values.getSummaryField(index));
        if (!total || !numbersGroups(*total, report, level)) continue;
        values.resetSummary(index);
        values.mergeSlot(index, summaries_.values, index);
    }
    return start;
}

std::shared_ptr<const DSGroupSummaries> DSGroupSummaries::withTotalsOf(const DSGroupSummaries& later) const {
    auto totals = std::make_shared<DSGroupSummaries>(*this);
    totals->summaries_ = later.summaries_;
    return totals;
}

ErrorNumber DSGroupSummaries::runWatchedFormulas(RecordCursor& cursor, std::vector<WatchedValue>& values) {
    values.clear();
    const FirstPassAnalysisObject* analysis = cursor.dataSource()->firstPassAnalysis();
    if (!analysis || analysis->watchedFormulas().empty()) return errors::none;
    CountedPtr<FLFormulaVariableSet> variables;
    if (analysis->watchedShareVariables()) {
        if (ErrorNumber error =
                cursor.snapshotFormulaVariables(FLFormulaVariableSet::Mode::whilePrinting, variables))
            return error;
    }
    DSRecordValueCache& record = *cursor.currentRecord();
    for (const FieldReference& formula : analysis->watchedFormulas()) {
        const FieldSlot* slot = formula ? record.layout().find(*formula.get()) : nullptr;
        if (!slot || slot->area != RecordArea::printTime) continue;
        const void* value = nullptr;
        ErrorNumber error = record.evaluateFormula(*slot, &cursor);
        if (!error) error = record.getValue(*slot, value, &cursor);
        if (error) return error;
        values.push_back({formula, slot->type, ValueCopy(slot->type, value)});
    }
    return variables ? cursor.restoreFormulaVariables(variables.get()) : errors::none;
}

void DSGroupSummaries::restoreWatchedValues(DSRecordValueCache& record) const {
    for (const WatchedValue& watched : watchedValues_) {
        const FieldSlot* slot = watched.formula ? record.layout().find(*watched.formula.get()) : nullptr;
        if (slot && slot->area == RecordArea::printTime && slot->type == watched.type)
            record.storeFieldValue(*slot, watched.value.get());
    }
}

ErrorNumber DSGroupSummaries::addRecord(RecordCursor& cursor) {
    const bool isFirst = !std::exchange(hasRecords_, true);
    if (ErrorNumber error = runWatchedFormulas(cursor, watchedValues_)) return error;
    DSSummaryValues& values = summaries_.values;
    using Allocator = ReusedAllocator<DSSummaryValues, 200>;
    groupStart_ =
        cursor.startsGroups() ? std::allocate_shared<DSSummaryValues>(Allocator(), values) : nullptr;
    for (WORD index = 0; index < values.size(); ++index) {
        const auto* total = static_cast<const RDRunningTotalFieldDefinition*>(values.getSummaryField(index));
        if (!total) continue;
        bool resets = false;
        if (ErrorNumber error = testTotalCondition(total->resetCondition(), cursor, resets)) return error;
        if (resets) {
            summaries_.resetSummary(index);
            if (groupStart_) groupStart_->resetSummary(index);
        }
        bool counts = true;
        if (ErrorNumber error = testTotalCondition(total->evaluateCondition(), cursor, counts)) return error;
        if (resets || isFirst) {
            if (ErrorNumber error = accumulateToReset(*total, cursor, counts)) return error;
        }
        if (!counts) continue;
        if (ErrorNumber error = addRecordToTotal(*total, cursor, values, index)) return error;
    }
    return errors::none;
}

// Computes the whole for a percentage, from the current record to the last one before the next reset.
ErrorNumber DSGroupSummaries::accumulateToReset(const RDRunningTotalFieldDefinition& total,
                                                RecordCursor& cursor, bool counts) {
    const std::optional<WORD> index = summaries_.baseValues.findSummaryIndex(total);
    if (!index) return errors::none;
    // Saves the variables, because conditions that are tested ahead must not change them for the records that
    // are printed.
    CountedPtr<FLFormulaVariableSet> variables;
    if (ErrorNumber error =
            cursor.snapshotFormulaVariables(FLFormulaVariableSet::Mode::whilePrinting, variables))
        return error;

    ReadPosition position = cursor.getPosition();
    position.next = {};
    RecordCursor ahead(*cursor.dataSource());
    std::vector<WatchedValue> passedValues;
    ErrorNumber error = ahead.seek(position);
    if (const auto values = cursor.takeRecordSnapshot()) ahead.restoreRecordSnapshot(*values);
    for (bool resets = false; !error && !ahead.isAtEnd() && !resets;) {
        if (counts) error = addRecordToTotal(total, ahead, summaries_.baseValues, *index);
        if (!error) error = ahead.next();
        if (error || ahead.isAtEnd()) break;
        error = runWatchedFormulas(ahead, passedValues);
        if (!error) error = testTotalCondition(total.resetCondition(), ahead, resets);
        counts = true;
        if (!error && !resets) error = testTotalCondition(total.evaluateCondition(), ahead, counts);
    }
    return error ? error : cursor.restoreFormulaVariables(variables.get());
}

ErrorNumber DSGroupSummaries::getValue(const RDFieldDefinition& field, const void*& value) const {
    value = nullptr;
    const std::optional<WORD> index = summaries_.values.findSummaryIndex(field);
    if (!index) return errors::none;
    return summaries_.getResult(*index, results_[*index], value);
}

}  // namespace varnock
