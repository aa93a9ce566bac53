#include "query_engine/sql/lookups.h"

#include <cmath>

#include "query_engine/sql/condition_writer.h"
#include "query_engine/sql/sql_writer.h"

namespace varnock::engine {

namespace {

bool canLookUp(const QEOperand& operand, const QEValue& value) {
    if (operand.expression || operand.summary != QESummary::none) return false;
    // Lookups compare rounded numbers. Below this limit, all numbers that the report treats as equal to a
    // whole number are also rounded to it.
    constexpr double maxNumericKey = 1e14;
    switch (value.kind) {
        case QEValue::Kind::text:
            return operand.type == ValueType::string && operand.field().type == ValueType::string;
        case QEValue::Kind::integer:
            return isNumericType(operand.type) &&
                   std::abs(static_cast<double>(value.integer)) < maxNumericKey;
        case QEValue::Kind::real:
            return isNumericType(operand.type) && std::abs(value.real) < maxNumericKey &&
                   value.real == std::round(value.real);
        case QEValue::Kind::date:
            return operand.type == ValueType::date;
        case QEValue::Kind::dateTime:
            return operand.type == ValueType::dateTime;
        default:
            return false;
    }
}

void collectLookups(const QEFilter& filter, std::vector<Lookup>& lookups) {
    if (filter.kind != QEFilter::Kind::condition) {
        if (filter.kind == QEFilter::Kind::any && filter.parts.size() != 1) return;
        for (const QEFilter& part : filter.parts) collectLookups(part, lookups);
        return;
    }
    const QEOperand& operand = filter.condition.operand;
    const QEValue* value = onlyValueOf(filter.condition);
    if (!value || !canLookUp(operand, *value)) return;
    const QETable& table = *operand.column.table;
    if (table.kind == QETableKind::command || table.kind == QETableKind::procedure) return;

    auto lookup = std::ranges::find(lookups, table.alias, &Lookup::alias);
    if (lookup == lookups.end())
        lookup = lookups.insert(
            lookup, {table.holdsHostRows() ? storedTableName() : table.name, table.alias, {}, {}});
    QEField& column = lookup->columns.emplace_back(operand.column.field);
    column.type = operand.type;
    column.length = operand.length;
    lookup->values.push_back(*value);
}

}  // namespace

std::vector<Lookup> lookupsOf(const QEQuery& query) {
    std::vector<Lookup> lookups;
    // Ignores queries with a host's own FROM clause, because its aliases may stand for other tables.
    if (!query.hostClauses.from) collectLookups(query.selection, lookups);
    return lookups;
}

}  // namespace varnock::engine
