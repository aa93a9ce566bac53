#pragma once

#include <filesystem>

namespace varnock {

// Modules that are installed for all programs are found by those tests, too, that want to miss one.
inline bool hasCommonModules() {
    return std::filesystem::exists("/usr/local/lib/varnock") || std::filesystem::exists("/usr/lib/varnock");
}

}  // namespace varnock
