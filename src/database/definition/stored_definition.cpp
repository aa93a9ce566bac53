// Saves and loads a report's database: the query engine's session in a separate stream of the report's file,
// and a record in the report's own stream. Tables, links and columns are numbered by their positions in the
// session, from 0.
#include <numeric>

#include "database/definition/database_definition.h"
#include "database/engine/debug_files.h"
#include "database/engine/session_cache.h"
#include "database/legacy/query_tables.h"
#include "fields/manager/field_manager.h"
#include "foundation/errors/error_chain.h"
#include "foundation/records/chunk_file.h"
#include "foundation/records/record_fields.h"
#include "model/report/report_definition.h"
#include "platform/storage/whole_streams.h"

namespace varnock {

namespace {

constexpr TextView sessionStream = u"QESession";
constexpr TextView olderDescriptionStream = u"Database (TLV)";
constexpr RecordKind databaseRecord{.tag = 351, .width = LengthWidth::four};

// Saves or checks the numbers of the session's tables or links, which are always 0 to `count` - 1.
void objectNumbers(RecordFields& record, std::size_t count) {
    std::vector<DWORD> numbers(count);
    std::iota(numbers.begin(), numbers.end(), 0);
    // When saving, `stored` is written as it is. When loading, it's overwritten by what the record
    // contains, and the comparison below detects a record that doesn't fit the session: for 3
    // tables, it must be 0, 1, 2.
    std::vector<DWORD> stored = numbers;
    record.list16(stored, [&](DWORD& number) { record.int32(number); });
    record.check(stored == numbers);
}

ErrorNumber storeSession(const QESession& session, IStorage* storage) {
    QEEnginePtr engine;
    std::vector<BYTE> bytes;
    if (ErrorNumber error = getQueryEngine(engine)) return error;
    if (ErrorNumber error = reportQueryEngineError(engine->saveSession(session, bytes)))
        return setError(errors::sessionNotSaved, error);
    // A report without a storage can't be saved, because the session needs a stream of its own.
    if (!storage) return setError(errors::sessionNotSaved);
    const HRESULT written = writeElement(*storage, sessionStream, bytes);
    return failed(written) ? setError(errors::sessionNotSaved, hresultToErrorCode(written)) : errors::none;
}

}  // namespace

// Keeps the order of `tables_`, on which the stored numbers of tables and columns depend.
QESession DBDatabaseDefinition::session() const {
    QESession whole{{}, links.all()};
    for (const auto& table : tables_) whole.tables.push_back(table->table());
    return whole;
}

// Describes the record for saving and loading alike, so the order of these calls is the file
// format. The session is a parameter because `loadSession` runs this before its tables are
// inserted into `tables_`.
void DBDatabaseDefinition::fields(RecordFields& record, const QESession& session) {
    objectNumbers(record, session.tables.size());
    objectNumbers(record, session.links.size());
    record.whileBytesRemain();
    for (SQLQueryChangeRecord::Entry* clause :
         {&hostClauses.from, &hostClauses.where, &hostClauses.orderBy}) {
        record.int16(clause->changed);
        record.string(clause->text);
        record.string(clause->reserved);
    }
    record.string(storedText_);
    parameterSets.fields(record);
    record.int16(storedFlag_);
}

ErrorNumber DBDatabaseDefinition::save(TslvStream& stream) const {
    const QESession whole = session();
    // Can cast `const` away, because `fields` changes nothing when it saves.
    const auto describe = [&](RecordFields& record) {
        const_cast<DBDatabaseDefinition*>(this)->fields(record, whole);
    };
    // The session and the record must come from the same `whole`, since loading compares their
    // numbers. If the session can't be stored, no record is written.
    ErrorNumber error = storeSession(whole, document_.rootStorage());
    if (!error) error = saveRecord(stream, databaseRecord, describe);
    if (error) return setError(errors::databaseNotSaved, error);
    if (queryEngineDebugSwitches().session) writeSessionXml(whole);
    return errors::none;
}

ErrorNumber DBDatabaseDefinition::load(TslvStream& stream) {
    IStorage* const storage = document_.rootStorage();
    std::vector<BYTE> bytes;
    // Turns an exception from reading the storage into an error. Without a storage, `bytes` stays
    // empty and the method continues to the older format, which then fails.
    if (ErrorNumber error = guarded([&] {
            if (storage) bytes = readElement(*storage, sessionStream);
        }))
        return setError(errors::databaseNotLoaded, error);
    if (!bytes.empty()) {
        const ErrorNumber error = loadSession(stream, bytes);
        // Adds `databaseNotLoaded` around other errors, but not around itself, so that it doesn't
        // appear twice in a row.
        return error && error != errors::databaseNotLoaded ? setError(errors::databaseNotLoaded, error)
                                                           : error;
    }
    ChunkFilePtr older;
    if (!storage || openChunkFile(*storage, olderDescriptionStream, older))
        return setError(errors::databaseNotLoaded, setError(errors::sessionNotLoaded));
    return loadFromChunkFile(*older, report().databaseSettings);
}

// Doesn't connect to the database, because a report with saved data doesn't need it.
ErrorNumber DBDatabaseDefinition::loadSession(TslvStream& stream, std::span<const BYTE> bytes) {
    QEEnginePtr engine;
    QESession loaded;
    if (ErrorNumber error = getQueryEngine(engine)) return error;
    if (ErrorNumber error = reportQueryEngineError(engine->loadSession(bytes, loaded))) return error;
    // The engine's session has to be loaded first, because the record's numbers are checked
    // against its tables and links.
    if (ErrorNumber error =
            loadRecord(stream, databaseRecord, [&](RecordFields& record) { fields(record, loaded); }))
        return error;
    for (const QETablePtr& table : loaded.tables) {
        // Refreshes a table before inserting it, so a table that fails isn't added to the report.
        if (ErrorNumber error = refreshQueryTable(*table, *this)) return error;
        insertTable(table);
    }
    links = TableLinks(std::move(loaded.links));
    return errors::none;
}

// A separate step because `parameterSets` looks up its fields in the field manager, which must
// have them by then. Without a manager there is nothing to find.
ErrorNumber DBDatabaseDefinition::finishLoading() {
    return fieldManager() ? parameterSets.findFields(*fieldManager()) : errors::none;
}

// Numbers columns across all tables, in the order of `tables_`. If the first table has 5 columns,
// the third column of the second has the number 5 + 2 = 7. Adding a column to a table shifts the
// numbers of the tables after it, so don't keep a number across such changes.
ErrorNumber DBDatabaseDefinition::getColumnNumber(const DatabaseColumn& column, DWORD& number) {
    number = 0;
    for (const auto& table : tables_) {
        const std::vector<QEField>& all = table->table()->fields;
        const QEField* found = table->getAlias() == column.tableName()
                                   ? table->table()->findField(column.columnName())
                                   : nullptr;
        // A table without the column adds its whole size. In the table that has it, the distance
        // from the first field is added and the search ends.
        number += static_cast<DWORD>(found ? found - all.data() : std::ssize(all));
        if (found) return errors::none;
    }
    return setError(errors::databaseNotSaved,
                    setError(errors::databaseFieldNotFound, errors::none, column.qualifiedName()));
}

// Reverses `getColumnNumber` and must go through the tables in the same order: 7 isn't below the
// first table's 5, so 7 - 5 = 2 selects the third column of the second table.
ErrorNumber DBDatabaseDefinition::getColumnByNumber(DWORD number, DatabaseColumnPtr& column) {
    for (const auto& table : tables_) {
        const std::vector<QEField>& all = table->table()->fields;
        if (number < all.size()) {
            column = new CZComObjectRef({table->table(), all[number]}, this);
            return errors::none;
        }
        number -= static_cast<DWORD>(all.size());
    }
    // The number is beyond the last column, so the record doesn't fit the tables.
    return setError(errors::databaseNotLoaded);
}

}  // namespace varnock
