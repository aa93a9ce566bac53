// The entry points of a format module. One source file of the module includes this and defines
// `formatModule`.
#pragma once

#include <cstdlib>

#include "kit/format_job.h"
#include "kit/thread_entries.h"
#include "platform/memory/global_blocks.h"

namespace varnock::kit {

extern const FormatModule formatModule;

template <class Work>
ExportStatus withJob(void* context, Work work) {
    auto& job = *static_cast<FormatJob*>(context);
    return statusOf(job.errorText, [&] { work(job); });
}

}  // namespace varnock::kit

// The protocol declares the entry points outside all namespaces.
using namespace varnock;
using namespace varnock::kit;

extern "C" {

ExportStatus OXFInitializeW(uint32_t) {
    return exportDone;
}
ExportStatus OXFTerminateW() {
    return exportDone;
}
uint16_t OXFGetVersionW() {
    return formatModule.version;
}

const ExportFormatList* OXFGetExportFormatsW() {
    static const ExportFormatList list{sizeof list, static_cast<uint16_t>(formatModule.formats.size()),
                                       formatModule.formats.data()};
    return &list;
}

ExportStatus OXFInitExportFormatW(ExportHandle, const ExportReportRecord* report, uint32_t index,
                                  const void* options, void** job, const ExportFormatJobInfo** info) {
    return statusOf(startError(), [&] {
        std::unique_ptr<FormatJob> made = formatModule.makeJob(*report, index, options);
        *info = &made->info();
        *job = made.release();
    });
}

ExportStatus OXFTermExportFormatW(void* job, int32_t) {
    delete static_cast<FormatJob*>(job);
    return exportDone;
}

ExportStatus OXFEncodeFormatOptionsW(void* context, void** bytes, uint16_t* length) {
    return withJob(context, [&](FormatJob& job) { job.options.encode(*bytes, *length); });
}

ExportStatus OXFDecodeFormatOptionsW(void* context, void** options) {
    return withJob(context, [&](FormatJob& job) { *options = job.options.decode(); });
}

ExportStatus OXFFreeFormatOptionsW(uint32_t, void* options) {
    std::free(options);
    return exportDone;
}

ExportStatus OXFStartJobW(void* context, const ExportCallbacks* callbacks) {
    return withJob(context, [&](FormatJob& job) { job.startJob(*callbacks); });
}

ExportStatus OXFEndJobW(void* context) {
    return withJob(context, [](FormatJob& job) { job.endJob(); });
}

ExportStatus OXFProcessRecordW(void* context, uint16_t footerCount, int32_t isLast) {
    const ExportRecordPosition position{sizeof position, 0, 0, footerCount, isLast != 0};
    return withJob(context, [&](FormatJob& job) { job.processRecord(position); });
}

uint32_t OXFGetPageNW(void* job) {
    return static_cast<FormatJob*>(job)->pageNumber();
}

ExportText OXFGetErrorTextW(void* job) {
    return (job ? static_cast<FormatJob*>(job)->errorText : startError()).c_str();
}

ExportStatus OXFProcessRecordExW(void* context, const ExportRecordPosition* position) {
    return withJob(context, [&](FormatJob& job) { job.processRecord(*position); });
}

uint16_t OXFGetNPageRangesW(void*) {
    return 1;
}

ExportStatus OXFGetNthPageRangeW(void* job, uint16_t, uint32_t* first, uint32_t* last) {
    const PageRange range = static_cast<FormatJob*>(job)->pageRange();
    *first = range.first;
    *last = range.last;
    return exportDone;
}

ExportStatus OXFProcessMemPageW(void* context, uint32_t page, int32_t isLast, uintptr_t memory, uint32_t) {
    return withJob(context, [&](FormatJob& job) {
        job.processPage(
            {page, isLast != 0, HandleTable::instance().find<GlobalBlock>(static_cast<Handle>(memory))});
    });
}

}  // extern "C"
