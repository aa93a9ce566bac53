// Carries what belongs to a file's name over a save that puts a new file in its place.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class CZFileAccessCheck {
public:
    // Call it for the file that will be replaced.
    ErrorNumber checkInputFile(TextView path);
    // Call it for the new file once it stands under the name.
    ErrorNumber checkOutputFile(TextView path);
};

}  // namespace varnock
