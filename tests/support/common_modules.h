#pragma once

#include <filesystem>

namespace varnock {

// Whether the library is installed in a system folder. Then it also finds modules there that its own folder
// lacks, so tests that need a module to be missing can't run.
inline bool hasCommonModules() {
    return std::filesystem::exists("/usr/local/lib/varnock") || std::filesystem::exists("/usr/lib/varnock");
}

}  // namespace varnock
