#include "query_engine/sql/sql_writer.h"

#include "query_engine/failure.h"
#include "query_engine/sql/author_text.h"
#include "query_engine/sql/condition_writer.h"
#include "query_engine/values.h"

namespace varnock::engine {

namespace {

void visitFilterOperands(const QEFilter& filter, const std::function<void(const QEOperand&)>& visit) {
    for (const QEFilter& part : filter.parts) visitFilterOperands(part, visit);
    if (filter.kind != QEFilter::Kind::condition) return;
    const auto visitBound = [&](const QEBound& bound) {
        if (bound.field) visit(*bound.field);
    };
    visit(filter.condition.operand);
    std::ranges::for_each(filter.condition.values, visitBound);
    for (const QERange& range : filter.condition.ranges) {
        visitBound(range.low);
        visitBound(range.high);
    }
}

TextView comparisonSign(QELinkOperator comparison) {
    switch (comparison) {
        case QELinkOperator::notEqual:
            return u" <> ";
        case QELinkOperator::less:
            return u" < ";
        case QELinkOperator::lessOrEqual:
            return u" <= ";
        case QELinkOperator::greater:
            return u" > ";
        case QELinkOperator::greaterOrEqual:
            return u" >= ";
        default:
            return u" = ";
    }
}

constexpr TextView innerJoin = u" INNER JOIN ";
constexpr TextView fullJoin = u" FULL OUTER JOIN ";
constexpr TextView rightJoin = u" RIGHT OUTER JOIN ";

// Returns the SQL for the join. `backwards` means that the joined table is the link's `from` table.
TextView joinWords(QEJoinType type, bool backwards) {
    if (type == QEJoinType::fullOuter) return fullJoin;
    const bool isLookup = type >= QEJoinType::lookupParallel && type <= QEJoinType::lookupProduct;
    if (type != QEJoinType::leftOuter && type != QEJoinType::rightOuter && !isLookup) return innerJoin;
    return (type == QEJoinType::rightOuter) != backwards ? rightJoin : u" LEFT OUTER JOIN ";
}

struct JoinStep {
    QETablePtr table;
    TextView words;  // the join's SQL; empty if the table begins a new group
    std::vector<const QELink*> links;
};

// Returns the tables in the order of joining. Each link waits until one of its tables has been joined. If all
// links wait, the first of them begins a new group.
std::vector<JoinStep> planJoins(const QEQuery& query, const std::vector<QETablePtr>& tables) {
    std::vector<JoinStep> steps;
    const auto stepOf = [&](const QEColumn& end) {
        return std::ranges::find(steps, end.table, &JoinStep::table);
    };
    const auto startGroup = [&](const QETablePtr& table) {
        if (std::ranges::find(steps, table, &JoinStep::table) == steps.end())
            steps.push_back({table, {}, {}});
    };
    std::vector<const QELink*> pending;
    for (const QELink& link : query.links) pending.push_back(&link);
    while (!pending.empty()) {
        const auto next = std::ranges::find_if(pending, [&](const QELink* link) {
            return stepOf(link->from) != steps.end() || stepOf(link->to) != steps.end();
        });
        if (next == pending.end()) {
            startGroup(pending.front()->from.table);
            continue;
        }
        const QELink& link = **next;
        pending.erase(next);
        if (link.from.table == link.to.table)
            fail(u"The table " + inQuotes(link.to.table->alias) +
                 u" is linked to itself. Add it a second time.");
        const bool backwards = stepOf(link.from) == steps.end();
        if (backwards || stepOf(link.to) == steps.end())
            steps.push_back(
                {backwards ? link.from.table : link.to.table, joinWords(link.joinType, backwards), {}});
        std::max(stepOf(link.from), stepOf(link.to))->links.push_back(&link);
    }
    std::ranges::for_each(tables, startGroup);
    return steps;
}

}  // namespace

void forEachOperand(const QEQuery& query, const std::function<void(const QEOperand&)>& visit) {
    std::ranges::for_each(query.fields, visit);
    std::ranges::for_each(query.groups, visit);
    for (const QESortKey& key : query.sorts) visit(key.operand);
    visitFilterOperands(query.selection, visit);
}

std::vector<QETablePtr> tablesOf(const QEQuery& query) {
    std::vector<QETablePtr> tables;
    const auto add = [&](const QETablePtr& table) {
        if (std::ranges::find(tables, table) == tables.end()) tables.push_back(table);
    };
    for (const QELink& link : query.links) {
        add(link.from.table);
        add(link.to.table);
    }
    forEachOperand(query, [&](const QEOperand& operand) {
        if (!operand.expression) return add(operand.column.table);
        std::ranges::for_each(operand.expression->tables, add);
    });
    std::ranges::for_each(query.tables, add);
    return tables;
}

CString storedTableName(std::size_t index) {
    return u"rows" + integerText(static_cast<std::int64_t>(index));
}

SqlWriter::SqlWriter(const Dialect& dialect, ValueForm form) : dialect_(dialect), form_(form) {
    write_ = [&dialect, form](const QEValue& value) -> Sql {
        if (form == ValueForm::writtenOut) return dialect.literal(value);
        Sql mark = u"?";
        mark.values.push_back(value);
        return mark;
    };
}

bool SqlWriter::standsAlone(const QETable& table) const {
    return !dialect_.nestsQueries() &&
           (table.kind == QETableKind::command || table.kind == QETableKind::procedure);
}

Sql SqlWriter::source(const QETable& table, const QEArguments& arguments) const {
    if (table.holdsHostRows()) return dialect_.quoted(storedTableName());
    if (table.kind == QETableKind::command) {
        const Sql text = expandCommand(table, arguments, dialect_, write_);
        return standsAlone(table) ? text : u"(" + text + u")";
    }
    Sql name = dialect_.quoted(table.name);
    if (!table.schema.empty()) name = Sql(dialect_.quoted(table.schema)) + u"." + name;
    if (table.kind != QETableKind::procedure) return name;

    Sql list;
    for (const QEParameter& parameter : table.parameters) {
        if (!parameter.isInput() && !standsAlone(table)) continue;
        const std::vector<QEValue>& values = argumentValues(arguments, table, parameter.name);
        if (values.size() > 1)
            fail(u"The parameter " + inQuotes(parameter.name) + u" can have only one value.");
        list.add(dialect_.argument(parameter, write_(values.front())));
    }
    Sql call = name + u"(" + list + u")";
    call.isOfAuthor = true;
    return standsAlone(table) ? u"{call " + call + u"}" : call;
}

Sql SqlWriter::column(const QEColumn& column) const {
    return dialect_.quoted(column.table->alias) + u"." + dialect_.quoted(column.field.name);
}

Sql SqlWriter::valueOf(const QEOperand& operand) const {
    if (!operand.expression) return column(operand.column);
    const CString& text = operand.expression->text;
    const auto place = places_.find(text);
    return place == places_.end() ? u"(" + checkedText(text, dialect_) + u")" : place->second;
}

std::optional<Sql> SqlWriter::linked(const Sql& value, const QEColumn& column, const QELink& link) const {
    if (linksAsWritten_.contains(&link)) return {};
    const QEColumn& other = &column == &link.from ? link.to : link.from;
    const QEOperand operand{column, nullptr, QESummary::none, column.field.type, column.field.length};
    return dialect_.linked({value, operand, true}, other.field);
}

bool SqlWriter::convertsEndsOf(const QELink& link) const {
    return std::ranges::any_of(std::array{&link.from, &link.to}, [&](const QEColumn* end) {
        const Sql own = column(*end);
        return linked(own, *end, link).value_or(own).text != own.text;
    });
}

Sql SqlWriter::linkCondition(const QELink& link, bool areCopies) const {
    Sql from = column(link.from), to = column(link.to);
    // Doesn't convert copies, because they already have the values that reports compare.
    if (!areCopies) {
        from = linked(from, link.from, link).value_or(from);
        to = linked(to, link.to, link).value_or(to);
    }
    if (const auto own = collations_.find(&link); own != collations_.end()) {
        from += u" COLLATE " + own->second;
        // Names the collation on both sides, because SQLite may swap them and use the other column's
        // collation.
        if (dialect_.asksReport()) to += u" COLLATE " + own->second;
    }
    return from + comparisonSign(link.comparison) + to;
}

Sql SqlWriter::joinValues(const QELink& link, const QETablePtr& joined, const Sql& rows, TextView words,
                          Sql& text) const {
    const bool isFrom = link.from.table == joined;
    const QEColumn &own = isFrom ? link.from : link.to, &other = isFrom ? link.to : link.from;
    const Sql name = column(own), values = dialect_.quoted(u"{" + joined->alias + u"}");
    // Adds a limit, so that SQLite computes the values only once.
    text += words + (u"(SELECT v, " + *linked(u"v", own, link) + u" AS compared FROM (SELECT DISTINCT " +
                     name + u" AS v FROM " + rows + u" WHERE " + name + u" IS NOT NULL) LIMIT -1 OFFSET 0) " +
                     values + u" ON " + values + u".compared = " + *linked(column(other), other, link));
    return name + u" = " + values + u".v";
}

SqlWriter::JoinedTables SqlWriter::from(const QEQuery& query, bool fromCopies) const {
    const std::vector<QETablePtr> tables = tablesOf(query);
    struct LinkedTables {
        Sql text;
        bool joinsRight = false;  // whether there is a right or full outer join
    };
    // Without a selection, SQLite may begin with the smaller of two tables, and slowly fetch each row of the
    // larger one through its index. To prevent this, the link's condition is marked below as met by a tenth
    // of the rows. Queries of three tables aren't marked, because SQLite might then join two tables without a
    // link. Written-out statements aren't either, because hosts may set them again with another selection.
    const bool mayBeginWrongly = tables.size() == 2 && form_ == ValueForm::bound &&
                                 query.selection.kind == QEFilter::Kind::all &&
                                 query.selection.parts.empty() && !query.hostClauses.where;
    std::vector<LinkedTables> groups;
    for (const JoinStep& step : planJoins(query, tables)) {
        const QETable& table = *step.table;
        const auto place = static_cast<std::size_t>(std::ranges::find(tables, step.table) - tables.begin());
        if (step.words.empty()) groups.emplace_back();
        Sql& text = groups.back().text;
        if (step.words == fullJoin || step.words == rightJoin) groups.back().joinsRight = true;
        const Sql rows =
            (fromCopies ? Sql(dialect_.quoted(storedTableName(place))) : source(table, query.arguments)) +
            u" " + dialect_.quoted(table.alias);
        Sql conditions;
        for (const QELink* link : step.links) {
            // Uses `joinValues` if the link compares converted values in SQLite, which would otherwise join
            // slowly, without an index. Not needed for several links, because each narrows down the rows.
            const bool joinsByValue = !fromCopies && step.links.size() == 1 && dialect_.asksReport() &&
                                      link->comparison == QELinkOperator::equal &&
                                      linked({}, link->from, *link);
            const Sql condition = joinsByValue ? joinValues(*link, step.table, rows, step.words, text)
                                               : linkCondition(*link, fromCopies);
            conditions.add(
                mayBeginWrongly && step.words == innerJoin ? dialect_.rare(condition, u"0.1") : condition,
                u" AND ");
        }
        text += step.words;
        text += rows;
        Sql names;
        // Names the column of a function that returns single values, because the server would name it after
        // the alias.
        if (table.kind == QETableKind::procedure && table.fields.size() == 1)
            names = dialect_.quoted(table.fields.front().name);
        if (const auto own = columnNames_.find(&table); own != columnNames_.end()) {
            for (const CString& name : own->second) names.add(dialect_.quoted(name));
        }
        if (!fromCopies && !names.empty()) text += u"(" + names + u")";
        if (!conditions.empty()) text += u" ON " + conditions;
    }
    JoinedTables all;
    for (const auto& [text, joinsRight] : groups) {
        // Puts a right or full outer join in parentheses, so that it doesn't change the rows of the groups
        // before it.
        const bool isNested = joinsRight && !all.empty();
        all.add(isNested ? u"(" + text + u")" : text, u" CROSS JOIN ");
        all.nestsJoins |= isNested;
    }
    if (!readsMissingRow_) return all;
    // Begins with a count, which gives exactly one row on any server.
    return {u"(SELECT COUNT(*) AS no_rows FROM " + all + u" WHERE 0 = 1) no_row LEFT JOIN " + all +
            u" ON 0 = 1"};
}

SelectStatement SqlWriter::select(const QEQuery& query, bool fromCopies,
                                  std::span<const CString> columnNames) const {
    const TermWriter termOf = [&](const QEOperand& operand) {
        return Term{valueOf(operand), operand, !query.textRules || query.textRules->matchCase};
    };
    const bool isGrouped =
        !query.groups.empty() || std::ranges::any_of(query.fields, [](const QEOperand& field) {
            return field.summary != QESummary::none;
        });

    Sql columns, groups, order;
    for (const QEOperand& group : query.groups) groups.add(dialect_.key(termOf(group)));
    for (const QEOperand& field : query.fields) {
        const Term term = termOf(field);
        // Converts a computed value, such as a maximum, in the same way as the field itself.
        const auto asField = [&](const Sql& value) {
            return term.isText() ? value : dialect_.selected({value, field, term.matchCase});
        };
        if (field.summary != QESummary::none) {
            const Sql summary = dialect_.summary(term, field.summary);
            columns.add(field.picksValue() ? asField(summary) : summary);
        } else if (!isGrouped) {
            // Names a collation that SQLite has. Without one, DISTINCT would use the column's own, which only
            // the program that declared it may know.
            const bool namesOrder = query.distinct && term.isText() && dialect_.asksReport();
            columns.add(dialect_.selected(term) + (namesOrder ? u" COLLATE BINARY" : u""));
        } else {
            // Selects the least text of each group, because a text's key needn't be a value of the field.
            columns.add(
                asField(term.isText() ? dialect_.summary(term, QESummary::minimum) : dialect_.key(term)));
            if (std::ranges::none_of(query.groups,
                                     [&](const QEOperand& group) { return group.isSame(field); }))
                groups.add(dialect_.key(term));
        }
        if (!columnNames.empty())
            columns += u" AS " +
                       dialect_.quoted(columnNames[static_cast<std::size_t>(&field - query.fields.data())]);
    }
    if (columns.empty()) columns = u"*";
    if (query.distinct && !isGrouped) {
        for (const QEOperand& field : query.fields) {
            const Term term = termOf(field);
            if (!term.isText() || term.isFolded()) continue;
            if (const std::optional<Sql> more = dialect_.distinguishing(term)) columns.add(*more);
        }
    }
    const QEHostClauses& host = query.hostClauses;
    if (host.orderBy) {
        order = checkedText(*host.orderBy, dialect_);
    } else if (dialect_.isExact()) {
        for (const QESortKey& sort : query.sorts) {
            const Sql key = dialect_.key(termOf(sort.operand));
            order.add(key + dialect_.direction(sort.descending));
            // Adds the key to the columns, because distinct rows can only be sorted by their columns.
            if (query.distinct) columns.add(key);
        }
    }

    const JoinedTables tables =
        host.from ? JoinedTables{checkedText(*host.from, dialect_)} : from(query, fromCopies);
    FilterExtent extent;
    Sql where = writeFilter(query.selection, dialect_, termOf, write_, extent).value_or(Sql());
    if (const Sql own = host.where ? checkedText(*host.where, dialect_) : Sql(); !own.empty())
        where = where.empty() ? own : u"(" + own + u") AND " + where;

    SelectStatement statement{(query.distinct ? u"SELECT DISTINCT " : u"SELECT ") + columns};
    statement.nestsJoins = tables.nestsJoins;
    statement.holdsSelection = extent.isWhole;
    statement.selectsAsReport = extent.isReports;
    if (!tables.empty()) statement += u" FROM " + tables;
    if (!where.empty()) {
        statement += u" WHERE " + where;
        statement.conditionsEnd = statement.text.size();
    }
    if (!groups.empty()) statement += u" GROUP BY " + groups;
    if (!order.empty()) statement += u" ORDER BY " + order;
    return statement;
}

Sql SqlWriter::describe(const QETable& table, const QEArguments& arguments) const {
    if (standsAlone(table)) return source(table, arguments);
    const TextView alias = table.kind == QETableKind::command ? u" command" : u"";
    return u"SELECT * FROM " + source(table, arguments) + alias + dialect_.withoutRows();
}

Sql SqlWriter::describe(const QEColumn& column, const QEArguments& arguments) const {
    const QETable& table = *column.table;
    if (table.kind == QETableKind::command || table.kind == QETableKind::procedure)
        return describe(table, arguments);
    return u"SELECT " + Sql(dialect_.quoted(column.field.name)) + u" FROM " + source(table, arguments) +
           dialect_.withoutRows();
}

Sql SqlWriter::describe(const QEExpression& expression) const {
    QEQuery query;
    query.tables = expression.tables;
    const Sql tables = from(query, false);
    return u"SELECT (" + checkedText(expression.text, dialect_) + u") AS report_value" +
           (tables.empty() ? Sql() : u" FROM " + tables) + dialect_.withoutRows();
}

}  // namespace varnock::engine
