#include "automation/links/table_links.h"

#include "automation/database/database_changes.h"
#include "automation/database/database_objects.h"
#include "automation/frame/automation_objects.h"
#include "automation/frame/changes.h"
#include "automation/frame/explained_refusal.h"
#include "automation/frame/member_rows.h"
#include "automation/links/table_links_faces.h"
#include "database/definition/database_definition.h"
#include "database/engine/code_maps.h"
#include "fields/definitions/database_field.h"
#include "platform/com/safe_array.h"

namespace varnock {

namespace {

using OfLinkedTables = OfModel<DBDatabaseDefinition>;

// --- One link

// The link between two tables, which is looked up at each call. Each pair of tables has at most one.
class TableLinkPlace : public OfLinkedTables {
public:
    TableLinkPlace(DBDatabaseDefinition& database, const QELinkList& link)
        : OfLinkedTables(database),
          source_(&tableOf(database, link.getFromTable())),
          destination_(&tableOf(database, link.getToTable())) {}

    // Returns the link. Refuses with E_POINTER once it is deleted.
    QELinkList link() const {
        const QETablePtr& source = existing(source_.get()).table();
        const QETablePtr& destination = existing(destination_.get()).table();
        const auto isEnd = [&](const QETablePtr& table) { return table == source || table == destination; };
        const std::vector<QELinkList> lists = existing(subject()).links.groups();
        const auto found = std::ranges::find_if(lists, [&](const QELinkList& list) {
            return isEnd(list.getFromTable()) && isEnd(list.getToTable());
        });
        require(found != lists.end(), E_POINTER);
        return *found;
    }
    OfTable tableAt(QEColumn QELink::*end) const {
        DBDatabaseDefinition& database = existing(subject());
        return {database, tableOf(database, (link().links.front().*end).table)};
    }

private:
    static QETableRef& tableOf(const DBDatabaseDefinition& database, const QETablePtr& table) {
        return existing(database.getTable(static_cast<WORD>(database.findTableIndex(table))));
    }

    ObservedPtr<QETableRef> source_;
    ObservedPtr<QETableRef> destination_;
};

struct LinkedTable {
    auto operator()(TableLinkPlace& place) const { return createDatabaseTable(place.tableAt(end)); }

    QEColumn QELink::*end;
};

struct LinkedFields {
    auto operator()(TableLinkPlace& place) const {
        std::vector<CString> names;
        for (const QELink& link : place.link().links) names.push_back((link.*end).field.name);
        return createDatabaseFields(place.tableAt(end), std::move(names));
    }

    QEColumn QELink::*end;
};

struct TableLinkMembers {
    static DBDatabaseDefinition& Parent(DBDatabaseDefinition& database) { return database; }
    static constexpr LinkedTable SourceTable{&QELink::from}, DestinationTable{&QELink::to};
    static constexpr LinkedFields SourceFields{&QELink::from}, DestinationFields{&QELink::to};
    static constexpr Constant PartialMatchEnabled{false};
    static constexpr Constant IndexUsed{-1};

    static LONG JoinType(TableLinkPlace& place) { return place.link().getLinkJoinType(); }
    static host::QVLinkLookUpType LookupType(TableLinkPlace& place) {
        const QEJoinType lookup = place.link().links.front().joinType;
        if (lookup == QEJoinType::lookupParallel) return host::qvLTLookupParallel;
        return lookup == QEJoinType::lookupSeries ? host::qvLTLookupSeries : host::qvLTLookupProduct;
    }
};
using CMTableLink = Wrapper<TableLinkPlace, ITableLinkFace, TableLinkMembers>;

// --- The arguments of a new link

const QETableRef& resolveLinkTable(const DBDatabaseDefinition& database, IDatabaseTable* table) {
    require(table, E_INVALIDARG,
            u"A table is missing. \"Tables.Add\" doesn't return the new table: get it from \"Tables\".");
    Bstr name;
    check(table->get_Name(name.out()));
    return existing(database.findTableByAlias(name.view()), DISP_E_PARAMNOTFOUND);
}

// Returns the index of a column in the table. `given` is the column's position, from 1, or a field of the
// report. Of a field, only the column's name matters.
std::size_t resolveLinkField(RDReportDefinition& report, const QETableRef& table, const Argument& given,
                             Outcome unknown) {
    if (const std::optional<LONG> position = given.find<LONG>())
        return placeOf(*position, table.listFields().size(),
                       *position < 1 ? Outcome(E_INVALIDARG) : Outcome(errors::linkNotCreated));
    require(given.find<IUnknown*>() || !given.as<TextView>(E_INVALIDARG).empty());
    const FieldReference field = requireField(report, given, unknown);
    const auto& column = existing(objectCast<RDDatabaseFieldDefinition>(field.get()), E_INVALIDARG);
    const LONG index = table.indexOfField(existing(column.getColumn()).columnName());
    if (index < 0) {
        refuse(unknown, u"The table \"" + table.getAlias() +
                            u"\" has no such field. Give the fields in the same order as their tables.");
    }
    return static_cast<std::size_t>(index);
}

// Returns the indexes of one column, or of an array of columns.
std::vector<std::size_t> resolveLinkFields(RDReportDefinition& report, const QETableRef& table,
                                           const Argument& given) {
    SAFEARRAY* const array = given.array();
    if (!array) return {resolveLinkField(report, table, given, E_INVALIDARG)};
    std::vector<std::size_t> places;
    const SafeArrayAccess<BYTE> locked(*array);
    const ULONG count = array->elementCount() > 0 ? array->bounds[0].cElements : 0;
    for (ULONG i = 0; i < count; ++i) {
        const Variant element = Variant::byReference(
            array->type, static_cast<BYTE*>(array->data) + std::size_t{i} * array->elementSize);
        places.push_back(resolveLinkField(report, table, Argument(element), DISP_E_PARAMNOTFOUND));
    }
    return places;
}

// Completes a change of the links: marks the report as changed, and makes the next run read the records
// again.
void noteNewLinks(DBDatabaseDefinition& database) {
    endTableChange(database);
    markChanged(database.document());
}

struct TableLinksMembers : CollectionMembers {
    static DBDatabaseDefinition& Parent(DBDatabaseDefinition& database) { return database; }
    static std::size_t Count(DBDatabaseDefinition& database) { return database.links.groups().size(); }
    static auto Item(DBDatabaseDefinition& database, LONG index) {
        const std::vector<QELinkList> lists = database.links.groups();
        return makeObject<CMTableLink>(TableLinkPlace(database, lists[placeOf(index, lists.size())]));
    }

    // Replaces the link between the two tables, if there is one. A failure keeps the old link.
    static auto Add(DBDatabaseDefinition& database, IDatabaseTable* sourceTable,
                    IDatabaseTable* destinationTable, Argument sourceFields, Argument destinationFields,
                    host::QVLinkJoinType hostsJoinType, host::QVLinkLookUpType lookup, bool /*partialMatch*/,
                    std::int16_t /*index*/) {
        RDReportDefinition& report = changeableReportOf(database);
        require(!database.hostClauses.from.changed, errors::linkNotCreated,
                u"The report's SQLQueryString has its own FROM, which would ignore the link. Write the link "
                u"there, or first set an SQLQueryString with the report's tables.");
        const QETableRef& source = resolveLinkTable(database, sourceTable);
        const QETableRef& destination = resolveLinkTable(database, destinationTable);
        const std::vector<std::size_t> from = resolveLinkFields(report, source, sourceFields);
        const std::vector<std::size_t> to = resolveLinkFields(report, destination, destinationFields);
        require(!from.empty() && !to.empty());

        QELinkOperator comparison{};
        QEJoinType joinType{};
        joinTypeToLinkOperator(hostsJoinType, comparison, joinType);
        if (hostsJoinType == host::qvJTAdvance) {
            joinType = lookup == host::qvLTLookupParallel ? QEJoinType::lookupParallel
                       : lookup == host::qvLTLookupSeries ? QEJoinType::lookupSeries
                                                          : QEJoinType::lookupProduct;
        }

        const std::vector<ColumnRefPtr> sourceColumns = source.listFields();
        const std::vector<ColumnRefPtr> destinationColumns = destination.listFields();
        const std::size_t pairs = std::min(from.size(), to.size());

        TableLinks links = database.links;
        links.removeBetween(source.table(), destination.table());
        for (std::size_t i = 0; i < pairs; ++i) {
            const ErrorNumber error = links.add({sourceColumns[from[i]]->column(),
                                                 destinationColumns[to[i]]->column(), comparison, joinType});
            if (error) refuse(setError(errors::linkNotCreated, error));
        }
        beginTableChange(database);
        database.links = std::move(links);
        noteNewLinks(database);
        return Item(database, static_cast<LONG>(Count(database)));
    }

    static void Delete(DBDatabaseDefinition& database, LONG index) {
        changeableReportOf(database);
        const std::vector<QELinkList> lists = database.links.groups();
        const QELinkList& list = lists[placeOf(index, lists.size())];
        beginTableChange(database);
        database.links.removeBetween(list.getFromTable(), list.getToTable());
        noteNewLinks(database);
    }
};
using CMTableLinks = Collection<OfLinkedTables, ITableLinksFace, TableLinksMembers>;

}  // namespace

CountedPtr<CZCollection> createTableLinks(RDReportDocument& document) {
    return makeObject<CMTableLinks>(
        existing(DBDatabaseDefinition::of(existing(document.reportDefinition()))));
}

}  // namespace varnock
