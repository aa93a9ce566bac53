// A module that is loaded when it is first needed.
#pragma once

#include <atomic>

#include "foundation/objects/object_root.h"
#include "platform/modules/loader.h"

namespace varnock {

class CZDLL : public CZObject {
    VARNOCK_RUNTIME_CLASS(CZDLL)

    // A full path; "name.dll" stands for the file that holds such a module here.
    explicit CZDLL(CString path) : path_(std::move(path)) {}
    ~CZDLL() override;
    CZDLL(const CZDLL&) = delete;
    CZDLL& operator=(const CZDLL&) = delete;

    // Does nothing when the module is loaded. A file that isn't found is looked for again the next time; a
    // module that was loaded but refused by bindEntryPoints is not tried again.
    virtual ErrorNumber load();
    virtual ErrorNumber unload();

    const CString& path() const noexcept { return path_; }
    // The file name without folder and extension, in lower case.
    CString baseNameLower() const;
    bool isLoaded() const noexcept { return loaded_; }
    bool hasFailed() const noexcept { return failed_; }

protected:
    // Looks up the module's entry points right after loading. moduleUnusable means that the error is
    // recorded.
    virtual ErrorNumber bindEntryPoints() { return errors::none; }
    virtual void beforeUnload() {}

    const LoadedModule& module() const noexcept { return module_; }

private:
    CString path_;
    LoadedModule module_;
    // Other threads than the one that loads the module ask for these.
    std::atomic<bool> loaded_{false};
    std::atomic<bool> failed_{false};
};

}  // namespace varnock
