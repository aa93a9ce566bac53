// What all data sources have in common. A data source gives the records of one report for one set of
// parameters: `DSDataSource` reads and keeps them, `DSDrillDownDataSource` shows one group of another's.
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

// Keeps a source from ending. When its manager ends it all the same, this points to none.
using DataSourceUse = ObservedUse<DSDataSourceBase>;

// Which record to deliver, and where to go on when selections reject it.
struct RecordRequest {
    DWORD record = 0;  // in print order
    bool applyGroupSelection = false;
    bool forward = true;
    DWORD bound = 0xFFFFFFFF;  // the last record that may be tried
};

class DSDataSourceBase : public CZObjectWithDependencies, public RDSubreportObject::RecordSource {
public:
    // As saved data names them.
    enum class Kind : WORD { reading = 1, drillDown = 2 };

    ~DSDataSourceBase() override;
    DSDataSourceBase(const DSDataSourceBase&) = delete;
    DSDataSourceBase& operator=(const DSDataSourceBase&) = delete;

    virtual Kind getKind() const noexcept = 0;
    // The source that has the records: this one, or a drill-down's parent. All that isn't translated for a
    // drill-down is answered from there.
    virtual DSDataSource& recordHolder() const noexcept = 0;

    DataDocument& document() const noexcept { return document_; }
    DataSourceManager& getDataSourceManager() const noexcept;
    DSReportContext& reportContext() const noexcept;
    // None before the first check for changes.
    FirstPassAnalysisObject* firstPassAnalysis() const noexcept;
    const DSDataSourceParameters& parameters() const noexcept { return parameters_; }
    // The records stay; they are selected and computed again for the new values.
    void setParameters(const DSDataSourceParameters& parameters);
    // Whether its records are those of the run.
    bool serves(const DSDataSourceParameters& run);
    // Those of parameters that have come into use since the records were read.
    void takeMissingValues(const DSDataSourceParameters& run);
    // Should their parameters come into use, the run's values count.
    void dropUnusedValues() { parameters_.dropUnusedValues(); }
    // Unique in the process, and rising; function libraries know the source by it.
    DWORD handle() const noexcept { return handle_; }

    // --- Uses (see DataSourceUse). The end of the last one ends the source, unless it is held.
    void addUse() noexcept { ++useCount_; }
    void releaseUse();
    DWORD useCount() const noexcept { return useCount_; }
    void hold() noexcept { ++holdCount_; }
    void unhold() noexcept { --holdCount_; }
    bool isIdle() const noexcept { return useCount_ == 0 && holdCount_ == 0; }

    // --- How far reading has come.
    virtual DWORD getSavedRecordCount() const = 0;
    // Those that were read, kept or not.
    DWORD getRecordCount() const;
    virtual DWORD getSelectedRecordCount() const = 0;
    bool isFirstPassComplete() const;
    bool isDataComplete() const override;
    bool hasSavedRecords() const override;
    bool isTwoPassesNeeded() const;
    // A day number and the seconds since midnight; -1 before the records are read.
    LONG getDataDate() const;
    LONG getDataTime() const;

    // --- Reading. The manager's `checkForDataSourceChanges` comes first. Without a sink, the source's own.
    // To the end, or until so many records are selected. A drill-down needs all of its parent's.
    ErrorNumber startBackgroundProcessing(DSStatusSink* sink = nullptr, std::optional<DWORD> stopCount = {});
    // Up to 1,000 records more, or until the flag is set. `done` is set after a halt or a cancel.
    ErrorNumber continueFirstPass(bool& done, const bool* stopFlag = nullptr);
    // Gives the buffer its place and its group marks; the values come when they are asked for.
    // After a halt or a cancel, the error userCancelled: that some records haven't come is no end.
    virtual ErrorNumber fetchRecord(const RecordRequest& request, DSRecordValueCache& record,
                                    DSStatusSink* sink) = 0;
    // The next run reads the database again.
    void invalidate();
    void setStatusSink(DSStatusSink* sink);
    // Drops what is cached.
    void releaseMemory();
    // Those of the whole report, if the user's database options say so.
    void closeIdleConnections();
    // The statements that reading would send to the database, and whether they say all that the report's
    // selections do; the text is the first of them.
    ErrorNumber collectSqlStatements(std::vector<CString>& statements, bool& holdSelection);
    ErrorNumber getSqlQueryText(CString& text, bool& holdsSelection);
    // Gives subreports, grids and charts their data for every group. `done` is cleared by one that needs more
    // work, which is done only with `continueAll`.
    ErrorNumber processGroupObjects(ReportView& view, bool& done, bool continueAll);

    // --- Stopping. `poll` lets the host's messages through from time to time; true when the job is
    // cancelled.
    bool poll(bool force = false);
    // The report changed under a pass, or the pass failed.
    bool isHalted() const;

    // --- Groups (source_groups.cpp). Records are numbered in print order, from this source's first one;
    // paths are those of the whole report. No group, and no error, where there are no records.
    ErrorNumber getGroupAt(WORD level, DWORD record, std::optional<TotallerGroup>& group);
    ErrorNumber getGroupForPath(const GroupPath& path, std::optional<TotallerGroup>& group);
    // False when there is no such group.
    bool getGroupPath(WORD level, DWORD record, GroupPath& path, CString* name = nullptr);
    // What tells it, and the groups around it, from all others: after changes, its path may be that of
    // another.
    ErrorNumber getGroupKeys(const GroupPath& path, std::vector<BYTE>& keys);
    // "/Region[West]/ChildIndex[3]".
    CString getGroupPathText(const GroupPath& path);
    // Its last part, for a group of that level and name.
    CString getGroupPathPart(WORD level, TextView name);
    // The group tree for a viewer. The source fills in what the request says about paths, data and ranges.
    ErrorNumber exportSummaryValues(TslvStream& stream, GroupTreeRequest request);

    // --- Drill-down.
    bool hasDrillDownParameters() const noexcept { return parameters_.drillDown() != nullptr; }
    WORD getDrillDownLevel() const noexcept { return parameters_.getDrillDownLevel(); }
    // It shows a group, but reads the records of that group itself.
    bool isDrillDownRoot() const noexcept { return hasDrillDownParameters() && &getDrillDownRoot() == this; }
    virtual DSDataSourceBase& getDrillDownRoot() const noexcept = 0;
    bool hasParameterSelection() const noexcept { return parameters_.hasSelection(); }
    // Where this source's first record stands among the holder's.
    virtual DWORD getRecordOffset() const { return 0; }
    DWORD mapRecordNumber(DWORD record) const { return record + getRecordOffset(); }
    // Between the paths of the whole report and those of the holder's totaller.
    GroupPath toLocalGroupPath(const GroupPath& path) const;
    GroupPath toReportGroupPath(const GroupPath& path) const;
    // None, and no error, where there is no such group.
    ErrorNumber getDrillDownParametersForPath(const GroupPath& path,
                                              std::unique_ptr<DSDrillDownParameters>& parameters);
    // Of a child of the group that the object shows at the record or, with a `row` of a chart's values, of
    // the group behind that cell.
    ErrorNumber getDrillDownParametersForChild(RDAnalysisObject& object, DWORD record, DWORD childIndex,
                                               std::optional<DWORD> row,
                                               std::unique_ptr<DSDrillDownParameters>& parameters);

    // --- The sources of subreports, which stay as long as this one links to them.
    void addLinkedDataSource(DSDataSourceBase& source);
    std::vector<DSDataSourceBase*> linkedDataSources() const;
    // `staleOnly`: those not linked in this generation, unless their subreport is only hidden for now. With a
    // document, its sources alone.
    void releaseSubreportDataSources(bool staleOnly, const DataDocument* document = nullptr);
    // Generations tell what the latest run has used from what earlier ones left.
    DWORD generation() const noexcept { return generation_; }
    DWORD startGeneration();
    // Makes all linked sources, and all instances of objects, count as used in this generation.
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
    // How often the database was read to the end, and how often formulas have changed.
    struct ValueAge {
        DWORD readings = 0;
        DWORD formulas = 0;
    };

    DSDataSourceBase(DataDocument& document, const DSDataSourceParameters& parameters);

private:
    struct Link {
        DataSourceUse source;
        DWORD generation = 0;
        ValueAge age;
        DWORD reading = 0;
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
    // By their handles.
    std::map<DWORD, Link> links_;
    std::vector<AlertInstance> alertInstances_;
};

}  // namespace varnock
