#include "foundation/files/current_directory.h"

#include <filesystem>

#include "platform/files/native_path.h"

namespace varnock {

CZCurrentDirectory::CZCurrentDirectory(TextView folder) {
    std::error_code error;
    const std::filesystem::path whole = std::filesystem::absolute(nativePath(folder), error);
    if (!error && std::filesystem::is_directory(whole, error)) former_ = exchangeThreadFolder(whole);
}

CZCurrentDirectory::~CZCurrentDirectory() {
    if (former_) exchangeThreadFolder(std::move(*former_));
}

}  // namespace varnock
