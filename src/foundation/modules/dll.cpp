#include "foundation/modules/dll.h"

#include "foundation/errors/error_chain.h"
#include "foundation/files/path_text.h"
#include "foundation/modules/application.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CZDLL, CZObject)

CZDLL::~CZDLL() {
    // Doesn't call a derived class's `beforeUnload`, because that part of the object is already destroyed.
    // Classes that need the call must unload the module in their own destructors.
    if (loaded_) CZDLL::unload().ignore();
}

ErrorNumber CZDLL::load() {
    if (failed_) return setError(errors::moduleUnusable, errors::none, path_);
    if (module_) return errors::none;
    if (ErrorNumber error = guarded([&] { module_ = LoadedModule(path_); })) return error;
    if (!module_) return setError(errors::moduleNotFound);
    const ErrorNumber refused = bindEntryPoints();
    if (refused) {
        module_.free();
        failed_ = true;
        return refused == errors::moduleUnusable ? refused : setError(errors::moduleLoadFailed, refused);
    }
    loaded_ = true;
    if (CZWinApp* application = CZWinApp::current()) application->addLoadedModule(*this);
    return errors::none;
}

ErrorNumber CZDLL::unload() {
    if (!module_) return errors::none;
    beforeUnload();
    module_.free();
    loaded_ = false;
    if (CZWinApp* application = CZWinApp::current()) application->removeLoadedModule(*this);
    return errors::none;
}

CString CZDLL::baseNameLower() const {
    CString name = splitPath(path_).name;
    name.makeLower();
    return name;
}

}  // namespace varnock
