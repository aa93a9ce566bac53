#include "foundation/files/network_path.h"

#include <filesystem>

#include "platform/files/native_path.h"
#include "platform/files/network_mounts.h"

namespace varnock {

CString makeNetworkPath(const CString& path) {
    if (path.empty() || isUncPath(path)) return path;
    std::error_code error;
    const std::filesystem::path real = std::filesystem::weakly_canonical(nativePath(path), error);
    CString name = textFromNative(NetworkMounts::present().networkName(real));
    if (name.empty()) return path;
    name.replace(u"/", u"\\");
    return name;
}

}  // namespace varnock
