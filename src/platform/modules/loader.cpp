#include "platform/modules/loader.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <libintl.h>
#include <sys/mman.h>
#include <unistd.h>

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
    // Looks for the file that contains this function, because all files of the library are in one folder.
    Dl_info place;
    void* library = nullptr;
    char folder[PATH_MAX];
    if (::dladdr1(reinterpret_cast<void*>(&ownFolder), &place, &library, RTLD_DL_LINKMAP) == 0 ||
        ::dlinfo(library, RTLD_DI_ORIGIN, folder) != 0) {
        return {};
    }
    // Uses only the file's name from `dli_fname`, because that path may be relative to a former working
    // folder.
    const auto name = std::filesystem::path(place.dli_fname).filename();
    std::error_code error;
    const auto file = std::filesystem::canonical(folder / name, error);
    return error ? CString() : textFromNative(file.parent_path().native() + '/');
}

// Whether the system doesn't let the host run code from this file, because of its file system or a security
// module.
bool isForbiddenCode(const std::string& path) {
    const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return false;
    void* const page = ::mmap(nullptr, 1, PROT_READ | PROT_EXEC, MAP_PRIVATE, file, 0);
    const bool isForbidden = page == MAP_FAILED && (errno == EACCES || errno == EPERM);
    if (page != MAP_FAILED) ::munmap(page, 1);
    ::close(file);
    return isForbidden;
}

bool tellsOfShortMemory(std::string_view reason, const std::string& path) {
    const auto tells = [&](const char* text) {
        return reason.find(text) != std::string_view::npos ||
               reason.find(::dgettext("libc", text)) != std::string_view::npos;
    };
    if (tells("out of memory") || tells("Cannot allocate memory")) return true;
    // The system's loader gives no reason if it can't map a file. If the file may be run, the reason is a
    // lack of memory.
    return (tells("failed to map segment from shared object") || tells("cannot map zero-fill pages")) &&
           !isForbiddenCode(path);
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
