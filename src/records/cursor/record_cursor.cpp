// The movements of a cursor. It reuses its three record buffers, so that a step allocates no memory.
#include "records/cursor/record_cursor.h"

#include <algorithm>

#include "foundation/errors/error_chain.h"
#include "model/report/report_definition.h"
#include "platform/memory/reused_memory.h"
#include "records/cursor/running_totals.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source.h"

namespace varnock {

namespace {

constexpr ErrorNumber seekFailed{29890};
constexpr ErrorNumber nextFailed{29891};

ReadPosition::Entry entryOfRecord(const DSRecordValueCache* record) {
    if (!record) return {};
    return {static_cast<LONG>(record->recordNumber), record->marks};
}

}  // namespace

CountedPtr<RecordCursor> RecordCursor::create(DSDataSourceBase& source) {
    CountedPtr<RecordCursor> cursor(new RecordCursor(source));
    cursor->endsWithLastReference_ = true;
    return cursor;
}

RecordCursor::RecordCursor(DSDataSourceBase& source) : source_(&source) {
    source.addDependant(this);
}

RecordCursor::~RecordCursor() = default;

void RecordCursor::release() {
    if (--references_ == 0 && endsWithLastReference_) delete this;
}

void RecordCursor::update(CZObject*, DWORD hint1, WordParam) {
    if (hint1 != hint::deleted) return;
    source_ = nullptr;
    for (ShownRecord& shown : shown_) {
        if (shown.last) shown.last->setSupplier(nullptr);
    }
    forgetShown();
    for (Record& record : records_) {
        if (record) record->setSupplier(nullptr);
        record.reset();
    }
}

// --- Moving

// Returns an empty buffer for the record at `place`. Reuses the existing one, unless it is shared.
DSRecordValueCache& RecordCursor::renew(RecordPlace place) {
    Record& record = records_[static_cast<std::size_t>(place)];
    if (record && !record->isShared()) {
        record->releaseRecord();
    } else {
        record = new DSRecordValueCache;
    }
    source_->recordHolder().adoptRecord(*record);
    return *record;
}

void RecordCursor::setCurrentRecord(DSRecordValueCache* record) {
    records_[static_cast<std::size_t>(RecordPlace::current)] = record;
}

ErrorNumber RecordCursor::seek(const ReadPosition& position, DSStatusSink* sink, SkipLevel skip) {
    if (!source_) return setError(seekFailed, errors::notSupported);
    forgetShown();
    const ErrorNumber error = guarded([&] { return moveTo(position, sink, skip); });
    if (!error) return errors::none;
    records_ = {};
    return setError(seekFailed, error);
}

ErrorNumber RecordCursor::seekAndRestore(const ReadPosition& position, const FLFormulaVariableSet* variables,
                                         DSStatusSink* sink, SkipLevel skip) {
    if (ErrorNumber error = seek(position, sink, skip)) return error;
    const ErrorNumber error = restoreFormulaVariables(variables);
    return error ? setError(seekFailed, error) : errors::none;
}

// Reads a record that a cursor has visited before, so that it needn't pass the selections again. Restores the
// marks for the groups that begin or end with it.
ErrorNumber RecordCursor::fetchKnown(RecordPlace place, const ReadPosition::Entry& entry,
                                     DSStatusSink* sink) {
    const Record record = &renew(place);
    if (ErrorNumber error = source_->fetchRecord({.record = static_cast<DWORD>(entry.record)}, *record, sink))
        return error;
    record->marks = entry.marks;
    return source_ ? errors::none : errors::notSupported;
}

ErrorNumber RecordCursor::moveTo(const ReadPosition& position, DSStatusSink* sink, SkipLevel skip) {
    using enum QVSpecialVarType;
    recordCounter_ = position.recordCounter;
    groupCounter_ = position.groupCounter;
    nextHasKeptValues_ = false;
    if (position.previous.record < 0) {
        records_[static_cast<std::size_t>(RecordPlace::previous)].reset();
    } else {
        if (ErrorNumber error = fetchKnown(RecordPlace::previous, position.previous, sink)) return error;
        setSpecialVariableValue(recordNumber, recordCounter_, *recordAt(RecordPlace::previous));
    }

    const bool isStart = position.current.record < 0;
    if (isStart) {
        const Record first = &renew(RecordPlace::current);
        if (ErrorNumber error = source_->fetchRecord({.applyGroupSelection = true}, *first, sink))
            return error;
        if (!source_) return errors::notSupported;
    } else if (ErrorNumber error = fetchKnown(RecordPlace::current, position.current, sink)) {
        return error;
    }
    setSpecialVariableValue(recordNumber, recordCounter_ + 1, *currentRecord());
    setSpecialVariableValue(groupNumber, groupCounter_ + 1, *currentRecord());

    if (isAtEnd()) {
        records_[static_cast<std::size_t>(RecordPlace::next)].reset();
        return errors::none;
    }
    if (position.next.record < 0) return fetchNext(sink, isStart ? skip : SkipLevel());
    if (ErrorNumber error = fetchKnown(RecordPlace::next, position.next, sink)) return error;
    recordAt(RecordPlace::next)->skipped = position.next.record > position.current.record + 1;
    return errors::none;
}

ErrorNumber RecordCursor::next(DSStatusSink* sink, SkipLevel skip) {
    const ErrorNumber error = guarded([&] { return moveOn(sink, skip); });
    return error ? setError(nextFailed, error) : errors::none;
}

ErrorNumber RecordCursor::moveOn(DSStatusSink* sink, SkipLevel skip) {
    if (!source_ || !recordAt(RecordPlace::next)) return errors::none;
    records_[0].swap(records_[1]);
    records_[1].swap(records_[2]);
    for (ShownRecord& shown : shown_) {
        if (std::exchange(shown.isCurrent, false)) shown.last = records_[0];
    }
    ++recordCounter_;
    nextHasKeptValues_ = false;

    DSRecordValueCache& current = *currentRecord();
    if (current.isAtEnd()) {
        records_[static_cast<std::size_t>(RecordPlace::next)].reset();
        return errors::none;
    }
    current.copyFrom(*recordAt(RecordPlace::previous), true);
    // Clears the names and totals of all groups, because any group may have changed among the skipped
    // records.
    if (current.skipped) current.clearLevelValues(1);
    if (current.marks.beginsGroup) ++groupCounter_;
    setSpecialVariableValue(QVSpecialVarType::groupNumber, groupCounter_ + 1, current);

    if (const SkipLevel own = getSkipLevel()) skip = std::min(*own, skip.value_or(*own));
    // Counts the skipped records too.
    if (skip) recordCounter_ = current.recordNumber;
    setSpecialVariableValue(QVSpecialVarType::recordNumber, recordCounter_ + 1, current);
    if (ErrorNumber error = fetchNext(sink, skip)) return error;
    return runningTotals_ ? addToRunningTotals() : errors::none;
}

ErrorNumber RecordCursor::fetchNext(DSStatusSink* sink, SkipLevel skip) {
    const Record current = currentRecord();
    const GroupMarks& marks = current->marks;
    DWORD number = current->recordNumber + 1;
    bool skips = false;
    if (skip && marks.beginsGroup && marks.beginLevel <= *skip &&
        (!marks.endsGroup || marks.endLevel > *skip)) {
        const DWORD inHolder = source_->mapRecordNumber(current->recordNumber);
        if (ErrorNumber error = source_->recordHolder().completeGroup(*skip, inHolder, sink)) return error;
        if (!source_) return errors::notSupported;
        const DWORD last = getLastRecordOfGroup(current->recordNumber, *skip);
        const RecordPlan& plan = source_->recordHolder().plan();
        if (last > number && plan.groupSelection.empty() && plan.fetchSelection.empty()) {
            number = last;
            skips = true;
        } else if (last > number) {
            // Finds the last record of the group that the selections keep, if there is one.
            const Record lastKept = &renew(RecordPlace::next);
            const RecordRequest request{
                .record = last, .applyGroupSelection = true, .forward = false, .bound = number};
            if (ErrorNumber error = source_->fetchRecord(request, *lastKept, sink)) return error;
            if (!source_) return errors::notSupported;
            skips = !lastKept->isAtEnd() && lastKept->recordNumber > number;
            number = lastKept->isAtEnd() ? last + 1 : lastKept->recordNumber;
        }
    }

    const Record following = &renew(RecordPlace::next);
    // Copies the current record's totals to the next record, because the group selection needs them there,
    // and most are the same.
    if (!skips && !source_->recordHolder().plan().groupSelection.empty())
        following->copyFrom(*current, false);
    if (ErrorNumber error =
            source_->fetchRecord({.record = number, .applyGroupSelection = true}, *following, sink)) {
        return error;
    }
    // Reading lets the host process messages, which may delete the source.
    if (!source_) return errors::notSupported;
    following->skipped = skips;
    markEndOfCurrent();
    if (skips && !following->isAtEnd() && marks.endsGroup) following->markGroupBegin(marks.endLevel);
    return errors::none;
}

// Sets the current record's `marks.endLevel`, the outermost level whose group ends with it, which the
// totaller can't always tell: a group may be incomplete yet, and an outer group also ends if the selection
// rejects all groups that follow inside it.
void RecordCursor::markEndOfCurrent() {
    GroupMarks& marks = currentRecord()->marks;
    const DSRecordValueCache& following = *recordAt(RecordPlace::next);
    if (following.isAtEnd()) {
        marks.endLevel =
            source_->reportContext().report().showAllHeadersOnDrillDown() ? 0 : source_->getDrillDownLevel();
    } else if (following.marks.beginsGroup) {
        marks.endLevel = marks.endsGroup ? std::min(marks.endLevel, following.marks.beginLevel)
                                         : following.marks.beginLevel;
    } else {
        return;
    }
    marks.endsGroup = true;
}

ReadPosition RecordCursor::getPosition() const {
    return {entryOfRecord(recordAt(RecordPlace::previous)), entryOfRecord(currentRecord()),
            entryOfRecord(recordAt(RecordPlace::next)), recordCounter_, groupCounter_};
}

// --- The current record

bool RecordCursor::isAtEnd() const noexcept {
    return !currentRecord() || currentRecord()->isAtEnd();
}

bool RecordCursor::hasNoRecords() const noexcept {
    return isAtEnd() && (getCurrentRecordNumber() == 0 || !recordAt(RecordPlace::previous));
}

bool RecordCursor::selectsRecords() const {
    return source_ && source_->getSelectedRecordCount() > 0;
}

ErrorNumber RecordCursor::showsDetails(bool& shows) {
    FirstPassAnalysisObject* const analysis = isAtEnd() && source_ ? source_->firstPassAnalysis() : nullptr;
    shows = !analysis || !analysis->readsRecords();
    if (!shows || !analysis) return errors::none;
    Conditions selection;
    selection.add(analysis->context().getRecordSelectionFormula());
    return selection.evaluate(*this, shows);
}

DWORD RecordCursor::getCurrentRecordNumber() const noexcept {
    return currentRecord() ? currentRecord()->recordNumber : 0;
}

bool RecordCursor::startsGroups() const noexcept {
    return currentRecord() && currentRecord()->marks.beginsGroup;
}

WORD RecordCursor::startLevel() const noexcept {
    return currentRecord() ? currentRecord()->marks.beginLevel : 0;
}

bool RecordCursor::endsGroups() const noexcept {
    return currentRecord() && currentRecord()->marks.endsGroup;
}

WORD RecordCursor::endLevel() const noexcept {
    return currentRecord() ? currentRecord()->marks.endLevel : 0;
}

void RecordCursor::markGroupBoundaries() {
    if (currentRecord()) currentRecord()->marks.beginsGroup = currentRecord()->marks.endsGroup = true;
}

SkipLevel RecordCursor::getSkipLevel() const noexcept {
    if (!currentRecord() || currentRecord()->skipLevel < 0) return {};
    return static_cast<WORD>(currentRecord()->skipLevel);
}

WORD RecordCursor::getHierarchyDepth(WORD level) const {
    std::optional<TotallerGroup> group;
    if (!source_ || isAtEnd() || source_->getGroupAt(level, getCurrentRecordNumber(), group) || !group)
        return 0;
    return static_cast<WORD>(std::min<DWORD>(group->hierarchyLevel(), 0xFFFF));
}

DWORD RecordCursor::getLastRecordOfGroup(DWORD record, WORD level) const {
    std::optional<TotallerGroup> group;
    if (!source_ || source_->getGroupAt(level, record, group) || !group) return record;
    const DWORD last = group->firstRecord() + group->recordCount() - 1 - source_->getRecordOffset();
    // Limits the result to the drill-down's records, because the group may contain the drill-down.
    return source_->getKind() == DSDataSourceBase::Kind::drillDown
               ? std::min(last, source_->getSavedRecordCount() - 1)
               : last;
}

// --- Running totals

bool RecordCursor::reportHasRunningTotals() const {
    const DSSummaryInfoList* list =
        source_ ? source_->getDataSourceManager().getSummaryInfoList(*source_) : nullptr;
    return list && !list->empty();
}

ErrorNumber RecordCursor::startRunningTotals() {
    runningTotals_.reset();
    if (!reportHasRunningTotals()) return errors::none;
    runningTotals_ =
        std::make_shared<DSGroupSummaries>(*source_->getDataSourceManager().getSummaryInfoList(*source_));
    return isAtEnd() ? errors::none : addToRunningTotals();
}

void RecordCursor::setRunningTotals(std::shared_ptr<const DSGroupSummaries> totals) {
    runningTotals_ = std::move(totals);
    if (runningTotals_ && currentRecord()) runningTotals_->restoreWatchedValues(*currentRecord());
}

ErrorNumber RecordCursor::addToRunningTotals() {
    // Copies the totals if they are shared, so that the other owners keep them unchanged.
    if (runningTotals_.use_count() > 1) {
        using Allocator = ReusedAllocator<DSGroupSummaries, 200>;
        runningTotals_ = std::allocate_shared<DSGroupSummaries>(Allocator(), *runningTotals_);
    }
    const ErrorNumber error = const_cast<DSGroupSummaries&>(*runningTotals_).addRecord(*this);
    // Clears formula values that a condition may have used, because they were computed from the totals
    // without this record.
    if (currentRecord()) currentRecord()->clearOnDemandValues();
    return error;
}

// --- Called by formulas

void RecordCursor::setInRepeatedGroupHeader(bool repeated) {
    if (std::exchange(isInRepeatedHeader_, repeated) != repeated && currentRecord())
        currentRecord()->clearOnDemandValues();
}

bool RecordCursor::hasPreviousRecord() const {
    return recordAt(RecordPlace::previous) != nullptr;
}

bool RecordCursor::hasNextRecord() const {
    const DSRecordValueCache* following = recordAt(RecordPlace::next);
    return following && !following->isAtEnd();
}

WORD RecordCursor::getDrillDownGroupLevel() const {
    return source_ ? source_->getDrillDownLevel() : 0;
}

DWORD RecordCursor::getDataSourceHandle() const {
    return source_ ? source_->recordHolder().handle() : 0;
}

FLFormulaVariableSet* RecordCursor::getVariableSet() const {
    return source_ ? &source_->recordHolder().formulaVariables() : nullptr;
}

}  // namespace varnock
