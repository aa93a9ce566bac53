// A module that is loaded when it is first needed.
#pragma once

#include <atomic>

#include "foundation/objects/object_root.h"
#include "platform/modules/loader.h"

namespace varnock {

class CZDLL : public CZObject {
    VARNOCK_RUNTIME_CLASS(CZDLL)

    // Takes an absolute path; "name.dll" means the file of that module on this system.
    explicit CZDLL(CString path) : path_(std::move(path)) {}
    ~CZDLL() override;
    CZDLL(const CZDLL&) = delete;
    CZDLL& operator=(const CZDLL&) = delete;

    // Loads the module, unless it is loaded. If its file isn't found, the next call searches again; if
    // `bindEntryPoints` refused it, the next call fails at once.
    virtual ErrorNumber load();
    virtual ErrorNumber unload();

    const CString& path() const noexcept { return path_; }
    // The file name without folder and extension, in lower case.
    CString baseNameLower() const;
    bool isLoaded() const noexcept { return loaded_; }
    bool hasFailed() const noexcept { return failed_; }

protected:
    // Looks up the module's entry points right after loading. If it fails, `load` records moduleLoadFailed,
    // except after moduleUnusable, which this function must have recorded.
    virtual ErrorNumber bindEntryPoints() { return errors::none; }
    virtual void beforeUnload() {}

    const LoadedModule& module() const noexcept { return module_; }

private:
    CString path_;
    LoadedModule module_;
    // Atomic, because other threads may read these flags while one loads the module.
    std::atomic<bool> loaded_{false};
    std::atomic<bool> failed_{false};
};

}  // namespace varnock
