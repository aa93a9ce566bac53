// Walks the records of a data source in print order, with the previous, the current and the next one at hand.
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

// Of a group on this level that begins with the current record, only the first and the last record are
// visited. None: every record is.
using SkipLevel = std::optional<WORD>;

// When its data source ends, the cursor is at its end and has no values.
class RecordCursor final : public DSRecordCursor, public CZObject {
public:
    // Ends with its last reference.
    static CountedPtr<RecordCursor> create(DSDataSourceBase& source);
    // For the stack or as a member; references then don't end it.
    explicit RecordCursor(DSDataSourceBase& source);
    ~RecordCursor() override;
    RecordCursor(const RecordCursor&) = delete;
    RecordCursor& operator=(const RecordCursor&) = delete;

    void addRef() override { ++references_; }
    void release() override;
    DSDataSourceBase* dataSource() const noexcept { return source_; }

    // --- Moving. Records are read from the database as far as they are needed. Without a sink, the source's.
    // Leaves running totals and formula variables as they are.
    ErrorNumber seek(const ReadPosition& position, DSStatusSink* sink = nullptr, SkipLevel skip = {});
    // The same, and the source's variables become `variables`; none means those at the end of the first pass.
    ErrorNumber seekAndRestore(const ReadPosition& position, const FLFormulaVariableSet* variables,
                               DSStatusSink* sink = nullptr, SkipLevel skip = {});
    // Adds the record that it reaches to the running totals.
    ErrorNumber next(DSStatusSink* sink = nullptr, SkipLevel skip = {});
    ReadPosition getPosition() const;
    // Stands on one record of the caller's, without neighbours; none lets go of it.
    void setCurrentRecord(DSRecordValueCache* record);

    // --- The current record.
    bool isAtEnd() const noexcept;
    // At the end, and there never was a record.
    bool hasNoRecords() const noexcept;
    // Most charts and cross-tabs also count records of groups that are on no page.
    bool selectsRecords() const;
    // Whether groups and details are shown where it stands. Without a record, only a report that reads
    // nothing shows them, once, and its selection may still refuse that.
    ErrorNumber showsDetails(bool& shows);
    // Its place in print order.
    DWORD getCurrentRecordNumber() const noexcept;
    // The groups from `startLevel` inwards begin with it, those from `endLevel` inwards end; 0 is the report.
    bool startsGroups() const noexcept;
    WORD startLevel() const noexcept;
    bool endsGroups() const noexcept;
    WORD endLevel() const noexcept;
    // It both begins and ends groups from now on: for a report without records.
    void markGroupBoundaries();
    // The level from which on the details of its groups are passed over, if any.
    SkipLevel getSkipLevel() const noexcept;
    // At the end, only the whole report is left, the group of level 0.
    bool isInGroup(WORD level) const noexcept { return level == 0 || !isAtEnd(); }
    // How deep its group on that level stands in a hierarchy; 0 without one.
    WORD getHierarchyDepth(WORD level) const;
    // The record itself where it has no group on that level.
    DWORD getLastRecordOfGroup(DWORD record, WORD level) const;
    DSRecordValueCache* currentRecord() const noexcept { return records_[1].get(); }

    // False for what is in use, but isn't read, such as a column that only an SQL expression names.
    bool hasField(const RDFieldDefinition& field) const;
    // --- Values. Those of `getValue` cost no allocation, and memos come as texts.
    ErrorNumber getValue(RecordPlace place, const RDFieldDefinition& field, const void*& value) override;
    std::uint64_t versionOfValues(const RDFieldDefinition& field) const override;
    ErrorNumber getValues(RecordPlace place, const RDFieldDefinition& field, std::vector<const void*>& values,
                          std::vector<BYTE>& rangeFlags) override;
    // The bytes of a blob field in the current record, valid until the cursor moves; empty for none.
    ErrorNumber getBlob(const RDFieldDefinition& field, std::span<const BYTE>& bytes);
    ErrorNumber isSameAsPrevious(const RDFieldDefinition& field, bool& same);
    void setPageNumber(DWORD page);
    // Also makes the text of "Page N of M".
    ErrorNumber setPageCount(std::optional<DWORD> count, DWORD page);

    // --- What repeats. Sections of details may leave out what the last record that they have shown had as
    // well. There is no such record at the top of a page and after headers and footers.
    void noteShown(const RDSection& section);
    void forgetShown() noexcept {
        shown_.clear();
        amounts_.clear();
    }
    bool hasShown(const RDSection* section) const noexcept;
    ErrorNumber isSameAsShown(const RDFieldDefinition& field, const RDSection* section, bool& same);
    // The object or text element shows an amount for the current record; whether that is its first since
    // then.
    bool noteAmount(const void* place);

    // --- Formulas that run while printing, and their variables, which are the data source's.
    // Runs those of the section, in their order, and keeps their results with the current record.
    ErrorNumber evaluateDependentFormulas(const RDSection& section);
    ErrorNumber restoreFormulaVariables(const FLFormulaVariableSet* variables);
    ErrorNumber snapshotFormulaVariables(FLFormulaVariableSet::Mode mode,
                                         CountedPtr<FLFormulaVariableSet>& snapshot);
    // What has been computed for the current record while printing; none when there is nothing to keep.
    std::shared_ptr<const DSRecordSnapshot> takeRecordSnapshot() const;
    void restoreRecordSnapshot(const DSRecordSnapshot& snapshot);

    // --- Running totals. A cursor has none until it is told to start them or is given some.
    bool reportHasRunningTotals() const;
    // Anew, with the current record as their first. Does nothing in a report without any.
    ErrorNumber startRunningTotals();
    // As they stand, the current record included. Costs nothing until the cursor moves on.
    std::shared_ptr<const DSGroupSummaries> runningTotals() const noexcept { return runningTotals_; }
    // Those of the current record.
    void setRunningTotals(std::shared_ptr<const DSGroupSummaries> totals);

    // That of the group on the cross-tab's level that holds the current record, of level 0 at the end, too.
    // There is none without records.
    ErrorNumber getCrossTabGrid(RDCrossTabObject& crossTab, CountedPtr<DSValueGrid>& grid);
    // Fills an empty grid with what its chart or map shows for the current record's group, which must be
    // complete.
    ErrorNumber fillValueGrid(DSGridValueBase& grid);
    // Gives a subreport's parameters the values that its links take from the current record.
    ErrorNumber bindSubreportLinks(const RDPromptingVarLinkObject& links, DSDataSourceParameters& parameters);

    // --- For formulas.
    bool hasPreviousRecord() const override;
    bool hasNextRecord() const override;
    bool isInRepeatedGroupHeader() const override { return isInRepeatedHeader_; }
    // Formulas that have asked for it are computed anew.
    void setInRepeatedGroupHeader(bool repeated);
    WORD getDrillDownGroupLevel() const override;
    DWORD getDataSourceHandle() const override;
    FLFormulaVariableSet* getVariableSet() const override;

    // What page formatting is doing; the cursor only carries it to the objects.
    struct PageFlags {
        bool rawOutput = false;
        // The page is shown before all pages are counted.
        bool lacksPageCount = false;
        // Of the details, from 1.
        WORD copy = 1;
    };
    PageFlags pageFlags;

private:
    using Record = CountedPtr<DSRecordValueCache>;
    struct ShownRecord {
        Record last;
        // The current record takes its place when the cursor moves on: copies of the details repeat it whole.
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
    // By RecordPlace.
    std::array<Record, 3> records_;
    std::vector<ShownRecord> shown_;  // by the index of the details section
    // What has shown an amount, with the record for which it did so first.
    struct ShownAmount {
        const void* place;
        DWORD recordCounter;
        WORD copy;
    };
    std::vector<ShownAmount> amounts_;
    DWORD recordCounter_ = 0;
    DWORD groupCounter_ = 0;
    std::shared_ptr<const DSGroupSummaries> runningTotals_;
    // Whether the next record has taken over the values that last from record to record. It does so when one
    // is first asked for.
    bool nextHasKeptValues_ = false;
    bool isInRepeatedHeader_ = false;
    DWORD references_ = 0;
    bool endsWithLastReference_ = false;
};

}  // namespace varnock
