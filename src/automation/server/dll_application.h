// The library as a whole: its start, who uses it, and what ends with the last application object.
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

    // An application object belongs to the thread that made it, or to none (0) when a report made it for
    // itself. One that belongs to a thread switches the thread-safe mode on.
    void addApplicationObject(DWORD thread);
    // The last one unloads all modules; they are loaded again when they are needed.
    void removeApplicationObject(DWORD thread);

private:
    void enableThreadSafeMode();
    void shutDown();

    std::mutex lock_;
    std::vector<DWORD> applicationThreads_;
    std::vector<ClassRegistration> classes_;
};

// Started at the first call, and never ended: threads of the host may outlive its static objects. None when
// it can't start.
DllApplication* getDllApplication() noexcept;

// Held by every object of which a host may have a reference and which holds no other such object.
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
