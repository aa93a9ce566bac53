// The settings that the model works with, read once in the process. They never change afterwards, so all
// threads share them.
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
// At shut-down, when nobody uses them any more. The next call would read them anew.
void clearProcessSettings();

}  // namespace varnock
