#include "database/legacy/legacy_model.h"

#include "database/connections/driver_words.h"
#include "database/connections/property_collection.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/connection_text.h"
#include "foundation/text/message_texts.h"
#include "foundation/text/scrambler.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

// Returns an empty text for "NULL" or "QVWNull", which older programs wrote for a missing name.
CString withoutNullWord(const CString& text) {
    return isSameEngineName(text, u"NULL") || isSameEngineName(text, u"QVWNull") ? CString() : text;
}

CString protectedCubeText(const CString& scrambled, const CString& database) {
    CString text = unscrambleText(scrambled);
    if (!database.empty() && text.find(u'#') < 0) text += u"#" + database;
    return encryptConnectionText(text);
}

}  // namespace

std::vector<CString> partsOfLocation(TextView location) {
    constexpr TextView quotes = u"\"'`";
    const auto isEnd = [&](std::size_t at) { return at >= location.size() || location[at] == u'.'; };
    std::vector<CString> parts;
    while (true) {
        const bool isQuoted = !location.empty() && quotes.find(location.front()) != TextView::npos;
        std::size_t closing = isQuoted ? location.find(location.front(), 1) : TextView::npos;
        while (closing != TextView::npos && !isEnd(closing + 1))
            closing = location.find(location.front(), closing + 1);
        const std::size_t end =
            closing != TextView::npos ? closing + 1 : std::min(location.find(u'.'), location.size());
        const bool isLast = end + 1 >= location.size();
        TextView part = location.substr(0, isLast && closing == TextView::npos ? location.size() : end);
        if (isQuoted) part = part.substr(1, part.size() - (closing == TextView::npos ? 1 : 2));
        parts.emplace_back(part);
        if (isLast) return parts;
        location.remove_prefix(end + 1);
    }
}

bool startsWithAnyOf(TextView text, std::initializer_list<TextView> starts) {
    return std::ranges::any_of(
        starts, [&](TextView start) { return isSameEngineName(text.substr(0, start.size()), start); });
}

CString LegacyConnection::getDriverWord() const {
    const CString word = serverTypeToDriverWord(serverType);
    return word == serverType && !driverFile.empty() ? legacyDriverToWord(driverFile) : word;
}

bool LegacyConnection::matches(const LegacyConnection& other) const {
    const auto isSame = [&](CString LegacyConnection::*text) {
        return isSameEngineName(trimmed(this->*text), trimmed(other.*text));
    };
    if (other.block && other.block->tellsConnectionsApart && block && block->bytes != other.block->bytes)
        return false;
    return isSame(&LegacyConnection::serverType) && isSame(&LegacyConnection::serverName) &&
           isSame(&LegacyConnection::databaseName) && isSame(&LegacyConnection::userId);
}

// Sets the values one by one, so that no character in them can add a setting.
void LegacyConnection::setUp(QEObjectRef& connection) const {
    const CString word = getDriverWord();
    const CString database = withoutNullWord(databaseName);
    connection.setDllName(word);

    const bool isCube = driverFile.findNoCase(u"olap.dll") >= 0 || driverFile.findNoCase(u"sofa.dll") >= 0;
    const TextView type = serverType;
    const CString blockText =
        block ? toWideString(std::string(block->bytes.begin(), std::ranges::find(block->bytes, 0)))
              : CString();
    CString ownText =
        type.starts_with(u"ODBC - ") || type.starts_with(u"OLE DB") || type.starts_with(u"Active Data")
            ? blockText
            : CString();
    const bool serverIsText = type == u"Active Data (ADO)" && serverName.find(u'=') >= 0;
    if (ownText.empty() && serverIsText) ownText = serverName;
    if (isCube) {
        connection.setProperty(u"PreQEConnectionString",
                               protectedCubeText(block ? blockText : serverType, database), true);
    } else if (connection.setConnectionString(ownText)) {
        // Ignores an invalid connection string, because the server, database and user below may be enough.
        clearCurrentError();
    }

    const auto set = [&](TextView name, const CString& value, LONG label) {
        if (value.empty()) return;
        connection.setProperty(name, value);
        connection.getProperties()->find(name)->localizedName = messageText(label);
    };
    set(property_name::serverType, isCube && !block ? CString() : serverType, 20534);
    set(property_name::serverName, serverIsText ? CString() : serverName, 20535);
    set(property_name::databaseName, database, 20538);
    set(property_name::userId, withoutNullWord(userId), 20536);
    if (startsWithAnyOf(type, {u"pqb", u"pqir", u"p7b", u"p7ir"}))
        connection.setProperty(property_name::dataFile, serverName);
    if (word.findNoCase(u"odbc") >= 0)
        setCollectionProperty(*connection.getProperties(), property_name::useDsnProperties, Variant(true))
            .localizedName = messageText(20550);
    markPropertiesAsFromFile(connection);
}

std::size_t findOrAddLegacyConnection(std::vector<LegacyConnection>& connections, LegacyConnection wanted) {
    const auto found = std::ranges::find_if(
        connections, [&](const LegacyConnection& known) { return known.matches(wanted); });
    if (found != connections.end()) return static_cast<std::size_t>(found - connections.begin());
    connections.push_back(std::move(wanted));
    return connections.size() - 1;
}

void markPropertiesAsFromFile(const QEObjectRef& connection) {
    for (const QEPropertyPtr& property : connection.connection()->properties().items)
        property->setValueFromFile(property->value());
}

QEField legacyField(const CString& name, WORD type, WORD length) {
    constexpr WORD untypedText = 255;
    QEField field;
    field.name = name;
    field.type =
        type <= static_cast<WORD>(ValueType::dateTime) ? static_cast<ValueType>(type) : ValueType::string;
    if (isMemoType(field.type)) field.type = ValueType::persistentMemo;
    const DWORD characters = type == untypedText ? length + 1u : length;
    field.length = field.type != ValueType::string ? storedLength(field.type)
                   : characters == 0               ? maxStringLength
                                                   : std::min(2 * characters, maxStringLength);
    return field;
}

void legacyJoinToLinkOperator(WORD joinCode, QELink& link) {
    constexpr WORD firstComparison = 7;
    constexpr QELinkOperator comparisons[] = {QELinkOperator::greater, QELinkOperator::less,
                                              QELinkOperator::greaterOrEqual, QELinkOperator::lessOrEqual,
                                              QELinkOperator::notEqual};
    const auto place = static_cast<std::size_t>(joinCode - firstComparison);
    link.comparison = place < std::size(comparisons) ? comparisons[place] : QELinkOperator::equal;
    link.joinType = joinCode == 4 || joinCode == 6 ? QEJoinType::leftOuter
                    : joinCode == 5                ? QEJoinType::rightOuter
                                                   : QEJoinType::inner;
}

}  // namespace varnock
