// The data sources of one report document: finds the one for a set of parameters or makes it, keeps them in
// step with the report, and saves and loads them. The headings name the files of the operations under them.
#pragma once

#include <memory>
#include <vector>

#include "foundation/errors/error_number.h"
#include "model/groups/group_path.h"

namespace varnock {

class CArchive;
class DSCrossTabGridManager;
class DSDataSourceBase;
class DSDataSourceParameters;
class DSGridManager;
class DSObjectInstanceManager;
class DSReportContext;
class DSReportParameters;
class DSSummaryInfoList;
class DataDocument;
class ReportView;

// How a data source is brought in line with its report before a run.
struct ChangeCheck {
    // The run's parameters, if they shall follow the report's parameter fields too.
    DSReportParameters* parameters = nullptr;
    // Missing values are asked for.
    bool requireValues = false;
    // They are handed to the sources even when they seem complete.
    bool parametersGiven = false;
    // Another record selection discards the saved records, in place of filtering them.
    bool discardOnSelectionChange = false;
    // Records in the form of older files are converted now. Implies the discarding.
    bool convertsOldRecords = false;
};

class DataSourceManager {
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
    // Made when there is none, with those of the outer groups. It has no use yet.
    ErrorNumber findDataSourceForParameters(const DSDataSourceParameters& parameters,
                                            DSDataSourceBase*& source);
    // These two never make one.
    DSDataSourceBase* findDataSource(const DSDataSourceParameters& parameters) const;
    DSDataSourceBase* findDataSourceByPath(const DSDataSourceParameters& parameters) const;

    // --- Before a run (change_check.cpp).
    // The source may be replaced by another for the same parameters; who keeps it holds a DataSourceUse.
    ErrorNumber checkForDataSourceChanges(DSDataSourceBase*& source, const ChangeCheck& check = {});
    // The same for all sources, before a save.
    ErrorNumber checkForSavedDataChanges(bool convertOldRecords);
    // For the view's run: `ready` tells whether its records are complete, `processed` whether its subreports,
    // grids and charts have their data too. With `makeDataSource` what is missing is read.
    ErrorNumber prepareDataForParameters(ReportView& view, bool& ready, bool& processed, bool processedSoFar,
                                         bool makeDataSource);
    // The report changed: all is analysed again at the next check.
    void resetDataSetStates();
    ErrorNumber syncParameters(const DSReportParameters* parameters);

    // --- Levels.
    // The level at which the formatting of the source's records may end; the details' where all are needed.
    WORD getFormattingRangeEnd(const DSDataSourceBase& source) const;
    // That of the running totals.
    const DSSummaryInfoList* getSummaryInfoList(const DSDataSourceBase& source);
    ErrorNumber getFirstReportContext(DSReportContext*& context);

    // --- What objects keep for each group; made on first request.
    DSObjectInstanceManager& getObjectInstanceManager();
    DSGridManager& getGridManager();
    DSCrossTabGridManager& getCrossTabGridManager();

    // --- Upkeep (source_upkeep.cpp).
    // "Changed" says that all data is prepared and has stayed valid since: a save needn't go through it
    // again.
    void markChanged(bool includeSubreports);
    void clearChanged() noexcept { changed_ = false; }
    bool allChanged(bool includeSubreports) const;
    bool canUseSavedData() const;
    bool hasDataSourceWithOldRecordForm() const;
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

    // --- Saved data (stored/). DataDocument calls these.
    ErrorNumber store(DWORD number, WORD format);
    ErrorNumber load(DWORD number, WORD format, bool& loaded);
    ErrorNumber closeAllSubStorages();

private:
    DataDocument& document_;
    bool changed_ = false;
};

}  // namespace varnock
