#include "database/connections/driver_words.h"

#include <span>

#include "database/engine/engine_properties.h"

namespace varnock {

namespace {

struct DriverWord {
    TextView start;
    TextView word;
};

// In this table and the next one, the first matching entry is used.
constexpr DriverWord serverTypeWords[] = {
    {u"ODBC - ", u"odbc"},
    {u"FDSN - ", u"odbc"},
    {u"Active Data (ADO)", u"ado"},
    {u"Active Data (DAO)", u"dao"},
    {u"Active Data (RDO)", u"odbc"},
    {u"Active Data (Field Definitions Only)", u"fielddef"},
    {u"COM Data", u"com"},
    {u"OLE DB for OLAP", u"OLAP"},
    {u"OLE DB", u"ado"},
    {u"OLEDB - ", u"ado"},
    {u"File System Data", u"filesystem"},
    {u"Microsoft SQL Server", u"odbc"},
    {u"NT Archived Event Log", u"p7sevta"},
    {u"NT Current Event Log", u"p7sevtc"},
    {u"Mailbox Admin", u"p7sexsrm"},
    {u"Public Folder Admin", u"p7sexsrp"},
};

// Names of older drivers begin with "p7" or "pq", followed by `start`.
constexpr DriverWord olderDriverWords[] = {
    {u"sodbc", u"odbc"},     {u"ssql", u"odbc"},      {u"sora7", u"oracle"},
    {u"smon", u"ado"},       {u"soledb", u"ado"},     {u"sfs", u"filesystem"},
    {u"irdao", u"dao"},      {u"bdao", u"dao"},       {u"solap", u"olap"},
    {u"ssofa", u"olap"},     {u"sevt", u""},          {u"sexsr", u""},
    {u"srfcfa", u"infoset"}, {u"srfc", u"opensql"},   {u"sbwquery", u"bwquery"},
    {u"sbaan", u"baan"},     {u"ssiebel", u"siebel"}, {u"smscrm", u"mscrm"},
};

bool nameStartsWith(TextView name, TextView start) {
    return isSameEngineName(name.substr(0, start.size()), start);
}

bool isOlderDriverName(TextView name) {
    return nameStartsWith(name, u"p7") || nameStartsWith(name, u"pq");
}

const DriverWord* findDriverWord(std::span<const DriverWord> words, TextView text) {
    const auto found =
        std::ranges::find_if(words, [&](const DriverWord& one) { return nameStartsWith(text, one.start); });
    return found == words.end() ? nullptr : &*found;
}

}  // namespace

CString serverTypeToDriverWord(const CString& text) {
    if (isOlderDriverName(text)) return legacyDriverToWord(text);
    const DriverWord* found = findDriverWord(serverTypeWords, text);
    return found ? CString(found->word) : text;
}

CString legacyDriverToWord(const CString& fileName) {
    if (!isOlderDriverName(fileName)) return {};
    const CString rest = fileName.mid(2);
    if (const DriverWord* found = findDriverWord(olderDriverWords, rest)) return found->word;
    return nameStartsWith(rest, u"ir") ? u"qvdb_p7b" + rest.mid(2) : u"qvdb_p7" + rest;
}

TextView impliedServerType(TextView driverName) {
    return isOlderDriverName(driverName) && nameStartsWith(driverName.substr(2), u"ssql")
               ? u"Microsoft SQL Server"
               : u"";
}

}  // namespace varnock
