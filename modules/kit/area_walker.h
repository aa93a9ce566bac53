// Turns the records of a report into its sections, in the order of printing. There are no pages: the page
// header follows the report header, and the page footer the report footer.
#pragma once

#include <vector>

#include "kit/format_job.h"
#include "kit/services.h"

namespace varnock::kit {

class AreaWalker;

class SectionWriter {
public:
    // Called before and after everything that belongs to a group, whether or not any of it is shown. Levels
    // count from 1.
    virtual void beginGroup(AreaWalker&, std::uint16_t /*level*/) {}
    virtual void endGroup(AreaWalker&, std::uint16_t /*level*/) {}
    // Called before and after the sections of an area if it shows any.
    virtual void beginArea(AreaWalker&, const ExportAreaRecord&) {}
    virtual void endArea(AreaWalker&, const ExportAreaRecord&) {}
    // Writes a section that is shown. `options` are those at the current record.
    virtual void writeSection(AreaWalker& walker, const ExportAreaRecord& area,
                              const ExportSectionRecord& section,
                              const ExportSectionOptionsRecord& options) = 0;

protected:
    ~SectionWriter() = default;
};

class AreaWalker {
public:
    AreaWalker(const ExportReportRecord& report, const ExportCallbacks& system, SectionWriter& writer);

    const ExportReportRecord& report() const noexcept { return report_; }
    const Services& services() const noexcept { return services_; }
    // Returns the area; none if it is always suppressed. Only areas of groups need a `level`.
    const ExportAreaRecord* findArea(ExportAreaCode code, std::uint16_t level = 0) const;

    void walk(const ExportRecordPosition& position);
    // Called by the writer. Passes all sections of the subreport to the writer before it returns.
    void walkSubreport(const ExportSubreportRecord& subreport);

private:
    void walkArea(const ExportAreaRecord* area);

    const ExportReportRecord& report_;
    const Services services_;
    SectionWriter& writer_;
    const ExportAreaRecord* const details_;
    bool hasBegun_ = false;
};

// The job of a format that is written section by section.
class RecordJob : public FormatJob, protected SectionWriter {
protected:
    RecordJob(const ExportReportRecord& report, const File& file, Options given)
        : FormatJob(file, std::move(given)), report_(report) {}
    const ExportReportRecord& report() const noexcept { return report_; }

private:
    void processRecord(const ExportRecordPosition& position) final;

    const ExportReportRecord& report_;
    std::optional<AreaWalker> walker_;
};

}  // namespace varnock::kit
