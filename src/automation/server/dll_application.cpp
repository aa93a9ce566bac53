/*
 * Starts the library once per process, lists the application objects by thread and unloads the
 * modules when the last of them goes. getDllApplication() creates the DllApplication, whose
 * InitInstance() loads texts and settings and registers the creatable classes. Afterwards
 * addApplicationObject() and removeApplicationObject() share applicationThreads_ under lock_, and
 * that list decides when the state of a thread and then the shared state are released. The count
 * behind ModuleLock is separate: it only answers isHeld() and doesn't start shutDown().
 */
#include "automation/server/dll_application.h"

#include <mutex>

#include "automation/pages/call_log.h"
#include "automation/server/creatable_classes.h"
#include "charts/engine/engine_loader.h"
#include "database/engine/session_cache.h"
#include "export/request/export_request.h"
#include "fields/formats/default_formats.h"
#include "formula/function_libraries/manager_module.h"
#include "foundation/buffers/compression_module.h"
#include "foundation/modules/thread_aware_module.h"
#include "foundation/text/message_texts.h"
#include "foundation/threads/thread_context.h"
#include "model/report/host_ids.h"
#include "model/settings/settings_holder.h"
#include "platform/threads/job_cancel.h"
#include "ui/install_dialogs.h"

namespace varnock {

namespace {

constexpr LONG registryKeyText = 17171;
constexpr LONG profileNameText = 21207;
constexpr DWORD resourceVersion = 0x09300000;

std::atomic<LONG> moduleLocks{0};

}  // namespace

void ModuleLock::change(LONG by) noexcept {
    moduleLocks += by;
}

bool ModuleLock::isHeld() noexcept {
    return moduleLocks > 0;
}

// The mutex is held during the whole start, so a second thread waits for the result, and
// InitInstance() must not call this function. If the start fails or throws, `started` stays null
// and the next call tries again.
DllApplication* getDllApplication() noexcept {
    static std::mutex lock;
    static DllApplication* started = nullptr;
    const std::lock_guard hold(lock);
    if (started) return started;
    guarded([] {
        auto application = std::make_unique<DllApplication>();
        if (application->InitInstance()) started = application.release();
    }).ignore();
    return started;
}

GUID DllApplication::getTypeLibraryId() const {
    return host_id::typeLibrary;
}

bool DllApplication::InitInstance() {
    CString key;
    CString profile;
    if (!loadMessageText(registryKeyText, key) || !loadMessageText(profileNameText, profile)) return false;
    setRegistryKey(key);
    setProfileName(profile);
    // Ignores a missing resource module, because the built-in texts are used then.
    loadResourceModule(getResourceBaseName(), resourceVersion, 0).ignore();
    clearCurrentError();
    if (!CZWinApp::InitInstance()) return false;
    installDialogs();

    for (const CreatableClass& creatable : creatableClasses()) {
        // The function refers to the element of creatableClasses() itself, so the elements must
        // live as long as the registrations in classes_.
        const auto create = [&creatable](const IID& id, void** out) { return creatable.create(id, out); };
        for (const CString& name : {creatable.programId(), creatable.versionedProgramId()}) {
            classes_.push_back(registerClass(creatable.description.id, name, create));
        }
    }
    CallLog::instance().readSettings(u"SOFTWARE\\" + key + u"\\" + profile + u"\\Logging");
    return true;
}

void DllApplication::addApplicationObject(DWORD thread) {
    const std::lock_guard hold(lock_);
    applicationThreads_.push_back(thread);
    if (thread != 0) enableThreadSafeMode();
}

// Per-thread mode needs the server mode first. If that can't be enabled, the error is recorded,
// but the object stays in the list.
void DllApplication::enableThreadSafeMode() {
    if (isInDllServerMode() || enableDllServerMode()) {
        setPerThreadMode(true);
    } else {
        setError(errors::resourcesExhausted).ignore();
    }
}

void DllApplication::removeApplicationObject(DWORD thread) {
    const std::lock_guard hold(lock_);
    // Erases a single entry: with {7, 7}, the first removal leaves {7}, so thread 7 keeps its
    // state until its second object goes.
    applicationThreads_.erase(std::ranges::find(applicationThreads_, thread));
    // Releases the thread's state only on that thread. If a host's garbage collector calls this on another
    // one, the state is released when `thread` ends.
    const bool wasLastOfThread = thread == currentThreadId() && isPerThreadMode() &&
                                 std::ranges::find(applicationThreads_, thread) == applicationThreads_.end();
    if (wasLastOfThread) {
        releaseQueryEngineForThread();
        uninitModulesForCurrentThread();
    }
    if (applicationThreads_.empty()) shutDown();
    // Keeps the context if this is called by an event handler, because the job around it still needs it.
    if (wasLastOfThread && !isInJob()) uninitPerThread();
}

// Runs while removeApplicationObject() holds lock_, so no application object is added midway. The
// registrations in classes_ stay.
void DllApplication::shutDown() {
    releaseQueryEngineForThread();
    releaseSharedQueryEngine();
    unloadChartEngine();
    unloadFXManager();
    unloadExportModules();
    unloadCompressionLibrary();
    disableDllServerMode();
    clearProcessSettings();
    releaseDefaultFieldFormats();
}

}  // namespace varnock
