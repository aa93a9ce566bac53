// The disk as a destination. The file gets its name only when the export is complete, so an older file
// survives every failure.
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <memory>

#include "kit/options.h"
#include "kit/thread_entries.h"
#include "platform/files/native_path.h"
#include "platform/files/replacement_file.h"
#include "platform/ui/dialog_view.h"
#include "platform/ui/file_chooser.h"

namespace varnock::kit {

namespace {

CString askForFileName(ExportHandle window, const ExportOutputEntry& file) {
    const CString extension(file.extension);
    const CString mask(file.fileMask);
    const CString kind = extension.empty() ? CString() : CString(file.formatName) + u"|*." + extension + u"|";
    const std::optional<CString> name = chooseFile({.kind = wire::WindowKind::saveFile,
                                                    .caption = u"Choose Export File",
                                                    .start = mask.find(u'*') < 0 ? mask : CString(),
                                                    .filter = kind + u"All files|*",
                                                    .extension = extension,
                                                    .hostWindow = static_cast<Handle>(window)});
    if (!name) throw Failure{exportCancelled, {}};
    return *name;
}

class DiskJob {
public:
    DiskJob(ExportHandle window, const void* given, const ExportOutputDescription& output)
        : options(given, ExportFileOptions{}, &ExportFileOptions::fileName) {
        const std::span files(output.entries, output.entryCount);
        const auto streams = std::ranges::count(files, 0U, &ExportOutputEntry::isWrittenByModule);
        if (streams > 1)
            throw Failure{exportMessage,
                          u"This format writes several files, but an export to disk can write only one."};
        // Asks the user for the file if there are no options and dialogs can be shown.
        if (streams == 0 || (!given && !dialogView())) return;
        if (!given) {
            const CString chosen =
                askForFileName(window, **std::ranges::find(files, 0U, &ExportOutputEntry::isWrittenByModule));
            options = Options(nullptr, ExportFileOptions{sizeof(ExportFileOptions), chosen.c_str()},
                              &ExportFileOptions::fileName);
        }
        checkName();
    }

    void open() {
        checkName();
        requireFile(file_.create(nativePath(name())), name());
    }
    void write(const void* bytes, std::uint32_t count) { requireFile(file_.write(bytes, count), name()); }
    std::uint64_t seek(std::int64_t offset, int origin) {
        const off_t position = ::lseek(file_.descriptor(), offset, origin);
        requireFile(position < 0 ? errno : 0, name());
        return static_cast<std::uint64_t>(position);
    }
    void abort() { file_ = {}; }
    void takeName() {
        if (file_.descriptor() >= 0) requireFile(file_.replaceTarget(), name());
    }

    Options options;
    CString errorText;

private:
    TextView name() const { return options.as<ExportFileOptions>().fileName; }

    // Checks before the report runs whether the file can be written, so that nobody waits in vain.
    void checkName() const {
        if (name().empty())
            throw Failure{exportMessage, u"No file is named for the export: set DiskFileName."};
        requireFile(ReplacementFile().create(nativePath(name())), name());
    }

    ReplacementFile file_;
};

template <class Work>
ExportStatus withJob(void* context, Work work) {
    auto& job = *static_cast<DiskJob*>(context);
    return statusOf(job.errorText, [&] { work(job); });
}

constexpr ExportDestinationJobInfo streamEntries{
    .size = sizeof streamEntries,
    .fileNameCount = 0,
    .fileNames = nullptr,
    .openStream = [](void* context, uint32_t) { return withJob(context, [](DiskJob& job) { job.open(); }); },
    .closeStream = [](void*, uint32_t) -> ExportStatus { return exportDone; },
    .abortStream = [](void* context,
                      uint32_t) { return withJob(context, [](DiskJob& job) { job.abort(); }); },
    .write =
        [](void* context, uint16_t, uint32_t count, uint32_t* written, const void* bytes) {
            return withJob(context, [&](DiskJob& job) {
                job.write(bytes, count);
                *written = count;
            });
        },
    .seek =
        [](void* context, uint16_t, uint16_t origin, int64_t offset, uint64_t* position) {
            return withJob(context, [&](DiskJob& job) { *position = job.seek(offset, origin); });
        },
};

}  // namespace

}  // namespace varnock::kit

// The entry points must be outside all namespaces, because the protocol declares them there.
using namespace varnock;
using namespace varnock::kit;

extern "C" {

ExportStatus OXDInitializeW(uint32_t) {
    return exportDone;
}
ExportStatus OXDTerminateW() {
    return exportDone;
}
uint16_t OXDGetVersionW() {
    return 0x0500;
}

const ExportDestinationList* OXDGetExportDestinationsW() {
    static constexpr ExportDestination disk{sizeof disk, u"Disk file", 0};
    static constexpr const ExportDestination* entries[] = {&disk};
    static constexpr ExportDestinationList list{sizeof list, 1, entries};
    return &list;
}

ExportStatus OXDInitExportDestinationW(ExportHandle window, uint32_t, const void* options,
                                       const ExportOutputDescription* output, void** job,
                                       const ExportDestinationJobInfo** info) {
    *info = &streamEntries;
    return statusOf(startError(), [&] { *job = new DiskJob(window, options, *output); });
}

ExportStatus OXDTermExportDestinationW(void* job, int32_t) {
    delete static_cast<DiskJob*>(job);
    return exportDone;
}

ExportStatus OXDEncodeDestinationOptionsW(void* context, void** bytes, uint16_t* length) {
    return withJob(context, [&](DiskJob& job) { job.options.encode(*bytes, *length); });
}

ExportStatus OXDDecodeDestinationOptionsW(void* context, void** options) {
    return withJob(context, [&](DiskJob& job) { *options = job.options.decode(); });
}

ExportStatus OXDFreeDestinationOptionsW(uint32_t, void* options) {
    std::free(options);
    return exportDone;
}

ExportStatus OXDExportToDestinationW(void* context, const ExportHandOver*) {
    return withJob(context, [](DiskJob& job) { job.takeName(); });
}

ExportText OXDGetErrorTextW(void* job) {
    return (job ? static_cast<DiskJob*>(job)->errorText : startError()).c_str();
}

}  // extern "C"
