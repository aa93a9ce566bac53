// Another current folder for a while.
#pragma once

#include <optional>
#include <string>

#include "platform/text/string.h"

namespace varnock {

// While it lives, relative paths begin in the given folder. Only the calling thread's do: the folder of the
// process belongs to the host and its other threads.
class CZCurrentDirectory {
public:
    explicit CZCurrentDirectory(TextView folder);
    ~CZCurrentDirectory();
    CZCurrentDirectory(const CZCurrentDirectory&) = delete;
    CZCurrentDirectory& operator=(const CZCurrentDirectory&) = delete;

    // False when there is no such folder; the former one then stays.
    bool isSet() const noexcept { return former_.has_value(); }

private:
    std::optional<std::string> former_;
};

}  // namespace varnock
