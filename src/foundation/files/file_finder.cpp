#include "foundation/files/file_finder.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>

#include "foundation/errors/error_chain.h"
#include "foundation/errors/machine_failures.h"
#include "foundation/files/disk_file.h"
#include "foundation/files/path_text.h"
#include "foundation/text/text_compare.h"
#include "platform/files/folder_names.h"
#include "platform/files/native_path.h"
#include "platform/modules/loader.h"
#include "platform/settings/registry.h"

namespace varnock {

namespace {

constexpr TextView systemFolders = u"/usr/local/lib/varnock;/usr/lib/varnock";

// Returns the error only if the machine failed, because the file may exist then. After other errors, the file
// counts as missing.
ErrorNumber failureOfMachine(const std::error_code& error) {
    if (error == std::errc::not_enough_memory) return errors::memoryFull;
    const ErrorNumber code = fileExceptionCauseToCode(CFileException::causeFromErrno(error.value()));
    return isFailureOfMachine(code) ? code : errors::none;
}

}  // namespace

ErrorNumber CZFileFinder::init(TextView pattern, TextView folders, const Places& places) {
    pattern_ = moduleFilePath(pattern);
    folders_.clear();
    names_.clear();
    addFolders(folders);
    if (!places.registryKey.empty() && !places.registryValue.empty()) {
        addFolders(registry::text(places.registryKey, places.registryValue).value_or(CString()));
    }
    if (places.systemFolders) addFolders(systemFolders);
    const char* path = places.environmentPath ? std::getenv("PATH") : nullptr;
    if (path) addFolders(textFromNative(path), u':');
    std::ranges::reverse(folders_);
    return errors::none;
}

ErrorNumber CZFileFinder::initForModules(TextView pattern) {
    return init(
        pattern, currentInstanceFolder(),
        {.registryKey = registry::productKey, .registryValue = u"CommonFiles", .systemFolders = true});
}

void CZFileFinder::addFolders(TextView list, char16_t separator) {
    while (!list.empty()) {
        const TextView folder = list.substr(0, list.find(separator));
        if (!folder.empty()) folders_.emplace_back(folder);
        list.remove_prefix(std::min(list.size(), folder.size() + 1));
    }
}

ErrorNumber CZFileFinder::listFolder(const CString& folder) {
    folder_ = folder;
    std::error_code error;
    const std::filesystem::path place = nativePath(folder);
    for (const std::string& native : namesInFolder(place, error)) {
        const CString name = textFromNative(native);
        if (!matchWildcard(name, pattern_, ignoreCase)) continue;
        std::error_code unreadable;
        if (std::filesystem::is_regular_file(place / native, unreadable)) names_.push_back(name);
        if (const ErrorNumber failure = failureOfMachine(unreadable)) return setError(failure);
    }
    if (const ErrorNumber failure = failureOfMachine(error)) return setError(failure);
    std::ranges::sort(names_, std::greater<>());
    return errors::none;
}

ErrorNumber CZFileFinder::findNext(CString& path, bool withFolder) {
    return guarded([&]() -> ErrorNumber {
        while (names_.empty()) {
            if (folders_.empty()) return setError(errors::noMoreFiles);
            const CString folder = std::move(folders_.back());
            folders_.pop_back();
            if (ErrorNumber error = listFolder(folder)) return error;
        }
        path = withFolder ? folder_ : CString();
        appendPathComponent(path, names_.back());
        names_.pop_back();
        return errors::none;
    });
}

bool CZFileFinder::next(CString& path) {
    const ErrorNumber error = findNext(path);
    if (error && error != errors::noMoreFiles) throwCurrentError();
    return !error;
}

}  // namespace varnock
