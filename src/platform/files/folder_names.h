// The names of the files and folders in a folder.
#pragma once

#include <string>
#include <system_error>
#include <vector>

namespace varnock {

// Returns unsorted names without the folder's path. After an `error`, returns the names read before it.
// Replaces the standard library's iterator, which would end the process if memory runs out.
std::vector<std::string> namesInFolder(const std::string& folder, std::error_code& error);

}  // namespace varnock
