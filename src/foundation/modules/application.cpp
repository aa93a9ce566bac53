#include "foundation/modules/application.h"

#include "foundation/logs/diagnostics_log.h"
#include "foundation/modules/dll.h"
#include "foundation/modules/resource_module.h"
#include "foundation/text/message_texts.h"
#include "platform/com/interface_description.h"
#include "platform/objects/exceptions.h"
#include "platform/settings/registry.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

std::atomic<CZWinApp*> currentApplication{nullptr};

// Takes the code page of older reports, which don't store it, from the registry value "CodePage".
void loadCodePage() {
    const std::optional<DWORD> chosen = registry::number(registry::productKey, u"CodePage");
    if (!chosen || (std::in_range<CodePage>(*chosen) && setAnsiCodePage(static_cast<CodePage>(*chosen))))
        return;
    DiagnosticsEvent(u"The setting CodePage is not a code page", true)
        .logInt(u"Value", static_cast<LONG>(*chosen));
}

}  // namespace

CZWinApp::CZWinApp() {
    currentApplication = this;
}

CZWinApp::~CZWinApp() {
    CZWinApp* self = this;
    currentApplication.compare_exchange_strong(self, nullptr);
}

CZWinApp* CZWinApp::current() noexcept {
    return currentApplication;
}

bool CZWinApp::InitInstance() {
    if (!preloadOutOfMemoryTexts() || !initApplication()) return false;
    keepTypeInfo(true);
    loadDiagnosticsSettings();
    loadCodePage();
    return true;
}

int CZWinApp::ExitInstance() {
    // The lock is not held while a module is unloaded, since that may happen on another thread.
    while (CZDLL* module = takeLastModule()) module->unload().ignore();
    keepTypeInfo(false);
    resources_.reset();
    return 0;
}

CZDLL* CZWinApp::takeLastModule() {
    const CZConditionalLock hold(modulesLock_);
    if (modules_.empty()) return nullptr;
    CZDLL* last = modules_.back();
    modules_.pop_back();
    return last;
}

void CZWinApp::addLoadedModule(CZDLL& module) {
    const CZConditionalLock hold(modulesLock_);
    modules_.push_back(&module);
}

void CZWinApp::removeLoadedModule(CZDLL& module) {
    const CZConditionalLock hold(modulesLock_);
    std::erase(modules_, &module);
}

ErrorNumber CZWinApp::loadResourceModule(TextView baseName, DWORD expectedVersion, LANGID language) {
    std::unique_ptr<CZResourceDLL> found;
    if (ErrorNumber error = loadSatelliteResources(found, baseName, expectedVersion, language)) return error;
    found->makeCurrent();
    resources_ = std::move(found);
    resourceLanguage_ = language;
    return errors::none;
}

bool CZWinApp::pumpPendingMessage() {
    MessageQueue& queue = MessageQueue::current();
    Message message;
    if (!queue.get(message)) return false;
    if (message.number != MessageQueue::idleKick && !PreTranslateMessage(message)) queue.dispatch(message);
    return true;
}

void CZWinApp::idleWhileQuiet() {
    const MessageQueue& queue = MessageQueue::current();
    for (LONG count = 0; !queue.hasMessage() && OnIdle(count); ++count) {
    }
}

void CZWinApp::runIdleThenPump() {
    idleWhileQuiet();
    while (MessageQueue::current().hasMessage()) pumpPendingMessage();
}

bool CZWinApp::idleOrPump() {
    const MessageQueue& queue = MessageQueue::current();
    if (queue.hasMessage()) {
        pumpPendingMessage();
    } else {
        idleWhileQuiet();
    }
    return queue.hasMessage();
}

void CZWinApp::runIdleUntilDone() {
    for (LONG count = 0; OnIdle(count); ++count) {
    }
}

HRESULT oleInitializeChecked() noexcept {
    try {
        MessageQueue::current();
        return S_OK;
    } catch (const CResourceException&) {
        return E_OUTOFMEMORY;
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    }
}

}  // namespace varnock
