// The user's settings for saved data and for older reports.
#pragma once

#include "platform/base/types.h"

namespace varnock {

struct SavedDataSettings {
    bool savingDataInPresortedOrder;
    bool use70TextCompatibility;
    LONG multiplyFontSize;
    bool keepImageColourDepth;
    bool useSavedDataForParameterChanges;

    SavedDataSettings();
};

const SavedDataSettings& getSavedDataSettings();

}  // namespace varnock
