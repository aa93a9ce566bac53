// Copies a file's access rights to the new file that replaces it in a save.
#pragma once

#include <optional>

#include "foundation/errors/error_number.h"
#include "platform/files/file_rights.h"
#include "platform/text/string.h"

namespace varnock {

class CZFileAccessCheck {
public:
    // Reads the rights of the file that will be replaced.
    ErrorNumber checkInputFile(TextView path);
    // Gives the new file the rights that `checkInputFile` has read, so that the same people may use it. Does
    // nothing if `checkInputFile` hasn't read any.
    ErrorNumber checkOutputFile(TextView path);

    bool isKnown() const noexcept { return rights_.has_value(); }

private:
    std::optional<FileRights> rights_;
};

}  // namespace varnock
