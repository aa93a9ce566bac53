#include "totals/summaries/summary_values.h"

#include <cassert>
#include <cmath>
#include <limits>

#include "database/definition/long_keys.h"
#include "fields/definitions/summary_field.h"
#include "foundation/errors/error_chain.h"
#include "platform/base/decimal_sum.h"
#include "platform/base/exact_number.h"
#include "rows/buffers/record_value_buffer.h"
#include "totals/summaries/summary.h"

namespace varnock {

// The state of one summary. Sums, counts, averages, and the largest and smallest numbers don't need
// `summary`.
struct SummarySlot {
    enum class State : BYTE { empty, accumulating, frozen };

    // For a maximum or minimum, `total.number` is the largest or smallest number so far. After `freeze`, its
    // bytes are the result, in the type of the summary field, unless the result is a text.
    DecimalSum total;
    DWORD count = 0;  // the number of values of an average
    State state = State::empty;
    bool mayBeLong = false;  // whether `checkLongKeys` has accepted the field's numbers of 16 or more digits
    // Null after `freeze`, unless the result is a text.
    std::unique_ptr<DSSummary> summary;
};

namespace {

constexpr double engineOne = 100;
constexpr double maxCount = std::numeric_limits<LONG>::max() * engineOne;

bool isKeptInSlot(const DSSummaryInfo& info) {
    using enum QVSummaryType;
    const QVSummaryType operation = info.operation();
    return operation == sum || operation == count || operation == average ||
           ((operation == maximum || operation == minimum) && isNumericType(info.valueType()));
}

std::unique_ptr<DSSummary> makeAccumulator(const DSSummaryInfo& info) {
    using enum QVSummaryType;
    // Has no default case, so that the compiler warns if a new operation is missing.
    switch (info.operation()) {
        case maximum:
        case minimum:
            return makeExtremeSummary();
        case distinctCount:
        case median:
        case percentile:
        case nthLargest:
        case nthSmallest:
        case mode:
        case nthMostFrequent:
            return makeValueListSummary(info);
        case sum:
        case average:
        case count:
        case sampleVariance:
        case sampleStandardDeviation:
        case populationVariance:
        case populationStandardDeviation:
        case correlation:
        case covariance:
        case weightedAverage:
            break;
    }
    return makeStatisticsSummary(info);
}

// Adds one value or the result of another slot. Sums, counts and averages add `total`, which may be a
// `DecimalSum`; a maximum or minimum is compared with `number`.
void includeNumber(SummarySlot& slot, QVSummaryType operation, double number, const auto& total,
                   DWORD count) {
    double& extreme = slot.total.number;
    if (operation == QVSummaryType::maximum) {
        if (number > extreme || std::isnan(extreme) || slot.state == SummarySlot::State::empty)
            extreme = number;
    } else if (operation == QVSummaryType::minimum) {
        if (number < extreme || std::isnan(number) || slot.state == SummarySlot::State::empty)
            extreme = number;
    } else {
        slot.total.add(total);
    }
    slot.count += count;
    slot.state = SummarySlot::State::accumulating;
}

bool hasWholeResult(const DSSummaryInfo& info) {
    return isIntegerType(info.resultType());
}

// Ignores the error for a field that the records don't have, which then adds no values.
ErrorNumber unlessUnplaced(ErrorNumber error) {
    return error == errors::fieldHasNoSlot ? errors::none : error;
}

}  // namespace

DSSummaryValues::DSSummaryValues() noexcept = default;
DSSummaryValues::DSSummaryValues(DSSummaryValues&&) noexcept = default;
DSSummaryValues& DSSummaryValues::operator=(DSSummaryValues&&) noexcept = default;
DSSummaryValues::~DSSummaryValues() = default;

DSSummaryValues::DSSummaryValues(const DSSummaryInfoList* list) {
    bind(list);
}

DSSummaryValues::DSSummaryValues(const DSSummaryValues& other) {
    *this = other;
}

DSSummaryValues& DSSummaryValues::operator=(const DSSummaryValues& other) {
    if (this == &other) return *this;
    bind(other.infos());
    for (WORD i = 0; i < size(); ++i) {
        const SummarySlot& slot = other.slots_[i];
        slots_[i] = {slot.total, slot.count, slot.state, slot.mayBeLong,
                     slot.summary ? slot.summary->clone() : nullptr};
    }
    return *this;
}

void DSSummaryValues::bind(const DSSummaryInfoList* list) {
    if (list == infos_.get()) {
        for (WORD i = 0; i < size(); ++i) resetSummary(i);
        return;
    }
    slots_ = list && !list->empty() ? std::make_unique<SummarySlot[]>(list->size()) : nullptr;
    infos_ = list;
}

// --- Accumulating

ErrorNumber DSSummaryValues::addValue(WORD index, DSRecordValueBuffer& record, bool onRequest) {
    const DSSummaryInfo& info = (*infos_)[index];
    const RDFieldDefinition* field = info.summarizedField();
    if (!field || (info.onRequestOnly && !onRequest) || info.keeperIndex() != index) return errors::none;

    const void* value = nullptr;
    ValueType type = info.valueType();
    if (info.sourceKind == SummarySource::preSummarised) {
        const FieldSlot* slot = info.summaryField() ? record.layout().find(*info.summaryField()) : nullptr;
        if (!slot || !slot->fromDatabase) return setError(errors::fieldHasNoSlot);
        type = slot->fromDatabase->type;
        if (ErrorNumber error = record.getValue(*slot->fromDatabase, value)) return error;
    } else if (ErrorNumber error = record.getValue(*field, value)) {
        return unlessUnplaced(error);
    }
    if (!value) {
        startCount(index);
        return errors::none;
    }

    const void* secondValue = nullptr;
    if (info.secondField()) {
        if (ErrorNumber error = record.getValue(*info.secondField(), secondValue))
            return unlessUnplaced(error);
        if (!secondValue) return errors::none;
    }
    return addTypedValue(index, type, value, secondValue);
}

// Starts a count at 0, so that it isn't null if there are only nulls. Also creates the list of values for a
// median, for example, because a distinct count may use the same list (`keeperIndex`).
void DSSummaryValues::startCount(WORD index) {
    const DSSummaryInfo& info = (*infos_)[index];
    SummarySlot& slot = slots_[index];
    const bool countsAll = info.countsAllValues();
    if (slot.state != SummarySlot::State::empty || !(countsAll || isCount(info.operation()))) return;
    if (countsAll) slot.summary = makeAccumulator(info);
    slot.state = SummarySlot::State::accumulating;
}

ErrorNumber DSSummaryValues::addTypedValue(WORD index, ValueType type, const void* value,
                                           const void* secondValue) {
    const DSSummaryInfo& info = (*infos_)[index];
    SummarySlot& slot = slots_[index];
    if (info.restartsSummaries()) resetSummary(index);
    const bool countsOne =
        info.operation() == QVSummaryType::count && info.sourceKind != SummarySource::preSummarised;
    const double number = countsOne ? engineOne : fieldValueToDouble(type, value);
    if (isKeptInSlot(info)) {
        includeNumber(slot, info.operation(), number, number, 1);
        return errors::none;
    }
    const bool fits = isNumericType(info.valueType()) ? isNumericType(type) : type == info.valueType();
    if (!fits || isBlobOrGraphicType(type)) return setError(errors::notSupported);
    if (!slot.mayBeLong && info.tellsValuesApart() && standsForSeveral(number)) {
        if (ErrorNumber error = checkLongKeys(*info.summarizedField())) return error;
        slot.mayBeLong = true;
    }
    if (!slot.summary) {
        slot.summary = makeAccumulator(info);
        slot.state = SummarySlot::State::accumulating;
    }
    slot.summary->addValue(info, isNumericType(type) ? &number : value,
                           secondValue ? fieldValueToDouble(info.secondType(), secondValue) : 0);
    return errors::none;
}

ErrorNumber DSSummaryValues::addValues(DSRecordValueBuffer& record, std::span<const WORD> indexes,
                                       bool onRequest) {
    for (const WORD index : indexes) {
        if (ErrorNumber error = addValue(index, record, onRequest)) return error;
    }
    return errors::none;
}

void DSSummaryValues::mergeSet(const DSSummaryValues& other) {
    for (WORD i = 0; i < other.size(); ++i) mergeSlot(i, other, i);
}

void DSSummaryValues::mergeSlot(WORD index, const DSSummaryValues& other, WORD otherIndex) {
    const DSSummaryInfo& info = (*infos_)[index];
    assert(info.computation() == (*other.infos_)[otherIndex].computation());
    const SummarySlot& more = other.slots_[(*other.infos_)[otherIndex].keeperIndex()];
    SummarySlot& slot = slots_[index];
    if (info.keeperIndex() != index || more.state != SummarySlot::State::accumulating) return;
    if (!more.summary) {
        includeNumber(slot, info.operation(), more.total.number, more.total, more.count);
    } else if (slot.summary) {
        slot.summary->merge(info, *more.summary);
    } else {
        slot.summary = more.summary->clone();
        slot.state = SummarySlot::State::accumulating;
    }
}

void DSSummaryValues::resetSummary(WORD index) {
    slots_[index] = {};
}

ErrorNumber DSSummaryValues::freeze() {
    // Starts with the last summary: its result may come from values that an earlier one has collected, and
    // that are deleted when the earlier one is frozen.
    for (WORD i = size(); i-- > 0;) {
        const DSSummaryInfo& info = (*infos_)[i];
        if (slots_[info.keeperIndex()].state != SummarySlot::State::accumulating) continue;
        if (hasWholeResult(info) && std::fabs(slots_[i].total.number) > maxCount)
            return setError(errors::notSupported);
        Scratch scratch;
        setValue(i, getResult(i, scratch));
    }
    return errors::none;
}

// --- Results

const void* DSSummaryValues::getWorkingResult(WORD index, Scratch& scratch) const {
    const DSSummaryInfo& info = (*infos_)[index];
    const SummarySlot& slot = slots_[info.keeperIndex()];
    if (slot.state != SummarySlot::State::accumulating) return nullptr;
    if (slot.summary) return slot.summary->getResult(info, scratch);
    scratch = slot.total.value();
    if (info.operation() == QVSummaryType::average) scratch /= slot.count;
    return &scratch;
}

const void* DSSummaryValues::getResult(WORD index, Scratch& scratch) const {
    if (slots_[index].state == SummarySlot::State::frozen) return getValueSlotAt(index);
    const void* result = getWorkingResult(index, scratch);
    // Returns null for NaN, which infinite values can cause. Dates, times and booleans in `scratch` aren't
    // floating-point numbers, so their bytes could look like NaN.
    const bool isNumber = result == &scratch && isNumericType((*infos_)[index].resultType());
    if (isNumber && std::isnan(scratch)) return nullptr;
    if (!result || !hasWholeResult((*infos_)[index])) return result;
    const auto whole = static_cast<LONG>(std::fabs(scratch) <= maxCount ? scratch / engineOne : 0);
    return std::memcpy(&scratch, &whole, sizeof whole);
}

std::optional<double> DSSummaryValues::getResultAsDouble(WORD index) const {
    const DSSummaryInfo& info = (*infos_)[index];
    Scratch scratch;
    const bool addsUp = info.operation() == QVSummaryType::sum || isCount(info.operation());
    const void* result = addsUp ? getResult(index, scratch) : nullptr;
    return result ? std::optional(fieldValueToDouble(info.resultType(), result)) : std::nullopt;
}

// --- Frozen sets

const void* DSSummaryValues::getValueSlotAt(WORD index) const {
    const SummarySlot& slot = slots_[index];
    assert(slot.state != SummarySlot::State::accumulating);
    if (slot.state != SummarySlot::State::frozen) return nullptr;
    Scratch unused;
    return slot.summary ? slot.summary->getResult((*infos_)[index], unused) : &slot.total.number;
}

void DSSummaryValues::setValue(WORD index, const void* value) {
    const DSSummaryInfo& info = (*infos_)[index];
    // Makes a new slot first, because `value` may be in the slot that is replaced.
    SummarySlot result;
    if (value) result.state = SummarySlot::State::frozen;
    if (value && isStringOrMemoValueType(info.resultType())) {
        result.summary = makeExtremeSummary();
        result.summary->addValue(info, value, 0);
    } else if (value) {
        std::memcpy(&result.total.number, value, storedLength(info.resultType()));
    }
    slots_[index] = std::move(result);
}

void DSSummaryValues::computePercentage(WORD index, const DSSummaryValues& whole, WORD wholeIndex) {
    const void* part = getValueSlotAt(index);
    const void* all = whole.getValueSlotAt(wholeIndex);
    if (!part) return;
    const double own = fieldValueToDouble((*infos_)[index].resultType(), part);
    const double base = all ? fieldValueToDouble((*whole.infos_)[wholeIndex].resultType(), all) : 0;
    const double percentage = base != 0 ? own / base * 100 * engineOne : 0;
    setValue(index, base != 0 || own == 0 ? &percentage : nullptr);
}

// --- Running totals

void DSGroupSummaryPair::build(const DSSummaryInfoList& list) {
    values.bind(&list);
    const CountedPtr<DSSummaryInfoList> percentages = DSSummaryInfoList::create();
    for (const DSSummaryInfo& info : list) {
        if (info.isPercentage()) percentages->add(info);
    }
    baseValues.bind(percentages->empty() ? nullptr : percentages.get());
}

void DSGroupSummaryPair::resetSummary(WORD index) {
    values.resetSummary(index);
    const RDFieldDefinition* field = values.getSummaryField(index);
    if (const std::optional<WORD> base = field ? baseValues.findSummaryIndex(*field) : std::nullopt) {
        baseValues.resetSummary(*base);
    }
}

ErrorNumber DSGroupSummaryPair::getResult(WORD index, DSSummaryValues::Scratch& scratch,
                                          const void*& result) const {
    result = values.getResult(index, scratch);
    const RDFieldDefinition* field = values.getSummaryField(index);
    const std::optional<WORD> base = field ? baseValues.findSummaryIndex(*field) : std::nullopt;
    if (!base || !result) return errors::none;
    const double own = fieldValueToDouble(ValueType::number, std::exchange(result, nullptr));
    const void* all = baseValues.getResult(*base, scratch);
    if (!all) return setError(errors::notSupported);
    const double whole = fieldValueToDouble(ValueType::number, all);
    if (whole == 0) return errors::none;
    scratch = own / whole * 100 * engineOne;
    result = &scratch;
    return errors::none;
}

}  // namespace varnock
