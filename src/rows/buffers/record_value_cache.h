// One record as it is printed: its stored values, its position among the groups, and the values that are
// computed while printing.
#pragma once

#include "rows/buffers/record_value_buffer.h"

namespace varnock {

class RDFieldFormat;
class RDGroupOptions;
class RecordSupplier;

// The outermost groups that begin and end with a record. All deeper groups begin or end with them. Level 0 is
// the report.
struct GroupMarks {
    bool beginsGroup = false;
    WORD beginLevel = 0;
    bool endsGroup = false;
    WORD endLevel = 0;

    friend bool operator==(const GroupMarks&, const GroupMarks&) = default;
};

struct PrintTimeValue {
    enum class State : BYTE { notComputed, null, number, text };

    State state = State::notComputed;
    alignas(double) BYTE number[8] = {};  // or any other value of a fixed length
    CString text;
};

// The print-time values of a record, to be restored later.
struct DSRecordSnapshot : Counted<DSRecordSnapshot> {
    RecordLayoutPtr layout;
    std::vector<PrintTimeValue> values;
};

class DSRecordValueCache : public DSRecordValueBuffer {
public:
    static constexpr DWORD noRecord = 0xFFFFFFFF;

    DSRecordValueCache() = default;
    DSRecordValueCache(RecordSupplier* supplier, RecordLayoutPtr layout);

    // The supplier must outlive the cache, or be removed before it is deleted.
    RecordSupplier* supplier() const noexcept { return supplier_; }
    void setSupplier(RecordSupplier* supplier) noexcept { supplier_ = supplier; }
    void setLayout(RecordLayoutPtr layout) override;

    // --- The position of the record.
    DWORD recordNumber = noRecord;  // in the order of printing
    DWORD viewPosition = noRecord;  // in the data view, before totals sort the groups
    GroupMarks marks;
    // The details of groups from this level on are skipped; -1 if none are.
    std::int16_t skipLevel = -1;
    // Whether the records directly before this one were skipped. Groups may have begun with them, so
    // `markGroupEnd` clears the summaries and names that were copied from an earlier record.
    bool skipped = false;

    // Whether the cache is past the last record. Then it has no values of its own, only the totals of the
    // whole report.
    bool isAtEnd() const noexcept { return atEnd_; }
    void setAtEnd(bool atEnd);
    // Set `marks` for a group that begins or ends with the record, and clear the summaries and names that may
    // be those of previous groups.
    void markGroupBegin(WORD level);
    void markGroupEnd(WORD level);
    // Clears the record's position, marks and values, but keeps the memory for the next record.
    void releaseRecord();

    // --- Print-time values.
    // Store a value; a null pointer stores a null. `slot` must be that of a value computed while printing.
    // `field` may be any field of the record, and is ignored if the report doesn't use it.
    ErrorNumber storeFieldValue(const RDFieldDefinition& field, const void* value);
    void storeFieldValue(const FieldSlot& slot, const void* value);
    // Evaluates a print-time formula with the cursor, and stores the result.
    ErrorNumber evaluateFormula(const FieldSlot& slot, DSRecordCursor* cursor);
    void clearPrintTimeValues() noexcept;
    void clearOnDemandValues() noexcept { clearValues(0, layout().onDemandFormulaCount()); }
    // Gets the name of the record's group from the group's first record, because "Tea" and "tea" may be in
    // one group. If `format` is null, values get the default format of their type.
    ErrorNumber getGroupNameText(const RDGroupOptions& options, CString& text, DSRecordCursor* cursor,
                                 const RDFieldFormat* format = nullptr);
    // Clears the group names and summaries of this level and all deeper ones.
    void clearLevelValues(WORD level) noexcept;
    // Copies the values that stay valid from record to record: special variables, the summaries and names of
    // groups that continue and, with `withFormulas`, the results of formulas that aren't evaluated on demand.
    void copyFrom(const DSRecordValueCache& other, bool withFormulas);

    // Returns null if there are no print-time values. A snapshot can also be restored after the layout has
    // changed, as it does when a viewer searches with other fields.
    CountedPtr<DSRecordSnapshot> takeSnapshot() const;
    void restoreSnapshot(const DSRecordSnapshot& snapshot);

protected:
    ErrorNumber readValue(const FieldSlot& slot, const void*& value, DSRecordCursor* cursor) override;
    ErrorNumber fetchImages() override;
    ErrorNumber fetchLongValue(const FieldSlot& slot) override;
    void recordChanged() noexcept override { forgetOnDemandValues(); }

private:
    ErrorNumber computeValue(const FieldSlot& slot, DSRecordCursor* cursor);
    ErrorNumber computeGroupName(const FieldSlot& slot, DSRecordCursor* cursor);
    void forgetOnDemandValues() noexcept;
    void clearValues(std::size_t first, std::size_t end) noexcept;

    RecordSupplier* supplier_ = nullptr;
    std::vector<PrintTimeValue> values_;
    std::vector<BYTE> convertedValue_;
    bool atEnd_ = false;
};

// Supplies the current values of running totals.
class RunningTotalSource {
public:
    virtual ErrorNumber getRunningTotal(const RDFieldDefinition& field, const void*& value) = 0;

protected:
    ~RunningTotalSource() = default;
};

// A record that also has the current running totals, so that summaries can use them. The original record must
// outlive this object.
class DSTotallerRecordValueCache final : public DSRecordValueBuffer {
public:
    DSTotallerRecordValueCache(DSRecordValueBuffer& record, RunningTotalSource& runningTotals)
        : record_(record), runningTotals_(runningTotals) {}

private:
    ErrorNumber readValue(const FieldSlot& slot, const void*& value, DSRecordCursor* cursor) override;
    ErrorNumber readUnplacedValue(const RDFieldDefinition& field, const void*& value,
                                  DSRecordCursor* cursor) override;

    DSRecordValueBuffer& record_;
    RunningTotalSource& runningTotals_;
};

}  // namespace varnock
