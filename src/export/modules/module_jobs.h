// The jobs of the two modules in one export, from start to end.
#pragma once

#include <deque>
#include <string>

#include "export/modules/module_registry.h"

namespace varnock {

// A block of options, which is freed with its last reference.
using ExportOptionBlock = std::shared_ptr<const void>;

// Converts a module's status to no error, to userCancelled, or to `error` with the module's text.
ErrorNumber errorOfModuleStatus(ExportStatus status, ErrorNumber error, const CString& text);

class FormatModuleJob {
public:
    FormatModuleJob(std::shared_ptr<ExportFormatModule> module, const ExportFormat& format)
        : module_(std::move(module)), format_(format) {}
    ~FormatModuleJob();
    FormatModuleJob(const FormatModuleJob&) = delete;
    FormatModuleJob& operator=(const FormatModuleJob&) = delete;

    // `report` must exist until the job ends.
    ErrorNumber start(ExportHandle parentWindow, const ExportReportRecord& report, const void* options);
    // Unless this is set, the module is told of a failure when the job ends.
    bool hasSucceeded = false;

    ExportFormatModule& module() const noexcept { return *module_; }
    const ExportFormat& format() const noexcept { return format_; }
    void* context() const noexcept { return context_; }
    // Returns what the module has told about the job. Members that its record lacks are 0.
    const ExportFormatJobInfo& info() const noexcept { return info_; }
    std::span<const ExportFileEntry* const> files() const noexcept { return {info_.files, info_.fileCount}; }
    CString errorText(void* context) const {
        return module_->invoke(module_->entries().getErrorText, context);
    }

    ErrorNumber encodeOptions(ExportOptionBlock& encoded) const;
    ErrorNumber decodeOptions(ExportOptionBlock& block) const;

private:
    const std::shared_ptr<ExportFormatModule> module_;
    const ExportFormat& format_;
    bool isStarted_ = false;
    void* context_ = nullptr;
    ExportFormatJobInfo info_{};
};

// The destination module's part of an export. Accepts and returns UTF-16 texts, even if the module uses a
// narrow code page.
class DestinationModuleJob {
public:
    DestinationModuleJob(std::shared_ptr<ExportDestinationModule> module, DWORD index)
        : module_(std::move(module)), index_(index) {}
    ~DestinationModuleJob();
    DestinationModuleJob(const DestinationModuleJob&) = delete;
    DestinationModuleJob& operator=(const DestinationModuleJob&) = delete;

    ErrorNumber start(ExportHandle parentWindow, const FormatModuleJob& format,
                      const ExportReportRecord& report, const void* options, TextView suggestedFile);
    bool hasSucceeded = false;

    ExportDestinationModule& module() const noexcept { return *module_; }
    void* context() const noexcept { return context_; }
    const ExportDestinationJobInfo& info() const noexcept { return info_; }
    // Returns the path under which the module wants the file, or an empty text if it names none.
    CString fileName(std::size_t file) const;
    CString errorText() const;

    // An empty path means a stream.
    ErrorNumber exportToDestination(std::span<const CString> paths, bool systemNamedAFile);
    ErrorNumber encodeOptions(ExportOptionBlock& encoded) const;
    // The texts in `block` are always UTF-16.
    ErrorNumber decodeOptions(ExportOptionBlock& block) const;

private:
    ExportText ownText(ExportText text);
    void describeOutput(const FormatModuleJob& format, const ExportReportRecord& report,
                        TextView suggestedFile);

    const std::shared_ptr<ExportDestinationModule> module_;
    const DWORD index_;
    bool isStarted_ = false;
    void* context_ = nullptr;
    ExportDestinationJobInfo info_{};

    // The description that the module got, which it may read until the job ends.
    ExportOutputDescription output_{};
    std::vector<ExportOutputEntry> outputEntries_;
    std::vector<const ExportOutputEntry*> outputList_;
    std::deque<CString> wideTexts_;
    std::deque<std::string> narrowTexts_;
};

// Converts options between UTF-16 and the texts of a narrow destination. Returns false if the module can't do
// it.
bool convertDestinationOptions(const std::shared_ptr<ExportDestinationModule>& module, DWORD index,
                               bool toWide, ExportOptionBlock& block);

}  // namespace varnock
