// Carries the access rights that belong to a file's name over a save that puts a new file in its place.
#pragma once

#include <optional>

#include "foundation/errors/error_number.h"
#include "platform/files/file_rights.h"
#include "platform/text/string.h"

namespace varnock {

class CZFileAccessCheck {
public:
    // Call it for the file that will be replaced. When that fails, nothing is known.
    ErrorNumber checkInputFile(TextView path);
    // Call it for the new file, which then may be used by the same people as the old one. Without a file that
    // was checked before, it changes nothing.
    ErrorNumber checkOutputFile(TextView path);

    bool isKnown() const noexcept { return rights_.has_value(); }

private:
    std::optional<FileRights> rights_;
};

}  // namespace varnock
