#include "export/request/page_translator.h"

#include <filesystem>

#include "export/protocol/translator_entries.h"
#include "foundation/automation/com_errors.h"
#include "foundation/errors/error_chain.h"
#include "foundation/errors/machine_failures.h"
#include "foundation/files/file_finder.h"
#include "foundation/settings/app_settings.h"
#include "platform/files/native_path.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

std::string groupPathText(std::span<const LONG> path) {
    std::string text;
    for (const LONG number : path) text += (text.empty() ? "" : "-") + std::to_string(number);
    return text;
}

}  // namespace

HRESULT PageTranslator::load() {
    if (module_) return S_OK;
    CZFileFinder finder;
    CString path;
    if (finder.initForModules(u"oxlate32.dll")) return E_FAIL;
    if (const ErrorNumber error = finder.findNext(path))
        return isFailureOfMachine(error) ? setComErrorFromEngineError({}, error) : E_FAIL;
    LoadedModule module(path);
    for (const char* name :
         {"EXInitialize", "EXTerminate", "EXInitPageExport", "EXTermPageExport", "EXFormatPage"}) {
        if (!module || !module.symbol(name)) return E_FAIL;
    }
    if (module.entry<decltype(EXInitialize)>("EXInitialize")(translatorVersion) != 0) return E_FAIL;
    module_ = std::move(module);
    std::error_code ignored;
    imageFolder_ = getAppProfileString(
        u"QVImage", u"QVImagePath", textFromNative(std::filesystem::temp_directory_path(ignored).native()));
    return S_OK;
}

void PageTranslator::unload() {
    if (module_) module_.entry<decltype(EXTerminate)>("EXTerminate")();
    module_.free();
}

HRESULT PageTranslator::translatePage(TextView sourceFile, TextView targetFile,
                                      std::span<const LONG> groupPath, LONG pageStyle, LONG toolbarStyle,
                                      bool drillDownLinks, TextView baseUrl) {
    enum PageStyle { plain, toolbarsAround, frames, toolbarAbove, toolbarBelow };
    if (drillDownLinks && (pageStyle < plain || pageStyle > toolbarBelow)) return E_FAIL;
    const std::string imageFolder = toUtf8(imageFolder_);
    TranslatorOptions options{};
    options.size = sizeof options;
    options.isForPage = true;
    options.hasLinks = drillDownLinks;
    options.linkStyle = !drillDownLinks       ? translatorNoLinks
                        : pageStyle == frames ? translatorLinksInFrames
                                              : translatorLinksInPage;
    options.imageFolder = imageFolder.c_str();
    options.toolbarAtTop = pageStyle == toolbarsAround || pageStyle == toolbarAbove;
    options.toolbarAtBottom = pageStyle == toolbarsAround || pageStyle == toolbarBelow;
    const bool hasToolbar = options.toolbarAtTop || options.toolbarAtBottom;
    options.hasRefreshButton = hasToolbar && (toolbarStyle & 1);
    options.hasSearchBox = hasToolbar && (toolbarStyle & 2);
    return translate(translatePageData, sourceFile, targetFile, groupPath, baseUrl, options);
}

HRESULT PageTranslator::translateGroupTree(TextView sourceFile, TextView targetFile,
                                           std::span<const LONG> rootPath, std::span<const LONG> openPath,
                                           bool drillDownLinks, TextView baseUrl) {
    const std::string open = groupPathText(openPath);
    TranslatorOptions options{};
    options.size = sizeof options;
    options.imageUrl = "images/";
    options.hasLinks = drillDownLinks;
    options.linkTarget = drillDownLinks ? "_parent" : nullptr;
    options.linkStyle = drillDownLinks ? translatorLinksInTree : translatorNoLinks;
    options.openPath = open.c_str();
    options.pageFrame = drillDownLinks ? "VarnockViewerPageFrame" : nullptr;
    return translate(translateGroupTreeData, sourceFile, targetFile, rootPath, baseUrl, options);
}

HRESULT PageTranslator::translate(WORD kind, TextView sourceFile, TextView targetFile,
                                  std::span<const LONG> path, TextView baseUrl,
                                  const TranslatorOptions& options) {
    if (!module_) return E_FAIL;
    const std::string source = nativePath(sourceFile);
    const std::string target = nativePath(targetFile);
    const std::string url = toUtf8(baseUrl);
    const std::string group = groupPathText(path);
    const TranslatorRequest request{sizeof request, source.c_str(), url.c_str(), group.c_str(), kind};
    const TranslatorDestination destination{sizeof destination, target.c_str()};
    void* context = nullptr;
    if (module_.entry<decltype(EXInitPageExport)>("EXInitPageExport")(translatorVersion, &request, 0,
                                                                      &options, 0, &destination, &context)) {
        return E_FAIL;
    }
    const bool isWritten = module_.entry<decltype(EXFormatPage)>("EXFormatPage")(context) == 0;
    module_.entry<decltype(EXTermPageExport)>("EXTermPageExport")(context, 0);
    return isWritten ? S_OK : E_FAIL;
}

}  // namespace varnock
