#include "database/legacy/older_description.h"

#include <map>

#include "foundation/errors/error_chain.h"
#include "foundation/text/message_box.h"
#include "foundation/text/number_text.h"
#include "platform/base/byte_fields.h"

namespace varnock {

namespace {

namespace description_tag {
constexpr WORD header = 0x2000, sourceLocation = 0x201D, options = 0x2036, clauses = 0x2023,
               clauseText = 0x2024;
constexpr WORD tableCount = 0x2003, location = 0x2004, folder = 0x2005, driverFile = 0x2006, alias = 0x2011,
               table = 0x2012;
constexpr WORD btrieveServer = 0x2018, serverType = 0x2019, server = 0x201A, database = 0x201B, user = 0x201C;
constexpr WORD tableServer = 0x201F, tableText = 0x2020, tableUser = 0x2021, tableName = 0x2022;
constexpr WORD fieldCount = 0x2007, fieldName = 0x2008, field = 0x2009, fieldDescription = 0x2029;
constexpr WORD firstFieldExtra = 0x203A, lastFieldExtra = 0x2041;
constexpr WORD indexCount = 0x200A, index = 0x200B, indexFields = 0x200C, indexExpression = 0x2014,
               indexWord = 0x2015;
constexpr WORD indexText = 0x2016, indexSecondText = 0x2017;
constexpr WORD linkCount = 0x200D, linkAlias = 0x200E, linkField = 0x200F, link = 0x2010,
               linkFieldCount = 0x2013;
constexpr WORD parameterCount = 0x202A, parameterName = 0x202B, parameter = 0x202C, parameterDefault = 0x202D;
constexpr WORD valueCount = 0x2049, valueLength = 0x204A, value = 0x204B, valueIsRange = 0x204C,
               valueExtra = 0x204D;
constexpr WORD queryAlias = 0x2045, queryKind = 0x2046, queryData = 0x2047;
constexpr WORD logonNumber = 0x204E, logonKind = 0x204F, logonBytes = 0x2050, logonFlag = 0x2051;
}  // namespace description_tag

// Returns the value type for one of ODBC's type numbers.
ValueType valueTypeOfSqlType(std::int16_t sqlType) {
    if (sqlType == 9 || sqlType == 10) return sqlType == 9 ? ValueType::date : ValueType::time;
    if (sqlType == 11) return ValueType::dateTime;
    if (sqlType == -7) return ValueType::boolean;
    return sqlType == -6 || (sqlType >= 2 && sqlType <= 8) ? ValueType::number : ValueType::string;
}

QEValue convertOdbcParameterValue(const LegacyChunk& stored, std::int16_t sqlType) {
    const auto seconds = [&](std::size_t at) {
        return (stored.word(at) % 24 * 60 + stored.word(at + 2) % 60) * 60 + stored.word(at + 4) % 60;
    };
    const QEMoment day{std::clamp<int>(stored.word(0), 1, 9999), stored.word(2), stored.word(4)};
    bool isNumber = false;
    switch (sqlType) {
        case -7:
            return QEValue::ofBoolean(FieldReader(stored.bytes).value<BYTE>() != 0);
        case -6:
            return QEValue::ofInteger(FieldReader(stored.bytes).value<BYTE>());
        case -5:
        case -1:
        case 1:
        case 12:
            return QEValue::ofText(stored.text());
        case 2:
        case 3: {
            const double number = parseNumberWithDot(stored.text(), isNumber);
            return isNumber ? QEValue::ofReal(number) : QEValue();
        }
        case 4:
            return QEValue::ofInteger(static_cast<LONG>(stored.dword(0)));
        case 5:
            return QEValue::ofInteger(static_cast<std::int16_t>(stored.word(0)));
        case 6:
        case 8:
            return QEValue::ofReal(std::bit_cast<double>(FieldReader(stored.bytes).value<std::uint64_t>()));
        case 7:
            return QEValue::ofReal(std::bit_cast<float>(stored.dword(0)));
        case 9:
            return QEValue::ofMoment(QEValue::Kind::date, day);
        case 10:
            return QEValue::ofMoment(QEValue::Kind::time, {.seconds = seconds(0)});
        case 11:
            return QEValue::ofMoment(QEValue::Kind::dateTime, {day.year, day.month, day.day, seconds(6)});
        default:
            return {};
    }
}

// Reads a description. A letter gives its version, and each version adds data to the earlier ones.
class DescriptionReader {
public:
    DescriptionReader(ChunkList& chunks, LegacyDescription& description) : in_(chunks), out_(description) {}

    ErrorNumber read() {
        namespace tag = description_tag;
        try {
            const LegacyChunk& header = in_.seek(tag::header, 7);
            if (header.word(0) != 0) return readSourcePath();
            letter_ = static_cast<char>(header.bytes[6]);
            if (header.word(2) == 1 && header.word(4) == 0 && letter_ >= 'A' && letter_ <= 'T') readBody();
        } catch (const MissingChunk&) {
            // Keeps what was read before the missing chunk.
        }
        if (!readQueryTexts()) return setError(errors::notSupported);
        SQLQueryChangeRecord::Entry& orderBy = out_.clauses.orderBy;
        orderBy.changed = in_.nextTag() == tag::clauseText;
        orderBy.text = in_.optionalText(tag::clauseText);
        orderBy.reserved = in_.optionalText(tag::clauseText);
        readLogonBlocks();
        return errors::none;
    }

private:
    CString text(WORD tag) { return in_.seek(tag).text(); }
    WORD count(WORD tag) { return in_.seek(tag, 2).word(0); }
    LegacyTable* findTable(const CString& alias) {
        const auto found = std::ranges::find(out_.tables, alias, &LegacyTable::alias);
        return alias.empty() || found == out_.tables.end() ? nullptr : &*found;
    }

    ErrorNumber readSourcePath() {
        constexpr std::size_t wholeSize = 684;
        const LegacyChunk* location = in_.nextIf(description_tag::sourceLocation);
        if (!location) return setError(errors::notSupported);
        out_.sourcePath = location->text(164, 260);
        if (out_.sourcePath->empty() && location->bytes.size() < wholeSize)
            out_.sourcePath = location->text(0, 80);
        return errors::none;
    }

    void readBody() {
        namespace tag = description_tag;
        if (letter_ >= 'S') readClauses();
        const LegacyChunk& tables = in_.seek(tag::tableCount, letter_ >= 'D' ? 4 : 2);
        out_.verifyOnEveryPrint = letter_ >= 'D' && tables.word(2) != 0;
        for (WORD left = tables.word(0); left > 0; --left) readTable();
        for (WORD left = count(tag::linkCount); letter_ >= 'B' && left > 0; --left) readLink();
        if (const LegacyChunk* options = in_.nextIf(tag::options)) out_.options = *options;
    }

    void readClauses() {
        const LegacyChunk& record = in_.seek(description_tag::clauses, 12);
        std::size_t at = 0;
        for (SQLQueryChangeRecord::Entry* clause : {&out_.clauses.from, &out_.clauses.where}) {
            clause->changed = record.word(at) != 0;
            if (record.word(at + 2) != 0) clause->text = text(description_tag::clauseText);
            if (record.word(at + 4) != 0) clause->reserved = text(description_tag::clauseText);
            at += 6;
        }
    }

    void readTable() {
        namespace tag = description_tag;
        constexpr LONG cubeCaption = 18082, cubeText = 18083;
        const CString driverFile = text(tag::driverFile);
        if (isSameEngineName(driverFile, u"PQOESBSE.DLL")) {
            messageBoxFromIds(cubeCaption, cubeText, messageBoxStyle::exclamation);
            throw MissingChunk();
        }
        LegacyTable& table = out_.tables.emplace_back();
        table.driverFile = driverFile;
        table.location = text(tag::location);
        table.folder = text(tag::folder);
        table.alias = text(tag::alias);

        const std::size_t size = letter_ >= 'M'   ? 12
                                 : letter_ >= 'L' ? 10
                                 : letter_ >= 'K' ? 8
                                 : letter_ >= 'H' ? 6
                                 : letter_ >= 'C' ? 4
                                                  : 2;
        const LegacyChunk& record = in_.seek(tag::table, size);
        const auto has = [&](std::size_t at) { return at < size && record.word(at) != 0; };
        table.isProcedure = size >= 4 && record.word(0) == 2;
        if (has(4)) table.btrieveServer = text(tag::btrieveServer);
        if (has(6)) {
            // Reads the texts in the file's order, because C++ evaluates a braced list from left to right.
            table.connection = findOrAddLegacyConnection(out_.connections, {driverFile,
                                                                            text(tag::serverType),
                                                                            text(tag::server),
                                                                            text(tag::database),
                                                                            text(tag::user),
                                                                            {}});
        }
        if (has(8)) {
            table.serverName = text(tag::tableServer);
            in_.seek(tag::tableText);
        }
        if (has(8) || letter_ >= 'P') table.userId = text(tag::tableUser);
        if (has(10)) table.name = text(tag::tableName);

        readFields(table);
        if (table.isProcedure) readParameters(table);
        for (WORD left = count(tag::indexCount); left > 0; --left) table.indexes.push_back(readIndex());
    }

    void readFields(LegacyTable& table) {
        namespace tag = description_tag;
        std::vector<QEField> fields;
        for (WORD left = count(tag::fieldCount); left > 0; --left) {
            const CString name = text(tag::fieldName);
            const LegacyChunk& record = in_.seek(tag::field, 18);
            while (in_.nextTag() >= tag::firstFieldExtra && in_.nextTag() <= tag::lastFieldExtra) in_.next();
            fields.push_back(legacyField(name, record.word(0), record.word(2)));
            fields.back().description = in_.optionalText(tag::fieldDescription);
        }
        table.fields.assign(fields.rbegin(), fields.rend());
    }

    std::vector<WORD> readIndex() {
        namespace tag = description_tag;
        const LegacyChunk& record = in_.seek(tag::index, letter_ >= 'I'   ? 14
                                                         : letter_ >= 'G' ? 10
                                                         : letter_ >= 'E' ? 8
                                                                          : 4);
        std::vector<WORD> places;
        if (const std::size_t size = 2 * std::size_t{record.word(2)}; size > 0) {
            const LegacyChunk& list = in_.seek(tag::indexFields, size);
            for (std::size_t at = 0; at < size; at += 2) places.push_back(list.word(at));
        } else {
            in_.seek(tag::indexExpression);
            in_.seek(tag::indexWord, 2);
        }
        if (letter_ >= 'E' && record.word(4) == 0) in_.seek(tag::indexText);
        if (letter_ >= 'E' && record.word(6) == 0) in_.seek(tag::indexSecondText);
        return places;
    }

    void readParameters(LegacyTable& table) {
        namespace tag = description_tag;
        if (!table.connection) throw MissingChunk();
        for (WORD left = count(tag::parameterCount); left > 0; --left) {
            const CString name = in_.seek(tag::parameterName, 1).text();
            const LegacyChunk& record = in_.seek(tag::parameter);
            const LegacyChunk& given = in_.seek(tag::parameterDefault, 1);
            const std::size_t size = record.bytes.size();
            const bool isWhole = size >= 38;
            if (!isWhole && size != 10 && size != 16 && size != 20) throw MissingChunk();
            out_.hasParameterValues |= size == 10;

            const auto sqlType = static_cast<std::int16_t>(record.word(0));
            const std::span<const BYTE> bytes = given.part(0, record.word(8));
            LegacyChunk value{0, {bytes.begin(), bytes.end()}};
            const bool hasDefault = size == 10 || record.dword(12) != 0;
            const bool isNull = size <= 16 ? bytes.size() == 8 && isSameEngineName(value.text(), u"QVWNull")
                                           : record.dword(16) != 0;
            bool hasValue = !(hasDefault && isNull);
            if (isWhole && !isPlainSingleValue(record)) hasValue = readValueList(value) == 1;

            QEParameter& parameter = table.parameters.emplace_back();
            static_cast<QEField&>(parameter) = legacyField(
                name, isWhole ? record.word(10) : static_cast<WORD>(valueTypeOfSqlType(sqlType)), 0);
            parameter.description = name;
            if (hasValue && out_.hasParameterValues)
                parameter.defaultValue = convertOdbcParameterValue(value, sqlType);
        }
    }

    static bool isPlainSingleValue(const LegacyChunk& record) {
        const auto option = [&](std::size_t number) {
            return static_cast<std::int16_t>(record.word(20 + 2 * number));
        };
        return !option(0) && option(1) && !option(2) && !option(3) && option(4) <= 0 && option(5) &&
               !option(6) && !option(7);
    }

    // Returns the number of values. `last` gets the last value, or the start of the last range.
    WORD readValueList(LegacyChunk& last) {
        namespace tag = description_tag;
        const WORD values = count(tag::valueCount);
        for (WORD left = values; left > 0; --left) {
            const bool isRange = count(tag::valueIsRange) != 0;
            in_.seek(tag::valueExtra, 1);
            const WORD length = count(tag::valueLength);
            const std::span<const BYTE> start = in_.seek(tag::value, 1).part(0, length);
            last.bytes.assign(start.begin(), start.end());
            if (isRange) {
                in_.seek(tag::valueLength, 2);
                in_.seek(tag::value, 1);
            }
        }
        return values;
    }

    void readLink() {
        namespace tag = description_tag;
        constexpr std::size_t maxIndexes = 10, sizeWithIndexes = 28;
        LegacyTableLink link;
        link.fromAlias = text(tag::linkAlias);
        for (WORD left = count(tag::linkFieldCount); left > 0; --left)
            link.fromFields.push_back(text(tag::linkField));
        link.toAlias = text(tag::linkAlias);
        const LegacyChunk& record = in_.seek(tag::link, letter_ >= 'O'   ? 30
                                                        : letter_ == 'N' ? 0
                                                        : letter_ >= 'J' ? 6
                                                                         : 4);
        const bool hasIndexes = letter_ >= 'N' && record.bytes.size() >= sizeWithIndexes;
        if (letter_ >= 'J') link.lookupKind = record.word(4);
        if (letter_ >= 'J' && (letter_ != 'N' || hasIndexes))
            link.joinCode = record.word(letter_ >= 'O' ? 28 : 4);
        for (std::size_t i = 0; hasIndexes && i < std::min<std::size_t>(record.word(26), maxIndexes); ++i)
            link.indexes.push_back(record.word(6 + 2 * i));
        if (link.indexes.empty()) link.indexes.push_back(record.word(2));
        out_.links.push_back(std::move(link));
    }

    bool readQueryTexts() {
        namespace tag = description_tag;
        constexpr DWORD firstTextKind = 4, lastTextKind = 7;
        while (const LegacyChunk* alias = in_.nextIf(tag::queryAlias)) {
            const LegacyChunk* kind = in_.nextIf(tag::queryKind);
            const LegacyChunk* data = in_.nextIf(tag::queryData);
            LegacyTable* table = findTable(alias->text());
            if (!kind || !data || data->bytes.empty() || !table) return false;
            if (kind->dword(0) >= firstTextKind && kind->dword(0) <= lastTextKind)
                table->queryText = data->text();
        }
        return true;
    }

    // Stops without an error at an incomplete block.
    void readLogonBlocks() {
        namespace tag = description_tag;
        constexpr DWORD kindWithoutBytes = 3;
        std::map<DWORD, LegacyLogonBlock> blocks;
        while (const LegacyChunk* head = in_.nextIf(tag::logonNumber)) {
            if (in_.nextTag() == 0) return;
            LegacyTable* table = findTable(in_.next().text());
            const DWORD number = head->dword(0);
            if (!blocks.contains(number)) {
                const LegacyChunk* kind = in_.nextIf(tag::logonKind);
                const LegacyChunk* bytes = in_.nextIf(tag::logonBytes);
                const LegacyChunk* flag = in_.nextIf(tag::logonFlag);
                if (!kind || !flag || (!bytes && kind->dword(0) != kindWithoutBytes)) return;
                blocks[number] = {bytes ? bytes->bytes : std::vector<BYTE>(), flag->dword(0) == 1};
            }
            if (!table || !table->connection) return;
            LegacyConnection own = out_.connections[*table->connection];
            const bool hadBlock = own.block.has_value();
            own.block = blocks[number];
            if (!hadBlock) {
                out_.connections[*table->connection] = own;
            } else if (number != *table->connection) {
                table->connection = findOrAddLegacyConnection(out_.connections, own);
            }
        }
    }

    ChunkList& in_;
    LegacyDescription& out_;
    char letter_ = 0;
};

}  // namespace

ErrorNumber readLegacyDescription(ChunkList& chunks, LegacyDescription& description) {
    return DescriptionReader(chunks, description).read();
}

}  // namespace varnock
