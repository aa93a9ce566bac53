// The settings that the model uses. Each process reads them once and never changes them, so all threads share
// them.
#pragma once

#include "model/settings/database_options.h"
#include "model/settings/export_settings.h"
#include "model/settings/new_object_defaults.h"
#include "model/settings/saved_data_settings.h"

namespace varnock {

struct SettingsHolder {
    NewObjectDefaults newObjects;
    SavedDataSettings savedData;
    ExportSettings exporting;
    DatabaseOptionSettings databaseOptions;
};

const SettingsHolder& getSettingsHolder();
// Deletes the settings at shutdown, when nothing uses them any more. The next `getSettingsHolder` would read
// them again.
void clearProcessSettings();

}  // namespace varnock
