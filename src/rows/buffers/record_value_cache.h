// One record as it is printed: what it brings with it, its place among the groups, and the values that are
// computed while printing.
#pragma once

#include "rows/buffers/record_value_buffer.h"

namespace varnock {

class RDFieldFormat;
class RDGroupOptions;
class RecordSupplier;

// The outermost groups that begin and end with a record. All deeper ones do as well; level 0 is the report.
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

// The print-time values of a record, to come back to.
struct DSRecordSnapshot : Counted<DSRecordSnapshot> {
    RecordLayoutPtr layout;
    std::vector<PrintTimeValue> values;
};

class DSRecordValueCache : public DSRecordValueBuffer {
public:
    static constexpr DWORD noRecord = 0xFFFFFFFF;

    DSRecordValueCache() = default;
    DSRecordValueCache(RecordSupplier* supplier, RecordLayoutPtr layout);

    // It must outlive the cache, or be taken away first.
    RecordSupplier* supplier() const noexcept { return supplier_; }
    void setSupplier(RecordSupplier* supplier) noexcept { supplier_ = supplier; }
    void setLayout(RecordLayoutPtr layout) override;

    // --- Which record it is.
    DWORD recordNumber = noRecord;  // in the order of printing
    DWORD viewPosition = noRecord;  // in the data view
    GroupMarks marks;
    // The details of the groups from this level on are passed over; -1 for none.
    std::int16_t skipLevel = -1;
    // The records before this one were passed over, so no mark told of the groups that began among them.
    bool skipped = false;

    // The cache stands behind the last record: it has no values of its own, and only the totals of
    // the whole report.
    bool isAtEnd() const noexcept { return atEnd_; }
    void setAtEnd(bool atEnd);
    // Set a mark, and forget the summaries and names of the groups that it leaves behind.
    void markGroupBegin(WORD level);
    void markGroupEnd(WORD level);
    // Forgets the record's numbers and marks, its images and print-time values; the memory serves the next
    // record.
    void releaseRecord();

    // --- Print-time values. None stores a null; a field that isn't in use is passed over. By field, values
    // of the images can be replaced too.
    ErrorNumber storeFieldValue(const RDFieldDefinition& field, const void* value);
    void storeFieldValue(const FieldPlace& place, const void* value);
    // Evaluates a print-time formula with the cursor, and keeps the result.
    ErrorNumber evaluateFormula(const FieldPlace& place, DSRecordCursor* cursor);
    void clearPrintTimeValues() noexcept;
    void clearOnDemandValues() noexcept { clearSlots(0, layout().onDemandFormulaCount()); }
    // The name of the group that holds the record, as the group's first record gives it: "Tea" and "tea" are
    // in one group. Without a format, values get the default one of their type.
    ErrorNumber getGroupNameText(const RDGroupOptions& options, CString& text, DSRecordCursor* cursor,
                                 const RDFieldFormat* format = nullptr);
    // Clears group names and summaries from that level on.
    void clearLevelValues(WORD level) noexcept;
    // Takes over the values that last from record to record: special variables, the summaries and names of
    // the groups that go on, and, when asked, the results of formulas that aren't evaluated on demand.
    void copyFrom(const DSRecordValueCache& other, bool withFormulas);

    // None when there is nothing to keep. A snapshot of another layout is passed over.
    CountedPtr<DSRecordSnapshot> takeSnapshot() const;
    void restoreSnapshot(const DSRecordSnapshot& snapshot);

protected:
    ErrorNumber readValue(const FieldPlace& place, const void*& value, DSRecordCursor* cursor) override;
    ErrorNumber fetchImages() override;
    ErrorNumber fetchLongValue(const FieldPlace& place) override;
    void recordChanged() noexcept override { forgetOnDemandValues(); }

private:
    ErrorNumber computeValue(const FieldPlace& place, DSRecordCursor* cursor);
    ErrorNumber computeGroupName(const FieldPlace& place, DSRecordCursor* cursor);
    void forgetOnDemandValues() noexcept;
    void clearSlots(std::size_t first, std::size_t end) noexcept;

    RecordSupplier* supplier_ = nullptr;
    std::vector<PrintTimeValue> values_;
    std::vector<BYTE> convertedValue_;
    bool atEnd_ = false;
};

// Has the present values of running totals.
class RunningTotalSource {
public:
    virtual ErrorNumber getRunningTotal(const RDFieldDefinition& field, const void*& value) = 0;

protected:
    ~RunningTotalSource() = default;
};

// A record together with the running totals, for the summaries that sum those up. It lives for one call.
// Running totals have no place, and are read by field.
class DSTotallerRecordValueCache final : public DSRecordValueBuffer {
public:
    DSTotallerRecordValueCache(DSRecordValueBuffer& record, RunningTotalSource& runningTotals)
        : record_(record), runningTotals_(runningTotals) {}

private:
    ErrorNumber readValue(const FieldPlace& place, const void*& value, DSRecordCursor* cursor) override;
    ErrorNumber readUnplacedValue(const RDFieldDefinition& field, const void*& value,
                                  DSRecordCursor* cursor) override;

    DSRecordValueBuffer& record_;
    RunningTotalSource& runningTotals_;
};

}  // namespace varnock
