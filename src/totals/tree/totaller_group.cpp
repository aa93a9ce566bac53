/*
 * Answers questions about one group by looking up its block in the index of the totaller. A group
 * holds no data of its own, only a level and a block number, so parents, children and siblings are
 * found by searching another level for the block that contains a certain record index. This works
 * because blocks cover all indexes and are nested. Names, values and keys that the index lacks are
 * read from the group's first record through the host, while totals come from the spilled level.
 */
#include "totals/tree/totaller_group.h"

#include <array>
#include <cassert>

#include "fields/definitions/summary_field.h"
#include "platform/base/byte_order.h"
#include "rows/buffers/record_value_cache.h"
#include "rows/parameters/drill_down_parameters.h"
#include "totals/spill/totaller_errors.h"
#include "totals/tree/group_tree.h"
#include "totals/tree/totaller_state.h"

namespace varnock {

SpilledLevel& TotallerGroup::spilled(WORD level) const {
    return totaller_->state_->index.levels[level];
}

// Passes on the record offset, so that the relatives of a group in a drill-down count their
// records from the same place.
TotallerGroup TotallerGroup::relative(WORD level, DWORD block) const {
    TotallerGroup group(*totaller_, level, block);
    group.recordOffset_ = recordOffset_;
    return group;
}

// Numbers the group and each outer group among its siblings, from 0. On each level, this is the
// distance from the parent's first block to the block with the group's first record. For Riga at
// index 4 in the example of totaller.h, the region is block 2 - 0 = 2. It begins at index 4, where
// the first city is block 3, so the city is 3 - 3 = 0 and the path is 2, 0. Level 0 has an empty
// path.
GroupPath TotallerGroup::path() const {
    std::array<LONG, GroupPath::deepest> numbers{};
    // A group below the deepest level of a path gets the path of its outer group on that level.
    const WORD count = std::min(level_, GroupPath::deepest);
    DWORD parentStart = 0;
    for (WORD level = 1; level <= count; ++level) {
        const DWORD firstSibling = spilled(level).findBlock(parentStart);
        const DWORD block = spilled(level).findBlock(firstRecord());
        numbers[level - 1u] = static_cast<LONG>(block - firstSibling);
        parentStart = spilled(level).position(block);
    }
    return GroupPath(std::span(numbers).first(count));
}

// The offset must not exceed the position, because the subtraction is unsigned. The other methods
// here use the absolute index, as the searches in the index need it.
DWORD TotallerGroup::firstRecord(bool absolute) const {
    return spilled(level_).position(block_) - (absolute ? 0 : recordOffset_);
}

DWORD TotallerGroup::recordCount() const {
    return spilled(level_).end(block_) - firstRecord();
}

DWORD TotallerGroup::key() const {
    return spilled(level_).key(block_);
}

DWORD TotallerGroup::rangeCount() const {
    return spilled(level_).rangeCount(block_);
}

TotallerGroup::Range TotallerGroup::getRange(DWORD index) const {
    return spilled(level_).getRange(block_, index);
}

bool TotallerGroup::isOthersGroup() const {
    return spilled(level_).isOthersGroup(block_);
}

DWORD TotallerGroup::hierarchyLevel() const {
    return spilled(level_).getHierarchyPlace(block_).depth;
}

DWORD TotallerGroup::hierarchyChildCount() const {
    return spilled(level_).getHierarchyPlace(block_).childCount;
}

// --- Relatives

bool TotallerGroup::hasNextLevel() const {
    return level_ < totaller_->info().getGroupCount();
}

DWORD TotallerGroup::childCount() const {
    if (!hasNextLevel()) return 0;
    const SpilledLevel& children = spilled(level_ + 1);
    // Searches for the last record of the group, not for the one after it, which is already in the
    // next group. For North with the indexes 0 to 2, the blocks are 0 and 1, which makes 2
    // children.
    const DWORD last = children.findBlock(firstRecord() + recordCount() - 1);
    return last - children.findBlock(firstRecord()) + 1;
}

std::optional<TotallerGroup> TotallerGroup::getChild(DWORD index) const {
    if (index >= childCount()) return std::nullopt;
    return relative(level_ + 1, spilled(level_ + 1).findBlock(firstRecord()) + index);
}

std::optional<TotallerGroup> TotallerGroup::getChildAt(DWORD recordIndex) const {
    // One unsigned comparison covers both ends. An index before the group wraps around to a huge
    // number: for West, which begins at index 3, index 2 gives 0xFFFFFFFF.
    if (!hasNextLevel() || recordIndex - firstRecord() >= recordCount()) return std::nullopt;
    return relative(level_ + 1, spilled(level_ + 1).findBlock(recordIndex));
}

std::optional<TotallerGroup> TotallerGroup::getNextSibling() const {
    const std::optional<TotallerGroup> parent = getParent();
    // The index just after this group is either in the next sibling or outside the parent, where
    // `getChildAt` returns none. After Bergen comes index 1, in Oslo; after Oslo comes index 3,
    // which is past the end of North.
    return parent ? parent->getChildAt(firstRecord() + recordCount()) : std::nullopt;
}

std::optional<TotallerGroup> TotallerGroup::getPreviousSibling() const {
    const std::optional<TotallerGroup> parent = getParent();
    // If the parent begins earlier, the block before this one must be in the same parent. Cork
    // begins at index 3, as West does, so it has no previous sibling.
    return parent && parent->firstRecord() < firstRecord() ? getPrevious() : std::nullopt;
}

std::optional<TotallerGroup> TotallerGroup::getNext() const {
    if (block_ + 1 == spilled(level_).blockCount()) return std::nullopt;
    return relative(level_, block_ + 1);
}

std::optional<TotallerGroup> TotallerGroup::getPrevious() const {
    if (block_ == 0) return std::nullopt;
    return relative(level_, block_ - 1);
}

std::optional<TotallerGroup> TotallerGroup::getParent() const {
    if (level_ == 0) return std::nullopt;
    return relative(level_ - 1, spilled(level_ - 1).findBlock(firstRecord()));
}

// --- Name, value and drill-down

const DSGroupSubtotalInfo& TotallerGroup::groupInfo() const {
    assert(level_ > 0);
    return *totaller_->info().getLevelInfo(level_).group;
}

ErrorNumber TotallerGroup::readFirstRecord(DSRecordValueCache*& record) const {
    return totaller_->state_->host.readTotalledRecord(key(), record);
}

ErrorNumber TotallerGroup::getGroupName(CString& name) const {
    name.clear();
    if (level_ == 0) return errors::none;
    // Tries the sources that need no record first, since reading one goes through the host and can
    // fail.
    if (const CString* stored = spilled(level_).findStoredName(block_)) {
        name = *stored;
        return errors::none;
    }
    // Must be tested before a record is read, because the first record would give the name of just
    // one of the merged groups.
    if (isOthersGroup()) {
        name = groupInfo().options.topNOthersName();
        return errors::none;
    }
    if (totaller_->info().isForGrid()) {
        name = totaller_->state_->index.labels[level_][block_].name;
        return errors::none;
    }
    DSRecordValueCache* record = nullptr;
    if (ErrorNumber error = readFirstRecord(record)) return error;
    return getGroupNameText(*record, groupInfo().options, name);
}

ErrorNumber TotallerGroup::getGroupValue(CString& name, CountedPtr<DSFieldDataValue>& value) const {
    value.reset();
    if (ErrorNumber error = getGroupName(name)) return error;
    if (level_ == 0 || isOthersGroup()) return errors::none;
    if (totaller_->info().isForGrid()) {
        value = totaller_->state_->index.labels[level_][block_].value;
        return errors::none;
    }
    DSRecordValueCache* record = nullptr;
    if (ErrorNumber error = readFirstRecord(record)) return error;
    return readGroupValue(groupInfo(), *record, value);
}

ErrorNumber readGroupValue(const DSGroupSubtotalInfo& level, DSRecordValueBuffer& record,
                           CountedPtr<DSFieldDataValue>& value) {
    const GroupKeys keys(level, TextOrder());
    GroupKeyView key;
    if (ErrorNumber error = keys.read(record, key)) return error;
    // Succeeds without touching `value`, so a caller must empty it beforehand, as `getGroupValue`
    // does.
    if (key.value.empty()) return errors::none;
    value = DSCachedDataValue::create(level.options.conditionField(), keys.valueType(), key.value.data());
    return errors::none;
}

ErrorNumber TotallerGroup::appendKey(std::vector<BYTE>& bytes) const {
    const GroupKeys keys(groupInfo(), totaller_->info().getStringCompare());
    // "Others" keeps this code and an empty value, so its key needs no record.
    GroupKeyView key{groupCode::topNOthers, {}};
    if (!isOthersGroup()) {
        DSRecordValueCache* record = nullptr;
        if (ErrorNumber error = readFirstRecord(record)) return error;
        if (ErrorNumber error = keys.read(*record, key)) return error;
    }
    std::array<BYTE, sizeof(DWORD)> code;
    // The code comes first, with a fixed length and its high byte first, so keys compared byte by
    // byte are ordered by code before value. Nothing is appended until all reads have succeeded.
    storeBig(code.data(), static_cast<DWORD>(key.code));
    bytes.insert(bytes.end(), code.begin(), code.end());
    TextSortKeys texts(keys.texts());
    keys.appendSortKey(key, texts, bytes);
    return errors::none;
}

ErrorNumber TotallerGroup::makeDrillDown(std::unique_ptr<DSDrillDownParameters>& parameters) const {
    parameters.reset();
    auto made = std::make_unique<DSDrillDownParameters>();
    if (level_ > 0) {
        DSRecordValueCache* record = nullptr;
        ErrorNumber error = isOthersGroup() ? errors::none : readFirstRecord(record);
        // After an error, further calls read nothing, so one test after both conditions is enough.
        // Without a record, as for "others", a condition gets its field but no value.
        const auto describe = [&](DSDrillDownParameters::Condition& condition, RDFieldDefinition* field) {
            const void* value = nullptr;
            if (!error && record && field) error = record->getValue(*field, value);
            condition.set(field, value);
        };
        // Must come before the second condition, which depends on the value found here.
        describe(made->firstCondition, groupInfo().groupField());
        // Leaves the value of the condition field empty for one of the `specifiedGroups`, because the records
        // of such a group may have different values.
        if (groupInfo().othersConditionField() &&
            groupCodeOf(made->firstCondition.value()) != groupCode::ownGroup) {
            record = nullptr;
        }
        describe(made->secondCondition, groupInfo().othersConditionField());
        if (error) return setError(totallerErrors::noDrillDown, error);
    }
    made->level = level_;
    // The first number is the count and the second the start: West gives 1 and 3. The start is the
    // absolute index, whatever the record offset.
    made->firstNumber = static_cast<LONG>(recordCount());
    made->secondNumber = static_cast<LONG>(firstRecord());
    made->option = isOthersGroup();
    made->groupPath = path();
    parameters = std::move(made);
    return errors::none;
}

// --- Totals

ErrorNumber TotallerGroup::getSummaryValues(DSSummaryValues& values) const {
    // Doesn't test `hasValues`, as `loadValues` does, so for an open group the outcome is that of
    // `readValues`.
    const DSSummaryValues* read = nullptr;
    if (ErrorNumber error = spilled(level_).readValues(block_, read)) return error;
    values = *read;
    return errors::none;
}

ErrorNumber TotallerGroup::loadValues(DSRecordValueCache& record) const {
    if (!spilled(level_).hasValues(block_)) return errors::none;
    const DSSummaryValues* values = nullptr;
    if (ErrorNumber error = spilled(level_).readValues(block_, values)) return error;
    for (WORD i = 0; i < values->size(); ++i) {
        const DSSummaryInfo& summary = (*values->infos())[i];
        const RDFieldDefinition* field = summary.percentageOff ? nullptr : summary.summaryField();
        const FieldSlot* slot = field ? record.layout().find(*field) : nullptr;
        // The value is stored from a raw slot, so the types must match. Summaries without a
        // matching print-time slot are skipped without an error.
        if (slot && slot->area == RecordArea::printTime && slot->type == summary.resultType()) {
            record.storeFieldValue(*slot, values->getValueSlotAt(i));
        }
    }
    return errors::none;
}

}  // namespace varnock
