// The parts that the two modules play in one export, from their start to their end.
#pragma once

#include <deque>
#include <string>

#include "export/modules/module_registry.h"

namespace varnock {

// A block of options, with whatever keeps it and frees it.
using ExportOptionBlock = std::shared_ptr<const void>;

// What a status of a module stands for: nothing, a cancel, or the error with the module's text.
ErrorNumber errorOfModuleStatus(ExportStatus status, ErrorNumber error, const CString& text);

class FormatModuleJob {
public:
    FormatModuleJob(std::shared_ptr<ExportFormatModule> module, const ExportFormat& format)
        : module_(std::move(module)), format_(format) {}
    ~FormatModuleJob();
    FormatModuleJob(const FormatModuleJob&) = delete;
    FormatModuleJob& operator=(const FormatModuleJob&) = delete;

    // The report record must last until the end.
    ErrorNumber start(ExportHandle parentWindow, const ExportReportRecord& report, const void* options);
    // Unless this is set, the module is told of a failure at the end.
    bool hasSucceeded = false;

    ExportFormatModule& module() const noexcept { return *module_; }
    const ExportFormat& format() const noexcept { return format_; }
    void* context() const noexcept { return context_; }
    // What the module's own record lacks is 0.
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

// Takes and gives wide texts, also for a narrow module.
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
    // Under which the module wants the file; empty when it doesn't say.
    CString fileName(std::size_t file) const;
    CString errorText() const;

    // An empty path is a stream.
    ErrorNumber exportToDestination(std::span<const CString> paths, bool systemNamedAFile);
    ErrorNumber encodeOptions(ExportOptionBlock& encoded) const;
    // Always with wide texts.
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

    // What the module was told, for as long as it may look at it.
    ExportOutputDescription output_{};
    std::vector<ExportOutputEntry> outputEntries_;
    std::vector<const ExportOutputEntry*> outputList_;
    std::deque<CString> wideTexts_;
    std::deque<std::string> narrowTexts_;
};

// Between the blocks of the system and those of a narrow destination; false when the module can't.
bool convertDestinationOptions(const std::shared_ptr<ExportDestinationModule>& module, DWORD index,
                               bool toWide, ExportOptionBlock& block);

}  // namespace varnock
