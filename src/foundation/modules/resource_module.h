// Resource modules: one file for each language, beside the library.
#pragma once

#include <memory>

#include "foundation/modules/dll.h"

namespace varnock {

struct ResourceTable;

class CZResourceDLL : public CZDLL {
    VARNOCK_RUNTIME_CLASS(CZResourceDLL)

    CZResourceDLL(CString path, DWORD expectedVersion)
        : CZDLL(std::move(path)), expectedVersion_(expectedVersion) {}

    const ResourceTable* table() const noexcept { return table_; }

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
