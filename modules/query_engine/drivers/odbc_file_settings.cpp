#include "query_engine/drivers/odbc_file_settings.h"

#include <charconv>

#include "platform/text/code_page.h"
#include "query_engine/failure.h"

namespace varnock::engine {

// The documented settings of a driver that a report's file may have: they involve no files, libraries, logs
// or other machines.
struct DriverWords {
    // Words that identify the driver, one of which is in its file name.
    TextView marks;
    // In lower case. PostgreSQL's driver has a short form of most names, which follows the long one:
    // "connsettings a6".
    TextView settings;
    // Whether the driver reads everything in braces as one value.
    bool readsBraces = true;
};

namespace {

constexpr DriverWords knownDrivers[] = {
    {u"psqlodbc",
     u"database sslmode ca readonly a0 protocol a1 fakeoidindex a2 showoidcolumn a3 rowversioning a4 "
     u"showsystemtables a5 connsettings a6 fetch a7 socket a8 unknownsizes a9 maxvarcharsize b0 "
     u"maxlongvarcharsize b1 optimizer b4 ksqo b5 usedeclarefetch b6 textaslongvarchar b7 "
     u"unknownsaslongvarchar b8 boolsaschar b9 parse c0 cancelasfreestmt c1 extrasystableprefixes c2 "
     u"updatablecursors c4 lfconversion c5 trueisminus1 c6 disallowpremature bi byteaaslongvarbinary c7 "
     u"useserversideprepare c8 lowercaseidentifier c9 uniqueindex ab gssauthusegss d0 xaopt d3 "
     u"keepalivetime d1 keepaliveinterval d2 numericas d6 optionalerrors d7 batchsize d8 ignoretimeout d9 "
     u"fetchrefcursors da"},
    {u"msodbcsql tdsodbc",
     u"database ansinpw app applicationintent authentication autotranslate clientcharset "
     u"connectretrycount connectretryinterval encrypt encryption getdataextensions hostnameincertificate "
     u"ipaddresspreference keepalive keepaliveinterval language longasmax mars_connection "
     u"multisubnetfailover packetsize quotedid realm regional replication retryexec serverspn tds_version "
     u"textsize timeout transparentnetworkipresolution trusted_connection trustservercertificate "
     u"usefmtonly usentlmv2 wsid"},
    {u"maodbc myodbc",
     u"database option options charset initstmt stmt no_prompt conn_timeout readtimeout read_timeout "
     u"writetimeout write_timeout interactive forwardonly tcpip forcetls sslverify sslcipher sslmode "
     u"ssl-mode sslfp tlspeerfp tlsversion auto_is_null auto_reconnect big_packets can_handle_exp_pwd "
     u"column_size_s32 compressed_proto dflt_bigint_bind_str dynamic_cursor found_rows forward_cursor "
     u"full_column_names get_server_public_key ignore_space min_date_to_zero multi_statements no_bigint "
     u"no_binary_result no_cache no_catalog no_date_overflow no_default_cursor no_i_s no_locale no_schema "
     u"no_ssps no_transactions pad_space prefetch safe schemanoerror zero_date_to_min"},
    {u"sqora",
     u"database apa bam bnf btd csr dba dpm exc fbs fdl fen frc fwc lob mdi mld mts num oda qto rst ste "
     u"tlo tsz xsm"},
    {u"odbcfb",
     u"role charset characterset readonly nowait locktimeoutwaittransactions dialect quoted "
     u"quotedidentifier sensitive sensitiveidentifier autoquoted autoquotedidentifier useschema "
     u"useschemaidentifier safethread pagesize",
     false},
};
constexpr DriverWords otherDriver{{}, {}, false};

constexpr TextView commonWords = u"dsn uid pwd description";
constexpr TextView machineWords =
    u"server servername host hostname address addr socket failover_partner port dbq dbname";
// Settings that are left out: those that make PostgreSQL's driver write logs, and names of OLE DB that look
// like those of ODBC.
constexpr TextView idleWords =
    u"debug b2 commlog b3 cx network net mode prompt location datatypecompatibility";
// Settings of desktop databases such as Access. They are left out, because they remain in reports whose
// tables have moved to a server.
constexpr TextView desktopWords =
    u"dbq defaultdir driverid fil maxbuffersize maxscanrows pagetimeout safetransactions threads "
    u"usercommitsync implicitcommitsync extendedansisql exclusive systemdb";

template <class Condition>
bool anyWord(TextView words, Condition&& condition) {
    for (std::size_t end = 0; !words.empty(); words.remove_prefix(std::min(words.size(), end + 1))) {
        end = std::min(words.find(u' '), words.size());
        if (condition(words.substr(0, end))) return true;
    }
    return false;
}
bool isAmongWords(TextView words, TextView word) {
    return anyWord(words, [&](TextView one) { return one == word; });
}

const DriverWords& wordsOf(const OdbcDriverEntry& driver) {
    const auto* known = std::ranges::find_if(knownDrivers, [&](const DriverWords& one) {
        return anyWord(one.marks, [&](TextView mark) { return driver.hasInFileName(mark); });
    });
    return known == std::end(knownDrivers) ? otherDriver : *known;
}

// Whether the setting makes MySQL's driver write logs or read settings from the user's files. Its "option" is
// a sum of flags, three of which do this.
bool asksForFiles(const Setting& setting) {
    constexpr unsigned long forFiles = 4 | 65536 | 524288;
    if (setting.name != u"option" && setting.name != u"options") return false;
    const std::string text = toUtf8(setting.value);
    unsigned long sum = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), sum);
    return error != std::errc() || end != text.data() + text.size() || (sum & forFiles);
}

}  // namespace

FileSettingRules::FileSettingRules(const Settings& settings, const OdbcDriverEntry& driver)
    : settings_(settings), driver_(driver), words_(wordsOf(driver)) {}

// Whether the setting leads to no machine except the connection's server. If the connection uses a data
// source, the value must be one that the data source itself has for a machine.
bool FileSettingRules::isKnownMachine(const Setting& setting) const {
    if (settings_.driver()) {
        return settings_.source.empty() || setting.name == u"port" ||
               isSameEngineName(setting.value, settings_.source);
    }
    return anyWord(machineWords, [&](TextView word) {
        return isSameEngineName(setting.value, odbcSourceEntry(settings_.source, word));
    });
}

bool FileSettingRules::isSafe(const Setting& setting) const {
    const CString& name = setting.name;
    if (isAmongWords(words_.settings, name)) return !asksForFiles(setting);
    if (isAmongWords(machineWords, name)) return isKnownMachine(setting);
    // A database may be a file, even one on another machine.
    if (name == u"database") return setting.value.findOneOf(u"/\\.:") < 0 || isKnownMachine(setting);
    // DuckDB's driver isn't safe, because its commands can write any file.
    if (name == u"driver") return !driver_.hasInFileName(u"duckdb");
    return isAmongWords(commonWords, name);
}

bool FileSettingRules::passes(const Setting& setting) const {
    const CString& name = setting.name;
    // Passes only the data source if no driver is named, or for SQLite's driver, which doesn't understand
    // braces and can load libraries.
    if (name != u"dsn" && (driver_.name.empty() || driver_.isSqlite())) return false;
    if (setting.value.find(u"};") >= 0 || (!words_.readsBraces && setting.value.find(u';') >= 0))
        fail(u"A property of the connection has characters that its ODBC driver doesn't accept.",
             E_INVALIDARG);
    if (name == u"driver" && !driver_.isRegistered) {
        fail(u"The report names the ODBC driver " + inQuotes(setting.value) +
                 u", which isn't registered here. Register it in odbcinst.ini, or set the connection again.",
             engine_result::cannotOpen);
    }
    if (isSafe(setting)) return true;
    // Leaves out settings that mean nothing to this driver: OLE DB names, which have blanks, and settings for
    // a former server's driver. Never leaves out "database", because the report would then read another
    // database.
    const bool namesOracle = name == u"dbq" && driver_.hasInFileName(u"sqora");
    const bool isIdle = name.find(u' ') >= 0 || isAmongWords(idleWords, name) ||
                        (isAmongWords(desktopWords, name) && !namesOracle) ||
                        std::ranges::any_of(knownDrivers, [&](const DriverWords& one) {
                            return isAmongWords(one.settings, name);
                        });
    if (isIdle && name != u"database") return false;
    fail(
        u"The setting " + inQuotes(name) +
            u" isn't accepted from a report's file. Put it into the data source, or set that property again.",
        engine_result::cannotOpen);
}

}  // namespace varnock::engine
