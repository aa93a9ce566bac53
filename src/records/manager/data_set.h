// A data set: the report context and the analysis that the data sources of one range of levels share.
#pragma once

#include "records/analysis/first_pass_analysis.h"
#include "records/analysis/level_ranges.h"
#include "rows/context/report_context.h"

namespace varnock {

class RDReportDefinition;

class DSDataSet {
public:
    // The host must outlive the data set.
    DSDataSet(RDReportDefinition& report, AnalysisHost& host, LevelRange range);

    LevelRange range() const noexcept { return range_; }
    void setLevels(LevelRange range) noexcept;
    bool includesDetails() const;
    // Called after a change of the report.
    void markStale() noexcept;
    bool isStale() const noexcept { return compared_.empty(); }
    // Updates the context after a change of the report. `rangeStart` is the outermost level that uses the
    // records of this set.
    void prepare(WORD rangeStart);
    DSReportContext& context() const noexcept { return *context_; }

    // Returns the analysis of the records that the latest run used. Newly read records get its layout,
    // because a file stores one layout for all sources of the set.
    FirstPassAnalysisObject& analysis() const noexcept { return *analysis_; }
    void setAnalysis(FirstPassAnalysisObject& analysis) noexcept { analysis_ = &analysis; }
    // Replaces the analysis by an empty one. Sources keep the old one until their next check.
    void clearAnalysis();
    // Compares the report with `seen`, the analysis of existing records. If there are changes, returns them
    // in `now` with a new analysis, because the records still need the old one. `prepare` must be called
    // first.
    ErrorNumber compare(FirstPassAnalysisObject& seen, ReportState& now);

    // How many data sources use the set. It is deleted with the last one.
    std::size_t nodeCount = 0;

private:
    AnalysisHost& host_;
    LevelRange range_;
    CountedPtr<DSReportContext> context_;
    CountedPtr<FirstPassAnalysisObject> analysis_;
    bool isPrepared_ = false;
    // The results of `compare` since the report last changed, because a subreport may have thousands of
    // sources.
    std::vector<std::pair<CountedPtr<FirstPassAnalysisObject>, ReportState>> compared_;
};

}  // namespace varnock
