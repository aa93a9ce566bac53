/*
 * Turns the contents of a query file into a command table for a report. `makeQueryTable` first
 * gets SQL text, either straight from the file or written by the query engine from the `QEQuery`
 * that `QueryMaker` builds out of the file's numbered parts. It then sets up a connection, creates
 * the command on it and fills in the fields and parameters. `convertQueryFile` puts checks of the
 * path in front of this, and `refreshQueryTable` repeats the conversion but takes over only the
 * command text and the parameters. A broken reference travels as an `IncompleteQuery` exception as
 * far as `commandOf`, which turns it into an error number.
 */
#include "database/legacy/query_tables.h"

#include "database/connections/property_collection.h"
#include "database/engine/code_maps.h"
#include "database/engine/engine_errors.h"
#include "database/engine/session_cache.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/named_files.h"
#include "foundation/records/chunk_file.h"
#include "foundation/text/number_text.h"
#include "foundation/text/text_compare.h"
#include "rows/selection/field_range_set.h"

namespace varnock {

namespace {

constexpr TextView queryTableName = u"Query";

// Thrown if a part of the query refers to something that the file lacks, or uses an unknown code.
struct IncompleteQuery {};

// The result refers into `parts`, so the map must outlive it.
template <class Map>
const auto& partOfQuery(const Map& parts, DWORD number) {
    const auto found = parts.find(number);
    if (found == parts.end()) throw IncompleteQuery();
    return found->second;
}

std::vector<QEField> describedColumns(const LegacyQuery& old) {
    // The first element isn't a column of the result. The check for an empty list keeps the start
    // from passing the end.
    std::vector<QEField> columns(old.columns.begin() + (old.columns.empty() ? 0 : 1), old.columns.end());
    TextView names = old.columnNames;
    for (QEField& column : columns) {
        const TextView name = names.substr(0, names.find_first_of(u"\r\n"));
        // Names are matched to columns by position, and an empty line or the end of the text stops
        // this. With three columns and the names "A" and "B", the third column keeps the name it
        // had.
        if (name.empty()) break;
        column.name = name;
        names.remove_prefix(name.size());
        names.remove_prefix(newlineLength(names));
    }
    return columns;
}

class QueryMaker {
public:
    // Makes each table once, so that all columns of a table point to the same `QETable`. The
    // schema is taken only if the location ends with the table's own name: the parts "db", "dbo",
    // "Orders" give the table "Orders" the schema "dbo".
    explicit QueryMaker(const LegacyQuery& old) : old_(old) {
        for (const auto& [number, table] : old.tables) {
            const QETablePtr made = tables_[number] = new QETable;
            made->name = table.name;
            made->alias = table.alias;
            const std::vector<CString> parts = partsOfLocation(table.location);
            if (parts.size() > 1 && isSameEngineName(parts.back(), table.name))
                made->schema = parts[parts.size() - 2];
        }
    }

    // Returns the query, and adds a column to `columns` for each of its fields.
    QEQuery make(std::vector<QEField>& columns) const {
        constexpr DWORD unsorted = 2;
        QEQuery query;
        for (const DWORD number : old_.usedTables) query.tables.push_back(partOfQuery(tables_, number));
        for (const LegacyQuery::Link& old : old_.links) {
            // Each pair becomes a link of its own with the same join code. An index stands for its
            // first field, so a pair whose index has no fields ends in `IncompleteQuery`.
            for (const auto& [field, index] : old.pairs)
                legacyJoinToLinkOperator(
                    old.joinCode,
                    query.links.emplace_back(column(field), column(partOfQuery(old_.indexes, index))));
        }
        // Fields and columns grow in step. `commandOf` relies on this when it passes the columns'
        // names along with the query.
        for (const LegacyQuery::Item& item : old_.results) {
            query.fields.push_back(operand(item));
            query.fields.back().summary = summaryOf(item);
            addColumn(query.fields.back(), columns);
        }
        for (const LegacyQuery::Sort& sort : old_.sorts) {
            // Direction 0 gives false and 1 gives true, while 2 drops the entry before its item is
            // looked up, so a broken reference there does no harm.
            if (sort.direction != unsorted) query.sorts.push_back({operand(sort.item), sort.direction != 0});
        }
        for (const LegacyQuery::Condition& condition : old_.conditions)
            addCondition(condition, query.selection);
        return query;
    }

private:
    QEColumn column(DWORD number) const {
        const LegacyQuery::Field& field = partOfQuery(old_.fields, number);
        return {partOfQuery(tables_, field.table), field.shape};
    }

    QEOperand operand(const LegacyQuery::Item& item) const {
        QEOperand made;
        if (item.field) {
            made.column = column(*item.field);
        } else {
            if (item.formula.empty()) throw IncompleteQuery();
            // The file gives a formula no type of its own, so the type comes from the column of
            // the last run with the same heading. Without one, the formula counts as a string.
            const auto described = std::ranges::find(old_.columns, item.heading, &QEField::name);
            const QEField result = described != old_.columns.end()
                                       ? *described
                                       : legacyField(item.heading, static_cast<WORD>(ValueType::string), 0);
            made.expression.reset(new QEExpression{item.heading, item.formula, {}, {}, result});
        }
        // Must follow both branches, because `field()` needs the column or the expression to be
        // set.
        made.type = made.field().type;
        made.length = made.field().length;
        return made;
    }

    static QESummary summaryOf(const LegacyQuery::Item& item) {
        // Files use the same numbers as `QESummary`, but only up to `count`.
        if (item.summary > static_cast<WORD>(QESummary::count)) throw IncompleteQuery();
        const auto summary = static_cast<QESummary>(item.summary);
        // `isDistinct` matters only for a count and is ignored for other summaries.
        return summary == QESummary::count && item.isDistinct ? QESummary::distinctCount : summary;
    }

    static void addColumn(const QEOperand& operand, std::vector<QEField>& columns) {
        QEField column = operand.picksValue()
                             ? operand.field()
                             : legacyField(operand.field().name, static_cast<WORD>(ValueType::number), 0);
        // Columns need names that are unique and not empty. Three fields called "Total" become
        // "Total", "Total_" and "Total__", and a field without a name becomes "_".
        while (column.name.empty() || std::ranges::any_of(columns, [&](const QEField& other) {
                   return isSameEngineName(other.name, column.name);
               }))
            column.name += u'_';
        columns.push_back(std::move(column));
    }

    // Leaves a value that isn't a number as text. The database converts the text, and "{?Name}" in it marks a
    // parameter.
    static QEBound boundOf(const CString& text, bool takesNumbers) {
        bool isNumber = false;
        const double number = takesNumbers ? parseNumberWithDot(text, isNumber) : 0;
        return {isNumber ? QEValue::ofReal(number) : QEValue::ofText(text), {}};
    }

    void addCondition(const LegacyQuery::Condition& old, QEFilter& all) const {
        using enum ConditionKind;
        // The position is the file's comparison code: 1 is `equal`, 7 is `inRange`, 17 is
        // `unrestricted`. Codes 11 and 12 have no counterpart and are refused, as are codes from
        // 18 on.
        constexpr std::optional<ConditionKind> kinds[] = {
            none,        equal,      notEqual,      less,     greaterOrEqual, greater,
            lessOrEqual, inRange,    notInRange,    inValues, notInValues,    {},
            {},          startsWith, notStartsWith, like,     notLike,        unrestricted};
        // The size is tested first, because it guards the two uses of the code as a position. A
        // missing item is refused even for the kinds that add no condition.
        if (old.comparison >= std::size(kinds) || !kinds[old.comparison] || !old.item)
            throw IncompleteQuery();
        const ConditionKind kind = *kinds[old.comparison];
        if (kind == none || kind == unrestricted) return;
        const bool isRange = kind == inRange || kind == notInRange;
        // Guarantees the two values that a range reads below.
        if (old.values.size() < (isRange ? 2 : 1)) throw IncompleteQuery();

        QEFilter& filter = all.parts.emplace_back();
        filter.kind = QEFilter::Kind::condition;
        QECondition& condition = filter.condition;
        condition.operand = operand(*old.item);
        condition.comparison = conditionOperatorToQueryEngine(kind);
        // Depends on the order of the enumerators: kinds from `like` on keep their values as text,
        // even for a numeric operand. For an earlier kind, "10" becomes the number 10 if the
        // operand is numeric.
        const bool takesNumbers = kind < like && isNumericType(condition.operand.type);
        for (const CString& value : old.values) condition.values.push_back(boundOf(value, takesNumbers));
        if (isRange) {
            // A range keeps its bounds in `ranges` instead of `values`: the values 1 and 5 become
            // one range from 1 to 5, and further values are dropped.
            condition.ranges.push_back({condition.values[0], condition.values[1]});
            condition.values.clear();
        }
    }

    const LegacyQuery& old_;
    std::map<DWORD, QETablePtr> tables_;
};

// SQL text in the file takes precedence over the described query. If this fails, `columns` may be
// partly filled.
ErrorNumber commandOf(const LegacyQuery& old, CString& text, std::vector<QEField>& columns) {
    if (!old.sqlText.empty()) {
        text = old.sqlText;
        columns = describedColumns(old);
        return errors::none;
    }
    QEQuery query;
    try {
        query = QueryMaker(old).make(columns);
    } catch (const IncompleteQuery&) {
        return setError(errors::notSupported);
    }
    std::vector<CString> names;
    for (const QEField& column : columns) names.push_back(column.name);
    // Comes after the names are collected, so that the engine gets names only for fields that the
    // query really has.
    if (columns.empty()) columns = describedColumns(old);
    QEEnginePtr engine;
    if (ErrorNumber error = getQueryEngine(engine)) return error;
    return reportQueryEngineError(engine->writeCommand(query, names, text));
}

}  // namespace

std::optional<ChunkList> readChunksOfFile(const CString& path) {
    constexpr DWORD readingDenyingWriters = 32;
    ChunkFilePtr file;
    if (createChunkFile(path, readingDenyingWriters, file)) return {};
    return ChunkList(*file);
}

ErrorNumber makeQueryTable(const ChunkList& chunks, const CString& path, const DBDatabaseDefinition& database,
                           QETablePtr& table) {
    const std::optional<LegacyQuery> old = readQueryFile(chunks);
    if (!old) return setError(errors::notSupported);
    CString text;
    std::vector<QEField> columns;
    if (ErrorNumber error = commandOf(*old, text, columns)) return error;

    QEObjectRef connection;
    if (ErrorNumber error = QEObjectRef::create(&database, connection)) return error;
    old->connection.setUp(connection);
    // Must come before `setDllName`, which replaces the database's own driver with the one for
    // query files.
    connection.setProperty(property_name::databaseDriver, connection.getDllName());
    connection.setProperty(property_name::queryFile, path);
    // If this were true, `refreshQueryTable` would leave the table as it is and not read the file
    // again.
    setCollectionProperty(*connection.getProperties(), property_name::useSavedProperties, Variant(false));
    connection.setDllName(queryFileDriver);
    markPropertiesAsFromFile(connection);

    if (ErrorNumber error =
            reportQueryEngineError(connection.connection()->createCommand(queryTableName, text, table)))
        return error;
    table->fields = std::move(columns);
    // The file's prompts come first and win over parameters that the new command already has. With
    // the prompt "A" and a command that has "A" and "B", the table ends up with "A" as the file
    // describes it and "B" as undeclared. The loop runs over a separate list because the table's
    // own list grows meanwhile.
    const std::vector<QEParameter> named = std::exchange(table->parameters, old->prompts);
    for (QEParameter parameter : named) {
        parameter.kind = QEParameterKind::undeclared;
        if (!table->findParameter(parameter.name)) table->parameters.push_back(parameter);
    }
    return errors::none;
}

ErrorNumber convertQueryFile(const CString& path, const DBDatabaseDefinition& database, QETablePtr& table) {
    if (!fileExists(path)) return setError(errors::fileNotFound);
    // The checks run from the path to the contents, each with its own error: a missing file,
    // another extension, a file that can't be opened and, from `makeQueryTable`, contents that
    // can't be used.
    if (!endsWith(path, u".qry", false) && !endsWith(path, u".tmp", false))
        return setError(errors::notImplemented);
    const std::optional<ChunkList> chunks = readChunksOfFile(path);
    return chunks ? makeQueryTable(*chunks, path, database, table) : setError(errors::accessDenied);
}

bool isQueryFileTable(const QETable& table) {
    return isSameEngineName(table.connection->driverName(), queryFileDriver);
}

ErrorNumber refreshQueryTable(QETable& table, const DBDatabaseDefinition& database) {
    if (!isQueryFileTable(table)) return errors::none;
    const QEPropertySet& properties = table.connection->properties();
    const QEProperty* useSaved = properties.find(property_name::useSavedProperties);
    const CString path = properties.text(property_name::queryFile);
    // Only a property that is really a true boolean keeps the saved state. If it is absent or of
    // another type, the file is read.
    if ((useSaved && useSaved->value().vt == VT_BOOL && useSaved->value().boolean) || path.empty() ||
        !fileExists(path))
        return errors::none;
    // Converts into a separate table, so that an error leaves the given one unchanged.
    QETablePtr present;
    if (ErrorNumber error = convertQueryFile(path, database, present)) return error;
    // Keeps the fields, because the report's records depend on them. The next verification updates them.
    table.commandText = present->commandText;
    table.parameters = present->parameters;
    return errors::none;
}

}  // namespace varnock
