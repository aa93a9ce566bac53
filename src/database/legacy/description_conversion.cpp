// Converts an older description to connections, tables and links of the query engine.
#include <map>
#include <set>

#include "database/definition/database_definition.h"
#include "database/legacy/older_description.h"
#include "database/legacy/query_tables.h"
#include "database/queries/link_plan.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/memory_files.h"
#include "foundation/files/named_files.h"
#include "foundation/files/path_text.h"
#include "foundation/records/imploded_chunks.h"
#include "foundation/text/text_compare.h"
#include "model/report/database_settings.h"
#include "model/settings/database_options.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

void takeOverLegacyReportOptions(const LegacyDescription& description, ReportDatabaseSettings& settings) {
    const DatabaseOptionSettings& defaults = getDatabaseOptions();
    const auto option = [&](std::size_t at, WORD otherwise) {
        return at + 2 <= description.options.bytes.size() ? description.options.word(at) : otherwise;
    };
    settings.useIndexForSpeed = option(0, defaults.indexSpeed);
    settings.convertDateTimeType =
        static_cast<std::int16_t>(option(6, defaults.server.convertDateTimeOption));
    settings.convertNullFieldToDefault = option(8, defaults.convertDatabaseNullToDefault);
    settings.reserved[0] = option(12, 0);
    settings.caseSensitiveSQLData = option(24, defaults.caseSensitiveSQLData);
    settings.reserved[1] = option(60, 0);
    settings.reserved[2] = option(88, 1);
    settings.enableAsyncQuery = option(102, defaults.doAsyncQuery);
    settings.enableSelectDistinctRecords = option(108, false);
    settings.browseDistinctValues = option(110, defaults.browseDistinct);
    settings.verifyOnEveryPrint = description.verifyOnEveryPrint;
    settings.converted = true;
}

bool isBtrieveTable(const LegacyTable& table) {
    return table.btrieveServer && isSameEngineName(table.driverFile, u"PQBBTRV.DLL");
}

// Gives the tables of each server a common connection, which names all their folders.
void assignBtrieveConnections(LegacyDescription& description) {
    std::map<CString, std::set<CString>> foldersByServer;
    for (const LegacyTable& table : description.tables) {
        if (isBtrieveTable(table)) foldersByServer[*table.btrieveServer].insert(table.folder);
    }
    for (const auto& [server, folders] : foldersByServer) {
        CString joined;
        for (const CString& folder : folders) joined += folder + u";";
        for (LegacyTable& table : description.tables) {
            if (isBtrieveTable(table) && isSameEngineName(*table.btrieveServer, server))
                table.connection = findOrAddLegacyConnection(
                    description.connections, {table.driverFile, table.driverFile, server, joined, {}, {}});
        }
    }
}

// Sets the table's name and schema from "database.owner.table", "`path`.`table`" or "owner.Proc(name;1)".
// Leaves the name of a file whole.
void nameTableByLocation(CString location, const CString& serverType, QETable& table) {
    if (const LONG call = location.find(u"Proc("); call >= 0) {
        location.erase(call, 5);
        if (const LONG end = location.find(u')', call + 1); end >= 0) location.erase(end);
    }
    if (location.view().ends_with(u'`')) {
        const CString inner = location.left(location.length() - 1);
        table.name = inner.mid(inner.findLast(u'`') + 1);
        return;
    }
    const std::vector<CString> parts = partsOfLocation(location);
    const auto isAmong = [](const CString& text, std::initializer_list<TextView> all) {
        return std::ranges::any_of(all, [&](TextView one) { return isSameEngineName(text, one); });
    };
    const bool staysWhole =
        parts.size() == 1 || isAmong(parts.back(), {u"csv", u"txt", u"xls", u"dbf", u"db"}) ||
        isAmong(serverType, {u"Local File System", u"Exchange Folders/Address Book", u"Outlook"});
    table.name = !staysWhole ? parts.back() : parts.size() == 1 ? parts.front() : location;
    if (table.kind == QETableKind::procedure)
        table.name = CString(table.name.view().substr(0, table.name.view().rfind(u';')));
    if (!staysWhole) table.schema = parts[parts.size() - 2];
}

// Returns the copy of the query file that the description contains, because the file itself may be missing.
std::optional<ChunkList> extractSavedQueryFile(CZChunkFile& description) {
    constexpr WORD savedCopyTag = 0x2038;
    DWORD position = 0;
    CZMemoryFile copy(1 << 16);
    if (description.seek(CZChunkFile::Origin::begin, 0, position) || description.findChunk(savedCopyTag) ||
        !decompressImplodedData(description, savedCopyTag, copy)) {
        return {};
    }
    return ChunkList(copy.detach());
}

}  // namespace

class LegacyConversion {
public:
    LegacyConversion(DBDatabaseDefinition& database, LegacyDescription& description)
        : database_(database), old_(description) {}

    ErrorNumber convertTables() {
        // Rejects damaged descriptions, because the time to sort links grows quickly with their number. No
        // valid description comes near this limit.
        constexpr std::size_t maxTablesOrLinks = 500;
        std::size_t pairs = 0;
        for (const LegacyTableLink& link : old_.links)
            pairs += std::max<std::size_t>(link.fromFields.size(), 1);
        if (std::max(old_.tables.size(), pairs) > maxTablesOrLinks) return setError(errors::invalidRecord);
        assignBtrieveConnections(old_);
        ErrorNumber last;
        // Leaves out tables that fail. Only a failure of the last one is reported.
        for (LegacyTable& table : old_.tables) last = convertTable(table);
        if (last) return last;
        for (const LegacyTableLink& link : old_.links) convertLink(link);
        database_.hostClauses = old_.clauses;
        std::vector<QELink> plan;
        if (ErrorNumber error = buildTableLinkPlan(links_, {}, plan)) return error;
        database_.links = TableLinks(std::move(plan));
        return errors::none;
    }

    ErrorNumber convertSourceFile(CZChunkFile& description) {
        const CString& path = *old_.sourcePath;
        std::optional<ChunkList> chunks;
        const auto hasEnding = [&](TextView ending) { return endsWith(path, ending, false); };
        if (!hasEnding(u".dct") && !hasEnding(u".dc5") && !hasEnding(u".lxv")) {
            chunks = fileExists(path) ? readChunksOfFile(path) : extractSavedQueryFile(description);
            if (!chunks) return setError(errors::fileNotFound);
        }
        if (!chunks || !(hasEnding(u".qry") || isQueryFile(*chunks))) {
            return setError(errors::dataObjectNotOpened,
                            setError(errors::engineError, errors::none,
                                     u"The report is built on the dictionary \"" + path +
                                         u"\", for which there is no driver here."));
        }
        QETablePtr table;
        if (ErrorNumber error = makeQueryTable(*chunks, path, database_, table)) return error;
        database_.queryFileReport_ = true;
        database_.insertTable(table);
        return errors::none;
    }

private:
    ErrorNumber convertTable(LegacyTable& old) {
        bool isFileNamed = !old.connection && !old.btrieveServer && old.serverName.empty();
        if (!old.connection) {
            const CString server =
                isFileNamed ? old.folder + old.location : old.btrieveServer.value_or(old.serverName);
            old.connection = findOrAddLegacyConnection(
                old_.connections, {old.driverFile, old.driverFile, server, {}, old.userId, {}});
        }
        const LegacyConnection& oldConnection = old_.connections[*old.connection];
        QEObjectRef& connection = connections_[*old.connection];
        if (!connection.connection()) {
            if (ErrorNumber error = QEObjectRef::create(&database_, connection)) return error;
            oldConnection.setUp(connection);
        }
        if (old.name == u"rdo" && connection.getDllName() == u"qvdb_ado.dll")
            connection.setDllName(u"qvdb_odbc.dll");
        isFileNamed |= oldConnection.serverType == u"Active Data (Field Definitions Only)";

        const QETablePtr table(new QETable);
        table->connection = connection.connection();
        const CString& query = old.queryText;
        if (query.view().starts_with(u"(C)") || startsWith(query, u"select ", ignoreCase)) {
            table->kind = QETableKind::command;
            table->commandText = query.view().starts_with(u"(C)") ? query.mid(3) : query;
        } else if (!query.empty()) {
            old.name = old.location = query.view().starts_with(u"(O)") ? query.mid(3) : query;
        } else if (old.isProcedure) {
            table->kind = QETableKind::procedure;
        }
        if (isFileNamed || isBtrieveTable(old)) {
            table->name = isFileNamed ? CString(splitPath(old.location).name) : old.name;
        } else {
            nameTableByLocation(old.location, oldConnection.serverType, *table);
        }
        table->alias = !old.alias.empty() ? old.alias : !old.name.empty() ? old.name : table->name;
        if (table->alias.empty()) return setError(errors::notSupported);
        table->dataFile = old.location;
        table->fields = old.fields;
        table->parameters = old.parameters;
        for (QEParameter& parameter : table->parameters) {
            ValueCopy value;
            if (!QEInterfaceHolder(table, parameter).getDefaultValue(value) && old_.hasParameterValues)
                database_.legacyParameterValues_[parameter.name] = value;
            parameter.defaultValue = {};
        }
        database_.insertTable(table);
        return errors::none;
    }

    const LegacyTable* findOldTable(const CString& alias) const {
        const auto found = std::ranges::find(old_.tables, alias, &LegacyTable::alias);
        return found == old_.tables.end() ? nullptr : &*found;
    }

    // Returns `stated` or, if older programs looked up the second table row by row instead of joining it, an
    // outer join. They joined only tables on the same server.
    QEJoinType joinTypeOf(const LegacyTableLink& old, QEJoinType stated, const LegacyConnection& from,
                          const LegacyConnection& to) {
        const bool isFromFile = startsWithAnyOf(from.serverType, {u"p7b", u"pqb", u"p7ir", u"pqir"});
        const bool isFromServer = startsWithAnyOf(from.driverFile, {u"p7", u"pq"}) &&
                                  startsWithAnyOf(from.driverFile.mid(2),
                                                  {u"sdb2", u"sifmx", u"ssql", u"ssyb10", u"sora7", u"sodbc",
                                                   u"soledb", u"sbaan", u"sbnirt", u"smscrm", u"srfc"});
        const bool wasLookedUp = isFromFile || !isFromServer || from.serverType != to.serverType ||
                                 from.serverName != to.serverName;
        QEJoinType type =
            wasLookedUp && !getDatabaseOptions().dontChangeJoinType ? QEJoinType::leftOuter : stated;

        constexpr QEJoinType lookups[] = {QEJoinType::lookupParallel, QEJoinType::lookupProduct,
                                          QEJoinType::lookupSeries};
        if (!isFromFile || old.lookupKind >= std::size(lookups)) return type;
        for (QELink& other : links_) {
            if (other.from.table->alias == old.fromAlias && other.to.table->alias != old.toAlias)
                type = other.joinType = lookups[old.lookupKind];
        }
        return type;
    }

    // Returns the field at position `number` of the index or, if it has fewer fields, its first one. Returns
    // null if the description doesn't list the index.
    static const QEField* fieldOfIndex(const LegacyTable& table, WORD index, std::size_t number) {
        if (index >= table.indexes.size()) return nullptr;
        const std::vector<WORD>& places = table.indexes[index];
        const WORD position = places.empty() ? index : places[number < places.size() ? number : 0];
        return position < table.fields.size() ? &table.fields[position] : nullptr;
    }

    // Adds a link for each pair of fields. If a field isn't listed, keeps the link, so that runs fail until
    // the field is there: without the link, each record would be combined with all of the other table.
    void convertLink(const LegacyTableLink& old) {
        const LegacyTable* oldFrom = findOldTable(old.fromAlias);
        const LegacyTable* oldTo = findOldTable(old.toAlias);
        const QETableRef* from = database_.findTableByAlias(old.fromAlias);
        const QETableRef* to = database_.findTableByAlias(old.toAlias);
        if (!oldFrom || !oldTo || !from || !to || from == to) return;
        QELink link;
        legacyJoinToLinkOperator(old.joinCode, link);
        link.joinType = joinTypeOf(old, link.joinType, old_.connections[*oldFrom->connection],
                                   old_.connections[*oldTo->connection]);
        for (std::size_t i = 0; i < old.fromFields.size(); ++i) {
            const CString name = trimmed(old.fromFields[i]);
            const QEField* source = from->table()->findField(name);
            const WORD index = old.indexes[std::min(i, old.indexes.size() - 1)];
            const QEField* target = fieldOfIndex(*oldTo, index, i);
            const ValueType type = source ? source->type : target ? target->type : ValueType::number;
            const auto unlisted = [&](const CString& called) { return QEField{called, {}, type, 0, {}}; };
            link.from = {from->table(), source ? *source : unlisted(name)};
            link.to = {to->table(), target ? *target : unlisted(u"index " + fromUtf8(std::to_string(index)))};
            links_.push_back(link);
        }
    }

    DBDatabaseDefinition& database_;
    LegacyDescription& old_;
    // The new connections, by the index of their `LegacyConnection` in the description.
    std::map<std::size_t, QEObjectRef> connections_;
    std::vector<QELink> links_;
};

ErrorNumber DBDatabaseDefinition::loadFromChunkFile(CZChunkFile& file, ReportDatabaseSettings& settings) {
    ChunkList chunks(file);
    LegacyDescription description;
    ErrorNumber error = readLegacyDescription(chunks, description);
    if (!error) {
        fromOlderDescription_ = true;
        takeOverLegacyReportOptions(description, settings);
        LegacyConversion conversion(*this, description);
        error = description.sourcePath ? conversion.convertSourceFile(file) : conversion.convertTables();
    }
    return error ? setError(errors::databaseNotLoaded, error) : errors::none;
}

}  // namespace varnock
