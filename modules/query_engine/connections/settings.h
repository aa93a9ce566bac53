// The settings of a connection, read from its properties, which may have many names for the same thing.
#pragma once

#include "database/engine/engine_connection.h"
#include "query_engine/connections/connection_text.h"

namespace varnock::engine {

inline constexpr TextView hostRowsDriver = u"qvdb_hostrows.dll";

enum class DriverKind { sqlite, odbc, hostRows, missing };

struct Settings {
    bool hasSamePlace(const Settings& other) const;
    bool hasSameLogon(const Settings& other) const;
    bool isEquivalent(const Settings& other) const { return hasSamePlace(other) && hasSameLogon(other); }
    // Whether both lead to the same database, even if other settings differ.
    bool hasSameDatabase(const Settings& other) const;
    // Whether `other` has the same database and all of these settings, and perhaps more.
    bool isWithin(const Settings& other) const;
    bool hasPassword() const noexcept { return !password.empty() || !secrets.empty(); }
    // Whether the host has named the user or given a password. The user in a report's file is only its
    // designer.
    bool namesReader() const noexcept { return hasPassword() || (!user.empty() && !fromFile.user); }
    // Whether an ODBC connection may use a logon made for others, because the host has given it no user or
    // password.
    bool mayBeLent() const noexcept { return kind == DriverKind::odbc && !namesReader(); }
    // Returns the setting of this name in `others`, or null.
    const Setting* find(TextView name) const noexcept;
    // Returns the setting "Driver", which names an ODBC driver. Null if the connection uses an ODBC data
    // source, which is then named by the member `source`.
    const Setting* driver() const noexcept { return find(u"driver"); }
    friend bool operator==(const Settings&, const Settings&) = default;

    DriverKind kind = DriverKind::missing;
    // The file, the ODBC data source or, if there is a setting "Driver", the server's machine. If `kind` is
    // `missing`, the driver's name.
    CString source;
    CString database;
    // Like `database` or, if that is empty, the database that the ODBC data source names.
    CString presentDatabase;
    CString user;
    CString password;
    // Which of the settings above come from a report's file. This doesn't matter when settings are compared.
    struct FromFile {
        friend bool operator==(const FromFile&, const FromFile&) noexcept { return true; }

        bool source = false;
        bool database = false;
        bool user = false;
        bool password = false;
    } fromFile;
    // Further settings for the ODBC driver, sorted by their names, which are in lower case.
    std::vector<Setting> others;
    std::vector<Setting> secrets;
};

// Reads the settings from the properties. Sets `missingFile` to a file that would change the result if it
// existed, or clears it.
Settings resolveSettings(TextView driverName, const QEPropertySet& properties, const CString& reportFolder,
                         CString& missingFile);

}  // namespace varnock::engine
