#include "database/tables/table_links.h"

#include <algorithm>

#include "database/engine/code_maps.h"
#include "database/engine/engine_errors.h"
#include "foundation/errors/error_chain.h"

namespace varnock {

namespace {

bool touchesTable(const QELink& link, const QETablePtr& table) noexcept {
    return link.from.table == table || link.to.table == table;
}

bool comparesAlike(ValueType one, ValueType other) noexcept {
    return plainType(one) == plainType(other) || (isNumericType(one) && isNumericType(other));
}

// Whether one type is a date and the other a date-time. Hardly any rows of such columns match.
bool isDayWithMoment(ValueType one, ValueType other) noexcept {
    return (one == ValueType::date && other == ValueType::dateTime) ||
           (one == ValueType::dateTime && other == ValueType::date);
}

}  // namespace

LONG QELinkList::getLinkJoinType() const noexcept {
    const QELink& first = links.front();
    const bool comparesAlike =
        std::ranges::all_of(links, [&](const QELink& link) { return link.comparison == first.comparison; });
    return comparesAlike ? linkOperatorToJoinType(first.comparison, first.joinType) : advancedJoinType;
}

bool QELinkList::joinsSameTables(const QELink& link) const noexcept {
    return touchesTable(links.front(), link.from.table) && touchesTable(links.front(), link.to.table);
}

std::vector<QELinkList> TableLinks::groups() const {
    std::vector<QELinkList> groups;
    for (const QELink& link : links_) {
        const auto same = std::ranges::find_if(
            groups, [&](const QELinkList& group) { return group.joinsSameTables(link); });
        (same == groups.end() ? groups.emplace_back() : *same).links.push_back(link);
    }
    return groups;
}

std::vector<QEColumn> TableLinks::columnsOf(const QETablePtr& table) const {
    std::vector<QEColumn> columns;
    for (const QELink& link : links_) {
        for (const QEColumn* end : {&link.from, &link.to}) {
            if (end->table == table) columns.push_back(*end);
        }
    }
    return columns;
}

std::vector<QETablePtr> TableLinks::neighboursOf(const QETablePtr& table) const {
    std::vector<QETablePtr> neighbours;
    for (const QELink& link : links_) {
        if (!touchesTable(link, table)) continue;
        const QETablePtr& other = link.from.table == table ? link.to.table : link.from.table;
        if (std::ranges::find(neighbours, other) == neighbours.end()) neighbours.push_back(other);
    }
    return neighbours;
}

bool TableLinks::hasSpecialJoins() const noexcept {
    return std::ranges::any_of(links_, [](const QELink& link) {
        return link.joinType >= QEJoinType::lookupParallel && link.joinType <= QEJoinType::lookupProduct;
    });
}

ErrorNumber TableLinks::add(QELink link) {
    if (link.from.table == link.to.table) {
        return setError(
            errors::engineError, errors::none,
            u"A link needs two tables of the report. To link a table to itself, add it a second time.");
    }
    links_.push_back(std::move(link));
    return errors::none;
}

void TableLinks::removeBetween(const QETablePtr& a, const QETablePtr& b) {
    std::erase_if(links_, [&](const QELink& link) { return touchesTable(link, a) && touchesTable(link, b); });
}

void TableLinks::replaceColumn(const QEColumn& old, const QEColumn& present) {
    for (QELink& link : links_) {
        for (const auto& [end, other] : {std::pair(&link.from, &link.to), std::pair(&link.to, &link.from)}) {
            if (!end->isSame(old)) continue;
            const ValueType former = end->field.type;
            *end = present;
            const QEField* opposite = other->table->findField(other->field.name);
            if (!opposite) continue;
            if (isDayWithMoment(present.field.type, opposite->type)) {
                if (former == other->field.type) end->field.type = former;
            } else if (isDayWithMoment(present.field.type, other->field.type)) {
                other->field.type = opposite->type;
            }
        }
    }
}

void TableLinks::replaceTable(const QETablePtr& old, const QETablePtr& present) {
    for (QELink& link : links_) {
        for (QEColumn* end : {&link.from, &link.to}) {
            if (end->table == old) end->table = present;
        }
    }
}

ErrorNumber TableLinks::checkColumns() const {
    for (const QELink& link : links_) {
        for (const QEColumn* end : {&link.from, &link.to}) {
            const QEField* present = end->table->findField(end->field.name);
            if (present && comparesAlike(present->type, end->field.type)) continue;
            return setError(errors::linkNotCreated, errors::none,
                            u"The link between " + link.from.table->alias + u" and " + link.to.table->alias +
                                u" needs " + end->fullName() +
                                (present ? u", which has another type now" : u", which no longer exists") +
                                u". Delete the link, or add it again.");
        }
    }
    return errors::none;
}

const QEColumn* TableLinks::findLostMatch() const {
    for (const QELink& link : links_) {
        const QEField* from = link.from.table->findField(link.from.field.name);
        const QEField* to = link.to.table->findField(link.to.field.name);
        if (!from || !to || !isDayWithMoment(from->type, to->type)) continue;
        if (link.from.field.type != link.to.field.type) continue;
        return from->type == link.from.field.type ? &link.to : &link.from;
    }
    return nullptr;
}

}  // namespace varnock
