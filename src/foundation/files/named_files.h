// Operations on files by name.
#pragma once

#include <ctime>

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

bool fileExists(TextView path);

struct FileTimes {
    std::time_t created = 0;
    std::time_t accessed = 0;
    std::time_t written = 0;
};
// Gets the time of the last change in place of times that the file system doesn't store.
bool getFileTimes(TextView path, FileTimes& times);

ErrorNumber safeRemoveFile(TextView path);

}  // namespace varnock
