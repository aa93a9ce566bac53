// What the data sources of one range of levels share: the part of the report that they read, and its
// analysis.
#pragma once

#include "records/analysis/first_pass_analysis.h"
#include "records/analysis/level_ranges.h"
#include "rows/context/report_context.h"

namespace varnock {

class RDReportDefinition;

class DSDataSet {
public:
    // The host outlives it.
    DSDataSet(RDReportDefinition& report, AnalysisHost& host, LevelRange range);

    LevelRange range() const noexcept { return range_; }
    void setLevels(LevelRange range) noexcept;
    bool includesDetails() const;
    // The report has changed.
    void markStale() noexcept { isPrepared_ = isAnalysed_ = false; }
    bool isStale() const noexcept { return !isAnalysed_; }
    // The context follows the report. `rangeStart`: the first level that no outer range serves.
    void prepare(WORD rangeStart);
    DSReportContext& context() const noexcept { return *context_; }
    FirstPassAnalysisObject& analysis() const noexcept { return *analysis_; }
    // A new one, which has seen nothing. Sources keep the old one until their next check.
    void clearAnalysis();
    // The analysis has come from a file, with records.
    void markLoaded() noexcept { hasRecords_ = true; }
    // After `prepare`: what has changed since the last time.
    ErrorNumber analyse(ReportChangeSet& changes);
    // Whether the record selection has changed since this was last asked. The next `analyse` tells it too.
    bool compareRecordSelection();

    // The analysis before the changes that `analyse` has told; none when there were no records. The sources
    // keep it, and it is brought back with their records.
    CountedPtr<FirstPassAnalysisObject> takeFormerAnalysis() noexcept { return std::move(former_); }
    void bringBack(FirstPassAnalysisObject& analysis);

    // How many data sources use the set, which ends with the last one.
    std::size_t nodeCount = 0;

private:
    void keepFormerAnalysis();

    AnalysisHost& host_;
    LevelRange range_;
    CountedPtr<DSReportContext> context_;
    CountedPtr<FirstPassAnalysisObject> analysis_;
    CountedPtr<FirstPassAnalysisObject> former_;
    bool isPrepared_ = false;
    bool isAnalysed_ = false;
    bool selectionChanged_ = false;
    // Records may have been read with this analysis.
    bool hasRecords_ = false;
};

}  // namespace varnock
