/*
 * Keeps the group totals of a report through two phases. While filling, records go to a
 * `GroupTree`, which works on the index held in the same state; `finish()` lets the tree complete
 * the groups and then frees it, and from then on the index alone answers. The absence of a tree is
 * what marks a totaller as finished, so one loaded from a stream is finished from the start.
 * Lookups deal with two kinds of record number: the index counts records in print order, while the
 * host reads them by their number in the data view, and the innermost level translates between the
 * two.
 */
#include "totals/tree/totaller.h"

#include "fields/definitions/formula_field.h"
#include "foundation/files/file_base.h"
#include "platform/threads/job_cancel.h"
#include "rows/buffers/record_value_cache.h"
#include "rows/context/report_context.h"
#include "rows/progress/status_sinks.h"
#include "totals/spill/spill_region.h"
#include "totals/spill/totaller_errors.h"
#include "totals/tree/group_tree.h"
#include "totals/tree/totaller_state.h"

namespace varnock {

namespace {

constexpr DWORD recordsBetweenPolls = 1024;

void tellTotallingStage(CZStatusSink* sink, StatusStage stage) {
    if (auto* listener = objectCast<DSStatusSink>(sink)) listener->stageNotice(stage);
}

}  // namespace

DSTotaller::State::State(const DSTotallerInfo& descriptor, TotalsHost& totalsHost)
    : info(&descriptor), host(totalsHost), index(descriptor, totalsHost.totalsContext().getDocument()) {}

DSTotaller::State::~State() = default;

DSTotaller::DSTotaller(const DSTotallerInfo& info, TotalsHost& host)
    : state_(std::make_unique<State>(info, host)) {}

DSTotaller::DSTotaller(const DSTotallerInfo& info, TotalsHost& host, bool sortedInput,
                       std::vector<ExternalSummaries> external)
    : DSTotaller(info, host) {
    state_->tree = std::make_unique<GroupTree>(info, sortedInput, std::move(external), state_->index);
}

DSTotaller::~DSTotaller() = default;

const DSTotallerInfo& DSTotaller::info() const noexcept {
    return *state_->info;
}

TotalsHost& DSTotaller::host() const noexcept {
    return state_->host;
}

// --- Filling

ErrorNumber DSTotaller::addRecord(DSRecordValueBuffer& record) {
    return state_->tree ? state_->tree->addRecord(record) : setError(errors::notSupported);
}

ErrorNumber DSTotaller::finish(CZStatusSink* sink) {
    constexpr DWORD manyGroups = 500;
    if (!state_->tree) return setError(errors::notSupported);
    // The groups are counted before the tree is moved out, because until then the counts come from
    // the tree.
    if (groupCount() > manyGroups) tellTotallingStage(sink, StatusStage::storingGroups);
    // Taking the tree out first makes the totaller finished even if completing the groups fails,
    // so a second call returns `notSupported`.
    const std::unique_ptr<GroupTree> tree = std::move(state_->tree);
    const ErrorNumber error = tree->finish();
    // Makes the index empty after an error, because its groups can't be used.
    if (error) state_->index.recordCount = 0;
    return error;
}

bool DSTotaller::isFinished() const noexcept {
    return !state_->tree;
}

// --- Counts

DWORD DSTotaller::recordCount() const noexcept {
    return state_->index.recordCount;
}

DWORD DSTotaller::groupCountAt(WORD level) const noexcept {
    if (level > info().getGroupCount()) return 0;
    return state_->tree ? state_->tree->groupCountAt(level) : state_->index.levels[level].blockCount();
}

DWORD DSTotaller::groupCount() const noexcept {
    DWORD groups = 0;
    DWORD totals = 0;
    countValues(groups, totals);
    return groups;
}

void DSTotaller::countValues(DWORD& groups, DWORD& totals) const noexcept {
    groups = totals = 0;
    for (WORD level = 0; level <= info().getGroupCount(); ++level) {
        groups += groupCountAt(level);
        totals += groupCountAt(level) * info().getLevelInfo(level).summaries->size();
    }
}

DWORD DSTotaller::spillLength() const noexcept {
    DWORD length = state_->index.grids.records().size();
    for (const SpilledLevel& level : state_->index.levels) length += level.valueLength();
    return length;
}

// --- Records

std::optional<RecordMarks> DSTotaller::findRecord(DWORD recordIndex) const {
    const GroupIndex& index = state_->index;
    if (recordIndex >= index.recordCount) return std::nullopt;
    // While records are still being added, the last one so far isn't marked as an end, because the
    // next may continue its group.
    const bool mayEnd = isFinished() || recordIndex + 1 < index.recordCount;
    RecordMarks marks;
    bool isAtEdge = true;
    // Goes outward from the innermost level, so the last assignment wins and the marks name the
    // outermost level that begins or ends here. With two group levels, record 0 begins levels 2, 1
    // and 0, and `beginsLevel` ends up as 0.
    for (auto number = static_cast<WORD>(index.levels.size()); number-- > 0;) {
        const SpilledLevel& level = index.levels[number];
        // Skips an outer level if no inner group begins or ends here, because then no outer group does.
        if (!isAtEdge && !level.hasMergedGroups()) continue;
        const DWORD block = level.findBlock(recordIndex);
        if (number + 1u == index.levels.size()) marks.recordNumber = level.numberOf(block, recordIndex);
        const bool begins = recordIndex == level.position(block);
        const bool ends = mayEnd && recordIndex + 1 == level.end(block);
        if (begins) marks.beginsLevel = number;
        if (ends) marks.endsLevel = number;
        marks.isInOthersGroup = marks.isInOthersGroup || level.isOthersGroup(block);
        isAtEdge = begins || ends;
    }
    return marks;
}

// Passes on to the record what `findRecord()` tells about it. An index past the end isn't an
// error: the record is just set to its end. For records among "others", the value of the order
// formula is replaced by the code for "others".
ErrorNumber DSTotaller::markRecord(DWORD recordIndex, DSRecordValueCache& record) {
    const std::optional<RecordMarks> marks = findRecord(recordIndex);
    record.setAtEnd(!marks);
    if (!marks) return errors::none;
    record.viewPosition = marks->recordNumber;
    if (marks->beginsLevel != RecordMarks::noLevel) record.markGroupBegin(marks->beginsLevel);
    if (marks->endsLevel != RecordMarks::noLevel) record.markGroupEnd(marks->endsLevel);
    if (!marks->isInOthersGroup) return errors::none;

    // The value of the order formula for records in the group of "others".
    constexpr double othersCode = groupCode::topNOthers * 100.0;
    for (WORD number = 1; number <= info().getGroupCount(); ++number) {
        const SpilledLevel& level = state_->index.levels[number];
        const RDFieldDefinition* order = info().getLevelInfo(number).group->options.orderFormula();
        const FieldSlot* slot = order ? record.layout().find(*order) : nullptr;
        // A record can be among "others" on one level and in a regular group on another, so each
        // level is checked by itself.
        if (!slot || !level.isOthersGroup(level.findBlock(recordIndex))) continue;
        if (!slot->isInImage()) {
            record.storeFieldValue(*slot, &othersCode);
            continue;
        }
        const void* fetched = nullptr;
        if (ErrorNumber error = record.getValue(*slot, fetched))
            return setError(totallerErrors::othersNotMarked, error);
        record.storeValue(*slot, &othersCode);
    }
    return errors::none;
}

// Once finished, the answer is true even for an index past the end; before that, such an index
// gives false. During filling, a group is complete as soon as the index holds its totals. A level
// deeper than the innermost one is treated as the innermost.
bool DSTotaller::isGroupComplete(DWORD recordIndex, WORD level) const {
    if (isFinished()) return true;
    if (recordIndex >= recordCount()) return false;
    const SpilledLevel& spilled = state_->index.levels[std::min(level, info().getGroupCount())];
    return spilled.hasValues(spilled.findBlock(recordIndex));
}

ErrorNumber DSTotaller::walkRecords(const TotallerGroup& group, const PrintedRecords::Visit& visit) {
    if (hasDiscardedGroups(group)) return walkWithDiscarded(group, visit);
    const SpilledLevel& innermost = state_->index.levels.back();
    for (DWORD i = 0; i < group.recordCount(); ++i) {
        if ((i + 1) % recordsBetweenPolls == 0 && isJobCancelled()) return setError(errors::userCancelled);
        const DWORD recordIndex = group.firstRecord() + i;
        DSRecordValueCache* record = nullptr;
        // Neighbours in the index needn't be neighbours in the data view, since merged groups have
        // several ranges, so each record is translated by its own innermost block.
        if (ErrorNumber error = host().readTotalledRecord(
                innermost.numberOf(innermost.findBlock(recordIndex), recordIndex), record)) {
            return error;
        }
        if (ErrorNumber error = visit(*record)) return error;
    }
    return errors::none;
}

// Whether a limit may have discarded groups inside this one. False inside "others", whose records aren't
// adjacent in the data view.
bool DSTotaller::hasDiscardedGroups(const TotallerGroup& group) const {
    for (std::optional<TotallerGroup> outer = group; outer; outer = outer->getParent()) {
        if (outer->isOthersGroup()) return false;
    }
    for (WORD number = group.level() + 1; number <= info().getGroupCount(); ++number) {
        const DSSubtotalInfo& level = info().getLevelInfo(number);
        const RDGroupOptions& options = level.group->options;
        // Top groups are selected only after the last record, so before `finish()` nothing has
        // been dropped and the index is enough.
        if (options.hasLimit() && options.discardOtherGroups() && !level.group->sortKeys.empty() &&
            level.isTotalledHere)
            return isFinished();
    }
    return false;
}

// Reads the data view onward from the group's first record until a key changes, so it relies on
// the group's records being adjacent there. All levels down to the group's own are compared: city
// X of country B may directly follow city X of country A, and only the outer key tells them apart.
// For level 0 there are no keys, and the walk runs to the last record of the view.
ErrorNumber DSTotaller::walkWithDiscarded(const TotallerGroup& group, const PrintedRecords::Visit& visit) {
    struct Level {
        GroupKeys keys;
        GroupNode group;
    };
    std::deque<Level> levels;
    for (WORD number = 1; number <= group.level(); ++number)
        levels.push_back({GroupKeys(*info().getLevelInfo(number).group, info().getStringCompare()), {}});

    const DWORD first = group.key();
    for (DWORD number = first; number < host().totalledRecordCount(); ++number) {
        if ((number + 1) % recordsBetweenPolls == 0 && isJobCancelled())
            return setError(errors::userCancelled);
        DSRecordValueCache* record = nullptr;
        if (ErrorNumber error = host().readTotalledRecord(number, record)) return error;
        for (Level& level : levels) {
            GroupKeyView key;
            bool isRenamed = false;
            if (ErrorNumber error = level.keys.read(*record, key)) return error;
            if (number == first)
                level.group.setKey(key);
            else if (!level.keys.continues(level.group, key, isRenamed))
                return errors::none;
        }
        if (ErrorNumber error = visit(*record)) return error;
    }
    return errors::none;
}

// --- Groups

ErrorNumber DSTotaller::getGroupAt(WORD level, DWORD position, std::optional<TotallerGroup>& group,
                                   bool byIndex) {
    group.reset();
    // An empty totaller or a level that is too deep gives no group and no error, so callers must
    // check `group` as well.
    if (recordCount() == 0 || level > info().getGroupCount()) return errors::none;
    if (level == 0) {
        group = TotallerGroup(*this, 0, 0);
        return errors::none;
    }
    // Until all records have been added, a record's number is also its index.
    const std::optional<DWORD> recordIndex =
        byIndex || !isFinished() ? position : state_->index.levels.back().indexOf(position);
    if (!recordIndex || *recordIndex >= recordCount()) {
        return setError(totallerErrors::groupNotFound, totallerErrors::recordOutOfRange);
    }
    group = TotallerGroup(*this, level, state_->index.levels[level].findBlock(*recordIndex));
    return errors::none;
}

// Goes down from the root, one child number per level, so an empty path gives the root. A child
// number out of range is an error, but a path with more numbers than there are group levels just
// leaves `group` empty.
ErrorNumber DSTotaller::getGroupByPath(const GroupPath& path, std::optional<TotallerGroup>& group) {
    group.reset();
    if (recordCount() == 0 || path.count() > info().getGroupCount()) return errors::none;
    group = TotallerGroup(*this, 0, 0);
    for (const LONG number : path.numbers()) {
        group = group->getChild(static_cast<DWORD>(number));
        if (!group) return setError(totallerErrors::groupNotFound, totallerErrors::levelOutOfRange);
    }
    return errors::none;
}

bool DSTotaller::groupExists(WORD level, DWORD recordIndex, GroupPath* path, CString* name) {
    std::optional<TotallerGroup> group;
    // An error counts as no group here. If only the name can't be read, the result is false
    // although `path` has been filled.
    if (recordIndex >= recordCount() || getGroupAt(level, recordIndex, group) || !group) return false;
    if (path) *path = group->path();
    return !name || !group->getGroupName(*name);
}

// Fills one entry per level, from the group up to the root at index 0, so a path of two numbers
// gives three entries. An empty path gives none, not even the grand totals. After an error,
// `levels` may be partly filled.
ErrorNumber DSTotaller::getPathSummaryValues(const GroupPath& path, std::vector<ExternalSummaries>& levels) {
    levels.clear();
    if (path.count() == 0) return errors::none;
    std::optional<TotallerGroup> group;
    if (ErrorNumber error = getGroupByPath(path, group)) return error;
    if (!group) return setError(totallerErrors::groupNotFound, totallerErrors::levelOutOfRange);
    levels.resize(path.count() + 1u);
    for (; group; group = group->getParent()) {
        ExternalSummaries& level = levels[group->level()];
        level.isOthersGroup = group->isOthersGroup();
        if (ErrorNumber error = group->getSummaryValues(level.values)) return error;
    }
    return errors::none;
}

// --- Saved data

ErrorNumber DSTotaller::store(CZFileBase& stream, StoredPlace& place, CZStatusSink* sink) {
    // The lambda lets its early returns be reported as `storeFailed` in one place. The region is
    // built completely in a spill file before the stream is touched, so a failure up to then
    // leaves the stream as it was.
    const auto write = [&]() -> ErrorNumber {
        if (!isFinished()) return errors::notSupported;
        tellTotallingStage(sink, StatusStage::savingTotals);
        std::vector<CString> names(groupCountAt(1));
        for (DWORD block = 0; block < names.size(); ++block) {
            if (ErrorNumber error = TotallerGroup(*this, 1, block).getGroupName(names[block])) return error;
        }
        SpillFile region(state_->index.document);
        if (ErrorNumber error = SpillRegion::write(state_->index, names, region)) return error;
        if (ErrorNumber error = stream.seekToEnd(place.offset)) return error;
        return region.compressTo(stream, place.length, sink);
    };
    return totallerErrors::because(totallerErrors::storeFailed, guarded(write));
}

ErrorNumber DSTotaller::load(CZFileBase& stream, const StoredPlace& place, const StoredForm& form,
                             const DSTotallerInfo& info, TotalsHost& host,
                             std::unique_ptr<DSTotaller>& totaller, CZStatusSink* sink) {
    // Stays null unless everything has been read: the new totaller is filled aside and handed over
    // last.
    totaller.reset();
    const auto read = [&]() -> ErrorNumber {
        tellTotallingStage(sink, StatusStage::loadingTotals);
        std::unique_ptr<DSTotaller> loaded(new DSTotaller(info, host));
        SpillFile region(loaded->state_->index.document);
        // Only the expanded form uses the stored length; the imploded one is read from its offset
        // alone.
        if (ErrorNumber error = form.isImploded ? region.explodeFrom(stream, place.offset)
                                                : region.expandFrom(stream, place.offset, place.length)) {
            return error;
        }
        if (ErrorNumber error = SpillRegion::read(region, form.hasUnicodeTexts, loaded->state_->index))
            return error;
        totaller = std::move(loaded);
        return errors::none;
    };
    return totallerErrors::because(totallerErrors::loadFailed, guarded(read));
}

void DSTotaller::dropNameTables() {
    for (SpilledLevel& level : state_->index.levels) level.dropNameTable();
}

void DSTotaller::releaseBuffers() {
    for (SpilledLevel& level : state_->index.levels) level.releaseBuffers();
    state_->index.grids.releaseBuffers();
}

}  // namespace varnock
