// How the user wants saved data and older reports to be treated.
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
