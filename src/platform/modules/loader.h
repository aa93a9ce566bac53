// Modules: shared libraries that are loaded while the program runs.
#pragma once

#include <utility>

#include "platform/text/string.h"

namespace varnock {

// Returns the path of a module's file on Linux: "\" becomes "/", and "name.dll" becomes "name.so".
CString moduleFilePath(TextView path);

class LoadedModule {
public:
    LoadedModule() = default;
    // Loads a module by its full path, never through the system's search. Check with `if (module)` whether
    // this worked. Throws a CFileException if too many files are open, and std::bad_alloc if memory is
    // exhausted, because neither says anything about the module.
    explicit LoadedModule(TextView path);
    LoadedModule(LoadedModule&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}
    LoadedModule& operator=(LoadedModule&& other) noexcept {
        std::swap(handle_, other.handle_);
        return *this;
    }
    ~LoadedModule() { free(); }

    explicit operator bool() const noexcept { return handle_ != nullptr; }
    void free() noexcept;

    void* symbol(const char* name) const noexcept;
    // Returns the function `name`, or null: `module.entry<DWORD()>("GetVersion")`.
    template <class Function>
    Function* entry(const char* name) const noexcept {
        return reinterpret_cast<Function*>(symbol(name));
    }

private:
    void* handle_ = nullptr;
};

// Returns the path of the program that runs in this process.
CString hostProgramPath();

// Returns the folder of the library itself, with a "/" at its end.
CString currentInstanceFolder();
// Replaces the folder for tests, whose modules are elsewhere. An empty text restores the library's own
// folder.
void setCurrentInstanceFolder(TextView folder);

}  // namespace varnock
