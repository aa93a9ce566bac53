#include "foundation/modules/resource_module.h"

#include "foundation/errors/error_chain.h"
#include "foundation/files/shell_folders.h"
#include "foundation/settings/app_settings.h"
#include "foundation/text/locale_text.h"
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

ErrorNumber loadResourceDLLFile(std::unique_ptr<CZResourceDLL>& module, const CString& path,
                                DWORD expectedVersion) {
    auto found = std::make_unique<CZResourceDLL>(path, expectedVersion);
    if (ErrorNumber error = found->load()) return error;
    module = std::move(found);
    return errors::none;
}

// Loads the module for a language, such as "ENU". If there is none for these three letters, tries the first
// two ("EN"), which stand for the language in all countries.
ErrorNumber tryResourceLanguage(std::unique_ptr<CZResourceDLL>& module, TextView prefix, TextView tag,
                                DWORD expectedVersion) {
    const CString start = getModuleDirectoryW() + prefix;
    const ErrorNumber error = loadResourceDLLFile(module, start + tag + u".dll", expectedVersion);
    if (!error || tag.size() != 3) return error;
    return loadResourceDLLFile(module, start + tag.substr(0, 2) + u".dll", expectedVersion);
}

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

ErrorNumber loadSatelliteResources(std::unique_ptr<CZResourceDLL>& module, TextView prefix,
                                   DWORD expectedVersion, LANGID& language) {
    if (!tryResourceLanguage(module, prefix, u"xx", expectedVersion)) return errors::none;

    if (language == 0) language = getDesignerLanguageAtom();
    CString wanted;
    ErrorNumber error;
    if (language != 0 && getLocaleStringBool(wanted, language)) {
        error = tryResourceLanguage(module, prefix, wanted, expectedVersion);
        if (!error) return errors::none;
    }
    CString own;
    if (!getLocaleStringBool(own, userDefaultLocale)) return setError(errors::moduleLoadFailed);
    if (own == wanted) return error;
    language = static_cast<LANGID>(userLocaleId());
    return tryResourceLanguage(module, prefix, own, expectedVersion);
}

void CZResourceDLL::beforeUnload() {
    if (currentResources() != table_) return;
    setCurrentResources(nullptr);
    replaceMessageTable(nullptr);
}

}  // namespace varnock
