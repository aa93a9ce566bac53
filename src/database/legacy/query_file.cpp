#include "database/legacy/query_file.h"

#include "database/engine/value_conversions.h"

namespace varnock {

namespace {

namespace query_tag {
constexpr WORD guard = 0x5042, header = 0x5000, title = 0x5001, subtitle = 0x5002, folderGroup = 0x501E;
constexpr WORD firstOtherTable = 0x5003, lastOtherTable = 0x5005, table = 0x5006;
constexpr WORD alias = 0x5007, location = 0x5008, name = 0x5009, owner = 0x500A, folder = 0x500B,
               driverFile = 0x500C, logon = 0x500D;
constexpr WORD field = 0x5012, fieldName = 0x5013, fieldTable = 0x5014, fieldDescription = 0x5015;
constexpr WORD index = 0x5016, extra = 0x501C;
constexpr WORD definition = 0x5020, definitionName = 0x5021, definitionText = 0x5022, view = 0x502D,
               viewKind = 0x503B;
constexpr WORD reference = 0x5023, fieldItem = 0x5026, formulaItem = 0x5037, groupItem = 0x5027,
               otherItem = 0x5040;
constexpr WORD heading = 0x5029, secondHeading = 0x502A, formulaText = 0x5038;
constexpr WORD link = 0x502B, linkText = 0x502C, sort = 0x502F, condition = 0x5031, conditionValue = 0x5032;
constexpr WORD firstSavedData = 0x5033, lastSavedData = 0x5035, sqlText = 0x5036, columnNames = 0x5041;
constexpr WORD columns = 0x601E, column = 0x601F, columnName = 0x6020, prompt = 0x1042;
// Chunks with these tags contain the number of entries that follow them. Reports don't need the entries, so
// the reader skips them.
constexpr WORD afterItem = 0x4028, afterItems = 0x4026, afterDefinition = 0x4021, trailerPairs = 0x401E,
               trailer = 0x402A;
constexpr WORD unreadableTrailer = 0x402C;
}  // namespace query_tag

class QueryFileReader {
public:
    explicit QueryFileReader(ChunkList chunks) : in_(std::move(chunks)) {}

    LegacyQuery read() {
        namespace tag = query_tag;
        if (const LegacyChunk* guard = in_.nextIf(tag::guard); guard && guard->word(0) != 0)
            throw MissingChunk();
        const LegacyChunk& header = in_.expect(tag::header);
        const WORD major = header.word(0), minor = header.word(2), build = header.word(4) & 0xFF;
        if (major > 1 || (major == 1 && (minor > 1 || (minor == 1 && build > 66)))) throw MissingChunk();
        isExtended_ = minor != 0;
        in_.expect(tag::title);
        in_.expect(tag::subtitle);
        while (in_.nextIf(tag::folderGroup)) skipTexts({0x501F, tag::heading, tag::secondHeading});
        while (in_.nextTag() >= tag::firstOtherTable && in_.nextTag() <= tag::table) readTable();
        readDefinition(true);
        for (WORD left = header.word(9); left > 0; --left) {
            if (in_.nextTag() == tag::view) {
                readView();
            } else if (in_.nextTag() == tag::definition) {
                readDefinition(false);
            }
        }
        skipCounted(tag::trailerPairs, 2);
        if ((skipCounted(tag::trailer, 1) > 0 && isDictionaryView_) ||
            in_.nextTag() == tag::unreadableTrailer)
            throw MissingChunk();
        readColumns();
        if (in_.moveTo(tag::prompt)) {
            while (const LegacyChunk* prompt = in_.nextIf(tag::prompt)) readPrompt(*prompt);
        }
        return std::move(out_);
    }

private:
    using Items = std::map<LONG, LegacyQuery::Item>;

    void skipTexts(std::initializer_list<WORD> tags) {
        for (const WORD tag : tags) in_.nextIf(tag);
    }
    WORD skipCounted(WORD tag, int chunksEach) {
        const LegacyChunk* counter = in_.nextIf(tag);
        const WORD count = counter ? counter->word(0) : 0;
        for (int left = count * chunksEach; left > 0; --left) in_.next();
        return count;
    }
    void skipExtension(WORD tag, int chunksEach = 1) {
        if (isExtended_) skipCounted(tag, chunksEach);
    }

    void readLogon(const LegacyChunk& logon) {
        LegacyConnection& connection = out_.connection;
        std::size_t at = 0;
        for (CString* text :
             {&connection.serverType, &connection.serverName, &connection.databaseName, &connection.userId}) {
            *text = logon.text(at);
            const std::span<const BYTE> rest = logon.part(at, logon.bytes.size());
            at += static_cast<std::size_t>(std::ranges::find(rest, 0) - rest.begin()) + 1;
        }
    }

    void readTable() {
        namespace tag = query_tag;
        const LegacyChunk& record = in_.next();
        const bool isKept = record.tag == tag::table;
        const CString driverFile = in_.expect(tag::driverFile).text();
        LegacyQuery::Table table;
        table.alias = in_.expect(tag::alias).text();
        table.name = in_.expect(tag::name).text();
        in_.expect(tag::owner);
        in_.expect(tag::folder);
        table.location = in_.expect(tag::location).text();
        if (table.alias.empty()) table.alias = table.name;
        if (record.tag == tag::lastOtherTable) skipTexts({0x5039, 0x5011, tag::owner, tag::folder});
        const LegacyChunk* logon = in_.nextIf(tag::logon);
        if (isKept && out_.tables.empty()) {
            out_.connection.driverFile = driverFile;
            if (logon) readLogon(*logon);
        }
        if (isKept) out_.tables[record.dword(0)] = table;

        for (WORD left = record.word(8); left > 0; --left) {
            const LegacyChunk& stored = in_.expect(tag::field);
            QEField field = legacyField(in_.optionalText(tag::fieldName), stored.word(4), stored.word(6));
            in_.nextIf(tag::fieldTable);
            field.description = in_.optionalText(tag::fieldDescription);
            if (isKept) out_.fields.emplace(stored.dword(0), LegacyQuery::Field{record.dword(0), field});
        }
        for (WORD left = record.word(10); left > 0; --left) {
            const LegacyChunk& index = in_.expect(tag::index);
            skipTexts({0x501B, 0x501A, 0x5019});
            if (isKept && index.word(78) > 0) out_.indexes.emplace(index.dword(0), index.word(4));
        }
        for (WORD left = isKept ? record.word(12) : 0; left > 0; --left) in_.expect(tag::extra);
    }

    // Returns a key for a formula or link. Uses its position if its number is 1, because some files number
    // all of them 1.
    static LONG keyOf(const LegacyChunk& record, WORD position) {
        const auto id = static_cast<LONG>(record.dword(0));
        return id == 1 && position > 0 ? -LONG{position} : id;
    }

    void readItem(WORD position, Items& items) {
        namespace tag = query_tag;
        if (in_.nextIf(tag::groupItem)) {
            skipTexts({tag::heading, tag::folderGroup, tag::secondHeading});
        } else if (in_.nextIf(tag::otherItem)) {
            in_.nextIf(tag::heading);
        } else if (in_.nextTag() == tag::fieldItem || in_.nextTag() == tag::formulaItem) {
            const LegacyChunk& record = in_.next();
            LegacyQuery::Item item;
            item.heading = in_.optionalText(tag::heading);
            in_.nextIf(tag::secondHeading);
            if (record.tag == tag::formulaItem) {
                item.formula = in_.optionalText(tag::formulaText);
                items[keyOf(record, position)] = item;
            } else {
                item.field = record.dword(4);
                item.summary = record.word(8);
                item.isDistinct = record.word(10) != 0;
                items[static_cast<LONG>(record.dword(0))] = item;
            }
        }
        skipExtension(tag::afterItem);
    }

    // Reads the query's references to tables. Maps the number of each reference to its table's number, and to
    // the fields and formulas that the query selects from this table.
    std::map<DWORD, std::pair<DWORD, Items>> readReferences(WORD count) {
        std::map<DWORD, std::pair<DWORD, Items>> references;
        for (; count > 0; --count) {
            const LegacyChunk& record = in_.expect(query_tag::reference);
            skipTexts({0x5024, 0x5025});
            auto& [table, items] = references[record.dword(0)];
            table = record.dword(4);
            for (WORD position = 0; position < record.word(8); ++position) readItem(position, items);
            skipExtension(query_tag::afterItems);
        }
        return references;
    }

    std::map<LONG, LegacyQuery::Link> readLinks(WORD count) {
        constexpr WORD maxPairs = 10;
        std::map<LONG, LegacyQuery::Link> links;
        for (WORD position = 0; position < count; ++position) {
            const LegacyChunk& record = in_.expect(query_tag::link);
            in_.nextIf(query_tag::linkText);
            LegacyQuery::Link& link = links[keyOf(record, position)];
            if (record.bytes.size() >= 102) link.joinCode = record.word(100);
            for (std::size_t i = 0; i < std::min({record.word(92), record.word(94), maxPairs}); ++i)
                link.pairs.emplace_back(record.dword(12 + 4 * i), record.dword(52 + 4 * i));
        }
        return links;
    }

    void readDefinition(bool isMain) {
        namespace tag = query_tag;
        const LegacyChunk& record = in_.expect(tag::definition);
        skipTexts({tag::definitionName, tag::definitionText});
        for (auto& [number, reference] : readReferences(record.word(4))) {
            if (isMain && out_.tables.contains(reference.first)) out_.usedTables.push_back(reference.first);
            (isMain ? mainItems_ : otherItems_).merge(reference.second);
        }
        readLinks(record.word(12));
        skipExtension(tag::afterDefinition, 2);
    }

    std::optional<LegacyQuery::Item> findItem(DWORD number) const {
        for (const Items* items : {&mainItems_, &otherItems_}) {
            if (const auto found = items->find(static_cast<LONG>(number)); found != items->end())
                return found->second;
        }
        return {};
    }

    void readView() {
        namespace tag = query_tag;
        const LegacyChunk& record = in_.expect(tag::view);
        skipTexts({tag::definitionName, tag::definitionText});
        const CString kind = in_.optionalText(tag::viewKind);
        isDictionaryView_ = isSameEngineName(kind, u"LEXVIEW") || isSameEngineName(kind, u"LEXDICT");
        for (auto& [number, reference] : readReferences(record.word(4))) {
            for (const auto& [key, item] : reference.second) out_.results.push_back(item);
            mainItems_.merge(reference.second);
        }
        for (const auto& [key, link] : readLinks(record.word(12))) out_.links.push_back(link);

        std::map<DWORD, LegacyQuery::Sort> sorts;
        for (WORD left = record.word(14); left > 0; --left) {
            const LegacyChunk& sort = in_.expect(tag::sort);
            const std::optional<LegacyQuery::Item> item = findItem(sort.dword(4));
            if (!item) throw MissingChunk();
            sorts[sort.dword(0)] = {*item, sort.dword(8)};
        }
        for (const auto& [number, sort] : sorts) out_.sorts.push_back(sort);
        for (WORD left = record.word(16); left > 0; --left) {
            const LegacyChunk& stored = in_.expect(tag::condition);
            LegacyQuery::Condition& condition =
                out_.conditions.emplace_back(findItem(stored.dword(4)), stored.word(8));
            while (condition.values.size() < stored.word(14))
                condition.values.push_back(in_.expect(tag::conditionValue).text());
        }
        Items unwanted;
        for (WORD position = 0; position < record.word(18); ++position) readItem(position, unwanted);
        readViewTail();
    }

    void readViewTail() {
        namespace tag = query_tag;
        while (in_.nextTag() >= tag::firstSavedData && in_.nextTag() <= tag::lastSavedData) in_.next();
        out_.sqlText = in_.optionalText(tag::sqlText);
        if (const LegacyChunk* logon = in_.nextIf(tag::logon)) readLogon(*logon);
        skipTexts({0x503A, 0x503C, 0x503D});
        if (isDictionaryView_ && in_.nextIf(0x503E)) in_.next();
        if (in_.nextTag() == tag::reference) readReferences(1);
        skipExtension(tag::afterDefinition, 2);
        out_.columnNames = in_.optionalText(tag::columnNames);
    }

    void readColumns() {
        namespace tag = query_tag;
        const std::size_t start = in_.position;
        const bool isNext = in_.nextTag() == tag::columns;
        if (!in_.moveTo(tag::columns)) return;
        for (WORD left = in_.next().word(0); left > 0 && (isNext || in_.nextTag() == tag::column); --left) {
            const LegacyChunk& column = in_.expect(tag::column);
            out_.columns.push_back(
                legacyField(in_.optionalText(tag::columnName), column.word(0), column.word(6)));
        }
        if (!isNext) in_.position = start;
    }

    void readPrompt(const LegacyChunk& record) {
        constexpr std::size_t wholeSize = 1030, textSize = 256, valueAt = 518;
        if (record.bytes.size() > wholeSize) throw MissingChunk();
        QEParameter& prompt = out_.prompts.emplace_back();
        const WORD type = record.bytes.size() >= 6 ? record.word(4) : static_cast<WORD>(ValueType::string);
        static_cast<QEField&>(prompt) = legacyField(record.text(6, textSize), type, 0);
        prompt.description = record.text(262, textSize);
        prompt.allowsNull = false;
        if (record.word(0) == 0) return;
        BYTE stored[sizeof(double)] = {};
        std::ranges::copy(record.part(valueAt, sizeof stored), stored);
        const bool isText = plainType(prompt.type) == ValueType::string;
        prompt.defaultValue =
            isText ? QEValue::ofText(record.text(valueAt, textSize)) : toEngineValue(stored, prompt.type);
        if (prompt.defaultValue.moment.year < 1 || prompt.defaultValue.moment.year > 9999)
            prompt.defaultValue = {};
    }

    ChunkList in_;
    LegacyQuery out_;
    Items mainItems_;
    Items otherItems_;
    bool isExtended_ = false;
    bool isDictionaryView_ = false;
};

}  // namespace

bool isQueryFile(const ChunkList& chunks) {
    return ChunkList(chunks).moveTo(query_tag::view);
}

std::optional<LegacyQuery> readQueryFile(ChunkList chunks) {
    try {
        return QueryFileReader(std::move(chunks)).read();
    } catch (const MissingChunk&) {
        return {};
    }
}

}  // namespace varnock
