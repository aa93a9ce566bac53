// The parts behind the entry points of a format module: a table of its formats, and a job for each export.
#pragma once

#include <cassert>
#include <memory>
#include <optional>

#include "kit/options.h"
#include "kit/output.h"
#include "platform/memory/global_blocks.h"

namespace varnock::kit {

struct PageRange {
    std::uint32_t first = 1;
    std::uint32_t last = 0;  // 0 for the report's last page

    // Makes a range from a host's page numbers. Negative ones arrive as huge unsigned numbers and become 0.
    static PageRange of(bool isGiven, std::uint32_t first, std::uint32_t last) {
        const auto positive = [](std::uint32_t page) {
            return static_cast<std::int32_t>(page) > 0 ? page : 0;
        };
        return isGiven ? PageRange{positive(first), positive(last)} : PageRange();
    }
};

struct ExportedPage {
    std::uint32_t number;
    bool isLast;
    // Doesn't change while the job holds it. None if the job requested no page data.
    GlobalBlockPtr data;
};

// The base class of jobs, which write a report in one format. Operations throw a `Failure`. A job writes
// nothing before `startJob`, because some jobs are only created to encode their options.
class FormatJob {
public:
    struct File {
        ExportText formatName;
        ExportText contentType;
        ExportText extension;
    };

    explicit FormatJob(const File& file, Options given = {}) : options(std::move(given)) {
        describeFile(file);
    }
    virtual ~FormatJob() = default;
    FormatJob(const FormatJob&) = delete;
    FormatJob& operator=(const FormatJob&) = delete;

    const ExportFormatJobInfo& info() const noexcept { return info_; }
    Options options;
    CString errorText;

    void startJob(const ExportCallbacks& callbacks);
    void endJob();
    virtual void processRecord(const ExportRecordPosition&) { throw Failure{exportNotImplemented, {}}; }
    virtual void processPage(ExportedPage) { throw Failure{exportNotImplemented, {}}; }
    virtual std::uint32_t pageNumber() const { return 1; }
    virtual PageRange pageRange() const { return {}; }

protected:
    // For a subreport's job, which has no file.
    FormatJob() = default;

    // Makes the module write the file at `path` itself, unless `path` is empty. Only for constructors.
    void useOwnFile(const CString& path);
    void wantPages(std::uint32_t pageOptions) noexcept { info_.pageOptions = pageOptions; }

    virtual void start() {}
    virtual void end() {}

    // Available from `start` on.
    const ExportCallbacks& system() const noexcept {
        assert(system_);
        return *system_;
    }
    Output& out() { return *output_; }

private:
    void describeFile(const File& file);

    ExportFileEntry file_{};
    const ExportFileEntry* const files_[1] = {&file_};
    ExportFormatJobInfo info_{sizeof info_, 0, files_, 0, 0};
    CString ownPath_;
    const ExportCallbacks* system_ = nullptr;
    std::optional<Output> output_;
};

struct FormatModule {
    // The version of the protocol, which decides how the module gets a report: as areas or pages (0x0806), or
    // as lines of fields (0x0452).
    std::uint16_t version;
    std::span<const ExportFormat* const> formats;
    std::unique_ptr<FormatJob> (*makeJob)(const ExportReportRecord& report, std::uint32_t index,
                                          const void* options);
};

constexpr ExportFormat formatEntry(ExportText name, std::uint32_t index, ExportKind kind) {
    return {sizeof(ExportFormat), name, index, true, 0, static_cast<std::uint16_t>(kind)};
}

}  // namespace varnock::kit
