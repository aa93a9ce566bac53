// Rules for the driver settings in a report's file. ODBC drivers can be told to write files, load libraries
// or send a password to another machine, so only harmless settings are allowed.
#pragma once

#include "query_engine/connections/settings.h"
#include "query_engine/drivers/odbc_registry.h"

namespace varnock::engine {

struct DriverWords;

class FileSettingRules {
public:
    FileSettingRules(const Settings& settings, const OdbcDriverEntry& driver);

    // Whether the setting is passed to the driver. If not, the driver works without it. Fails for a setting
    // that only hosts and data sources may have.
    bool passes(const Setting& setting) const;

private:
    bool isKnownMachine(const Setting& setting) const;
    bool isSafe(const Setting& setting) const;

    const Settings& settings_;
    const OdbcDriverEntry& driver_;
    const DriverWords& words_;
};

}  // namespace varnock::engine
