/*
 * Turns a local path into its network name by resolving links first, then asking the mounted
 * shares and, if they give no name, this computer's own shares.
 */
#include "foundation/files/network_path.h"

#include <filesystem>

#include "platform/files/native_path.h"
#include "platform/files/network_mounts.h"
#include "platform/files/own_shares.h"

namespace varnock {

CString makeNetworkPath(const CString& path) {
    if (path.empty() || isUncPath(path)) return path;
    std::error_code error;
    const std::filesystem::path real = std::filesystem::weakly_canonical(nativePath(path), error);
    std::string name = NetworkMounts::present().networkName(real);
    if (name.empty()) name = OwnShares::present().makeSharePath(real);
    // A name equal to the resolved path is no network name, so the caller's own spelling is
    // returned.
    if (name == real) return path;
    CString result = textFromNative(name);
    result.replace(u"/", u"\\");
    return result;
}

}  // namespace varnock
