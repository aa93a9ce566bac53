// The settings for mailing exported reports, and for the size of exported pictures compared to the screen.
#pragma once

#include "platform/text/string.h"

namespace varnock {

struct ExportSettings {
    CString mailDestDLL;
    LONG mailDestType;
    // How much larger exported pictures are than on the screen, as a fraction from 1 to below 12.6.
    LONG bitmapMagnifNumerator;
    LONG bitmapMagnifDenominator;

    ExportSettings();
};

const ExportSettings& getExportSettings();

}  // namespace varnock
