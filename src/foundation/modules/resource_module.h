// Resource modules: one file for each language, beside the library.
#pragma once

#include <memory>

#include "foundation/modules/dll.h"
#include "platform/modules/resources.h"

namespace varnock {

class CZResourceDLL : public CZDLL {
    VARNOCK_RUNTIME_CLASS(CZResourceDLL)

    CZResourceDLL(CString path, DWORD expectedVersion)
        : CZDLL(std::move(path)), expectedVersion_(expectedVersion) {}

    ~CZResourceDLL() override;

    // Takes the program's texts and dialogs from here until the module is unloaded.
    void makeCurrent();

protected:
    ErrorNumber bindEntryPoints() override;
    void beforeUnload() override;

private:
    DWORD expectedVersion_;
    const ResourceTable* table_ = nullptr;
};

// Searches for a language-neutral module, then the language's (0: the one that the host announces), then the
// user's; the language comes back as it was found.
ErrorNumber loadSatelliteResources(std::unique_ptr<CZResourceDLL>& module, TextView prefix,
                                   DWORD expectedVersion, LANGID& language);

}  // namespace varnock
