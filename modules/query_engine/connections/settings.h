// What the properties of a connection come to, whichever of their many names they have.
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
    // Whatever else says how it is reached.
    bool hasSameDatabase(const Settings& other) const;
    // The same database, reached by all that this names, and perhaps by further settings.
    bool isWithin(const Settings& other) const;
    bool hasPassword() const noexcept { return !password.empty() || !secrets.empty(); }
    // Whether a host has said who reads. Whom a report's file names is only its designer.
    bool namesReader() const noexcept { return hasPassword() || (!user.empty() && !fromFile.user); }
    // Whoever is logged on for all reports may read by them.
    bool mayBeLent() const noexcept { return kind == DriverKind::odbc && !namesReader(); }
    // Among `others`; null when it isn't there.
    const Setting* find(TextView name) const noexcept;
    // Without one, the source is a data source.
    const Setting* driver() const noexcept { return find(u"driver"); }
    friend bool operator==(const Settings&, const Settings&) = default;

    DriverKind kind = DriverKind::missing;
    // The file, the data source, or with a setting "Driver" the server's machine. For a missing driver, its
    // name.
    CString source;
    CString database;
    // Where none is named, that of the data source.
    CString presentDatabase;
    CString user;
    CString password;
    // Which of these come from a report's file. Settings are equal all the same.
    struct FromFile {
        friend bool operator==(const FromFile&, const FromFile&) noexcept { return true; }

        bool source = false;
        bool database = false;
        bool user = false;
        bool password = false;
    } fromFile;
    // For the ODBC driver, in the order of their names, which are in small letters.
    std::vector<Setting> others;
    std::vector<Setting> secrets;
};

// `missingFile` gets the file that would give another answer if it were there; empty for none.
Settings resolveSettings(TextView driverName, const QEPropertySet& properties, const CString& reportFolder,
                         CString& missingFile);

}  // namespace varnock::engine
