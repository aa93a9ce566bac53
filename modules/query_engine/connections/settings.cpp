#include "query_engine/connections/settings.h"

#include <ranges>

#include "query_engine/drivers/odbc_registry.h"
#include "query_engine/drivers/sqlite_link.h"

namespace varnock::engine {

namespace {

// Property names of the database and of its file. The first one that has a value is used.
constexpr TextView databaseNames[] = {property_name::databaseName, u"Database", u"Initial Catalog",
                                      u"Database Name"};
constexpr TextView fileNames[] = {property_name::dataFile, property_name::serverName,   u"Data Source",
                                  u"Database Name",        property_name::databaseName, u"Database"};
// Settings that mean nothing to ODBC.
constexpr TextView ownNames[] = {
    property_name::serverType,       property_name::dataFile,          property_name::provider,
    property_name::sessionUserId,    property_name::sessionPassword,   u"Persist Security Info",
    property_name::useDsnProperties, property_name::queryFile,         property_name::useSavedProperties,
    property_name::databaseDriver,   property_name::dictionaryLocation};

constexpr TextView odbcDrivers[] = {u"qvdb_odbc.dll", u"qvdb_ado.dll", u"qvdb_oracle.dll"};
constexpr TextView sqliteDriver = u"qvdb_sqlite.dll";
// Drivers whose source may be a file. The name is empty if a host has added a table by naming only its file.
constexpr TextView fileDrivers[] = {u"", u"qvdb_ado.dll", u"qvdb_dao.dll"};

CString valueOf(const QEPropertySet& properties, std::span<const TextView> names, bool& isFromFile) {
    const QEProperty* found = properties.findFirst(names);
    isFromFile = found && found->isFromFile();
    return found ? found->text() : CString();
}

Settings odbcSettings(const QEPropertySet& properties) {
    Settings settings;
    settings.kind = DriverKind::odbc;
    using namespace property_name;
    const bool namesDriver = properties.namesDriver();
    Settings::FromFile& fromFile = settings.fromFile;
    settings.source = valueOf(properties, properties.namesOfServer(), fromFile.source);
    settings.database = valueOf(properties, databaseNames, fromFile.database);
    const bool isNamed = namesDriver || !settings.database.empty();
    settings.presentDatabase = isNamed ? settings.database : odbcSourceEntry(settings.source, u"Database");
    settings.user = valueOf(properties, userNames, fromFile.user);
    settings.password = valueOf(properties, passwordNames, fromFile.password);
    const std::span<const TextView> taken[] = {
        properties.namesOfServer(), sourceNames, databaseNames, userNames, passwordNames, ownNames};
    for (const QEPropertyPtr& property : properties.items) {
        if (std::ranges::any_of(taken, [&](auto names) { return isAmong(names, property->name); })) continue;
        Setting setting{trimmed(property->name), property->text(), property->isFromFile()};
        setting.name.makeLower();
        if (setting.value.empty() || (setting.name == u"driver" && !namesDriver)) continue;
        (property->isSecret() ? settings.secrets : settings.others).push_back(std::move(setting));
    }
    std::ranges::sort(settings.others, {}, &Setting::name);
    std::ranges::sort(settings.secrets, {}, &Setting::name);
    return settings;
}

Settings plainSettings(DriverKind kind, CString source) {
    Settings settings;
    settings.kind = kind;
    settings.source = std::move(source);
    return settings;
}

// Returns settings for a connection whose driver is missing: it can't be opened, but must still differ from
// connections to other databases.
Settings settingsWithoutDriver(const QEPropertySet& properties, TextView what, const CString& file) {
    Settings settings = odbcSettings(properties);
    settings.kind = DriverKind::missing;
    settings.others.push_back({u"source", std::exchange(settings.source, CString(what))});
    settings.others.push_back({u"file", file});
    return settings;
}

// Whether the library's own SQLite driver can replace this driver. It does so if the data file is a SQLite
// database, even if the report was made for a file of another format.
bool mayReadSqlite(TextView driverName) {
    constexpr TextView startOfOlderDrivers = u"qvdb_p7";
    return isAmong(odbcDrivers, driverName) || isAmong(fileDrivers, driverName) ||
           isSameEngineName(driverName.substr(0, startOfOlderDrivers.size()), startOfOlderDrivers);
}

CString besideReport(CString path, const CString& reportFolder) {
    const bool isComplete = path.empty() || path[0] == u'/' || path[0] == u'\\';
    return isComplete ? path : reportFolder + path;
}

// Returns the file that the connection names, or an empty text.
CString namedFile(TextView driverName, const QEPropertySet& properties) {
    if (isSameEngineName(driverName, sqliteDriver) || isAmong(fileDrivers, driverName))
        return properties.firstText(fileNames);
    const CString file = properties.text(property_name::dataFile);
    if (!isAmong(odbcDrivers, driverName)) return file;
    // Ignores the file if a server is named too: it is left over from before the report moved to the server.
    const CString source = odbcSettings(properties).source;
    return source.empty() || source == file ? file : CString();
}

// If a saved report names SQLite's ODBC driver, returns the database file, which the library's own driver
// then reads: the ODBC driver could write to any file. Returns none for other drivers and for settings made
// by the host.
std::optional<CString> sqliteFileNamedByReport(const Settings& settings, const CString& reportFolder) {
    const Setting* driver = settings.driver();
    const bool isNamedByReport =
        settings.fromFile.source || settings.fromFile.database || (driver && driver->isFromFile);
    if (!isNamedByReport || !findOdbcDriver(settings).isSqlite()) return {};
    if (settings.database.empty() && !driver) return odbcSourceEntry(settings.source, u"Database");
    return besideReport(settings.database.empty() ? settings.source : settings.database, reportFolder);
}

// Whether both paths are the same. Ignores double slashes and dots as in "/srv//sales.db" and
// "/srv/./sales.db", which result when hosts join folders and names. The starts must match: "srv/sales.db" is
// in another folder, and two slashes at the start precede a computer's name.
bool isSamePath(TextView one, TextView other) {
    const auto startOf = [](TextView path) {
        return path.starts_with(u"//") ? 2 : path.starts_with(u'/') ? 1 : 0;
    };
    const auto partsOf = [](TextView path) {
        return path | std::views::split(u'/') | std::views::filter([](auto part) {
                   return !part.empty() && !std::ranges::equal(part, TextView(u"."));
               });
    };
    return one == other || (startOf(one) == startOf(other) &&
                            std::ranges::equal(partsOf(one), partsOf(other), std::ranges::equal));
}

}  // namespace

const Setting* Settings::find(TextView name) const noexcept {
    const auto found = std::ranges::find_if(others, [&](const Setting& one) { return one.name == name; });
    return found == others.end() ? nullptr : &*found;
}

bool Settings::hasSameLogon(const Settings& other) const {
    return user == other.user && password == other.password && secrets == other.secrets;
}

bool Settings::hasSameDatabase(const Settings& other) const {
    const bool sameSource =
        kind == DriverKind::odbc ? isSameEngineName(source, other.source) : isSamePath(source, other.source);
    const bool sameKind = kind == other.kind && !driver() == !other.driver();
    return sameKind && sameSource && presentDatabase == other.presentDatabase;
}

bool Settings::isWithin(const Settings& other) const {
    return hasSameDatabase(other) && std::ranges::all_of(others, [&](const Setting& one) {
               return std::ranges::find(other.others, one) != other.others.end();
           });
}

bool Settings::hasSamePlace(const Settings& other) const {
    return isWithin(other) && others == other.others;
}

Settings resolveSettings(TextView driverName, const QEPropertySet& properties, const CString& reportFolder,
                         CString& missingFile) {
    missingFile.clear();
    const CString innerDriver = properties.text(property_name::databaseDriver);
    if (isSameEngineName(driverName, queryFileDriver) && !innerDriver.empty()) driverName = innerDriver;
    if (isSameEngineName(driverName, hostRowsDriver)) return plainSettings(DriverKind::hostRows, {});
    if (properties.find(property_name::connectionHandle))
        return settingsWithoutDriver(properties, property_name::connectionHandle, {});

    const bool isSqlite = isSameEngineName(driverName, sqliteDriver);
    const CString named = namedFile(driverName, properties);
    const CString file = besideReport(named, reportFolder);
    const bool isThere = isFileThere(file);
    // A path never means a server, even if its file is missing.
    const bool isDataFile =
        driverName.empty() && (named.find(u'/') >= 0 || !properties.text(property_name::dataFile).empty());
    if (isSqlite || isDataFile || (mayReadSqlite(driverName) && isThere && isSqliteFile(file)))
        return plainSettings(DriverKind::sqlite, file);
    if (!isThere) missingFile = file;
    if (!isAmong(odbcDrivers, driverName)) return settingsWithoutDriver(properties, driverName, file);
    Settings settings = odbcSettings(properties);
    const std::optional<CString> sqliteFile = sqliteFileNamedByReport(settings, reportFolder);
    return sqliteFile ? plainSettings(DriverKind::sqlite, *sqliteFile) : settings;
}

}  // namespace varnock::engine
