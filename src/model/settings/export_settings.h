// Where exported reports are mailed to, and how much larger than on the screen pictures are made.
#pragma once

#include "platform/text/string.h"

namespace varnock {

struct ExportSettings {
    CString mailDestDLL;
    LONG mailDestType;
    // At least 1 and below 12.6; otherwise both are 1.
    LONG bitmapMagnifNumerator;
    LONG bitmapMagnifDenominator;

    ExportSettings();
};

const ExportSettings& getExportSettings();

}  // namespace varnock
