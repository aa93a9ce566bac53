// The files that a format module writes in one export.
#pragma once

#include "export/modules/module_jobs.h"

namespace varnock {

// One output file. If the object is deleted without having been closed, it leaves no file, and doesn't change
// an older file of the same name.
class ExportOutputFile {
public:
    // Opens the module's own file, a stream of the destination, a file that the destination names, or a
    // temporary one.
    static ErrorNumber open(const ExportFileEntry& entry, WORD number, DestinationModuleJob& destination,
                            std::unique_ptr<ExportOutputFile>& file);
    virtual ~ExportOutputFile() = default;

    // Empty for a stream.
    const CString& path() const noexcept { return path_; }
    virtual bool isModuleOwned() const { return false; }

    virtual ErrorNumber write(const void* bytes, DWORD count) = 0;
    virtual ErrorNumber seek(WORD origin, std::int64_t offset, std::uint64_t& position) = 0;
    virtual ErrorNumber close() = 0;

protected:
    CString path_;
};

// Converts an error to the status that modules get.
ExportStatus exportStatusOf(ErrorNumber error);

}  // namespace varnock
