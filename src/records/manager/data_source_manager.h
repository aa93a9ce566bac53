// The data sources of one report document: finds the one for a set of parameters or makes it, keeps them in
// step with the report, and saves and loads them. The headings name the files of the operations under them.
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

// How a data source is brought in line with its report before a run.
struct RunPreparation {
    // The run's parameters, if they shall follow the report's parameter fields too.
    DSReportParameters* parameters = nullptr;
    // Missing values are asked for.
    bool requireValues = false;
    // Nothing runs yet, so a report that can't run must pass too.
    bool whileLoading = false;
    // Records that don't fit into a file beside the others are read anew.
    bool forFile = false;
};

class DataSourceManager final : private AnalysisHost {
public:
    explicit DataSourceManager(DataDocument& document);
    ~DataSourceManager();
    DataSourceManager(const DataSourceManager&) = delete;
    DataSourceManager& operator=(const DataSourceManager&) = delete;

    DataDocument& document() const noexcept { return document_; }
    // In the order in which they were made.
    std::vector<DSDataSourceBase*> dataSources() const;
    std::size_t dataSourceCount() const noexcept;

    // --- Finding and making sources (source_lookup.cpp).
    // Made when there is none, with those of the outer groups. No DataSourceUse holds a new one yet.
    ErrorNumber findDataSourceForParameters(const DSDataSourceParameters& parameters,
                                            DSDataSourceBase*& source);
    // Fails where one is gone whose source is still there.
    ErrorNumber checkGroups(const DSDataSourceParameters& parameters);
    // These two never make one.
    DSDataSourceBase* findDataSource(const DSDataSourceParameters& parameters) const;
    DSDataSourceBase* findDataSourceByPath(const DSDataSourceParameters& parameters) const;

    // --- Before a run (run_preparation.cpp).
    // The source may be replaced by another for the same parameters; who keeps it holds a DataSourceUse.
    ErrorNumber checkForDataSourceChanges(DSDataSourceBase*& source, const RunPreparation& next = {});
    // The same for all sources, before a save, as far as nothing must be read for it.
    ErrorNumber checkForSavedDataChanges();
    // For the view's run: `ready` tells whether its records are complete, `processed` whether its subreports,
    // grids and charts have their data too. That needn't be found out when earlier runs lacked some
    // (`processedSoFar`). With `makeDataSource` what is missing is read.
    ErrorNumber prepareDataForParameters(ReportView& view, bool& ready, bool& processed, bool processedSoFar,
                                         bool makeDataSource);
    // To the end; userCancelled when the records aren't all there afterwards.
    ErrorNumber readToEnd(DSDataSourceBase& source);
    // It has all its records, and a file has room for them.
    bool isReadyForFile(const DSDataSourceBase& source) const;
    // Around a search, for which the report uses further columns for a while. What is read for these goes at
    // its end, and the records that it was to replace are there again.
    void beginSearch();
    void endSearch();
    bool isSearching() const noexcept { return isSearching_; }
    // Whatever is run from now on reads the database again. `undoRefresh`: as before, with the records that
    // were there.
    void beginRefresh();
    // The cubes that were shown before the refresh, which fails without them.
    ErrorNumber reopenCubes();
    void undoRefresh();
    // Not all subreports have been read since.
    bool hasRecordsFromBeforeRefresh() const;
    // Around a change of where the tables are or how they are linked. The records are then read anew, unless
    // the change brings back the place that they came from.
    void beginTableChange();
    // Who has logged on otherwise wants to see what the database gives now, in any case.
    void endTableChange(bool withLogon = false);
    // Cubes are read again, and their grids made anew.
    void discardCubeData();
    // All records came from the tables as they are now.
    bool hasCurrentRows() const;
    // Some must stay out of the report's file (`staysOut`).
    bool leavesRecordsOut() const;
    // The report changed: all is analysed again at the next check.
    void resetDataSetStates();

    // --- Levels (data_sets.cpp).
    // The level at which the formatting of the source's records may end; the details' where all are needed.
    WORD getFormattingRangeEnd(const DSDataSourceBase& source) const;
    // That of the running totals.
    const DSSummaryInfoList* getSummaryInfoList(const DSDataSourceBase& source);

    // --- What objects keep for each group; made on first request.
    DSObjectInstanceManager& getObjectInstanceManager();
    // It knows a source by the handle of the one that holds its records.
    DSCrossTabGridManager& getCrossTabGridManager();
    DSOlapGridManager& getOlapGridManager();
    DSGridManager& getGridManager();

    // --- Upkeep (data_source_manager.cpp).
    // "Changed" says that all data is prepared and has stayed valid since: a save needn't go through it
    // again.
    void markChanged(bool includeSubreports);
    void clearChanged() noexcept { changed_ = false; }
    bool allChanged(bool includeSubreports) const;
    bool canUseSavedData() const;
    // At least one source has all its records.
    bool hasRecords() const;
    // Sources in use stay, without their records.
    void discardAllSavedData(bool includeSubreports);
    void deleteAllDataSources();
    // These three go on with the subreports' managers. They end the sources that their own parameters don't
    // find, those without records, and those that nobody uses.
    void releaseUnreachableDataSources();
    void releaseUnusedDataSources();
    void releaseIdleDataSources();
    // Constants such as the file's name are computed again at the next check.
    void markFormulasDirty();
    void resetAllTotallers();
    // Checks the stored records of the sources that weren't checked yet.
    ErrorNumber verifyNextDataSources();
    // Before a save with data, which would drop what can't be read.
    ErrorNumber expandOlderRecords() const;

    // A host has set the record selection: the records are selected again, even if it reads as before.
    void markRecordSelectionChanged();
    // Groups from this level inwards have gone or changed places: the drill-downs into them end.
    void resetFromGroupLevel(WORD level);
    // What a change of the report announces may halt the passes that are under way.
    void onUpdate(DWORD hint);

    // --- For the sources.
    // Those who hold it forget it. One whose pass is under way, further up the stack, only loses its data.
    void removeDataSource(DSDataSourceBase& source);
    // Its values have changed: it is found by the new ones from now on.
    void followParametersOf(const DSDataSourceBase& source);
    // Hosts edit the query's text and run it themselves, so from now on it has the report's order too.
    void noteQueryShown() noexcept { isQueryShown_ = true; }
    // For a source that reads one group itself: the totals around that group, and what confines a query to it
    // (drill_down_ranges.cpp).
    ErrorNumber takeSummariesFromParent(const DSDataSourceBase& source,
                                        std::vector<ExternalSummaries>& totals);
    ErrorNumber collectDrillDownRanges(const DSDataSourceBase& source, std::vector<SelectionNode>& ranges);
    // Instances and grids (object_data.cpp).
    void dropObjectData(const DSDataSourceBase& source, bool staleOnly);
    void moveObjectData(const DSDataSourceBase& from, DSDataSourceBase& to);
    void restampObjectData(const DSDataSourceBase& source);
    void dropGridsOf(const DSDataSourceBase& source);
    // Makes the data of a grid, chart or map for the cursor's current record.
    ErrorNumber prepareObjectData(RecordCursor& cursor, RDReportObject& object);

    // --- Saved data (stored/stored_manager.cpp). DataDocument calls these.
    // Files count sources in 16 bits.
    bool fitsInFile() const;
    // Before `store`. Where the report can't be run as it is, its data is saved as it was read.
    ErrorNumber prepareToStore();
    ErrorNumber store(DWORD number, WORD format);
    ErrorNumber load(DWORD number, WORD format, bool& loaded);
    ErrorNumber loadV60(CArchive& archive, WORD schema, bool& loaded);
    // For the readers of files that keep records outside the report: the first source that is checked takes
    // them.
    ErrorNumber resetDataSetsWithLegacyRecords(std::unique_ptr<SavedRecordFile> records);
    ErrorNumber prepareLoadedSavedData();
    // The instances and grids follow the sources, in the document's own stream (object_data.cpp).
    ErrorNumber storeObjectData(TslvStream& stream);
    ErrorNumber loadObjectData(TslvStream& stream);
    // The sources go on without what the file holds of them.
    ErrorNumber discardAllStoredData();
    ErrorNumber closeAllSubStorages();
    // The place of a source among those that `store` wrote last, 0xFFFF for another one; and the source that
    // `load` read in that place, if any.
    WORD getStoredIndex(const DSDataSourceBase& source) const;
    DSDataSourceBase* getDataSourceAt(WORD index) const;

private:
    // A source with its place among the others. Those of groups hang below that of the whole report.
    struct DSDataNode {
        std::unique_ptr<DSDataSourceBase> source;
        DSDataSet* dataSet = nullptr;
        DSDataNode* parent = nullptr;
        ObservedUse<DSDataSourceBase> parentUse;
        // By the numbers of their groups.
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
    // For walks during which sources may end.
    std::vector<ObservedPtr<DSDataSourceBase>> observeAllSources() const;
    void deleteDataSourcesFromLevel(WORD level);
    void discardAllObjectData();
    // Computed OLAP grids and open cubes belong to one reading of the database.
    void setCubeDataAside();
    void takeCubeDataBack();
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
    ErrorNumber updateLevelRanges();
    // All levels are read together, with their details.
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
    // The records came from another place, or texts compared otherwise then. No file tells either.
    bool staysOut(const FirstPassAnalysisObject& analysis) const;
    // What it has said of tables and grouping.
    void forgetDatabase();
    void takeFormerRunsBack() const;
    ErrorNumber bringInLine(DSDataSource& source, const RunPreparation* next);
    // Without a set, those of all.
    std::vector<DSDataSource*> readingSources(const DSDataSet* of = nullptr) const;
    static bool hasColumnsOf(const DSDataSource& source, const FirstPassAnalysisObject& analysis);
    ErrorNumber updateAllLevelRanges();
    ErrorNumber applyReportParameters(DSReportParameters& parameters, bool requireValues);
    ErrorNumber updateReportParameters();
    bool hasSavedDataChanged();
    bool refuseGroupingOnServer(const DSDataSourceBase& source);
    // Without a source: before the first one is made.
    bool needsVerifying(const DSDataSourceBase* source) const;
    // Verifies the database after a check, which may have `failed`, and calls `retry`.
    ErrorNumber verifyAndRetry(ErrorNumber failed, const DSDataSourceParameters& parameters,
                               DSReportParameters* run, const std::function<ErrorNumber()>& retry);
    ErrorNumber verifyDatabase(const DSDataSourceParameters& parameters, DSReportParameters* run);

    // --- ../stored/stored_manager.cpp
    // The source goes on without what the file holds of it.
    static ErrorNumber discardStoredData(DSDataSource& source);
    ErrorNumber saveDataSets(TslvStream& stream);
    ErrorNumber loadDataSets(TslvStream& stream, WORD format);
    ErrorNumber loadV60DataSource(DWORD number, WORD position);

    DataDocument& document_;
    // By the sources' handles.
    mutable std::map<DWORD, DSDataNode> nodes_;
    // By their parameter values: a linked subreport has a source for each value of its links.
    mutable std::unordered_multimap<std::string, DSDataNode*> roots_;
    // The numbers of the parameters that had links then.
    mutable std::vector<WORD> rootLinks_;
    mutable bool rootsAreStale_ = false;
    mutable TextSortKeys rootTexts_{TextOrder(true)};
    std::vector<std::unique_ptr<DSDataSet>> dataSets_;
    LevelRanges levelRanges_;
    LevelRanges formattingLevelRanges_;
    bool levelRangesStale_ = true;
    // The records are those of a file, and no check has found yet that today's rules group them alike.
    bool hasRangesOfFile_ = false;
    // The print date and time that formulas take for the present.
    std::pair<LONG, LONG> compiledForMoment_;
    std::vector<SpecialValue> specialValues_;
    bool serverGroupingRefused_ = false;
    bool isQueryShown_ = false;
    bool isSearching_ = false;
    RowOrigins origins_;
    // The database was compared with the report since the data was last discarded.
    bool isVerified_ = false;
    bool changed_ = false;
    DWORD lastVerifiedHandle_ = 0;
    // The handles of the sources in the file, in their order.
    std::vector<DWORD> storedHandles_;
    std::unordered_map<DWORD, WORD> storedIndexes_;
    std::unique_ptr<DSObjectInstanceManager> objectInstanceManager_;
    std::unique_ptr<DSCrossTabGridManager> crossTabGridManager_;
    std::unique_ptr<DSOlapGridManager> olapGridManager_;
    std::unique_ptr<DSGridManager> gridManager_;
};

}  // namespace varnock
