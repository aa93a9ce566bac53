// Changes the current folder of the calling thread for as long as an object exists.
#pragma once

#include <optional>
#include <string>

#include "platform/text/string.h"

namespace varnock {

// During its lifetime, relative paths of the calling thread begin in the given folder. The current folder of
// the process doesn't change, because it belongs to the host and its other threads.
class CZCurrentDirectory {
public:
    explicit CZCurrentDirectory(TextView folder);
    ~CZCurrentDirectory();
    CZCurrentDirectory(const CZCurrentDirectory&) = delete;
    CZCurrentDirectory& operator=(const CZCurrentDirectory&) = delete;

    // False if the folder doesn't exist: then nothing changes.
    bool isSet() const noexcept { return former_.has_value(); }

private:
    std::optional<std::string> former_;
};

}  // namespace varnock
