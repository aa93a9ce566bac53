// The values of fields in the previous, current and next record of a cursor.
#include "database/definition/long_keys.h"
#include "fields/definitions/group_name_field.h"
#include "fields/definitions/parameter_field.h"
#include "fields/manager/field_manager.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/message_texts.h"
#include "model/areas/area_pair.h"
#include "model/areas/section.h"
#include "model/objects/subreport_links.h"
#include "platform/base/exact_number.h"
#include "records/cursor/record_cursor.h"
#include "records/cursor/running_totals.h"
#include "records/source/data_source.h"
#include "records/source/source_errors.h"
#include "rows/buffers/group_names.h"
#include "rows/parameters/prompting_value.h"

namespace varnock {

namespace {

constexpr ErrorNumber valueFailed{29889};
constexpr ErrorNumber pageCountFailed{29901};
constexpr ErrorNumber comparingFailed{29902};

constexpr LONG pageOfPagesText = 17552;
constexpr LONG pageAloneText = 17560;

const DSPromptingVarValue* valuesOfParameter(const DSDataSourceBase& source, const RDFieldDefinition& field) {
    return source.parameters().findValue(
        static_cast<const RDPromptingVarFieldDefinition&>(field).parameterNumber());
}

}  // namespace

// Sets `value` to null first, so that a cursor without a source gives null and no error. Failures
// from `readValue` are wrapped in `valueFailed`, which the other methods here build on.
ErrorNumber RecordCursor::getValue(RecordPlace place, const RDFieldDefinition& field, const void*& value) {
    value = nullptr;
    const ErrorNumber error = source_ ? readValue(place, field, value) : errors::none;
    return error ? setError(valueFailed, error) : errors::none;
}

// Looks first for a slot in the record at `place`. Fields without one are parameters, running
// totals or constants, which come from the source, from `runningTotals_` and from the record
// holder.
ErrorNumber RecordCursor::readValue(RecordPlace place, const RDFieldDefinition& field, const void*& value) {
    DSRecordValueCache* record = recordAt(place);
    if (const FieldSlot* kept = record ? record->layout().find(field) : nullptr) {
        // Only print-time values of another record need the special treatment below. The current
        // record gets this cursor, so that its formulas can be evaluated on demand.
        if (place == RecordPlace::current || kept->area != RecordArea::printTime)
            return record->getValue(*kept, value, this);
        // Prepares the print-time values of the next record on the first request only, as the
        // exchange sets the flag at once. They start from those of the current record.
        if (place == RecordPlace::next && !std::exchange(nextHasKeptValues_, true)) {
            record->copyFrom(*currentRecord(), false);
            if (record->skipped) record->clearLevelValues(1);
            // `recordCounter_` counts from 0, and this is one record further: with a counter of 4,
            // the current record is number 5 and the next one number 6.
            setSpecialVariableValue(QVSpecialVarType::recordNumber, recordCounter_ + 2, *record);
        }
        // Passes no cursor, because formulas that are evaluated on demand would use its current record
        // instead of `record`.
        return record->getValue(*kept, value, nullptr);
    }

    DSDataSource& holder = source_->recordHolder();
    const FieldKind kind = field.getKind();
    if (kind == FieldKind::parameter) {
        // Gives just the first value of a parameter with several; `getValues` returns them all.
        const DSPromptingVarValue* values = valuesOfParameter(*source_, field);
        value = values ? values->getDiscreteValueData(0) : nullptr;
    } else if (kind == FieldKind::runningTotal) {
        // The running totals don't reach ahead to the next record, so there the value stays null
        // and gets the replacement below.
        if (runningTotals_ && place != RecordPlace::next) {
            if (ErrorNumber error = runningTotals_->getValue(field, value)) return error;
        }
    } else if (const FieldSlot* constant = holder.layout().find(field)) {
        // A constant that is evaluated at another time gives null without an error. This branch
        // returns before the replacement of nulls at the end.
        if (constant->evaluationTime() == EvaluationTime::beforeReading)
            value = holder.constants().getValue(*constant);
        return errors::none;
    } else {
        // A missing slot is an error only if there is a real record and an analysis that should
        // have provided the slot. At the end of the records, the value is just null.
        const bool hasValues = record && !record->isAtEnd() && source_->firstPassAnalysis();
        return hasValues ? setError(errors::fieldHasNoSlot, errors::none, field.getName()) : errors::none;
    }
    if (!value) value = holder.layout().nulls().otherReplacement(field.valueType());
    return errors::none;
}

// Only database fields, SQL expressions and formulas need a slot. Other kinds count as present,
// and so does any field while there is no source to ask.
bool RecordCursor::hasField(const RDFieldDefinition& field) const {
    const FieldKind kind = field.getKind();
    const bool isOfRecords =
        kind == FieldKind::database || kind == FieldKind::sqlExpression || kind == FieldKind::formula;
    return !isOfRecords || !source_ || source_->recordHolder().layout().find(field);
}

// Returns 0 for fields that aren't parameters and for parameters without values.
std::uint64_t RecordCursor::versionOfValues(const RDFieldDefinition& field) const {
    const DSPromptingVarValue* given =
        source_ && field.getKind() == FieldKind::parameter ? valuesOfParameter(*source_, field) : nullptr;
    return given && given->getValueCount() > 0 ? given->version() : 0;
}

// Returns all values of a parameter, or the single value of another field. `values` stays empty
// for null, and `rangeFlags` is filled only for parameters that have values.
ErrorNumber RecordCursor::getValues(RecordPlace place, const RDFieldDefinition& field,
                                    std::vector<const void*>& values, std::vector<BYTE>& rangeFlags) {
    values.clear();
    rangeFlags.clear();
    const DSPromptingVarValue* given =
        source_ && field.getKind() == FieldKind::parameter ? valuesOfParameter(*source_, field) : nullptr;
    if (given && given->getValueCount() > 0) {
        for (std::size_t index = 0; index < given->getValueCount(); ++index) {
            const void* value = given->getValueDataAt(index);
            // Drops null among single values but keeps it among ranges, so that the values after
            // it don't move to other positions.
            if (value || given->holdsRanges()) values.push_back(value);
        }
        rangeFlags = given->rangeFlags();
        return errors::none;
    }
    const void* value = nullptr;
    if (ErrorNumber error = getValue(place, field, value)) return error;
    if (value) values.push_back(value);
    return errors::none;
}

// Reads the value first, to report errors and to leave `bytes` empty for null. The bytes
// themselves come from the record's memo values, and the span doesn't own them.
ErrorNumber RecordCursor::getBlob(const RDFieldDefinition& field, std::span<const BYTE>& bytes) {
    bytes = {};
    const void* value = nullptr;
    if (ErrorNumber error = getValue(RecordPlace::current, field, value)) return error;
    const FieldSlot* slot = value && currentRecord() ? currentRecord()->layout().find(field) : nullptr;
    if (slot && slot->isMemoOrBlob()) bytes = currentRecord()->memoValues()[slot->index].bytes();
    return errors::none;
}

// `same` is true only if both values could be read and are equal. For the first record, or after
// an error, it is false.
ErrorNumber RecordCursor::isSameAsPrevious(const RDFieldDefinition& field, bool& same) {
    same = false;
    if (!hasPreviousRecord()) return errors::none;
    const void* current = nullptr;
    const void* previous = nullptr;
    ErrorNumber error = getValue(RecordPlace::current, field, current);
    if (!error) error = getValue(RecordPlace::previous, field, previous);
    if (error) return setError(comparingFailed, error);
    same = compareFieldValues(current, previous, field.recordValueType(),
                              source_->reportContext().getStringCompare()) == 0;
    return errors::none;
}

void RecordCursor::noteShown(const RDSection& section) {
    if (section.code().kind != AreaPairKind::details) return;
    const std::size_t index = section.code().sectionIndex;
    // Sections are noted by index, and the gaps are filled with empty entries: noting section 3
    // when there is one entry makes four.
    if (index >= shown_.size()) shown_.resize(index + 1);
    shown_[index].isCurrent = true;
}

bool RecordCursor::hasShown(const RDSection* section) const noexcept {
    return section && section->code().kind == AreaPairKind::details &&
           section->code().sectionIndex < shown_.size() && shown_[section->code().sectionIndex].last;
}

ErrorNumber RecordCursor::isSameAsShown(const RDFieldDefinition& field, const RDSection* section,
                                        bool& same) {
    same = false;
    // Treats running totals as changed, because their earlier values aren't known, and a repeated value is
    // better than a missing one.
    if (!hasShown(section) || field.getKind() == FieldKind::runningTotal) return errors::none;
    // Puts the record with which the section was last shown in the place of the previous one, so
    // that `isSameAsPrevious` can do the comparison. Nothing may return before `records_[0]` is
    // restored, or later reads of the previous record would get the wrong one.
    const Record previous = std::exchange(records_[0], shown_[section->code().sectionIndex].last);
    const ErrorNumber error = isSameAsPrevious(field, same);
    records_[0] = previous;
    return error;
}

// Tells whether the amount from `origin` may be shown here. If it is first noted at record counter
// 4 in copy 1, it gets true again for that pair, but false at counter 5 or in copy 2. The pointer
// only identifies the amount and is never read through.
bool RecordCursor::noteAmount(const void* origin) {
    const auto known = std::ranges::find(amounts_, origin, &ShownAmount::place);
    // Returns true again for the first amount, because its section may be laid out several times for the same
    // record and copy.
    if (known != amounts_.end())
        return known->recordCounter == recordCounter_ && known->copy == pageFlags.copy;
    amounts_.push_back({origin, recordCounter_, pageFlags.copy});
    return true;
}

// --- Values that are computed while printing

void RecordCursor::setSpecialVariableValue(QVSpecialVarType type, DWORD value,
                                           DSRecordValueCache& record) const {
    const DSDataSource& holder = source_->recordHolder();
    const FieldSlot* slot = holder.plan().specialSlot(type);
    // The slot belongs to the holder's present layout. A record with another layout is left alone,
    // because the slot's position would be wrong in it.
    if (slot && &record.layout() == &holder.layout()) record.storeFieldValue(*slot, &value);
}

void RecordCursor::setPageNumber(DWORD page) {
    if (source_ && currentRecord())
        setSpecialVariableValue(QVSpecialVarType::pageNumber, page, *currentRecord());
}

// Sets both the total and the combined text. For page 3 with a count of 12, the total is 12 and
// the text gets both numbers; without a count, the total is 3 and the text gets only the page.
ErrorNumber RecordCursor::setPageCount(std::optional<DWORD> count, DWORD page) {
    DSRecordValueCache* record = currentRecord();
    if (!source_ || !record || &record->layout() != &source_->recordHolder().layout()) return errors::none;
    // Uses this page as the last one until the count is known.
    setSpecialVariableValue(QVSpecialVarType::totalPageCount, count.value_or(page), *record);
    const FieldSlot* slot = source_->recordHolder().plan().specialSlot(QVSpecialVarType::pageNofM);
    // Reports that don't use the combined text have no slot for it, so no message is loaded.
    if (!slot) return errors::none;
    CString text;
    if (!(count ? loadFormattedMessage(text, pageOfPagesText, page, *count)
                : loadFormattedMessage(text, pageAloneText, page))) {
        return setError(pageCountFailed);
    }
    record->storeFieldValue(*slot, text.c_str());
    return errors::none;
}

// Does nothing if there is no analysis or record, or if the section has no print-time formulas.
ErrorNumber RecordCursor::evaluateDependentFormulas(const RDSection& section) {
    FirstPassAnalysisObject* analysis = source_ ? source_->firstPassAnalysis() : nullptr;
    if (!analysis || !currentRecord() || !analysis->hasPrintTimeFormulas(section)) return errors::none;
    // Fails if the report has changed since the record was read.
    if (analysis->layout() != &currentRecord()->layout()) return setError(valueFailed, errors::notSupported);
    return analysis->evaluatePrintTimeFormulas(section, *this, *currentRecord());
}

ErrorNumber RecordCursor::restoreFormulaVariables(const FLFormulaVariableSet* variables) {
    return source_ ? source_->recordHolder().restoreFormulaVariables(variables) : errors::none;
}

// Needs a source, unlike `restoreFormulaVariables`, which simply has nothing to do without one.
// `snapshot` is emptied first, so that it never keeps an earlier set after a failure.
ErrorNumber RecordCursor::snapshotFormulaVariables(FLFormulaVariableSet::Mode mode,
                                                   CountedPtr<FLFormulaVariableSet>& snapshot) {
    snapshot.reset();
    return source_ ? source_->recordHolder().snapshotFormulaVariables(mode, snapshot)
                   : setError(errors::notSupported);
}

std::shared_ptr<const DSRecordSnapshot> RecordCursor::takeRecordSnapshot() const {
    CountedPtr<DSRecordSnapshot> taken = currentRecord() ? currentRecord()->takeSnapshot() : nullptr;
    if (!taken) return nullptr;
    // Hands the reference held by `taken` to the shared pointer. The deleter releases that
    // reference instead of deleting the object, because the snapshot counts its own references.
    return {taken.detach(), [](const DSRecordSnapshot* snapshot) { snapshot->release(); }};
}

void RecordCursor::restoreRecordSnapshot(const DSRecordSnapshot& snapshot) {
    if (currentRecord()) currentRecord()->restoreSnapshot(snapshot);
}

// --- Subreports

ErrorNumber RecordCursor::bindSubreportLinks(const RDPromptingVarLinkObject& links,
                                             DSDataSourceParameters& parameters) {
    // Sets one parameter for each link and stops at the first error. Parameters that were set
    // before it keep their new values.
    for (const auto& link : links.links()) {
        RDPromptingVarFieldDefinition* parameter = link->parameterField();
        RDFieldDefinition* field = link->mainField();
        if (!source_ || !parameter || !field) return setError(sourceErrors::subreportSource);

        link->adaptParameter();
        auto values = std::make_unique<DSPromptingVarValue>();
        // A link from a parameter passes on all its values, so the type check and the reading of a
        // record value apply only to other fields. If nothing was given, the linked parameter is
        // set without values.
        if (field->getKind() == FieldKind::parameter) {
            if (const DSPromptingVarValue* given = valuesOfParameter(*source_, *field))
                values->copyValuesFrom(*given);
            values->setParameterField(parameter);
        } else {
            const ValueType type = field->recordValueType();
            const bool isNumber = isNumericType(type);
            // Any numeric type can be linked to any other, because numbers are passed as doubles.
            // Other types must agree in their plain type.
            if (isNumber ? !isNumericType(parameter->valueType())
                         : plainType(type) != plainType(parameter->valueType())) {
                return setError(
                    sourceErrors::subreportSource,
                    setError(errors::notSupported, errors::none,
                             u"The parameter " + parameter->getFormulaForm() + u" has another type than " +
                                 field->getFormulaForm() + u", to which it is linked."));
            }
            const void* value = nullptr;
            if (ErrorNumber error = getValue(RecordPlace::current, *field, value)) {
                return setError(sourceErrors::subreportSource, error);
            }
            // Null becomes 0 here only for the check below; the parameter still gets null.
            const double number = isNumber && value ? fieldValueToDouble(type, value) : 0;
            // A double holds whole numbers exactly only up to 2^53: 9007199254740993 becomes
            // 9007199254740992. For a number that may stand for several keys, `checkLongKeys`
            // decides whether the link fails.
            if (ErrorNumber error = standsForSeveral(number) ? checkLongKeys(*field) : errors::none)
                return setError(sourceErrors::subreportSource, error);
            values->setParameterField(parameter);
            values->setSingleValue(isNumber && value ? &number : value);
        }
        parameters.setValue(std::move(values));
    }
    return errors::none;
}

}  // namespace varnock
