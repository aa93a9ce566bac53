// Converts rendered pages and group trees to HTML, with the module "oxlate32".
#pragma once

#include <span>

#include "platform/base/results.h"
#include "platform/modules/loader.h"

struct TranslatorOptions;

namespace varnock {

// Converts pages and group trees to HTML with a separate module. Without it, the functions return E_FAIL.
class PageTranslator {
public:
    PageTranslator() = default;
    ~PageTranslator() { unload(); }
    PageTranslator(const PageTranslator&) = delete;
    PageTranslator& operator=(const PageTranslator&) = delete;

    // Does nothing if the module is already loaded.
    HRESULT load();
    void unload();

    // `pageStyle` is a `QVHTMLPageStyle`, and `toolbarStyle` has flags of `QVHTMLToolbarStyle`.
    HRESULT translatePage(TextView sourceFile, TextView targetFile, std::span<const LONG> groupPath,
                          LONG pageStyle, LONG toolbarStyle, bool drillDownLinks, TextView baseUrl);
    HRESULT translateGroupTree(TextView sourceFile, TextView targetFile, std::span<const LONG> rootPath,
                               std::span<const LONG> openPath, bool drillDownLinks, TextView baseUrl);

private:
    HRESULT translate(WORD kind, TextView sourceFile, TextView targetFile, std::span<const LONG> path,
                      TextView baseUrl, const TranslatorOptions& options);

    LoadedModule module_;
    CString imageFolder_;
};

}  // namespace varnock
