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
    void markStale() noexcept;
    bool isStale() const noexcept { return compared_.empty(); }
    // The context follows the report. `rangeStart`: the first level that no outer range serves.
    void prepare(WORD rangeStart);
    DSReportContext& context() const noexcept { return *context_; }

    // That of the records which a run has asked for last. What is read anew gets its layout, since a file has
    // one for all sources of the set.
    FirstPassAnalysisObject& analysis() const noexcept { return *analysis_; }
    void setAnalysis(FirstPassAnalysisObject& analysis) noexcept { analysis_ = &analysis; }
    // A new one, which has seen nothing. Sources keep the old one until their next check.
    void clearAnalysis();
    // After `prepare`: holds the report against what was `seen` of it. That stays as it is, since there are
    // records that were read with it.
    ErrorNumber compare(FirstPassAnalysisObject& seen, ReportState& now);

    // How many data sources use the set, which ends with the last one.
    std::size_t nodeCount = 0;

private:
    AnalysisHost& host_;
    LevelRange range_;
    CountedPtr<DSReportContext> context_;
    CountedPtr<FirstPassAnalysisObject> analysis_;
    bool isPrepared_ = false;
    // What was found since the report last changed: a subreport may have thousands of sources.
    std::vector<std::pair<CountedPtr<FirstPassAnalysisObject>, ReportState>> compared_;
};

}  // namespace varnock
