#include "foundation/modules/resource_module.h"

#include "foundation/errors/error_chain.h"
#include "foundation/system/app_settings.h"
#include "foundation/text/message_texts.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CZResourceDLL, CZDLL)

namespace {

class SatelliteTexts : public MessageTable {
public:
    explicit SatelliteTexts(const ResourceTable& table) : table_(table) {}

    bool load(LONG id, CString& text) const override {
        const char16_t* found = table_.findText(static_cast<DWORD>(id));
        if (found) text = found;
        return found != nullptr;
    }

private:
    const ResourceTable& table_;
};

}  // namespace

CZResourceDLL::~CZResourceDLL() {
    unload().ignore();
}

ErrorNumber CZResourceDLL::bindEntryPoints() {
    auto* version = module().entry<DWORD()>("GetResDllVersion");
    const auto* table = static_cast<const ResourceTable*>(module().symbol("VarnockResources"));
    if (!version || !table) return errors::notSupported;
    if (version() != expectedVersion_) return setError(errors::moduleLoadFailed);
    table_ = table;
    return errors::none;
}

void CZResourceDLL::makeCurrent() {
    setCurrentResources(table_);
    replaceMessageTable(std::make_shared<SatelliteTexts>(*table_));
}

// NOT_BUILT: the search waits for the names of languages (locale items).
ErrorNumber loadSatelliteResources(std::unique_ptr<CZResourceDLL>&, TextView, DWORD, LANGID&) {
    return setError(errors::notSupported);
}

void CZResourceDLL::beforeUnload() {
    if (currentResources() != table_) return;
    setCurrentResources(nullptr);
    replaceMessageTable(nullptr);
}

}  // namespace varnock
