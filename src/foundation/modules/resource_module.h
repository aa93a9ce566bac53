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

    // Takes the program's texts and dialogs from this module until it is unloaded.
    void makeCurrent();

protected:
    ErrorNumber bindEntryPoints() override;
    void beforeUnload() override;

private:
    DWORD expectedVersion_;
    const ResourceTable* table_ = nullptr;
};

// Loads the first module that exists: for all languages, for `language` (0: the one that the host announces),
// or for the user's language. In the last two cases, `language` receives the language found.
ErrorNumber loadSatelliteResources(std::unique_ptr<CZResourceDLL>& module, TextView prefix,
                                   DWORD expectedVersion, LANGID& language);

}  // namespace varnock
