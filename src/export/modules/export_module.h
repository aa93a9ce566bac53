// The format and destination modules of exports. Each module is loaded on first use, and runs on the server
// thread unless it can run on any thread.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "export/protocol/export_entries.h"
#include "foundation/modules/thread_aware_module.h"

namespace varnock {

// Returns one name for all names of a module: "x7fpdf" for "OXFPDF.DLL", which hosts use, and for the file
// "qvxf_pdf.so".
CString exportModuleName(TextView name);

class ExportModule : public CZThreadAwareDLL {
public:
    using CZThreadAwareDLL::CZThreadAwareDLL;

    // Returns 0 if the module can't be loaded.
    WORD getVersion() { return load() ? WORD{0} : version_; }
    CString knownName() const { return exportModuleName(path()); }

    // Loads the module if necessary, which sets `entry`, and calls this function. Returns exportFailed if
    // there is none, or 0 if the result isn't an `ExportStatus`. If loading has failed, the thread's last
    // error has the reason.
    template <class Result, class... Parameters, class... Arguments>
    Result invoke(Result (*const& entry)(Parameters...), Arguments... arguments) {
        Result result{};
        if constexpr (std::is_same_v<Result, ExportStatus>) result = exportFailed;
        auto work = [&] {
            if (entry) result = entry(arguments...);
        };
        run({&work, [](void* self) { (*static_cast<decltype(work)*>(self))(); }});
        return result;
    }
    bool execute(DllRequest& request) override;

protected:
    // How one kind of module is started.
    struct Start {
        ExportStatus (*initialize)(std::uint32_t);
        ExportStatus (*terminate)();
        std::uint16_t (*getVersion)();
        std::span<const WORD> versions;
        ErrorNumber notInitialized;
        bool messageRefuses;
    };
    ErrorNumber start(const Start& how);
    void beforeUnload() override { terminate_(); }

    // Returns false if the module doesn't have the function.
    template <class Function>
    bool bind(Function*& entry, const std::string& name) const {
        return (entry = module().entry<Function>(name.c_str())) != nullptr;
    }

private:
    struct Work {
        void* self;
        void (*run)(void* self);
    };
    void run(Work work);

    ExportStatus (*terminate_)() = nullptr;
    WORD version_ = 0;
};

class ExportFormatModule final : public ExportModule {
public:
    // Modules before `versionWithAreas` get lines and columns instead of areas. Since `versionWithKinds`, a
    // module's formats state which `ExportKind` of data they need.
    static constexpr WORD versionWithAreas = 0x0500;
    static constexpr WORD versionWithKinds = 0x0800;

    // Returns null if the file isn't a format module.
    static std::shared_ptr<ExportFormatModule> probe(const CString& path);
    using ExportModule::ExportModule;
    ~ExportFormatModule() override { unload().ignore(); }

    // Returns an empty list if the module can't be loaded.
    std::span<const ExportFormat* const> getExports();

    // The module's functions; null until it is loaded. Modules may lack those from `processRecordEx` on.
    struct Entries {
        decltype(&OXFGetExportFormatsW) getExportFormats;
        decltype(&OXFInitExportFormatW) initExport;
        decltype(&OXFTermExportFormatW) termExport;
        decltype(&OXFEncodeFormatOptionsW) encodeOptions;
        decltype(&OXFDecodeFormatOptionsW) decodeOptions;
        decltype(&OXFFreeFormatOptionsW) freeOptions;
        decltype(&OXFStartJobW) startJob;
        decltype(&OXFEndJobW) endJob;
        decltype(&OXFProcessRecordW) processRecord;
        decltype(&OXFGetPageNW) getPageN;
        decltype(&OXFGetErrorTextW) getErrorText;

        decltype(&OXFProcessRecordExW) processRecordEx;
        decltype(&OXFPageNeededW) pageNeeded;
        decltype(&OXFGetNPageRangesW) getNPageRanges;
        decltype(&OXFGetNthPageRangeW) getNthPageRange;
        decltype(&OXFProcessPageW) processPage;
        decltype(&OXFProcessMemPageW) processMemPage;
        decltype(&OXFCallerFreesEncodedOptionsW) callerFreesEncodedOptions;
    };
    const Entries& entries() const noexcept { return entries_; }

private:
    ErrorNumber bindEntryPoints() override;

    Entries entries_{};
};

class ExportDestinationModule final : public ExportModule {
public:
    static std::shared_ptr<ExportDestinationModule> probe(const CString& path);
    ExportDestinationModule(CString path, bool isWide) : ExportModule(std::move(path)), isWide_(isWide) {}
    ~ExportDestinationModule() override { unload().ignore(); }

    // Whether the module's texts are UTF-16. Those of a narrow module are in the narrow code page.
    bool isWide() const noexcept { return isWide_; }
    CString textFrom(ExportText text) const;

    struct Destination {
        CString name;
        DWORD index;
    };
    std::vector<Destination> getExports();

    struct Entries {
        decltype(&OXDGetExportDestinationsW) getExportDestinations;
        decltype(&OXDInitExportDestinationW) initExport;
        decltype(&OXDTermExportDestinationW) termExport;
        decltype(&OXDEncodeDestinationOptionsW) encodeOptions;
        decltype(&OXDDecodeDestinationOptionsW) decodeOptions;
        decltype(&OXDFreeDestinationOptionsW) freeOptions;
        decltype(&OXDExportToDestinationW) exportToDestination;
        decltype(&OXDGetErrorTextW) getErrorText;

        decltype(&OXDA2WDestinationOptions) a2wOptions;
        decltype(&OXDDestinationOptionsW2A) w2aOptions;
    };
    const Entries& entries() const noexcept { return entries_; }

private:
    ErrorNumber bindEntryPoints() override;

    const bool isWide_;
    Entries entries_{};
};

}  // namespace varnock
