// The first-pass analysis: stores what the report looked like when its records were read, finds later
// changes, and decides where records contain the value of each field. It is saved with the records.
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

// The sizes of the records, as files store them.
struct RecordSizes {
    WORD constantDatabaseFields = 0;
    WORD otherDatabaseFields = 0;
    WORD memoFields = 0;
    WORD sqlExpressions = 0;
    WORD specialFields = 0;
    WORD constantFormulas = 0;
    WORD recurringSlots = 0;  // number of formulas evaluated while reading, plus `groupsInRecordOrder`
    WORD printTimeFormulas = 0;
    WORD groupsInRecordOrder = 0;
    DWORD constantDatabaseLength = 0;
    DWORD databaseLength = 0;
    DWORD constantFormulaLength = 0;
    DWORD recurringFormulaLength = 0;
    DWORD specialFieldLength = 0;
};

// Facts about a query that was prepared for the database.
struct PreparedQuery {
    // Whether the report uses no column, so that there is no query.
    bool nothingToRead = false;
    // Whether no record can pass the selection, so that the query isn't run.
    bool selectsNothing = false;
    // Whether the query contains the whole selection. If the database also compares values like the report,
    // the selection formulas aren't evaluated again.
    bool selectionIsWhole = false;
    // Whether the selection formulas are never evaluated again: there are none, or the server groups the
    // records that it has selected.
    bool selectionIsDone = false;
};

// The result of comparing the report with its state when a source's records were read.
struct ReportState {
    // The analysis to use for the source's records from now on. If nothing has changed, this is the one that
    // they already have.
    CountedPtr<FirstPassAnalysisObject> analysis;
    ReportChangeSet changes;
};

// Analyses the report levels that are in `context()`. After a change of the report,
// `DSReportContext::prepare` must be called before the analysis is used.
class FirstPassAnalysisObject final : public Counted<FirstPassAnalysisObject> {
public:
    static constexpr WORD noLookAhead = 0xFFFF;

    // The host must outlive the analysis.
    FirstPassAnalysisObject(DSReportContext& context, AnalysisHost& host);
    FirstPassAnalysisObject(const FirstPassAnalysisObject&) = delete;
    FirstPassAnalysisObject& operator=(const FirstPassAnalysisObject&) = delete;
    ~FirstPassAnalysisObject();

    DSReportContext& context() const noexcept;
    // Discards everything that is stored about the report.
    void reset();
    // Returns null while the analysis has the records of an older file.
    CountedPtr<FirstPassAnalysisObject> copy() const;
    void swap(FirstPassAnalysisObject& other) noexcept { state_.swap(other.state_); }

    // --- Changes.
    // Returns the `AnalysisHost::rowsOrigin` at the time when the report was last compared.
    DWORD rowsOrigin() const noexcept;
    // Whether texts still compare as they did when the report was last compared.
    bool hasPresentTextOrder() const;
    // Whether the record selection has changed since the previous call. Stores it for the next call.
    bool compareRecordSelection();
    // Makes the next `compareRecordSelection` return true.
    void markRecordSelectionChanged() noexcept;
    // Compares the report with the stored state, returns the changes, and updates the state. If a check
    // fails, the next one also returns its changes.
    ErrorNumber checkForChanges(ReportChangeSet& changes, bool recordSelectionChanged);
    bool isAnalysed() const noexcept;
    // Returns the changes that the last check found.
    const ReportChangeSet& getChangeSet() const noexcept;
    // Whether the OLAP grids have converted the last member selections of an older file since the previous
    // call. If so, the saved data must be discarded.
    bool checkOlapColumnDimensions();
    // Whether the records contain all fields that the current selection uses. Records that the server has
    // grouped may lack some.
    bool selectionUsesOnlyReadFields() const;
    // Called when a source reads the database, which returns only the totals that summaries use now. Makes
    // later summaries ignore the unused totals of earlier records.
    void forgetUnreadSummaries() noexcept;
    // Called after a pass has read and sorted all records. Marks texts from older files, which were sorted by
    // other rules, as sorted by the current ones.
    void markRecordsRead() noexcept;

    // --- Results of the last check or of loading. The layout is never null, and a change replaces it.
    const RecordLayoutPtr& layout() const noexcept;
    const DSKeyList& sortKeys() const noexcept;
    const RecordSizes& sizes() const noexcept;
    std::size_t crossTabCount() const noexcept;
    // Returns when the field is evaluated. Formulas that aren't needed while reading are deferred until
    // printing.
    EvaluationTime getFieldEvaluationTime(const RDFieldDefinition& field) const;
    // Whether a selection, or a formula that is evaluated while reading, uses memos.
    bool readsMemoFieldsFirst() const noexcept;
    bool isTwoPassesNeeded() const noexcept;
    // Returns the outermost level whose groups must be complete before one of their records is printed.
    WORD getLookAheadLevel() const noexcept;

    // Evaluates the section's print-time formulas, except those that are evaluated on demand. Each formula
    // follows those that it uses. `record` must be the cursor's current one.
    ErrorNumber evaluatePrintTimeFormulas(const RDSection& section, DSRecordCursor& cursor,
                                          DSRecordValueCache& record);
    // These two return whether the section has print-time formulas, and whether one of them uses the previous
    // or next record.
    bool hasPrintTimeFormulas(const RDSection& section) const;
    bool usesPreviousOrNext(const RDSection& section) const;
    // Returns the watched formulas, whose changes of value control running totals. Running totals evaluate
    // them for each new record. Sections then evaluate them again, except those that assign variables, which
    // must run only once.
    const std::vector<FieldReference>& watchedFormulas() const noexcept;
    // Whether other formulas use variables of the watched formulas. If so, running totals restore the
    // variables after evaluating the watched formulas, and sections evaluate all watched formulas again.
    bool watchedShareVariables() const noexcept;

    // --- For the totallers, which share one info. It is created on the first call after a change.
    ErrorNumber getSharedTotallerInfo(CountedPtr<DSTotallerInfo>& info);
    // Returns how each running total is computed; null before the first check.
    DSSummaryInfoList* getSummaryInfoList() const noexcept;

    // --- The query.
    // Whether the report reads records. It doesn't if it uses no column.
    bool readsRecords() const;
    // Whether the records arrive in the order of the sort keys. May connect to the database.
    bool decideSortPushDown() const;
    // Returns the keys by which records must be sorted before formulas see them, because a database that can
    // sort would return them in this order. Empty if formulas can see the records as they arrive.
    DSKeyList orderForReading() const;
    // Fills the query. The caller must bind its columns to the slots in the layout.
    ErrorNumber prepareTablesForReading(SelectionSource& source, QEQueryBuilder& query,
                                        PreparedQuery& prepared) const;
    // Fails if the selection compares numbers that are too long for the report to tell apart (see
    // `checkLongKeys`).
    ErrorNumber checkSelectedKeys(SelectionSource& source) const;
    // Collects in `tree` all conditions that select the source's records, as far as the database can check
    // them. With `formulasAsFields`, also includes conditions on formulas, for the indexes of saved records.
    // Sets `exact` if no condition was left out.
    ErrorNumber simplifyRecordSelection(SelectionConditionTree& tree, SelectionSource* source, bool& exact,
                                        bool formulasAsFields) const;

    // --- Files. Loading returns invalidRecord for an invalid state. After an error, the analysis is empty.
    ErrorNumber save(TslvStream& stream) const;
    ErrorNumber load(TslvStream& stream);
    // Loads one numbered section of the state from the oldest files, which mix these sections with those of
    // the data source. After the last one, `finishArchive` completes the state with the record sizes that the
    // data source has loaded.
    ErrorNumber loadFromArchive(CArchive& archive, WORD section);
    ErrorNumber finishArchive(const RecordSizes& sizes, bool buildSortKeys);

    // --- Records of older files, whose texts have one byte per character.
    // Takes over the records of an older file, with the slots of their columns but without formula values.
    // The data source loads the records after the next check, unless the check has dropped them because they
    // lack a column of the report.
    ErrorNumber setPreviousState(std::unique_ptr<SavedRecordFile> records);
    SavedRecordFile* previousState() const noexcept;
    void dropPreviousState() noexcept;
    // Whether texts in `layout` still have one byte per character. A saved state doesn't tell, so the manager
    // calls `markNarrowTexts` if the loaded records have such texts.
    bool hasNarrowTexts() const noexcept;
    void markNarrowTexts() noexcept;
    // Converts `layout` and `sortKeys` to two bytes per character, unless this has been done. A failure
    // changes nothing.
    ErrorNumber widenLayout();
    // Returns the converter from the old layout to the new one; null before `widenLayout`.
    const ReportRecordLayout* getWidening() const noexcept;

private:
    std::unique_ptr<AnalysisState> state_;
};

}  // namespace varnock
