#include "export/modules/export_module.h"

#include "export/export_errors.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/path_text.h"
#include "platform/text/code_page.h"

namespace varnock {

CString exportModuleName(TextView name) {
    CString base = splitPath(name).name;
    base.makeLower();
    for (const auto& [other, usual] :
         {std::pair<TextView, TextView>{u"oxf", u"x7f"}, {u"oxd", u"x7d"}, {u"qvxf_", u"x7f"}}) {
        if (base.view().starts_with(other)) return CString(usual) + base.view().substr(other.size());
    }
    return base;
}

void ExportModule::run(Work work) {
    DllRequest request;
    request.operation = DllRequest::firstOwn;
    request.arguments = &work;
    // Ignores errors, because `invoke` then returns its default result. Throws nothing, because destructors
    // call this function.
    guarded([&] { return call(request); }).ignore();
}

bool ExportModule::execute(DllRequest& request) {
    if (request.operation != DllRequest::firstOwn) return CZThreadAwareDLL::execute(request);
    const Work& work = *static_cast<Work*>(request.arguments);
    work.run(work.self);
    return true;
}

ErrorNumber ExportModule::start(const Start& how) {
    constexpr std::uint32_t systemVersion = 0x9'0002;
    if (const ExportStatus status = how.initialize(systemVersion)) {
        const bool refuses = status == exportFailed || (status == exportMessage && how.messageRefuses);
        return setError(refuses ? errors::moduleUnusable : how.notInitialized, errors::none, path());
    }
    terminate_ = how.terminate;
    version_ = how.getVersion();
    if (std::ranges::find(how.versions, version_) != how.versions.end()) return errors::none;
    terminate_();
    return setError(errors::exportModuleVersion, errors::none, path());
}

std::shared_ptr<ExportFormatModule> ExportFormatModule::probe(const CString& path) {
    const LoadedModule file(path);
    return file && file.symbol("OXFInitializeW") ? std::make_shared<ExportFormatModule>(path) : nullptr;
}

ErrorNumber ExportFormatModule::bindEntryPoints() {
    static constexpr WORD versions[] = {0x0100, 0x0452, 0x0500, 0x0800, 0x0801, 0x0806};
    Start how{nullptr, nullptr, nullptr, versions, errors::formatModuleNotInitialized, false};
    Entries& e = entries_;
    const bool isWhole =
        bind(how.initialize, "OXFInitializeW") && bind(how.terminate, "OXFTerminateW") &&
        bind(how.getVersion, "OXFGetVersionW") && bind(e.getExportFormats, "OXFGetExportFormatsW") &&
        bind(e.initExport, "OXFInitExportFormatW") && bind(e.termExport, "OXFTermExportFormatW") &&
        bind(e.encodeOptions, "OXFEncodeFormatOptionsW") &&
        bind(e.decodeOptions, "OXFDecodeFormatOptionsW") && bind(e.freeOptions, "OXFFreeFormatOptionsW") &&
        bind(e.startJob, "OXFStartJobW") && bind(e.endJob, "OXFEndJobW") &&
        bind(e.processRecord, "OXFProcessRecordW") && bind(e.getPageN, "OXFGetPageNW") &&
        bind(e.getErrorText, "OXFGetErrorTextW");
    if (!isWhole) return setError(errors::formatEntryPointMissing, errors::none, path());
    bind(e.processRecordEx, "OXFProcessRecordExW");
    bind(e.pageNeeded, "OXFPageNeededW");
    bind(e.getNPageRanges, "OXFGetNPageRangesW");
    bind(e.getNthPageRange, "OXFGetNthPageRangeW");
    bind(e.processPage, "OXFProcessPageW");
    bind(e.processMemPage, "OXFProcessMemPageW");
    bind(e.callerFreesEncodedOptions, "OXFCallerFreesEncodedOptionsW");
    return start(how);
}

std::span<const ExportFormat* const> ExportFormatModule::getExports() {
    const ExportFormatList* list = invoke(entries_.getExportFormats);
    return list ? std::span(list->entries, list->count) : std::span<const ExportFormat* const>();
}

std::shared_ptr<ExportDestinationModule> ExportDestinationModule::probe(const CString& path) {
    const LoadedModule file(path);
    if (!file) return {};
    const bool isWide = file.symbol("OXDInitializeW");
    const bool isNarrow = file.symbol("OXDInitialize") && file.symbol("OXDDestinationOptionsW2A") &&
                          file.symbol("OXDA2WDestinationOptions");
    return isWide || isNarrow ? std::make_shared<ExportDestinationModule>(path, isWide) : nullptr;
}

ErrorNumber ExportDestinationModule::bindEntryPoints() {
    static constexpr WORD versions[] = {0x0100, 0x0500};
    Start how{nullptr, nullptr, nullptr, versions, errors::destinationModuleNotInitialized, true};
    const auto need = [this](auto& entry, const char* name) {
        return bind(entry, std::string(name) + (isWide_ ? "W" : ""));
    };
    Entries& e = entries_;
    const bool isWhole =
        need(how.initialize, "OXDInitialize") && need(how.terminate, "OXDTerminate") &&
        need(how.getVersion, "OXDGetVersion") && need(e.getExportDestinations, "OXDGetExportDestinations") &&
        need(e.initExport, "OXDInitExportDestination") && need(e.termExport, "OXDTermExportDestination") &&
        need(e.encodeOptions, "OXDEncodeDestinationOptions") &&
        need(e.decodeOptions, "OXDDecodeDestinationOptions") &&
        need(e.freeOptions, "OXDFreeDestinationOptions") &&
        need(e.exportToDestination, "OXDExportToDestination") && need(e.getErrorText, "OXDGetErrorText");
    if (!isWhole) return setError(errors::moduleUnusable, errors::none, path());
    bind(e.a2wOptions, "OXDA2WDestinationOptions");
    bind(e.w2aOptions, "OXDDestinationOptionsW2A");
    return start(how);
}

CString ExportDestinationModule::textFrom(ExportText text) const {
    return isWide_ || !text ? CString(text) : toWideString(reinterpret_cast<const char*>(text));
}

std::vector<ExportDestinationModule::Destination> ExportDestinationModule::getExports() {
    std::vector<Destination> destinations;
    if (const ExportDestinationList* list = invoke(entries_.getExportDestinations)) {
        for (const ExportDestination* entry : std::span(list->entries, list->count)) {
            destinations.push_back({textFrom(entry->name), entry->index});
        }
    }
    return destinations;
}

}  // namespace varnock
