// The settings for mailing exported reports, and for the size of exported pictures compared to the screen.
#pragma once

#include "platform/text/string.h"

namespace varnock {

struct ExportSettings {
    CString mailDestDLL;
    LONG mailDestType;
    // The ratio is at least 1 and below 12.6; for other values, both numbers are set to 1.
    LONG bitmapMagnifNumerator;
    LONG bitmapMagnifDenominator;

    ExportSettings();
};

const ExportSettings& getExportSettings();

}  // namespace varnock
