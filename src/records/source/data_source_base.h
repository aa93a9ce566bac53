// The base class of all data sources. A data source supplies the records of one report for one set of
// parameters: `DSDataSource` reads and stores them, `DSDrillDownDataSource` shows one group of another
// source.
#pragma once

#include <map>
#include <memory>
#include <optional>

#include "foundation/objects/observed_use.h"
#include "model/objects/subreport_object.h"
#include "records/parameters/source_parameters.h"
#include "totals/tree/totaller_group.h"

namespace varnock {

class DSDataSource;
class DSDataSourceBase;
class DSRecordValueCache;
class DSReportContext;
class DSStatusSink;
class DataSourceManager;
class FirstPassAnalysisObject;
class RDAnalysisObject;
class ReportView;
struct GroupTreeRequest;

// A counted reference, which keeps a source alive. It becomes null if `DataSourceManager` deletes the source
// nevertheless.
using DataSourceUse = ObservedUse<DSDataSourceBase>;

// Which record to fetch, and in which direction to search on if a selection rejects it.
struct RecordRequest {
    DWORD record = 0;  // position in print order
    bool applyGroupSelection = false;
    bool forward = true;
    DWORD bound = 0xFFFFFFFF;  // the last record that may be tried
};

class DSDataSourceBase : public CZObjectWithDependencies, public RDSubreportObject::RecordSource {
public:
    // Stored in files, so the values must not change.
    enum class Kind : WORD { reading = 1, drillDown = 2 };

    ~DSDataSourceBase() override;
    DSDataSourceBase(const DSDataSourceBase&) = delete;
    DSDataSourceBase& operator=(const DSDataSourceBase&) = delete;

    virtual Kind getKind() const noexcept = 0;
    // Returns the source that stores the records: for a drill-down its parent, otherwise this source.
    virtual DSDataSource& recordHolder() const noexcept = 0;

    DataDocument& document() const noexcept { return document_; }
    DataSourceManager& getDataSourceManager() const noexcept;
    DSReportContext& reportContext() const noexcept;
    // Returns null before the first check for changes.
    FirstPassAnalysisObject* firstPassAnalysis() const noexcept;
    const DSDataSourceParameters& parameters() const noexcept { return parameters_; }
    // Sets new parameter values. Keeps the records, but selects them and evaluates their formulas again.
    void setParameters(const DSDataSourceParameters& parameters);
    // Whether this source's records can be used for the parameters in `run`. If so, takes missing parameter
    // values from `run`.
    bool serves(const DSDataSourceParameters& run);
    // Takes from `run` the values of parameters that the report has begun to use since the records were read.
    void copyMissingValues(const DSDataSourceParameters& run);
    // Drops values of unused parameters, so that a later run supplies them if they are needed again.
    void dropUnusedValues() { parameters_.dropUnusedValues(); }
    // Returns a number that is unique in the process and higher than those of older sources. Function
    // libraries identify the source by it.
    DWORD handle() const noexcept { return handle_; }

    // --- Uses, counted by `DataSourceUse`. When the last ends, the source is deleted, unless it is held.
    void addUse() noexcept { ++useCount_; }
    void releaseUse();
    DWORD useCount() const noexcept { return useCount_; }
    void hold() noexcept { ++holdCount_; }
    void unhold() noexcept { --holdCount_; }
    bool isIdle() const noexcept { return useCount_ == 0 && holdCount_ == 0; }

    // --- Progress of reading.
    virtual DWORD getSavedRecordCount() const = 0;
    // Returns how many records were read, including those that the selection rejected.
    DWORD getRecordCount() const;
    virtual DWORD getSelectedRecordCount() const = 0;
    bool isFirstPassComplete() const;
    bool isDataComplete() const override;
    bool hasSavedRecords() const override;
    bool isTwoPassesNeeded() const;
    // Return when the records were read, as a day number and seconds since midnight; -1 before that.
    LONG getDataDate() const;
    LONG getDataTime() const;

    // --- Reading, after the manager's `checkForDataSourceChanges`. Without a sink, the source uses its own.
    // Reads to the end, or until `stopCount` records are selected. A drill-down always reads all records of
    // its parent.
    ErrorNumber startBackgroundProcessing(DSStatusSink* sink = nullptr, std::optional<DWORD> stopCount = {});
    // Reads until 1,000 more records are selected or `stopFlag` is set. Sets `done` only if reading has been
    // halted or cancelled, not at the end of the data.
    ErrorNumber continueFirstPass(bool& done, const bool* stopFlag = nullptr);
    // Moves `record` to the requested record and marks the groups that begin or end there. Its values are
    // loaded on demand. Fails with userCancelled after a halt or a cancel, so that callers don't take this
    // for the end of the data.
    virtual ErrorNumber fetchRecord(const RecordRequest& request, DSRecordValueCache& record,
                                    DSStatusSink* sink) = 0;
    // Drops all data, so that the next run reads the database again.
    void invalidate();
    void setStatusSink(DSStatusSink* sink);
    // Clears the caches, unless a pass is running.
    void releaseMemory();
    // Closes the database connections of the report and its subreports, if the user's database options say
    // so.
    void closeIdleConnections();
    // Return the SQL statements that reading would send to the database (`getSqlQueryText` only the first
    // one), and whether they contain the report's whole record selection.
    ErrorNumber collectSqlStatements(std::vector<CString>& statements, bool& holdSelection);
    ErrorNumber getSqlQueryText(CString& text, bool& holdsSelection);
    // Prepares the data of subreports, grids and charts for every group. Without `continueAll`, stops at the
    // first object whose data is missing and clears `done`.
    ErrorNumber processGroupObjects(ReportView& view, bool& done, bool continueAll);

    // --- Stopping.
    // Lets the host process its messages from time to time, or at once with `force`. Returns true if the job
    // is cancelled.
    bool poll(bool force = false);
    // Whether reading has stopped because the report changed or a pass failed.
    bool isHalted() const;

    // --- Groups (source_groups.cpp).
    // Finds the group at this level that contains the record. Without records, there is no group, and no
    // error. Here and in the functions below, `record` counts in print order from this source's first record,
    // and paths are those of the whole report.
    ErrorNumber getGroupAt(WORD level, DWORD record, std::optional<TotallerGroup>& group);
    ErrorNumber getGroupForPath(const GroupPath& path, std::optional<TotallerGroup>& group);
    // Finds the path and name of the group that contains the record. Returns false if there is no such group.
    bool getGroupPath(WORD level, DWORD record, GroupPath& path, CString* name = nullptr);
    // Returns keys that identify the group and its outer groups, even if report changes give its path to
    // another group.
    ErrorNumber getGroupKeys(const GroupPath& path, std::vector<BYTE>& keys);
    // Returns a text such as "/Region[West]/ChildIndex[3]".
    CString getGroupPathText(const GroupPath& path);
    // Returns one part of a group path text, such as "/Region[West]".
    CString getGroupPathPart(WORD level, TextView name);
    // Writes the group tree for a viewer. Callers needn't set the members of `request` from `hasData` to
    // `adjustPath`.
    ErrorNumber exportSummaryValues(TslvStream& stream, GroupTreeRequest request);

    // --- Drill-down.
    bool hasDrillDownParameters() const noexcept { return parameters_.drillDown() != nullptr; }
    WORD getDrillDownLevel() const noexcept { return parameters_.getDrillDownLevel(); }
    // Whether this source shows only one group and reads that group's records itself.
    bool isDrillDownRoot() const noexcept { return hasDrillDownParameters() && &getDrillDownRoot() == this; }
    virtual DSDataSourceBase& getDrillDownRoot() const noexcept = 0;
    bool hasParameterSelection() const noexcept { return parameters_.hasSelection(); }
    // Returns the position of this source's first record in its parent; 0 if this isn't a drill-down.
    virtual DWORD getRecordOffset() const { return 0; }
    DWORD mapRecordNumber(DWORD record) const { return record + getRecordOffset(); }
    // Convert between group paths of the whole report and those of this source's totaller.
    GroupPath toLocalGroupPath(const GroupPath& path) const;
    GroupPath toReportGroupPath(const GroupPath& path) const;
    // Returns the parameters for a drill-down into the group, or null if there is no such group.
    ErrorNumber getDrillDownParametersForPath(const GroupPath& path,
                                              std::unique_ptr<DSDrillDownParameters>& parameters);
    // Returns the parameters for a drill-down into a group that a chart or map shows. The chart belongs to
    // the group that contains `record`. With a `row`, `childIndex` is the column in the chart's table of
    // values; otherwise, it is the number of the inner group.
    ErrorNumber getDrillDownParametersForChild(RDAnalysisObject& object, DWORD record, DWORD childIndex,
                                               std::optional<DWORD> row,
                                               std::unique_ptr<DSDrillDownParameters>& parameters);

    // --- The sources of subreports. Links to them keep them alive.
    void addLinkedDataSource(DSDataSourceBase& source);
    std::vector<DSDataSourceBase*> linkedDataSources() const;
    // Releases the linked sources, or only those of `document`. With `staleOnly`, keeps sources that the
    // latest run used or that may be shown again.
    void releaseSubreportDataSources(bool staleOnly, const DataDocument* document = nullptr);
    // Returns the latest run's number. Linked sources with lower numbers are left over from earlier runs.
    DWORD generation() const noexcept { return generation_; }
    DWORD startGeneration();
    // Mark all linked sources, or all object data, as used by the latest run, so that they aren't released.
    void renewLinkedSources();
    void renewObjectInstances();
    void releaseObjectInstances(bool staleOnly);

    // --- Alerts that records have triggered.
    struct AlertInstance {
        CountedPtr<RDReportAlert> alert;
        DWORD count = 0;
    };
    const std::vector<AlertInstance>& alertInstances() const noexcept { return alertInstances_; }
    void addAlertInstance(RDReportAlert& alert, DWORD count = 1);
    bool containsAlertInstance(const RDReportAlert& alert, bool includeLinked) const;
    DWORD getAlertInstanceCount(const RDReportAlert& alert, bool includeLinked) const;
    void clearAlertInstances() noexcept { alertInstances_.clear(); }

protected:
    DSDataSourceBase(DataDocument& document, const DSDataSourceParameters& parameters);

private:
    struct Link {
        DataSourceUse source;
        DWORD generation = 0;
        // The read of the main report (`RecordRun::reading`), and how often its formulas had changed by then.
        DWORD reading = 0;
        DWORD formulaChanges = 0;
    };

    void parametersChanged();
    ErrorNumber describeGroup(const std::optional<TotallerGroup>& group,
                              std::unique_ptr<DSDrillDownParameters>& parameters) const;

    DataDocument& document_;
    DSDataSourceParameters parameters_;
    DWORD handle_;
    DWORD useCount_ = 0;
    DWORD holdCount_ = 0;
    DWORD generation_ = 0;
    // The linked sources by their handles.
    std::map<DWORD, Link> links_;
    std::vector<AlertInstance> alertInstances_;
};

}  // namespace varnock
