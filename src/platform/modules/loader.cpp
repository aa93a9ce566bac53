#include "platform/modules/loader.h"

#include <dlfcn.h>
#include <sys/statvfs.h>

#include <cerrno>
#include <climits>
#include <cstring>
#include <filesystem>
#include <mutex>
#include <new>

#include "platform/files/native_path.h"
#include "platform/objects/exceptions.h"

namespace varnock {

namespace {

struct InstanceFolder {
    std::mutex lock;
    CString replaced;
    CString own;
};

InstanceFolder& instanceFolder() {
    static auto* folder = new InstanceFolder;
    return *folder;
}

CString ownFolder() {
    // Every part of the library stands in one folder, so the platform's own file tells it.
    Dl_info place;
    void* library = nullptr;
    char folder[PATH_MAX];
    if (::dladdr1(reinterpret_cast<void*>(&ownFolder), &place, &library, RTLD_DL_LINKMAP) == 0 ||
        ::dlinfo(library, RTLD_DI_ORIGIN, folder) != 0) {
        return {};
    }
    // The file's name alone may be relative to a folder that the host has left since.
    const auto name = std::filesystem::path(place.dli_fname).filename();
    std::error_code error;
    const auto file = std::filesystem::canonical(folder / name, error);
    return error ? CString() : textFromNative(file.parent_path().native() + '/');
}

// The system's loader names no cause when it can't map a file. Where files may be run, that is memory.
bool tellsOfShortMemory(std::string_view reason, const std::string& path) {
    if (reason == "out of memory" || reason.find(std::strerror(ENOMEM)) != std::string_view::npos)
        return true;
    struct statvfs place;
    return (reason.find("failed to map segment") != std::string_view::npos ||
            reason.find("cannot map zero-fill pages") != std::string_view::npos) &&
           !(::statvfs(path.c_str(), &place) == 0 && (place.f_flag & ST_NOEXEC));
}

}  // namespace

CString moduleFilePath(TextView path) {
    std::string native = nativePath(path);
    constexpr std::string_view foreign = ".dll";
    if (native.size() > foreign.size()) {
        std::string ending = native.substr(native.size() - foreign.size());
        for (char& c : ending) c = static_cast<char>(c >= 'A' && c <= 'Z' ? c + 'a' - 'A' : c);
        if (ending == foreign) native.replace(native.size() - foreign.size(), foreign.size(), ".so");
    }
    return textFromNative(native);
}

LoadedModule::LoadedModule(TextView path) {
    const std::string native = nativePath(moduleFilePath(path));
    if (!native.starts_with('/')) return;
    handle_ = ::dlopen(native.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (handle_) return;
    const std::string_view reason = ::dlerror();
    for (const int shortage : {EMFILE, ENFILE}) {
        if (reason.find(std::strerror(shortage)) != std::string_view::npos)
            throw CFileException(CFileException::Cause::tooManyOpenFiles, shortage, path);
    }
    if (tellsOfShortMemory(reason, native)) throw std::bad_alloc();
}

void LoadedModule::free() noexcept {
    if (void* handle = std::exchange(handle_, nullptr)) ::dlclose(handle);
}

void* LoadedModule::symbol(const char* name) const noexcept {
    return handle_ ? ::dlsym(handle_, name) : nullptr;
}

CString hostProgramPath() {
    std::error_code error;
    const auto path = std::filesystem::read_symlink("/proc/self/exe", error);
    return error ? CString() : textFromNative(path.native());
}

CString currentInstanceFolder() {
    InstanceFolder& folder = instanceFolder();
    const std::lock_guard hold(folder.lock);
    if (!folder.replaced.empty()) return folder.replaced;
    if (folder.own.empty()) folder.own = ownFolder();
    return folder.own;
}

void setCurrentInstanceFolder(TextView folder) {
    const std::lock_guard hold(instanceFolder().lock);
    instanceFolder().replaced = folder;
}

}  // namespace varnock
