// Files of code loaded while the program runs.
#pragma once

#include <utility>

#include "platform/text/string.h"

namespace varnock {

// Where the file of a module really stands: "name.dll" is "name.so" here, and folders end in "/".
CString moduleFilePath(TextView path);

class LoadedModule {
public:
    LoadedModule() = default;
    // Loads by full path only, never through the system's search; check the result with `if (module)`. Throws
    // a CFileException while too many files are open, which says nothing about the module.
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
    // The entry point `name`, or none: `module.entry<DWORD()>("GetVersion")`.
    template <class Function>
    Function* entry(const char* name) const noexcept {
        return reinterpret_cast<Function*>(symbol(name));
    }

private:
    void* handle_ = nullptr;
};

// The program that runs in this process, whoever's it is.
CString hostProgramPath();

// The folder of the library itself, with a closing "/".
CString currentInstanceFolder();
// For tests, which keep modules elsewhere; empty brings the library's own folder back.
void setCurrentInstanceFolder(TextView folder);

}  // namespace varnock
