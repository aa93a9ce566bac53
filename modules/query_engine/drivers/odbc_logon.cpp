#include "query_engine/drivers/odbc_logon.h"

#include <odbcinst.h>
#undef BOOL

#include "platform/text/code_page.h"
#include "query_engine/failure.h"

namespace varnock::engine {

namespace {

// With these the driver manager or a driver would load, read or write what the setting names. The last is the
// short name of the one before it.
constexpr TextView hostOnlySettings[] = {u"filedsn",    u"savefile",   u"driver64",  u"dmenvattr",
                                         u"dmconnattr", u"dmstmtattr", u"tracefile", u"loadext",
                                         u"plugin_dir", u"pqopt",      u"d5"};

// Beside a data source or a server's name, these would lead the logon, and its password, to another machine.
constexpr TextView machineSettings[] = {u"server",  u"servername", u"host",   u"hostname",
                                        u"address", u"addr",       u"socket", u"failover_partner"};

CString odbcProfileText(TextView section, TextView entry, const char* file) {
    char text[1024] = {};
    if (!section.empty())
        SQLGetPrivateProfileString(toUtf8(section).c_str(), toUtf8(entry).c_str(), "", text, sizeof text - 1,
                                   file);
    return fromUtf8(text);
}

const Setting* findSetting(const Settings& settings, TextView name) {
    const auto found =
        std::ranges::find_if(settings.others, [&](const Setting& one) { return one.name == name; });
    return found == settings.others.end() ? nullptr : &*found;
}

void checkSetting(const Setting& setting, bool namesSource) {
    if (setting.name.findOneOf(u";={}\"") >= 0 || setting.name.find(u'\0') >= 0 ||
        setting.value.find(u'\0') >= 0)
        fail(u"A property of the connection has characters that ODBC can't take.", E_INVALIDARG);
    if (!setting.isFromFile) return;
    if (setting.name == u"driver" && odbcProfileText(setting.value, u"Driver", "odbcinst.ini").empty()) {
        fail(u"The report names the ODBC driver " + inQuotes(setting.value) +
                 u", which isn't registered here. Register it in odbcinst.ini, or set the connection anew.",
             engine_result::cannotOpen);
    }
    const auto isAmong = [&](std::span<const TextView> names) {
        return std::ranges::find(names, setting.name.view()) != names.end();
    };
    if (isAmong(hostOnlySettings) || (namesSource && isAmong(machineSettings))) {
        fail(
            u"The setting " + inQuotes(setting.name) +
                u" isn't taken from a report's file. Put it into the data source, or set that property anew.",
            engine_result::cannotOpen);
    }
}

CString odbcConnectText(const Settings& settings) {
    CString text;
    const auto add = [&](const Setting& setting) {
        checkSetting(setting, !settings.source.empty());
        if (!setting.value.empty()) text += settingText(setting.name, setting.value) + u";";
    };
    const Setting* driver = findSetting(settings, u"driver");
    add({driver ? u"Server" : u"DSN", settings.source});
    std::ranges::for_each(settings.others, add);
    std::ranges::for_each(settings.secrets, add);
    add({u"Database", settings.database});
    add({u"UID", settings.user});
    add({u"PWD", settings.password});

    const CString driverName =
        driver ? driver->value : odbcProfileText(settings.source, u"Driver", "odbc.ini");
    const CString driverFile = odbcProfileText(driverName, u"Driver", "odbcinst.ini");
    for (const auto& [name, value, always] : odbcDriverNamed(driverName + driverFile).settings()) {
        if (always || (!findSetting(settings, name) &&
                       (driver || odbcProfileText(settings.source, name, "odbc.ini").empty())))
            add({name, value});
    }
    return text;
}

}  // namespace

OdbcHandle logOnThroughOdbc(const OdbcHandle& environment, const Settings& settings) {
    const CString text = odbcConnectText(settings);
    OdbcHandle connection(SQL_HANDLE_DBC, environment);
    if (SQL_SUCCEEDED(SQLDriverConnectW(connection, nullptr, odbcText(text.c_str()), SQL_NTS, nullptr, 0,
                                        nullptr, SQL_DRIVER_NOPROMPT))) {
        return connection;
    }
    auto [state, reason] = connection.diagnosis();
    if (!settings.password.empty()) reason.replace(settings.password, u"***");
    for (const Setting& secret : settings.secrets) reason.replace(secret.value, u"***");
    const TextView advice =
        state == u"IM002" ? u"Define that data source in odbc.ini, or log on to another. If a SQLite file is "
                            u"meant, there is none of that name."
                          : u"Check that the server runs, and the database, user ID and password.";
    fail(u"The logon to " + inQuotes(settings.source) + u" failed: " + reason + u". " + advice,
         engine_result::logonFailed);
}

}  // namespace varnock::engine
