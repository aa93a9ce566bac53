// The application object: what the whole library shares, from its loading to its end.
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
    // Hosts call the objects of the library, never the application object: it has no type library of its own.
    virtual HRESULT getTypeLib() const { return TYPE_E_CANTLOADLIBRARY; }

    // Where the application's settings stand: "SOFTWARE\registry key\profile name".
    const CString& registryKey() const noexcept { return registryKey_; }
    const CString& profileName() const noexcept { return profileName_; }
    void setRegistryKey(CString key) { registryKey_ = std::move(key); }
    void setProfileName(CString name) { profileName_ = std::move(name); }

    // Modules enter and leave the list themselves; it doesn't own them.
    void addLoadedModule(CZDLL& module);
    void removeLoadedModule(CZDLL& module);

    // Takes texts and dialogs from the resource module of the language (0: the host's or the user's).
    ErrorNumber loadResourceModule(TextView baseName, DWORD expectedVersion, LANGID language);
    LANGID resourceLanguage() const noexcept { return resourceLanguage_; }

    // Services for long work on a host's thread, which must go on serving the thread's messages.
    // One message is waited for and handled; false when the thread shall quit.
    bool pumpPendingMessage();
    void runIdleThenPump();
    // Handles one message or, when none waits, does the idle work; answers whether a message waits now.
    bool idleOrPump();
    void runIdleUntilDone();

protected:
    // True keeps the message from its receiver.
    virtual bool PreTranslateMessage(const Message&) { return false; }
    // True when there is more to do; `count` is the number of calls since the last message.
    virtual bool OnIdle([[maybe_unused]] LONG count) { return false; }

private:
    CZDLL* takeLastModule();
    void idleWhileQuiet();

    CString registryKey_;
    CString profileName_;
    CCriticalSection modulesLock_;
    std::vector<CZDLL*> modules_;
    std::unique_ptr<CZResourceDLL> resources_;
    LANGID resourceLanguage_ = 4105;  // of the built-in texts: English as in Canada
};

// Readies the calling thread for objects of other modules, which reach it by messages. Nothing is left behind
// after a failure.
HRESULT oleInitializeChecked() noexcept;

}  // namespace varnock
