#include "export/modules/module_jobs.h"

#include <filesystem>

#include "export/export_errors.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/path_text.h"
#include "platform/files/native_path.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

// Copies a module's record. Older modules have shorter records, whose missing members become 0.
template <class Record>
Record asFarAsItGoes(const Record* record) {
    Record whole{};
    if (record) std::memcpy(&whole, record, std::min<std::size_t>(record->size, sizeof whole));
    return whole;
}

ExportOptionBlock copyOfBlock(const void* bytes, WORD length) {
    if (!bytes) return {};
    // Allocates a copy that is aligned for any block and never empty.
    const auto copy = std::make_shared<std::uint64_t[]>(length / sizeof(std::uint64_t) + 1);
    std::memcpy(copy.get(), bytes, length);
    return {copy, copy.get()};
}

template <class Module>
ExportOptionBlock blockOfModule(std::shared_ptr<Module> module, DWORD index, void* block) {
    if (!block) return {};
    return {block, [module = std::move(module), index](void* freed) {
                module->invoke(module->entries().freeOptions, index, freed);
            }};
}

template <class... Arguments>
ExportStatus noDataAccess(void*, Arguments...) {
    return exportNotImplemented;
}

}  // namespace

ErrorNumber errorOfModuleStatus(ExportStatus status, ErrorNumber error, const CString& text) {
    if (status == exportDone) return errors::none;
    return status == exportCancelled ? setError(errors::userCancelled) : setError(error, errors::none, text);
}

FormatModuleJob::~FormatModuleJob() {
    if (isStarted_) module_->invoke(module_->entries().termExport, context_, !hasSucceeded);
}

ErrorNumber FormatModuleJob::start(ExportHandle parentWindow, const ExportReportRecord& report,
                                   const void* options) {
    const ExportFormatJobInfo* info = nullptr;
    const ExportStatus status = module_->invoke(module_->entries().initExport, parentWindow, &report,
                                                format_.index, options, &context_, &info);
    if (status != exportDone) return errorOfModuleStatus(status, errors::exportFailed, errorText(nullptr));
    isStarted_ = true;
    info_ = asFarAsItGoes(info);
    return errors::none;
}

ErrorNumber FormatModuleJob::encodeOptions(ExportOptionBlock& encoded) const {
    const ExportFormatModule::Entries& entries = module_->entries();
    void* bytes = nullptr;
    WORD length = 0;
    if (module_->invoke(entries.encodeOptions, context_, &bytes, &length)) {
        return setError(errors::formatOptionsNotEncoded, errors::none, errorText(context_));
    }
    const bool staysTheModules =
        entries.callerFreesEncodedOptions && module_->invoke(entries.callerFreesEncodedOptions) == 0;
    encoded = staysTheModules ? blockOfModule(module_, format_.index, bytes) : copyOfBlock(bytes, length);
    return errors::none;
}

ErrorNumber FormatModuleJob::decodeOptions(ExportOptionBlock& block) const {
    void* options = nullptr;
    if (module_->invoke(module_->entries().decodeOptions, context_, &options)) {
        return setError(errors::formatOptionsNotDecoded, errors::none, errorText(context_));
    }
    block = blockOfModule(module_, format_.index, options);
    return errors::none;
}

DestinationModuleJob::~DestinationModuleJob() {
    if (isStarted_) module_->invoke(module_->entries().termExport, context_, !hasSucceeded);
}

ExportText DestinationModuleJob::ownText(ExportText text) {
    if (!text) return nullptr;
    if (module_->isWide()) return wideTexts_.emplace_back(text).c_str();
    return reinterpret_cast<ExportText>(narrowTexts_.emplace_back(toMultiByte(text)).c_str());
}

void DestinationModuleJob::describeOutput(const FormatModuleJob& format, const ExportReportRecord& report,
                                          TextView suggestedFile) {
    std::error_code ignored;
    const CString folder = textFromNative((std::filesystem::temp_directory_path(ignored) / "").native());
    const TextView reportName = splitPath(report.path ? report.path : u"").name;
    for (const ExportFileEntry* given : format.files()) {
        const ExportFileEntry file = asFarAsItGoes(given);
        const bool hasExtension = file.extension && *file.extension;
        CString mask(suggestedFile);
        if (mask.empty())
            mask = CString(reportName.empty() ? u"*" : reportName) + u"." +
                   (hasExtension ? file.extension : u"*");
        outputEntries_.push_back({sizeof(ExportOutputEntry), file.isWrittenByModule, ownText(file.fileName),
                                  ownText(file.formatName), ownText(file.description),
                                  ownText(file.contentType), ownText(folder.c_str()), ownText(mask.c_str()),
                                  ownText(file.extension)});
    }
    for (const ExportOutputEntry& entry : outputEntries_) outputList_.push_back(&entry);
    output_ = {sizeof output_,
               format.format().index,
               format.context(),
               static_cast<WORD>(outputList_.size()),
               outputList_.data(),
               ownText(report.path),
               ownText(report.title),
               ownText(report.comments),
               1};
}

ErrorNumber DestinationModuleJob::start(ExportHandle parentWindow, const FormatModuleJob& format,
                                        const ExportReportRecord& report, const void* options,
                                        TextView suggestedFile) {
    describeOutput(format, report, suggestedFile);
    const ExportDestinationJobInfo* info = nullptr;
    const ExportStatus status = module_->invoke(module_->entries().initExport, parentWindow, index_, options,
                                                &output_, &context_, &info);
    if (status != exportDone) {
        context_ = nullptr;
        return errorOfModuleStatus(status, errors::exportFailed, errorText());
    }
    isStarted_ = true;
    info_ = asFarAsItGoes(info);
    return errors::none;
}

CString DestinationModuleJob::fileName(std::size_t file) const {
    return file < info_.fileNameCount ? module_->textFrom(info_.fileNames[file]) : CString();
}

CString DestinationModuleJob::errorText() const {
    return module_->textFrom(module_->invoke(module_->entries().getErrorText, context_));
}

ErrorNumber DestinationModuleJob::exportToDestination(std::span<const CString> paths, bool systemNamedAFile) {
    std::vector<ExportText> texts;
    for (const CString& path : paths) texts.push_back(path.empty() ? nullptr : ownText(path.c_str()));
    ExportHandOver files{};
    files.size = sizeof files;
    files.fileCount = static_cast<WORD>(texts.size());
    files.paths = texts.data();
    files.context = this;
    if (systemNamedAFile) {
        files.openData = files.closeData = files.abortData = noDataAccess;
        files.readData = noDataAccess;
        files.seekData = noDataAccess;
    }
    const ExportStatus status = module_->invoke(module_->entries().exportToDestination, context_, &files);
    return status == exportDone ? errors::none
                                : errorOfModuleStatus(status, errors::handOverFailed, errorText());
}

ErrorNumber DestinationModuleJob::encodeOptions(ExportOptionBlock& encoded) const {
    void* bytes = nullptr;
    WORD length = 0;
    if (module_->invoke(module_->entries().encodeOptions, context_, &bytes, &length)) {
        return setError(errors::destinationOptionsNotEncoded, errors::none, errorText());
    }
    encoded = copyOfBlock(bytes, length);
    return errors::none;
}

ErrorNumber DestinationModuleJob::decodeOptions(ExportOptionBlock& block) const {
    void* options = nullptr;
    if (module_->invoke(module_->entries().decodeOptions, context_, &options) == exportDone) {
        block = blockOfModule(module_, index_, options);
        if (module_->isWide() || convertDestinationOptions(module_, index_, true, block)) return errors::none;
    }
    return setError(errors::destinationOptionsNotDecoded, errors::none, errorText());
}

bool convertDestinationOptions(const std::shared_ptr<ExportDestinationModule>& module, DWORD index,
                               bool toWide, ExportOptionBlock& block) {
    if (!block) return true;
    const ExportDestinationModule::Entries& entries = module->entries();
    void* converted = nullptr;
    DWORD length = 0;
    if (module->invoke(toWide ? entries.a2wOptions : entries.w2aOptions, block.get(), &converted, &length))
        return false;
    block = blockOfModule(module, index, converted);
    return true;
}

}  // namespace varnock
