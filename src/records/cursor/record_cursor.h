// A cursor over the records of a data source in print order. The previous and the next record are also
// available.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "formula/environment/record_source.h"
#include "formula/variables/variable_set.h"
#include "records/cursor/read_position.h"

namespace varnock {

class DSDataSourceBase;
class DSDataSourceParameters;
class DSFieldDataValue;
class DSGridValueBase;
class DSGroupSummaries;
class DSValueGrid;
class RDCrossTabObject;
class DSRecordValueCache;
class DSStatusSink;
class RDPromptingVarLinkObject;
class RDSection;
enum class QVSpecialVarType : LONG;
struct DSRecordSnapshot;

// The level at which records inside groups are skipped: only the first and the last record of each group are
// visited. None to visit every record.
using SkipLevel = std::optional<WORD>;

// When its data source is deleted, the cursor is at its end and has no values.
class RecordCursor final : public DSRecordCursor, public CZObject {
public:
    // Creates a cursor that is deleted with its last reference.
    static CountedPtr<RecordCursor> create(DSDataSourceBase& source);
    // For cursors on the stack or as members, which references don't delete.
    explicit RecordCursor(DSDataSourceBase& source);
    ~RecordCursor() override;
    RecordCursor(const RecordCursor&) = delete;
    RecordCursor& operator=(const RecordCursor&) = delete;

    void addRef() override { ++references_; }
    void release() override;
    DSDataSourceBase* dataSource() const noexcept { return source_; }

    // --- Moving. Reads more records from the database if necessary. If `sink` is null, uses the source's.
    // Moves to the position, but leaves running totals and formula variables unchanged.
    ErrorNumber seek(const ReadPosition& position, DSStatusSink* sink = nullptr, SkipLevel skip = {});
    // Like `seek`, but also restores the source's variables; null means their values at the end of the first
    // pass.
    ErrorNumber seekAndRestore(const ReadPosition& position, const FLFormulaVariableSet* variables,
                               DSStatusSink* sink = nullptr, SkipLevel skip = {});
    // Moves to the next record, and adds it to the running totals.
    ErrorNumber next(DSStatusSink* sink = nullptr, SkipLevel skip = {});
    ReadPosition getPosition() const;
    // Makes the caller's record the current one, without changing its neighbours. Null releases it.
    void setCurrentRecord(DSRecordValueCache* record);

    // --- The current record.
    bool isAtEnd() const noexcept;
    // Whether the cursor is at the end because there are no records.
    bool hasNoRecords() const noexcept;
    // Whether the source has selected any records, including those of groups that are on no page: most charts
    // and cross-tabs show these too.
    bool selectsRecords() const;
    // Whether groups and details are shown at the current position. A report that reads no records shows them
    // once, unless its record selection is false.
    ErrorNumber showsDetails(bool& shows);
    // Returns the current record's position in print order.
    DWORD getCurrentRecordNumber() const noexcept;
    // The groups from `startLevel` inwards begin with the current record, and those from `endLevel` inwards
    // end with it. Level 0 is the report.
    bool startsGroups() const noexcept;
    WORD startLevel() const noexcept;
    bool endsGroups() const noexcept;
    WORD endLevel() const noexcept;
    // Called if a report has no records. Lets all groups begin and end at the cursor's position, so that
    // headers and footers can be shown.
    void markGroupBoundaries();
    // Returns the outermost level on which the details of groups are skipped; none if all are shown.
    SkipLevel getSkipLevel() const noexcept;
    // Whether there is a current group on that level. At the end, only the whole report (level 0) is left.
    bool isInGroup(WORD level) const noexcept { return level == 0 || !isAtEnd(); }
    // Returns how deep the record's group on that level is in its hierarchy; 0 without a hierarchy.
    WORD getHierarchyDepth(WORD level) const;
    // Returns the last record of the group on that level that contains `record`; `record` itself if there is
    // none.
    DWORD getLastRecordOfGroup(DWORD record, WORD level) const;
    DSRecordValueCache* currentRecord() const noexcept { return records_[1].get(); }

    // Whether the field's values are read. Fields can be in use without being read, such as a column that
    // only an SQL expression names.
    bool hasField(const RDFieldDefinition& field) const;
    // --- Values. `getValue` allocates no memory, and returns memos as texts.
    ErrorNumber getValue(RecordPlace place, const RDFieldDefinition& field, const void*& value) override;
    std::uint64_t versionOfValues(const RDFieldDefinition& field) const override;
    ErrorNumber getValues(RecordPlace place, const RDFieldDefinition& field, std::vector<const void*>& values,
                          std::vector<BYTE>& rangeFlags) override;
    // Returns the bytes of a blob in the current record, which are valid until the cursor moves; empty for
    // null.
    ErrorNumber getBlob(const RDFieldDefinition& field, std::span<const BYTE>& bytes);
    ErrorNumber isSameAsPrevious(const RDFieldDefinition& field, bool& same);
    void setPageNumber(DWORD page);
    // Sets the special fields for the number of pages and for "Page N of M". `count` is empty until the
    // number is known.
    ErrorNumber setPageCount(std::optional<DWORD> count, DWORD page);

    // --- Repeated values.
    // Notes that the section shows the current record. Sections of details may leave out values that are the
    // same as in the last record they have shown. `forgetShown` is called at the top of a page, and after
    // headers and footers.
    void noteShown(const RDSection& section);
    void forgetShown() noexcept {
        shown_.clear();
        amounts_.clear();
    }
    bool hasShown(const RDSection* section) const noexcept;
    ErrorNumber isSameAsShown(const RDFieldDefinition& field, const RDSection* section, bool& same);
    // Called when the object or text element at `origin` shows an amount of money for the current record.
    // Returns whether this is its first one since `forgetShown`, because only the first may have a currency
    // symbol.
    bool noteAmount(const void* origin);

    // --- Formulas that are evaluated while printing, and their variables, which belong to the data source.
    // Evaluates the section's formulas in their order, and stores their results with the current record.
    ErrorNumber evaluateDependentFormulas(const RDSection& section);
    ErrorNumber restoreFormulaVariables(const FLFormulaVariableSet* variables);
    ErrorNumber snapshotFormulaVariables(FLFormulaVariableSet::Mode mode,
                                         CountedPtr<FLFormulaVariableSet>& snapshot);
    // Returns the values that were computed for the current record while printing; null if there are none.
    std::shared_ptr<const DSRecordSnapshot> takeRecordSnapshot() const;
    void restoreRecordSnapshot(const DSRecordSnapshot& snapshot);

    // --- Running totals. A cursor has none until they are started or set.
    bool reportHasRunningTotals() const;
    // Starts the totals with the current record as their first. Does nothing if the report has no running
    // totals.
    ErrorNumber startRunningTotals();
    // Returns the current totals, which include the current record. They are copied only when the cursor
    // moves on.
    std::shared_ptr<const DSGroupSummaries> runningTotals() const noexcept { return runningTotals_; }
    // `totals` must include the current record.
    void setRunningTotals(std::shared_ptr<const DSGroupSummaries> totals);

    // Returns the grid for the current record's group on the cross-tab's level. At the end, there is one only
    // for level 0. `grid` becomes null if there are no records.
    ErrorNumber getCrossTabGrid(RDCrossTabObject& crossTab, CountedPtr<DSValueGrid>& grid);
    // Fills an empty grid with the values that its chart or map shows for the current record's group, which
    // must be complete.
    ErrorNumber fillValueGrid(DSGridValueBase& grid);
    // Gives a subreport's parameters the values that its links take from the current record.
    ErrorNumber bindSubreportLinks(const RDPromptingVarLinkObject& links, DSDataSourceParameters& parameters);

    // --- Called by formulas.
    bool hasPreviousRecord() const override;
    bool hasNextRecord() const override;
    bool isInRepeatedGroupHeader() const override { return isInRepeatedHeader_; }
    // If `repeated` has changed, clears the results of formulas that are evaluated on demand, because they
    // may use it.
    void setInRepeatedGroupHeader(bool repeated);
    WORD getDrillDownGroupLevel() const override;
    DWORD getDataSourceHandle() const override;
    FLFormulaVariableSet* getVariableSet() const override;

    // The state of page formatting. The cursor only passes it to the objects.
    struct PageFlags {
        bool rawOutput = false;
        // Whether the page is shown before all pages are counted.
        bool lacksPageCount = false;
        // The number of the current copy of the details, from 1.
        WORD copy = 1;
    };
    PageFlags pageFlags;

private:
    using Record = CountedPtr<DSRecordValueCache>;
    struct ShownRecord {
        Record last;
        // Whether the section has shown the current record. Until the cursor moves on, `last` remains the
        // record that was shown before, so that all copies of the details show the same values.
        bool isCurrent = false;
    };

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    DSRecordValueCache* recordAt(RecordPlace place) const noexcept {
        return records_[static_cast<std::size_t>(place)].get();
    }
    DSRecordValueCache& renew(RecordPlace place);
    ErrorNumber moveTo(const ReadPosition& position, DSStatusSink* sink, SkipLevel skip);
    ErrorNumber moveOn(DSStatusSink* sink, SkipLevel skip);
    ErrorNumber fetchKnown(RecordPlace place, const ReadPosition::Entry& entry, DSStatusSink* sink);
    ErrorNumber fetchNext(DSStatusSink* sink, SkipLevel skip);
    void markEndOfCurrent();
    void setSpecialVariableValue(QVSpecialVarType type, DWORD value, DSRecordValueCache& record) const;
    ErrorNumber readValue(RecordPlace place, const RDFieldDefinition& field, const void*& value);
    ErrorNumber addToRunningTotals();

    DSDataSourceBase* source_;
    // Indexed by RecordPlace.
    std::array<Record, 3> records_;
    std::vector<ShownRecord> shown_;  // by the index of the details section
    // An object or text element that has shown an amount of money, and the record for which it first did so.
    struct ShownAmount {
        const void* place;
        DWORD recordCounter;
        WORD copy;
    };
    std::vector<ShownAmount> amounts_;
    DWORD recordCounter_ = 0;
    DWORD groupCounter_ = 0;
    std::shared_ptr<const DSGroupSummaries> runningTotals_;
    // Whether the next record already has the group names, totals and special fields that it shares with the
    // current one. They are copied when one of them is first needed.
    bool nextHasKeptValues_ = false;
    bool isInRepeatedHeader_ = false;
    DWORD references_ = 0;
    bool endsWithLastReference_ = false;
};

}  // namespace varnock
