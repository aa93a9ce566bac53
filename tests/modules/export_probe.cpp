// An export module that tests control. It writes a word for each record or page, and reads the finished file
// back.
#include "../support/export_probe.h"

#include <algorithm>
#include <fstream>

namespace {

ExportProbe probe;
const ExportReportRecord* report = nullptr;
const ExportCallbacks* services = nullptr;

ExportStatus note(const char* call) {
    probe.calls.push_back(call);
    return probe.failingCall == call ? probe.failure : exportDone;
}

ExportStatus write(const std::string& text) {
    std::uint32_t written = 0;
    return services->write(services->context, 0, static_cast<std::uint32_t>(text.size()), &written,
                           text.data());
}

template <class Text>
ExportText disguised(Text text) {
    return reinterpret_cast<ExportText>(text);
}

// Export options, followed by a file name with one byte per character.
struct NarrowOptions {
    ExportFileOptions block;
    char name[1024];
};

}  // namespace

extern "C" {

ExportProbe* exportProbe() {
    return &probe;
}

EXPORT_ENTRY int IsThreadSafe() {
    return 1;
}
EXPORT_ENTRY int InitPerThread() {
    return 1;
}
EXPORT_ENTRY int UninitPerThread() {
    return 1;
}

ExportStatus OXFInitializeW(uint32_t) {
    return exportDone;
}
ExportStatus OXFTerminateW() {
    return exportDone;
}
uint16_t OXFGetVersionW() {
    return 0x0806;
}

const ExportFormatList* OXFGetExportFormatsW() {
    static ExportFormat format;
    format = {sizeof format, u"Probe", 0, 0, 0, probe.kind};
    static const ExportFormat* const entries[] = {&format};
    static const ExportFormatList list{sizeof list, 1, entries};
    return &list;
}

ExportStatus OXFInitExportFormatW(ExportHandle, const ExportReportRecord* given, uint32_t, const void*,
                                  void** job, const ExportFormatJobInfo** info) {
    static const ExportFileEntry file{sizeof file, false, u"", u"Probe", u"", u"text/plain", u"txt"};
    static const ExportFileEntry* const files[] = {&file};
    static const ExportFormatJobInfo jobInfo{sizeof jobInfo, 1, files, 0, 0};
    report = given;
    *job = &probe;
    *info = &jobInfo;
    return note("InitExportFormat");
}

ExportStatus OXFTermExportFormatW(void*, int32_t) {
    return note("TermExportFormat");
}
ExportStatus OXFEncodeFormatOptionsW(void*, void**, uint16_t*) {
    return exportNotImplemented;
}
ExportStatus OXFDecodeFormatOptionsW(void*, void**) {
    return exportNotImplemented;
}
ExportStatus OXFFreeFormatOptionsW(uint32_t, void*) {
    return exportDone;
}
uint32_t OXFGetPageNW(void*) {
    return 1;
}
ExportText OXFGetErrorTextW(void*) {
    return u"The probe refuses.";
}

ExportStatus OXFStartJobW(void*, const ExportCallbacks* callbacks) {
    services = callbacks;
    return note("StartJob");
}

ExportStatus OXFEndJobW(void*) {
    return note("EndJob");
}

ExportStatus OXFProcessRecordW(void*, uint16_t footerCount, int32_t isLast) {
    if (probe.onRecord) probe.onRecord(*report, *services);
    if (const ExportStatus status = write(std::to_string(footerCount) + (isLast ? "." : " "))) return status;
    return note("ProcessRecord");
}

ExportStatus OXFPageNeededW(void*, uint32_t page, int32_t* needed) {
    *needed = probe.needsPage(page);
    return exportDone;
}

ExportStatus OXFProcessMemPageW(void*, uint32_t page, int32_t isLast, uintptr_t memory, uint32_t size) {
    if (!memory || size == 0) return exportInvalid;
    return write(std::to_string(page) + (isLast ? "." : " "));
}

EXPORT_ENTRY ExportStatus OXDInitialize(uint32_t) {
    return exportDone;
}
EXPORT_ENTRY ExportStatus OXDTerminate() {
    return exportDone;
}
EXPORT_ENTRY uint16_t OXDGetVersion() {
    return 0x0500;
}

EXPORT_ENTRY const ExportDestinationList* OXDGetExportDestinations() {
    static const ExportDestination destination{sizeof destination, disguised("Probe"), 0};
    static const ExportDestination* const entries[] = {&destination};
    static const ExportDestinationList list{sizeof list, 1, entries};
    return &list;
}

EXPORT_ENTRY ExportStatus OXDInitExportDestination(ExportHandle, uint32_t, const ExportFileOptions* options,
                                                   const ExportOutputDescription*, void** job,
                                                   const ExportDestinationJobInfo** info) {
    static ExportText name;
    static const ExportDestinationJobInfo jobInfo{sizeof jobInfo, 1,       &name,   nullptr,
                                                  nullptr,        nullptr, nullptr, nullptr};
    if (options) probe.fileName = reinterpret_cast<const char*>(options->fileName);
    name = disguised(probe.fileName.c_str());
    *job = &probe;
    *info = probe.namesTheFile ? &jobInfo : nullptr;
    return note("InitExportDestination");
}

EXPORT_ENTRY ExportStatus OXDExportToDestination(void*, const ExportHandOver* files) {
    probe.deliveredPath = reinterpret_cast<const char*>(files->paths[0]);
    std::getline(std::ifstream(probe.deliveredPath), probe.delivered);
    return note("ExportToDestination");
}

EXPORT_ENTRY ExportStatus OXDTermExportDestination(void*, int32_t) {
    return note("TermExportDestination");
}

EXPORT_ENTRY ExportStatus OXDEncodeDestinationOptions(void*, void** bytes, uint16_t* length) {
    static ExportFileOptions encoded{sizeof encoded, disguised("asked for")};
    *bytes = &encoded;
    *length = sizeof encoded;
    return exportDone;
}

EXPORT_ENTRY ExportStatus OXDDecodeDestinationOptions(void*, void** options) {
    *options = new NarrowOptions{{sizeof(ExportFileOptions), disguised("decoded")}, {}};
    return exportDone;
}

EXPORT_ENTRY const char* OXDGetErrorText(void*) {
    return "The probe refuses.";
}

EXPORT_ENTRY ExportStatus OXDFreeDestinationOptions(uint32_t, NarrowOptions* options) {
    delete options;
    return exportDone;
}

ExportStatus OXDA2WDestinationOptions(const void*, void** converted, uint32_t* length) {
    *converted = new NarrowOptions{{sizeof(ExportFileOptions), u"widened"}, {}};
    *length = sizeof(NarrowOptions);
    return exportDone;
}

ExportStatus OXDDestinationOptionsW2A(const void* options, void** converted, uint32_t* length) {
    const std::u16string_view wide = static_cast<const ExportFileOptions*>(options)->fileName;
    auto* narrow = new NarrowOptions{};
    std::copy_n(wide.begin(), std::min(wide.size(), sizeof narrow->name - 1), narrow->name);
    narrow->block = {sizeof narrow->block, disguised(narrow->name)};
    *converted = narrow;
    *length = sizeof *narrow;
    return exportDone;
}
}
