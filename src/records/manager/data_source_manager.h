// The manager of a report document's data sources: it finds or creates the source for a set of parameters,
// updates sources after changes of the report, and saves and loads them. The headings in the class name the
// files that define the functions below them.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "foundation/errors/error_number.h"
#include "foundation/objects/observed_ptr.h"
#include "foundation/objects/observed_use.h"
#include "model/groups/group_path.h"
#include "records/analysis/analysis_host.h"
#include "records/analysis/level_ranges.h"
#include "records/manager/row_origins.h"
#include "records/source/special_values.h"
#include "rows/values/text_order.h"

namespace varnock {

class CArchive;
class DSCrossTabGridManager;
class DSDataSet;
class DSDataSource;
class DSDataSourceBase;
class DSDataSourceParameters;
class DSGridManager;
class DSObjectInstanceManager;
class DSOlapGridManager;
class DSReportContext;
class DSReportParameters;
class DSSummaryInfoList;
class DataDocument;
class FirstPassAnalysisObject;
class RDReportDefinition;
class RDReportObject;
class RecordCursor;
class ReportView;
class SavedRecordFile;
class TslvStream;
struct ExternalSummaries;

// Options for updating a data source before a run.
struct RunPreparation {
    // The run's parameters, to be updated after changes of the report's parameter fields; null if they
    // needn't be updated.
    DSReportParameters* parameters = nullptr;
    // Whether the user is asked for missing values.
    bool requireValues = false;
    // Whether the report is only being loaded, so that it needn't be able to run.
    bool whileLoading = false;
    // Whether records are read again if a file can't store them together with those of the other sources.
    bool forFile = false;
};

class DataSourceManager final : private AnalysisHost {
public:
    explicit DataSourceManager(DataDocument& document);
    ~DataSourceManager();
    DataSourceManager(const DataSourceManager&) = delete;
    DataSourceManager& operator=(const DataSourceManager&) = delete;

    DataDocument& document() const noexcept { return document_; }
    // In the order in which they were created.
    std::vector<DSDataSourceBase*> dataSources() const;
    std::size_t dataSourceCount() const noexcept;

    // --- Finding and creating sources (source_lookup.cpp).
    // Returns the source for the parameters. If there is none, creates it, together with missing sources of
    // outer groups. A new source isn't in use yet, so the caller must hold it by a DataSourceUse.
    ErrorNumber findDataSourceForParameters(const DSDataSourceParameters& parameters,
                                            DSDataSourceBase*& source);
    // Fails if a group in the parameters' `groupPath` no longer exists, even if there is still a source for
    // it.
    ErrorNumber checkGroups(const DSDataSourceParameters& parameters);
    // These two return null if there is no such source.
    DSDataSourceBase* findDataSource(const DSDataSourceParameters& parameters) const;
    DSDataSourceBase* findDataSourceByPath(const DSDataSourceParameters& parameters) const;

    // --- Before a run (run_preparation.cpp).
    // Updates the source after changes of the report. May replace it by another one for the same parameters,
    // so callers that keep it must hold it by a DataSourceUse.
    ErrorNumber checkForDataSourceChanges(DSDataSourceBase*& source, const RunPreparation& next = {});
    // Updates all sources before a save, as far as this is possible without reading records.
    ErrorNumber checkForSavedDataChanges();
    // Checks whether the data of the view's run is ready for a save; with `makeDataSource`, also reads what
    // is missing. Sets `ready` if the records are complete, and `processed` if subreports, grids and charts
    // have their data too. Without `makeDataSource`, skips the second check if `processedSoFar` is false,
    // because another run lacks data already.
    ErrorNumber prepareDataForParameters(ReportView& view, bool& ready, bool& processed, bool processedSoFar,
                                         bool makeDataSource);
    // Reads all records. Returns userCancelled if they aren't complete afterwards.
    ErrorNumber readToEnd(DSDataSourceBase& source);
    // Whether the source has all its records, and a file can store them together with those of the other
    // sources.
    bool isReadyForFile(const DSDataSourceBase& source) const;
    // These two enclose a search, for which the report temporarily uses more columns. `endSearch` discards
    // the records that were read for the search, and restores those that they replaced.
    void beginSearch();
    void endSearch();
    bool isSearching() const noexcept { return isSearching_; }
    // Makes all following runs read the database again. `undoRefresh` restores the previous state with its
    // records.
    void beginRefresh();
    // Opens the cubes that were shown before the refresh. If this fails, the refresh fails too.
    ErrorNumber reopenCubes();
    void undoRefresh();
    // Whether there are still records from before the refresh, because not all subreports have been read
    // since.
    bool hasRecordsFromBeforeRefresh() const;
    // These two enclose a change of the tables' locations or links. Records are then read again, unless the
    // change restores the tables and links from which they came.
    void beginTableChange();
    // With `withLogon`, a host has changed the logon, and records are always read again.
    void endTableChange(bool withLogon = false);
    // Deletes the grids of cubes, and closes the cubes, so that they are read again.
    void discardCubeData();
    // Whether all records came from the tables as they are now.
    bool hasCurrentRows() const;
    // Whether some records must be left out of the report's file (see `staysOut`).
    bool leavesRecordsOut() const;
    // Called after a change of the report. The next check analyses everything again.
    void resetDataSetStates();

    // --- Levels (data_sets.cpp).
    // Returns the deepest level that is needed to format the source's pages. Groups and records further in
    // can be skipped.
    WORD getFormattingRangeEnd(const DSDataSourceBase& source) const;
    // Returns how each running total is computed.
    const DSSummaryInfoList* getSummaryInfoList(const DSDataSourceBase& source);

    // --- The data that objects store for each group. Each manager is created on first use.
    DSObjectInstanceManager& getObjectInstanceManager();
    // Identifies the source of a grid by the handle of the source that stores the records.
    DSCrossTabGridManager& getCrossTabGridManager();
    DSOlapGridManager& getOlapGridManager();
    DSGridManager& getGridManager();

    // --- Maintenance (data_source_manager.cpp).
    // Despite their names, `markChanged` notes that all data is ready for a save, `clearChanged` that it no
    // longer is, and `allChanged` returns whether it is.
    void markChanged(bool includeSubreports);
    void clearChanged() noexcept { changed_ = false; }
    bool allChanged(bool includeSubreports) const;
    bool canUseSavedData() const;
    // Whether at least one source has all its records.
    bool hasRecords() const;
    // Deletes all sources that aren't in use. Those in use only lose their records.
    void discardAllSavedData(bool includeSubreports);
    void deleteAllDataSources();
    // These three delete data sources, also those of subreports: the first deletes sources that
    // `findDataSource` doesn't return for their parameters, the second those without records or with records
    // from before a refresh, the third those that aren't in use.
    void releaseUnreachableDataSources();
    void releaseUnusedDataSources();
    void releaseIdleDataSources();
    // Makes the next check compute constants, such as the file's name, again.
    void markFormulasDirty();
    void resetAllTotallers();
    // Checks the stored records of the sources that weren't checked yet.
    ErrorNumber verifyNextDataSources();
    // Unpacks the records of older files before a save with data. If this fails, the save must not go on,
    // because it would lose them.
    ErrorNumber expandOlderRecords() const;

    // Called when a host sets the record selection. The records are selected again, even if the text is the
    // same.
    void markRecordSelectionChanged();
    // Called when groups from this level inwards have been deleted or moved. Deletes the drill-downs into
    // them.
    void resetFromGroupLevel(WORD level);
    // Stops running passes if the announced change of the report affects them.
    void onUpdate(DWORD hint);

    // --- For the sources.
    // Deletes the source, which empties all references to it. If one of its passes is running further up the
    // call stack, only discards its data.
    void removeDataSource(DSDataSourceBase& source);
    // Called when the source's parameter values have changed. From now on it is found by the new ones.
    void followParametersOf(const DSDataSourceBase& source);
    // Called when a host reads the query's text. Hosts edit the text and run it themselves, so from now on it
    // also contains the report's sort order.
    void noteQueryShown() noexcept { isQueryShown_ = true; }
    // Called when the source has its former records again. From now on, a file stores the columns of these:
    // otherwise, a save would read all records again, to store columns that only the dropped ones had.
    void storeColumnsOf(const DSDataSource& source);
    // For a source that reads only one group from the database, `takeSummariesFromParent` returns the totals
    // of the outer groups, and `collectDrillDownRanges` the conditions that restrict the query to the group
    // (drill_down_ranges.cpp).
    ErrorNumber takeSummariesFromParent(const DSDataSourceBase& source,
                                        std::vector<ExternalSummaries>& totals);
    ErrorNumber collectDrillDownRanges(const DSDataSourceBase& source, std::vector<SelectionNode>& ranges);
    // Returns the source of the whole report. `source` may be that of a group that a viewer has opened.
    const DSDataSource& outermostSource(const DSDataSource& source) const;
    // Returns the number of the read that gave the source with this handle its records
    // (`RecordRun::reading`). If there is no such source, returns that of the latest read of the whole
    // report.
    DWORD readingOf(DWORD handle) const;
    // These four update the instances and grids of a source (object_data.cpp).
    void dropObjectData(const DSDataSourceBase& source, bool staleOnly);
    void moveObjectData(const DSDataSourceBase& from, DSDataSourceBase& to);
    void restampObjectData(const DSDataSourceBase& source);
    void dropGridsOf(const DSDataSourceBase& source);
    // Computes the data of a grid, chart or map for the cursor's current record.
    ErrorNumber prepareObjectData(RecordCursor& cursor, RDReportObject& object);

    // --- Saved data (stored/stored_manager.cpp). DataDocument calls these.
    // Whether a file can store all sources, which it numbers with 16 bits.
    bool fitsInFile() const;
    // Must be called before `store`. If the report can't run as it is, its data is saved as it was read.
    ErrorNumber prepareToStore();
    ErrorNumber store(DWORD number, WORD format);
    ErrorNumber load(DWORD number, WORD format, bool& loaded);
    ErrorNumber loadV60(CArchive& archive, WORD schema, bool& loaded);
    // Called for files that keep their records outside the report. Stores the records until
    // `checkForDataSourceChanges` passes them to the first source.
    ErrorNumber resetDataSetsWithLegacyRecords(std::unique_ptr<SavedRecordFile> records);
    ErrorNumber prepareLoadedSavedData();
    // These two save and load the instances and grids, which follow the sources in the document's own stream
    // (object_data.cpp).
    ErrorNumber storeObjectData(TslvStream& stream);
    ErrorNumber loadObjectData(TslvStream& stream);
    // Moves the data of all sources from the file to temporary files, so that they can continue without the
    // file.
    ErrorNumber discardAllStoredData();
    ErrorNumber closeAllSubStorages();
    // `getStoredIndex` returns the source's index among those that were saved last, or 0xFFFF if it isn't one
    // of them. `getDataSourceAt` returns the source that was saved or loaded with this index, or null.
    WORD getStoredIndex(const DSDataSourceBase& source) const;
    DSDataSourceBase* getDataSourceAt(WORD index) const;

private:
    // A data source and its place in a tree. The sources of groups are below that of the whole report.
    struct DSDataNode {
        std::unique_ptr<DSDataSourceBase> source;
        DSDataSet* dataSet = nullptr;
        DSDataNode* parent = nullptr;
        ObservedUse<DSDataSourceBase> parentUse;
        // The sources of inner groups, by the numbers of these groups.
        std::map<LONG, DSDataNode*> children;
        bool isRoot = false;
        std::string rootKey;
    };

    std::size_t getLevelRangeCount() const override { return levelRanges_.size(); }
    bool isQueryShown() const override { return isQueryShown_; }
    DWORD rowsOrigin() const override { return origins_.present(); }
    ErrorNumber recompileForStringComparison() override;
    void discardDetailGrids() override;
    void discardCrossTabData(RDGridObject& crossTab) override;
    void discardAnalysisData(RDAnalysisObject& object, bool removeInstances) override;

    RDReportDefinition& report() const;
    std::vector<DataSourceManager*> subreportManagers() const;
    DSDataNode* nodeOf(const DSDataSourceBase& source) const;
    // Returns references that become null if a source is deleted, for loops in which this may happen.
    std::vector<ObservedPtr<DSDataSourceBase>> observeAllSources() const;
    void deleteDataSourcesFromLevel(WORD level);
    void discardAllObjectData();
    // These two set aside computed OLAP grids and open cubes before a refresh, and restore them if it is
    // undone.
    void setCubeDataAside();
    void restoreCubeData();
    void removeAllOwnSources();
    template <class Condition>
    void removeDataSources(Condition&& condition);

    // --- source_lookup.cpp
    std::string makeRootKey(const DSDataSourceParameters& parameters) const;
    DSDataNode* findRoot(const DSDataSourceParameters& parameters) const;
    DSDataNode* findNode(const DSDataSourceParameters& parameters, bool nearest) const;
    ErrorNumber createDataSources(const DSDataSourceParameters& parameters, DSDataSourceBase*& source);
    ErrorNumber createRoot(const DSDataSourceParameters& parameters, DSDataSourceBase*& source);
    ErrorNumber createChild(const DSDataSourceParameters& parameters, DSDataSourceBase*& source);
    ErrorNumber completeFirstPass(DSDataSourceBase*& source);
    ErrorNumber findCompleteParent(const DSDataSourceBase& source, DSDataSourceBase*& parent);
    DSDataSourceBase& addDataSource(std::unique_ptr<DSDataSourceBase> source, DSDataSet& dataSet);

    // --- data_sets.cpp
    void followSpecialValues();
    // Finds out which levels the server groups now. If there are records of other levels, updates the ranges
    // only for a run, which reads the records again.
    ErrorNumber updateLevelRanges(bool isForRun = true);
    // Whether all levels use the same records, those of the details.
    bool isOneRange() const;
    bool hasDetailsOfAll() const;
    void setLevelRanges(LevelRanges ranges);
    const LevelRange* findLevelRange(WORD level) const;
    DSDataSet& findOrAddDataSet(LevelRange range);
    void prepare(DSDataSet& dataSet) const;
    ErrorNumber compileReportFormulas(bool full);

    // --- run_preparation.cpp
    ErrorNumber checkOnce(ObservedPtr<DSDataSourceBase>& source, const DSDataSourceParameters& parameters,
                          const RunPreparation& next);
    // Whether a save must leave out the records: a file can't tell that the tables have moved, or that text
    // sorts differently, since they were read.
    bool staysOut(const FirstPassAnalysisObject& analysis) const;
    // Discards what the database has reported about tables and grouping.
    void forgetDatabase();
    void restoreFormerRuns() const;
    ErrorNumber bringInLine(DSDataSource& source, const RunPreparation* next);
    // Returns all sources except the `DSDrillDownDataSource`s, which have no records of their own. If `of`
    // isn't null, returns only those of this data set.
    std::vector<DSDataSource*> readingSources(const DSDataSet* of = nullptr) const;
    static bool hasColumnsOf(const DSDataSource& source, const FirstPassAnalysisObject& analysis);
    ErrorNumber updateAllLevelRanges(bool isForRun);
    ErrorNumber applyReportParameters(DSReportParameters& parameters, bool requireValues);
    ErrorNumber updateReportParameters();
    bool hasSavedDataChanged();
    bool refuseGroupingOnServer(const DSDataSourceBase& source);
    // Whether the database must be compared with the report before it is read. `source` is null before the
    // first source is created.
    bool needsVerifying(const DSDataSourceBase* source) const;
    // Called after a check of the sources, which has returned `failed`. Compares the database with the
    // report, and then repeats the check by calling `retry`.
    ErrorNumber verifyAndRetry(ErrorNumber failed, const DSDataSourceParameters& parameters,
                               DSReportParameters* run, const std::function<ErrorNumber()>& retry);
    ErrorNumber verifyDatabase(const DSDataSourceParameters& parameters, DSReportParameters* run);

    // --- ../stored/stored_manager.cpp
    // Moves the source's data from the file to temporary files. Discards damaged data.
    static ErrorNumber discardStoredData(DSDataSource& source);
    ErrorNumber saveDataSets(TslvStream& stream);
    ErrorNumber loadDataSets(TslvStream& stream, WORD format);
    ErrorNumber loadV60DataSource(DWORD number, WORD position);

    DataDocument& document_;
    // By the sources' handles.
    mutable std::map<DWORD, DSDataNode> nodes_;
    // The roots of the trees by their parameter values, because a linked subreport has a source for each
    // value of its links.
    mutable std::unordered_multimap<std::string, DSDataNode*> roots_;
    // The numbers of the linked subreport parameters whose values are in the keys of `roots_`.
    mutable std::vector<WORD> rootLinks_;
    mutable bool rootsAreStale_ = false;
    mutable TextSortKeys rootTexts_{TextOrder(true)};
    std::vector<std::unique_ptr<DSDataSet>> dataSets_;
    LevelRanges levelRanges_;
    LevelRanges formattingLevelRanges_;
    bool levelRangesStale_ = true;
    // Whether `levelRanges_` comes from a file, and may differ from what `analyzeGroupBy` returns now.
    bool hasRangesOfFile_ = false;
    // The print date and time for which the formulas were compiled.
    std::pair<LONG, LONG> compiledForMoment_;
    std::vector<SpecialValue> specialValues_;
    bool serverGroupingRefused_ = false;
    bool isQueryShown_ = false;
    bool isSearching_ = false;
    RowOrigins origins_;
    // Whether the database has been compared with the report since the data was last discarded.
    bool isVerified_ = false;
    bool changed_ = false;
    DWORD lastVerifiedHandle_ = 0;
    // The handles of the stored sources, in the order of the file.
    std::vector<DWORD> storedHandles_;
    std::unordered_map<DWORD, WORD> storedIndexes_;
    std::unique_ptr<DSObjectInstanceManager> objectInstanceManager_;
    std::unique_ptr<DSCrossTabGridManager> crossTabGridManager_;
    std::unique_ptr<DSOlapGridManager> olapGridManager_;
    std::unique_ptr<DSGridManager> gridManager_;
};

}  // namespace varnock
