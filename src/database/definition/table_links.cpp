// The links between the tables of a report.
#include "database/definition/database_definition.h"
#include "foundation/errors/error_chain.h"

namespace varnock {

std::vector<QELinkList> DBDatabaseDefinition::collectLinkGroups() const {
    std::vector<QELinkList> groups;
    for (const QELink& link : links_) {
        const auto same = std::ranges::find_if(
            groups, [&](const QELinkList& group) { return group.joinsSameTables(link); });
        (same == groups.end() ? groups.emplace_back() : *same).links.push_back(link);
    }
    return groups;
}

ErrorNumber DBDatabaseDefinition::createLink(const CZComObjectRef& from, const CZComObjectRef& to,
                                             QELinkOperator comparison, QEJoinType joinType) {
    const QETablePtr& source = from.column().table;
    const QETablePtr& target = to.column().table;
    if (source == target || findTableIndex(source) < 0 || findTableIndex(target) < 0) {
        return setError(
            errors::engineError, errors::none,
            u"A link needs two tables of the report. To link a table to itself, add it a second time.");
    }
    links_.push_back({from.column(), to.column(), comparison, joinType});
    return errors::none;
}

void DBDatabaseDefinition::removeLinksOfTable(const QETableRef& table) {
    removeLinksBetween(table, table);
}

void DBDatabaseDefinition::removeLinksBetween(const QETableRef& a, const QETableRef& b) {
    std::erase_if(links_, [&](const QELink& link) {
        return touchesTable(link, a.table()) && touchesTable(link, b.table());
    });
}

void DBDatabaseDefinition::replaceFieldInLinks(const QEColumn& oldField, const CZComObjectRef* newField) {
    if (!newField) {
        std::erase_if(links_, [&](const QELink& link) {
            return link.from.isSame(oldField) || link.to.isSame(oldField);
        });
        return;
    }
    for (QELink& link : links_) {
        for (QEColumn* end : {&link.from, &link.to}) {
            if (end->isSame(oldField)) *end = newField->column();
        }
    }
}

ErrorNumber DBDatabaseDefinition::getLinkOptions(LinkOptions& options) const {
    options = {};
    for (const QEObjectRef& connection : collectConnections()) {
        if (ErrorNumber error =
                connection.getInfoProperty(u"Apply Inner Joins First", options.applyInnerJoinsFirst))
            return error;
        if (ErrorNumber error =
                connection.getInfoProperty(u"Sort Links By Join Type", options.sortByJoinType))
            return error;
        if (ErrorNumber error = connection.getInfoProperty(u"Sort Links By Level", options.sortByLevel))
            return error;
        if (options.any()) break;
    }
    return errors::none;
}

}  // namespace varnock
