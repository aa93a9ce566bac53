// What stands in a folder.
#pragma once

#include <string>
#include <system_error>
#include <vector>

namespace varnock {

// Names without their folder, in no order; after an `error`, those read before it. The standard library's
// iterator would end the process when memory runs out.
std::vector<std::string> namesInFolder(const std::string& folder, std::error_code& error);

}  // namespace varnock
