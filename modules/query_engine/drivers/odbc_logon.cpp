#include "query_engine/drivers/odbc_logon.h"

#include "query_engine/drivers/odbc_file_settings.h"
#include "query_engine/drivers/sqlite_link.h"
#include "query_engine/failure.h"

namespace varnock::engine {

namespace {

bool isNameForOdbc(const CString& name) {
    return name.findOneOf(u";={}\"") < 0 && name.find(u'\0') < 0;
}

// Whether the driver manager itself acts on this setting if it is in a connection string. In the entries of a
// data source, it has no meaning.
bool isForDriverManager(TextView name) {
    constexpr TextView names[] = {u"DSN", u"FileDSN", u"SaveFile"};
    return isAmong(names, name);
}

CString odbcConnectText(const Settings& settings, const OdbcDriverEntry& driver) {
    const FileSettingRules rules(settings, driver);
    std::vector<Setting> all;
    const auto add = [&](const Setting& setting) {
        if (!isNameForOdbc(setting.name) || setting.value.find(u'\0') >= 0)
            fail(u"A property of the connection has characters that ODBC doesn't accept.", E_INVALIDARG);
        if (setting.value.empty() || (setting.isFromFile && !rules.passes(setting))) return;
        // Removes an earlier value, because some drivers use the first value of a setting, and others the
        // last.
        std::erase_if(all, [&](const Setting& one) { return isSameEngineName(one.name, setting.name); });
        all.push_back(setting);
    };
    const bool namesDriver = settings.driver();
    // Adds the driver's default settings first, and those that must always apply last, because the last one
    // is used if a driver knows a setting by several names.
    const CString driverNames = driver.name + driver.file;
    const OdbcDriver& known = odbcDriverNamed(driverNames);
    const std::span<const OdbcDriver::Setting> own = known.settings();
    for (const auto& [name, value, always] : own) {
        const bool isSet =
            settings.find(name) || (!namesDriver && !odbcSourceEntry(settings.source, name).empty());
        if (!always && !isSet) add({name, value});
    }
    // Passes the entries of a data source, including its driver, instead of its name if the driver wouldn't
    // find them. With the name, the driver could find another data source that all users have.
    const std::vector<Setting> hidden =
        namesDriver ? std::vector<Setting>() : entriesHiddenFromDriver(settings.source);
    if (hidden.empty()) add({namesDriver ? u"server" : u"dsn", settings.source, settings.fromFile.source});
    for (const Setting& entry : hidden) {
        if (!isNameForOdbc(entry.name) || isForDriverManager(entry.name) ||
            !known.readsFromSource(entry.name))
            continue;
        // Gives the account its usual names, so that the host's account replaces it.
        if (isAmong(property_name::userNames, entry.name))
            add({u"uid", entry.value});
        else if (isAmong(property_name::passwordNames, entry.name))
            add({u"pwd", known.passwordFromSource(entry.value)});
        else
            add(entry);
    }
    std::ranges::for_each(settings.others, add);
    std::ranges::for_each(settings.secrets, add);
    add({u"database", settings.database, settings.fromFile.database});
    add({u"uid", settings.user, settings.fromFile.user});
    add({u"pwd", settings.password, settings.fromFile.password});

    for (const auto& [name, value, always] : own) {
        if (always) add({name, value});
    }
    CString text;
    // The driver must decode a password from a data source, but not one that the host has given.
    const TextView special = settings.password.empty() ? TextView() : known.replacedInPasswords();
    for (const Setting& setting : all) {
        // Writes PWD in capital letters, because only then the driver manager hides the password in its log.
        if (setting.name == u"pwd")
            text += settingText(u"PWD", setting.value, special) + u";";
        else
            text += settingText(setting.name, setting.value) + u";";
    }
    return text;
}

TextView adviceFor(TextView state, const OdbcDriverEntry& driver, const Settings& settings) {
    const auto isBeyondAscii = [](char16_t c) { return c >= 0x80; };
    if (state == u"IM002" && !driver.name.empty() &&
        std::ranges::any_of(settings.source.view(), isBeyondAscii))
        return u"ODBC doesn't find names with letters such as umlauts: give the data source another name.";
    const bool isNotFound = state == u"IM002" || state == u"01000";
    if (isNotFound && !driver.isRegistered && !driver.name.empty())
        return u"No ODBC driver of that name is installed; \"odbcinst -q -d\" lists the installed ones.";
    if (state == u"IM002" && settings.source.empty() && driver.name.empty())
        return u"No data source is named, nor a SQLite file that exists. A connection string needs "
               u"\"DSN=Shop\" or \"Data File=shop.db\".";
    if (state == u"IM002" && isSqliteFile(settings.source))
        return u"That is a SQLite file: set the table's DllName to \"qvdb_sqlite.dll\" first.";
    return state == u"IM002" ? u"Define that data source in odbc.ini, or log on to another. If you mean a "
                               u"SQLite file, there is none of that name."
                             : u"Check that the server runs, and the database, user ID and password.";
}

// Replaces a secret that a driver repeats in its message. Leaves a very short one inside other words, because
// the gaps would reveal it.
void hideSecret(CString& text, TextView secret) {
    constexpr std::size_t fewLetters = 3;
    const CString given = std::exchange(text, {});
    TextView rest = given;
    while (!secret.empty()) {
        const std::size_t start = rest.find(secret);
        if (start == TextView::npos) break;
        const TextView behind = rest.substr(start + secret.size());
        const bool isInWord = (start > 0 && isAlphaOrDigitChar(rest[start - 1])) ||
                              (!behind.empty() && isAlphaOrDigitChar(behind.front()));
        text += rest.substr(0, start);
        text += isInWord && secret.size() <= fewLetters ? secret : u"***";
        rest = behind;
    }
    text += rest;
}

// A scope that restores the host's LC_CTYPE after a logon, because PostgreSQL's driver changes it for the
// whole process.
class HostLetters {
public:
    HostLetters() {
        const std::lock_guard hold(lock_);
        if (logons_++ == 0) name_ = std::setlocale(LC_CTYPE, nullptr);
    }
    ~HostLetters() {
        const std::lock_guard hold(lock_);
        if (--logons_ == 0 && name_ != std::setlocale(LC_CTYPE, nullptr))
            std::setlocale(LC_CTYPE, name_.c_str());
    }
    HostLetters(const HostLetters&) = delete;
    HostLetters& operator=(const HostLetters&) = delete;

private:
    static inline std::mutex lock_;
    static inline int logons_ = 0;
    static inline std::string name_;
};

}  // namespace

OdbcHandle logOnThroughOdbc(const OdbcHandle& environment, const Settings& settings) {
    const HostLetters hostLetters;
    const NeutralLetters letters;
    const OdbcDriverEntry driver = findOdbcDriver(settings);
    if (driver.hasInFileName(u"psqlodbca")) {
        fail(u"The ODBC driver " + inQuotes(driver.name) +
                 u" can't read tables for this library. Use \"PostgreSQL Unicode\" in its place.",
             engine_result::cannotOpen);
    }
    // Refuses the name here, because the driver manager would also refuse it, but leak its copy of the text.
    if (!settings.driver() && settings.source.view().size() > SQL_MAX_DSN_LENGTH) {
        fail(u"The logon to " + inQuotes(settings.source) +
                 u" failed: no data source has such a long name. " + adviceFor(u"IM002", driver, settings),
             engine_result::logonFailed);
    }
    const CString connectText = odbcConnectText(settings, driver);
    // A logon can't be interrupted, so a cancelled job doesn't begin one.
    if (isJobCancelled()) failAsCancelled();
    OdbcHandle connection(SQL_HANDLE_DBC, environment);
    if (SQL_SUCCEEDED(SQLDriverConnectW(connection, nullptr, odbcText(connectText.c_str()), SQL_NTS, nullptr,
                                        0, nullptr, SQL_DRIVER_NOPROMPT))) {
        return connection;
    }
    auto [state, reason] = connection.diagnosis();
    hideSecret(reason, settings.password);
    for (const Setting& secret : settings.secrets) hideSecret(reason, secret.value);
    CString text = u"The logon to " + inQuotes(settings.source) + u" failed: " + reason + u". " +
                   adviceFor(state, driver, settings);
    if (settings.driver() && !odbcSourceEntry(settings.source, u"Driver").empty())
        text +=
            u" This connection names a driver and therefore a server. To use the data source of that name "
            u"instead, set ConnectBufferString to \"DSN=...;UID=...;PWD=...\".";
    fail(text, engine_result::logonFailed);
}

}  // namespace varnock::engine
