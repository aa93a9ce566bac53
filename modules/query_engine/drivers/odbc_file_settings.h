// What a report's file may say to ODBC's drivers. They can be told to write files, to load libraries, and to
// send a password to another machine.
#pragma once

#include "query_engine/connections/settings.h"
#include "query_engine/drivers/odbc_registry.h"

namespace varnock::engine {

struct DriverWords;

class FileSettingRules {
public:
    FileSettingRules(const Settings& settings, const OdbcDriverEntry& driver);

    // False for a setting that the driver does without. Fails for one that only hosts and data sources may
    // have.
    bool passes(const Setting& setting) const;

private:
    bool isKnownMachine(const Setting& setting) const;
    bool isSafe(const Setting& setting) const;

    const Settings& settings_;
    const OdbcDriverEntry& driver_;
    const DriverWords& words_;
};

}  // namespace varnock::engine
