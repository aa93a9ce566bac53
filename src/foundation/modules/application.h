// The application object, with what the whole library shares while it is loaded.
#pragma once

#include <memory>
#include <vector>

#include "foundation/errors/error_number.h"
#include "foundation/threads/conditional_lock.h"
#include "platform/base/results.h"
#include "platform/text/string.h"
#include "platform/threads/message_queue.h"

namespace varnock {

class CZDLL;
class CZResourceDLL;

class CZWinApp {
public:
    // The newest application object is the current one.
    CZWinApp();
    virtual ~CZWinApp();
    CZWinApp(const CZWinApp&) = delete;
    CZWinApp& operator=(const CZWinApp&) = delete;
    // None before the library has started and after it has ended.
    static CZWinApp* current() noexcept;

    virtual bool InitInstance();
    // Unloads the modules that are still loaded, the last one first.
    virtual int ExitInstance();
    virtual bool initApplication() { return true; }
    // The prefix of the file names of the resource modules.
    virtual CString getResourceBaseName() const = 0;
    virtual GUID getTypeLibraryId() const = 0;
    // Always fails: the application object has no type library, because hosts never call it.
    virtual HRESULT getTypeLib() const { return TYPE_E_CANTLOADLIBRARY; }

    // The application's settings are in the registry under "SOFTWARE\registry key\profile name".
    const CString& registryKey() const noexcept { return registryKey_; }
    const CString& profileName() const noexcept { return profileName_; }
    void setRegistryKey(CString key) { registryKey_ = std::move(key); }
    void setProfileName(CString name) { profileName_ = std::move(name); }

    // Modules add and remove themselves; the list doesn't own them.
    void addLoadedModule(CZDLL& module);
    void removeLoadedModule(CZDLL& module);

    // Loads texts and dialogs from the resource module of the language (0: the host's or the user's).
    ErrorNumber loadResourceModule(TextView baseName, DWORD expectedVersion, LANGID language);
    LANGID resourceLanguage() const noexcept { return resourceLanguage_; }

    // --- Handling the messages of a host's thread during long work.
    // Waits for one message and handles it. False if the thread should quit.
    bool pumpPendingMessage();
    void runIdleThenPump();
    // Handles one message or, if there is none, does the idle work. Returns whether a message is waiting
    // afterwards.
    bool idleOrPump();
    void runIdleUntilDone();

protected:
    // Returns true to keep the message from its receiver.
    virtual bool PreTranslateMessage(const Message&) { return false; }
    // Does idle work. Returns true if there is more to do; `count` is the number of calls since the last
    // message.
    virtual bool OnIdle([[maybe_unused]] LONG count) { return false; }

private:
    CZDLL* takeLastModule();
    void idleWhileQuiet();

    CString registryKey_;
    CString profileName_;
    CCriticalSection modulesLock_;
    std::vector<CZDLL*> modules_;
    std::unique_ptr<CZResourceDLL> resources_;
    LANGID resourceLanguage_ = 4105;  // the language of the built-in texts: Canadian English
};

// Creates the message queue through which objects of other modules call this thread. Returns E_OUTOFMEMORY if
// that fails.
HRESULT oleInitializeChecked() noexcept;

}  // namespace varnock
