// Remembers what a range of a report's levels was like when its records were read, finds out what has changed
// since, and lays out the records. It is saved with them.
#pragma once

#include <memory>

#include "records/analysis/analysis_host.h"
#include "records/analysis/change_set.h"
#include "rows/layout/sort_keys.h"

namespace varnock {

class DSRecordCursor;
class DSRecordValueCache;
class DSReportContext;
class DSSummaryInfoList;
class DSTotallerInfo;
class FirstPassAnalysisObject;
class QEQueryBuilder;
class RDSection;
class ReportRecordLayout;
class SavedRecordFile;
class SelectionConditionTree;
struct AnalysisState;

// The sizes of the records, as files hold them.
struct RecordSizes {
    WORD constantDatabaseFields = 0;
    WORD otherDatabaseFields = 0;
    WORD memoFields = 0;
    WORD sqlExpressions = 0;
    WORD specialFields = 0;
    WORD constantFormulas = 0;
    WORD recurringSlots = 0;  // with those of the groups in record order
    WORD printTimeFormulas = 0;
    WORD groupsInRecordOrder = 0;
    DWORD constantDatabaseLength = 0;
    DWORD databaseLength = 0;
    DWORD constantFormulaLength = 0;
    DWORD recurringFormulaLength = 0;
    DWORD specialFieldLength = 0;
};

// What the database was asked for.
struct PreparedQuery {
    // The report uses no column: there is no query.
    bool nothingToRead = false;
    // No record can pass the selection: the query needn't be opened, and no records are read.
    bool selectsNothing = false;
    // The query says all that the selection formulas do. Where the database also compares values as the
    // report does, the formulas aren't evaluated again.
    bool selectionIsWhole = false;
    // They aren't in any case: there are none, or the records must be those that the server has grouped.
    bool selectionIsDone = false;
};

// What has become of the report since some records were read.
struct ReportState {
    // With this they go on. It is the one that they had where nothing has changed.
    CountedPtr<FirstPassAnalysisObject> analysis;
    ReportChangeSet changes;
};

// The levels are those of the context, which is prepared before each call that follows a change of the
// report.
class FirstPassAnalysisObject final : public Counted<FirstPassAnalysisObject> {
public:
    static constexpr WORD noLookAhead = 0xFFFF;

    // The host outlives it.
    FirstPassAnalysisObject(DSReportContext& context, AnalysisHost& host);
    FirstPassAnalysisObject(const FirstPassAnalysisObject&) = delete;
    FirstPassAnalysisObject& operator=(const FirstPassAnalysisObject&) = delete;
    ~FirstPassAnalysisObject();

    DSReportContext& context() const noexcept;
    // Forgets all that it has seen.
    void reset();
    // None while it has the records of an older file.
    CountedPtr<FirstPassAnalysisObject> copy() const;
    void swap(FirstPassAnalysisObject& other) noexcept { state_.swap(other.state_); }

    // --- Changes.
    // That of the rows (`AnalysisHost::rowsOrigin`) when it last compared the report.
    DWORD rowsOrigin() const noexcept;
    // Texts still compare as they did then.
    bool hasPresentTextOrder() const;
    // Whether the record selection differs from the one that was seen last. This one counts as seen
    // afterwards.
    bool compareRecordSelection();
    // The next comparison says so, whatever it finds.
    void markRecordSelectionChanged() noexcept;
    // Brings everything up to date. What a failed check has found is told by the next one.
    ErrorNumber checkForChanges(ReportChangeSet& changes, bool recordSelectionChanged);
    bool isAnalysed() const noexcept;
    // Of the last check.
    const ReportChangeSet& getChangeSet() const noexcept;
    // Whether, since this was last asked, the last OLAP grid of an older file has had its view set up.
    bool checkOlapColumnDimensions();
    // False for grouped records that a changed selection can't be applied to.
    bool selectionUsesOnlyReadFields() const;
    // A source reads grouped records: these lack the totals that no summary shows, also where those of others
    // have them.
    void forgetUnreadSummaries() noexcept;
    // After a pass has read and sorted all records. It matters only for analyses of older files, whose texts
    // were ordered by other rules.
    void markRecordsRead() noexcept;

    // --- What the last check, or loading, has found. The layout is never none, and the same object until it
    // changes.
    const RecordLayoutPtr& layout() const noexcept;
    const DSKeyList& sortKeys() const noexcept;
    const RecordSizes& sizes() const noexcept;
    std::size_t crossTabCount() const noexcept;
    // Formulas that nothing needs while reading are put off until printing.
    EvaluationTime getFieldEvaluationTime(const RDFieldDefinition& field) const;
    // A selection, or a formula that is evaluated while reading, uses memos.
    bool readsMemoFieldsFirst() const noexcept;
    bool isTwoPassesNeeded() const noexcept;
    // The outermost level whose groups must be complete before one of their records is printed.
    WORD getLookAheadLevel() const noexcept;

    // Those of the section's print-time formulas that aren't evaluated on demand, each after those that it
    // uses. The record is the cursor's current one.
    ErrorNumber evaluatePrintTimeFormulas(const RDSection& section, DSRecordCursor& cursor,
                                          DSRecordValueCache& record);
    // Whether the section has such formulas, and whether one of them looks at the previous or next record.
    bool hasPrintTimeFormulas(const RDSection& section) const;
    bool usesPreviousOrNext(const RDSection& section) const;
    // Those whose changes running totals watch run when a record arrives. Sections run them again, but for
    // those that assign variables.
    const std::vector<FieldReference>& watchedFormulas() const noexcept;
    // Other formulas use their variables, too, so all run in their sections, and what they assign when a
    // record arrives doesn't last.
    bool watchedShareVariables() const noexcept;

    // --- For the totallers, which share one info. It is made when it is first asked for after a change.
    ErrorNumber getSharedTotallerInfo(CountedPtr<DSTotallerInfo>& info);
    // That of the running totals; none before the first check.
    DSSummaryInfoList* getSummaryInfoList() const noexcept;

    // --- The query.
    // A report that uses no column reads no records.
    bool readsRecords() const;
    // Whether the records come in the order of the sort keys. It may connect to the database.
    bool decideSortPushDown() const;
    // The order in which formulas would see the records if a database handed them over; empty where that is
    // the order of their arrival.
    DSKeyList orderForReading() const;
    // Fills the query; binding its columns to the layout's places is left to the caller.
    ErrorNumber prepareTablesForReading(SelectionSource& source, QEQueryBuilder& query,
                                        PreparedQuery& prepared) const;
    // Fails for a selection that asks for one of several keys which count as the same.
    ErrorNumber checkSelectedKeys(SelectionSource& source) const;
    // All that selects the source's records. `exact`: the tree says the same. For a database the tree has
    // only what that can do; with `formulasAsFields` it is for the indexes of saved records, and may name
    // formulas.
    ErrorNumber simplifyRecordSelection(SelectionConditionTree& tree, SelectionSource* source, bool& exact,
                                        bool formulasAsFields) const;

    // --- Files. A state that makes no sense is invalidRecord; after an error the object is as after `reset`.
    ErrorNumber save(TslvStream& stream) const;
    ErrorNumber load(TslvStream& stream);
    // The oldest files hold the state in numbered sections between those of the data source. `finishArchive`
    // ends them, with what the data source has read.
    ErrorNumber loadFromArchive(CArchive& archive, WORD section);
    ErrorNumber finishArchive(const RecordSizes& sizes, bool buildSortKeys);

    // --- The records of older files, which have a byte for each character.
    // The records are laid out as this file has them. The data source reads the file after the next check,
    // which drops it when it lacks a field of the report. Formulas are evaluated anew.
    ErrorNumber setPreviousState(std::unique_ptr<SavedRecordFile> records);
    SavedRecordFile* previousState() const noexcept;
    void dropPreviousState() noexcept;
    // Whether `layout` still has a byte for each character. A state that was loaded doesn't say so itself.
    bool hasNarrowTexts() const noexcept;
    void markNarrowTexts() noexcept;
    // Makes room for wide texts, once: `layout` and `sortKeys` are new afterwards. A failure changes nothing.
    ErrorNumber widenLayout();
    // Turns the old images into new ones; none before `widenLayout`.
    const ReportRecordLayout* getWidening() const noexcept;

private:
    std::unique_ptr<AnalysisState> state_;
};

}  // namespace varnock
