// The library as a whole: its start, its application objects, and what ends with the last of them.
#pragma once

#include <mutex>

#include "foundation/modules/application.h"
#include "platform/com/class_registry.h"

namespace varnock {

class DllApplication final : public CZWinApp {
public:
    bool InitInstance() override;
    CString getResourceBaseName() const override { return u"qelvrun9_res_"; }
    GUID getTypeLibraryId() const override;

    // Adds an application object, which belongs to the thread that created it, or to none (0) if a report
    // created it for itself. An object that belongs to a thread turns on the thread-safe mode.
    void addApplicationObject(DWORD thread);
    // Removes an application object. The last one unloads all modules, which are loaded again when they are
    // needed.
    void removeApplicationObject(DWORD thread);

private:
    void enableThreadSafeMode();
    void shutDown();

    std::mutex lock_;
    std::vector<DWORD> applicationThreads_;
    std::vector<ClassRegistration> classes_;
};

// Returns the application, or null if it can't be started. It is started at the first call and never deleted,
// because threads of the host may outlive its static objects.
DllApplication* getDllApplication() noexcept;

// Keeps the library loaded. Every object to which a host may have a reference has a lock, unless it refers to
// another object that has one.
class ModuleLock {
public:
    ModuleLock() noexcept { change(1); }
    ModuleLock(const ModuleLock&) noexcept : ModuleLock() {}
    ModuleLock& operator=(const ModuleLock&) = default;
    ~ModuleLock() { change(-1); }

    static void change(LONG by) noexcept;
    static bool isHeld() noexcept;
};

}  // namespace varnock
