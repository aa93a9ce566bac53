#include "query_engine/rows/query_plan.h"

#include "query_engine/connections/connection.h"
#include "query_engine/drivers/sqlite_link.h"
#include "query_engine/failure.h"
#include "query_engine/values.h"

namespace varnock::engine {

namespace {

QEField resultColumnOf(const QEOperand& operand) {
    if (!operand.picksValue()) return fieldOfType(ValueType::number);
    QEField column = operand.field();
    column.type = operand.type;
    column.length = operand.length;
    return column;
}

// An expression of the query, and the column that has its values in the temporary store.
struct Computed {
    std::shared_ptr<const QEExpression> expression;
    QEField column;

    // Returns the table that the expression names, or null if it names none.
    QETablePtr table() const {
        return expression->tables.empty() ? QETablePtr() : expression->tables.front();
    }
};

std::vector<Computed> computedValues(const QEQuery& query) {
    std::vector<Computed> values;
    forEachOperand(query, [&](const QEOperand& operand) {
        const auto isSame = [&](const Computed& one) {
            return one.expression->text == operand.expression->text;
        };
        if (!operand.expression || std::ranges::any_of(values, isSame)) return;
        values.push_back({operand.expression, operand.expression->result});
        values.back().column.name = u"{%" + integerText(std::ssize(values)) + u"}";
    });
    return values;
}

// Returns the fields of the table that the query names, or all fields if a host's own clauses may name any.
std::vector<QEField> neededFields(const QEQuery& query, const QETablePtr& table) {
    std::vector<QEField> needed;
    const bool needsAll = query.hostClauses.from || query.hostClauses.where || query.hostClauses.orderBy;
    const auto add = [&](const QEColumn& column) {
        if (column.table == table &&
            std::ranges::find(needed, column.field.name, &QEField::name) == needed.end())
            needed.push_back(column.field);
    };
    forEachOperand(query, [&](const QEOperand& operand) { add(operand.column); });
    for (const QELink& link : query.links) {
        add(link.from);
        add(link.to);
    }
    if (needsAll) return table->fields;
    // Reads at least one field, because the table's rows count even if none of its values is used.
    if (needed.empty() && !table->fields.empty()) needed.push_back(table->fields.front());
    return needed;
}

// Returns the request that reads a table's rows for the temporary store. Without a table, it reads a single
// row with the expressions that name no table.
Request requestForCopy(const QEQuery& query, const QETablePtr& table, const std::vector<Computed>& computed,
                       const SqlWriter& writer) {
    Request request;
    if (table) request.columns = neededFields(query, table);
    request.byName = table && writer.standsAlone(*table);
    QEQuery part;
    part.arguments = query.arguments;
    for (const QEField& field : request.columns)
        part.fields.push_back({{table, field}, nullptr, QESummary::none, field.type, field.length});
    for (const Computed& one : computed) {
        if (one.table() != table) continue;
        request.columns.push_back(one.column);
        part.fields.push_back({{}, one.expression, QESummary::none, one.column.type, one.column.length});
    }
    request.statement = request.byName ? writer.source(*table, query.arguments) : writer.select(part);
    return request;
}

// Returns SQL for the column's value in a join. If the join finds no row of the table, the value comes from
// `missingRow`, a copy of the table with a single row of nulls.
Sql valueInJoin(const SqlWriter& joining, const QEColumn& column, const CString& missingRow) {
    const Dialect& dialect = *sqliteDialect();
    return u"CASE WHEN " + dialect.quoted(column.table->alias) + u"." +
           dialect.quoted(TemporaryStore::rowNumberColumn) + u" IS NULL THEN (SELECT " +
           dialect.quoted(column.field.name) + u" FROM " + dialect.quoted(missingRow) + u") ELSE " +
           joining.column(column) + u" END";
}

bool joinsDayWithMoment(const QELink& link) {
    return std::minmax({link.from.field.type, link.to.field.type}) ==
           std::pair(ValueType::date, ValueType::dateTime);
}

// Stores linked dates as date-times if the query links dates with date-times, because the store compares both
// as texts.
void addTimesToLinkedDates(std::vector<QEField>& columns, const QEQuery& query, const QETablePtr& table) {
    if (std::ranges::none_of(query.links, joinsDayWithMoment)) return;
    for (QEField& column : columns) {
        const auto isLinked = [&](const QELink& link) {
            const QEColumn own{table, column};
            return own.isSame(link.from) || own.isSame(link.to);
        };
        if (column.type == ValueType::date && std::ranges::any_of(query.links, isLinked))
            column.type = ValueType::dateTime;
    }
}

void setSelect(Request& request, const QEQuery& query, SelectStatement statement) {
    request.conditionsEnd = statement.conditionsEnd;
    request.selectsAsReport = statement.selectsAsReport;
    if (statement.conditionsEnd != 0 && !statement.nestsJoins && query.textRules)
        request.lookups = lookupsOf(query);
    request.statement = std::move(statement);
}

bool ignoresCase(Link& database, const SqlWriter& writer, const QEQuery& query, const QEColumn& end) {
    return plainType(end.field.type) == ValueType::string &&
           database.ignoresCase(writer.describe(end, query.arguments), end.field.name);
}

// Makes a join in `query.links` ignore letter case if the databases of both joined columns do. `links` has
// the connection to the database of each table.
void joinTextsAsServersDo(SqlWriter& joining, const QEQuery& query, const std::vector<QETablePtr>& tables,
                          const std::vector<LinkPtr>& links, ValueForm form) {
    const auto endIgnoresCase = [&](const QEColumn& end) {
        Link& database =
            *links[static_cast<std::size_t>(std::ranges::find(tables, end.table) - tables.begin())];
        const std::shared_ptr<const Dialect> dialect = database.dialect();
        return ignoresCase(database, SqlWriter(*dialect, form), query, end);
    };
    for (const QELink& link : query.links) {
        if (link.comparison != QELinkOperator::equal || !query.textRules) continue;
        // Ignores the case of UUIDs, because some programs write them in capitals.
        const bool hasUuid = link.from.field.nativeType == u"uuid" || link.to.field.nativeType == u"uuid";
        if (hasUuid || (endIgnoresCase(link.from) && endIgnoresCase(link.to)))
            joining.compareBy(link, u"report_order_nocase");
    }
}

void chooseComparisons(SqlWriter& writer, Link& database, const QEQuery& query) {
    for (const QELink& link : query.links) {
        if (writer.standsAlone(*link.from.table) || writer.standsAlone(*link.to.table)) continue;
        if (CString collation = database.collationFor(link); !collation.empty())
            writer.compareBy(link, std::move(collation));
        // Doesn't convert columns whose type ignores case, because they would then be compared with case.
        const bool haveOwnOrder = writer.convertsEndsOf(link) &&
                                  ignoresCase(database, writer, query, link.from) &&
                                  ignoresCase(database, writer, query, link.to);
        if (haveOwnOrder || database.writesAlike(link)) writer.compareAsWritten(link);
    }
}

// Whether the query only wants the rows of its one table. Sorts and the selection don't matter, because the
// report can apply them itself.
bool takesRowsAsTheyAre(const QEQuery& query) {
    const auto isPlain = [](const QEOperand& field) {
        return !field.expression && field.summary == QESummary::none;
    };
    return !query.distinct && query.groups.empty() && !query.hostClauses.from && !query.hostClauses.where &&
           !query.hostClauses.orderBy && std::ranges::all_of(query.fields, isPlain);
}

}  // namespace

void nameSharedColumns(SqlWriter& writer, Link& link, const QETable& table, const QEArguments& arguments) {
    if (table.kind != QETableKind::command || table.holdsHostRows() || writer.standsAlone(table)) return;
    const std::vector<CString> known = namesGivenApart(table.fields);
    if (known.empty()) return;
    const std::vector<QEField> present = link.describe(writer.describe(table, arguments), &table);
    if (namesGivenApart(present) != known)
        failForColumn(u"The command " + inQuotes(table.alias) + u" has other columns than before");
    std::vector<CString> names;
    for (const QEField& field : present) names.push_back(field.name);
    writer.nameColumns(table, std::move(names));
}

QueryPlan::QueryPlan(const QEQuery& query, ValueForm form) {
    const std::vector<QETablePtr> tables = tablesOf(query);
    if (query.fields.empty()) fail(u"The query reads no field.", E_INVALIDARG);
    for (const QEOperand& field : query.fields) request_.columns.push_back(resultColumnOf(field));
    request_.textRules = query.textRules;

    const std::vector<Computed> computed = computedValues(query);
    std::vector<LinkPtr> links;
    for (const QETablePtr& table : tables) links.push_back(linkOfTable(*table));
    if (const auto apart = std::ranges::find(computed, QETablePtr(), &Computed::table);
        apart != computed.end())
        links.push_back(Connection::of(*apart->expression->connection).link());

    const bool canJoin = std::ranges::count(query.links, QEJoinType::fullOuter, &QELink::joinType) == 0 ||
                         links.front()->dialect()->joinsFully();
    if (canJoin && std::ranges::count(links, links.front()) == std::ssize(links)) {
        const std::shared_ptr<const Dialect> dialect = links.front()->dialect();
        SqlWriter writer(*dialect, form);
        for (const QETablePtr& table : tables)
            nameSharedColumns(writer, *links.front(), *table, query.arguments);
        chooseComparisons(writer, *links.front(), query);
        request_.byName =
            std::ranges::any_of(tables, [&](const QETablePtr& table) { return writer.standsAlone(*table); });
        if (!request_.byName || (tables.size() == 1 && takesRowsAsTheyAre(query))) {
            link_ = links.front();
            if (request_.byName) {
                request_.statement = writer.source(*tables.front(), query.arguments);
            } else {
                SelectStatement statement = writer.select(query);
                holdsSelection_ = statement.holdsSelection;
                setSelect(request_, query, std::move(statement));
            }
            return;
        }
    }

    SqlWriter joining(*sqliteDialect(), form);
    for (const Computed& one : computed) {
        if (one.expression->tables.size() > 1) {
            fail(u"The SQL expression " + inQuotes(one.expression->name) +
                 u" uses several tables, which no database joins for this report. Use only one table, or "
                 u"write a formula.");
        }
        const Sql name = sqliteDialect()->quoted(one.column.name);
        joining.placeExpression(*one.expression,
                                one.table()
                                    ? joining.column({one.table(), one.column})
                                    : u"(SELECT " + name + u" FROM " +
                                          sqliteDialect()->quoted(storedTableName(tables.size())) + u")");
    }
    joinTextsAsServersDo(joining, query, tables, links, form);
    const bool joinsOuter = std::ranges::any_of(
        query.links, [](const QELink& link) { return link.joinType != QEJoinType::inner; });
    std::vector<Copy> missingRows;
    for (std::size_t i = 0; i < links.size(); ++i) {
        const std::shared_ptr<const Dialect> dialect = links[i]->dialect();
        SqlWriter writer(*dialect, form);
        const QETablePtr table = i < tables.size() ? tables[i] : QETablePtr();
        if (table) nameSharedColumns(writer, *links[i], *table, query.arguments);
        Request request = requestForCopy(query, table, computed, writer);
        std::vector<QEField> columns = request.columns;
        addTimesToLinkedDates(columns, query, table);
        copies_.push_back({links[i], std::move(request), std::move(columns)});

        // If an outer join finds no row of the table, an expression such as COALESCE(Price, 0) still has a
        // value. Only the table's own database can compute it, so a second copy has the values for a row of
        // nulls.
        const bool hasExpression = std::ranges::find(computed, table, &Computed::table) != computed.end();
        if (!joinsOuter || !table || !hasExpression || copies_.back().request.byName) continue;
        const CString missingRow = storedTableName(links.size() + missingRows.size());
        writer.readMissingRow();
        missingRows.push_back(
            {links[i], requestForCopy(query, table, computed, writer), copies_.back().columns});
        for (const Computed& one : computed) {
            if (one.table() != table) continue;
            joining.placeExpression(*one.expression, valueInJoin(joining, {table, one.column}, missingRow));
        }
    }
    std::ranges::move(missingRows, std::back_inserter(copies_));
    request_.byName = false;
    request_.statement = joining.select(query, true);
}

std::vector<CString> QueryPlan::statements() const {
    std::vector<CString> texts;
    if (link_) texts.emplace_back(TextView(request_.statement.text));
    for (const Copy& copy : copies_) texts.emplace_back(TextView(copy.request.statement.text));
    return texts;
}

std::unique_ptr<Cursor> QueryPlan::open() const {
    if (link_) return link_->open(request_);
    const std::shared_ptr<TemporaryStore> store = createTemporaryStore();
    for (std::size_t i = 0; i < copies_.size(); ++i) {
        const Copy& copy = copies_[i];
        store->addTable(storedTableName(i), copy.columns, copy.request.columns,
                        *copy.link->open(copy.request));
    }
    return store->open(request_);
}

}  // namespace varnock::engine
