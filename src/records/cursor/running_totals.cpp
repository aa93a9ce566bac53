#include "records/cursor/running_totals.h"

#include "fields/definitions/formula_field.h"
#include "fields/definitions/running_total_field.h"
#include "records/cursor/record_cursor.h"
#include "records/source/data_source_base.h"
#include "rows/buffers/record_value_cache.h"

namespace varnock {

namespace {

ErrorNumber testConditionFormula(RDFormulaFieldDefinition& formula, RecordCursor& cursor, bool& holds) {
    DSRecordValueCache& record = *cursor.currentRecord();
    const FieldPlace* place = record.layout().find(formula);
    // No section evaluates the condition of a running total.
    if (place && place->area == RecordArea::printTime) {
        if (ErrorNumber error = record.evaluateFormula(*place, &cursor)) return error;
    }
    const void* value = nullptr;
    if (ErrorNumber error = cursor.getValue(RecordPlace::current, formula, value)) return error;
    holds = value && formula.valueType() == ValueType::boolean &&
            loadLittle<WORD>(static_cast<const BYTE*>(value)) != 0;
    return errors::none;
}

// On the cursor's current record. `holds` stays as it is where there is no condition.
ErrorNumber testTotalCondition(const RDRunningTotalCondition* condition, RecordCursor& cursor, bool& holds) {
    switch (condition ? condition->kind() : QVRunningTotalCondition::none) {
        case QVRunningTotalCondition::changeOfField: {
            if (!condition->field()) break;
            // The first record is a change when it has a value.
            const void* value = nullptr;
            bool same = false;
            const ErrorNumber error = cursor.hasPreviousRecord()
                                          ? cursor.isSameAsPrevious(*condition->field(), same)
                                          : cursor.getValue(RecordPlace::current, *condition->field(), value);
            holds = cursor.hasPreviousRecord() ? !same : value != nullptr;
            return error;
        }
        case QVRunningTotalCondition::changeOfGroup:
            holds = cursor.startsGroups() && cursor.startLevel() <= condition->groupLevel();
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

// Unless the total's condition leaves the record out.
ErrorNumber addRecordToTotal(const RDRunningTotalFieldDefinition& total, RecordCursor& cursor,
                             DSSummaryValues& values, WORD index) {
    bool counts = true;
    if (ErrorNumber error = testTotalCondition(total.evaluateCondition(), cursor, counts)) return error;
    if (!counts) return errors::none;
    // A formula that is evaluated on demand must see this cursor.
    for (const RDFieldDefinition* field : {total.getSummarizedField(), total.getSecondaryField()}) {
        const void* value = nullptr;
        if (!field || !field->isEvaluatedWhilePrinting()) continue;
        if (ErrorNumber error = cursor.getValue(RecordPlace::current, *field, value)) return error;
    }
    return values.addValue(index, *cursor.currentRecord());
}

}  // namespace

DSGroupSummaries::DSGroupSummaries(const DSSummaryInfoList& list) : results_(list.size()) {
    summaries_.build(list);
}

ErrorNumber DSGroupSummaries::addRecord(RecordCursor& cursor) {
    const bool isFirst = !std::exchange(hasRecords_, true);
    for (WORD index = 0; index < summaries_.values.size(); ++index) {
        const auto* total =
            static_cast<const RDRunningTotalFieldDefinition*>(summaries_.values.getSummaryField(index));
        if (!total) continue;
        bool resets = false;
        if (ErrorNumber error = testTotalCondition(total->resetCondition(), cursor, resets)) return error;
        if (resets) summaries_.resetSummary(index);
        if (resets || isFirst) {
            if (ErrorNumber error = accumulateToReset(*total, cursor)) return error;
        }
        if (ErrorNumber error = addRecordToTotal(*total, cursor, summaries_.values, index)) return error;
    }
    return errors::none;
}

// The whole of a percentage: the records from the current one to that before the next reset.
ErrorNumber DSGroupSummaries::accumulateToReset(const RDRunningTotalFieldDefinition& total,
                                                RecordCursor& cursor) {
    const std::optional<WORD> index = summaries_.baseValues.findSummaryIndex(total);
    if (!index) return errors::none;
    // What the conditions assign on the way must not reach the records that are printed.
    CountedPtr<FLFormulaVariableSet> variables;
    if (ErrorNumber error =
            cursor.snapshotFormulaVariables(FLFormulaVariableSet::Mode::whilePrinting, variables))
        return error;

    ReadPosition position = cursor.getPosition();
    position.next = {};
    RecordCursor ahead(*cursor.dataSource());
    ErrorNumber error = ahead.seek(position);
    for (bool resets = false; !error && !ahead.isAtEnd() && !resets;) {
        error = addRecordToTotal(total, ahead, summaries_.baseValues, *index);
        if (!error) error = ahead.next();
        if (!error && !ahead.isAtEnd()) error = testTotalCondition(total.resetCondition(), ahead, resets);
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
