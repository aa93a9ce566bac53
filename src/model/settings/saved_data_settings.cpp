#include "model/settings/saved_data_settings.h"

#include "model/settings/setting_readers.h"
#include "model/settings/settings_holder.h"

namespace varnock {

namespace {

constexpr SettingReader savedData(u"SavedData");

}  // namespace

SavedDataSettings::SavedDataSettings()
    : savingDataInPresortedOrder(savedData.yesNo(u"SavingDataInPresortedOrder", false)),
      // The spelling mistake is part of the setting's name.
      use70TextCompatibility(savedData.yesNo(u"Use70TextCompatability", false)),
      multiplyFontSize(savedData.number(u"MultiplyFontSize", 90)),
      keepImageColourDepth(savedData.yesNo(u"KeepImageColourDepth", false)),
      useSavedDataForParameterChanges(savedData.yesNo(u"UseSavedDataForParameterChanges", false)) {}

const SavedDataSettings& getSavedDataSettings() {
    return getSettingsHolder().savedData;
}

}  // namespace varnock
