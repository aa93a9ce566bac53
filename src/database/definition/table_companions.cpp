// Who goes along when a host logs on to one table, and means the report.
#include "database/definition/database_definition.h"
#include "foundation/errors/error_chain.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

using Databases = std::vector<DBDatabaseDefinition*>;

// The main report comes first.
Databases databasesOfReport(const RDReportDocument& document) {
    Databases databases;
    const auto add = [&](const RDReportDocument& one) {
        const RDReportDefinition* report = one.reportDefinition();
        if (DBDatabaseDefinition* database = report ? DBDatabaseDefinition::of(*report) : nullptr)
            databases.push_back(database);
    };
    add(document.rootReport());
    for (const CZDoc* subreport : document.rootReport().subdocuments())
        add(static_cast<const RDReportDocument&>(*subreport));
    return databases;
}

bool isMain(const DBDatabaseDefinition& database) {
    return &database.document() == &database.document().rootReport();
}

void forEachTable(const Databases& databases, const auto& visit) {
    for (DBDatabaseDefinition* database : databases) {
        for (const auto& table : database->getTables()) visit(*table, *database);
    }
}

// Without a logon, a table reads by that of its report, or of the main report (see `lendLogonTo`).
bool readsAlike(const QETableRef& table, const DBDatabaseDefinition& in, const QETableRef& other,
                const DBDatabaseDefinition& ofOther) {
    if (&table == &other || !table.needsConnection() || !other.needsConnection()) return false;
    const QEObjectRef own = table.getConnection(), others = other.getConnection();
    own.passReport();
    others.passReport();
    const bool isBeside = &in == &ofOther;
    const bool isLent = (!own.connection()->namesReader() && (isBeside || isMain(ofOther))) ||
                        (!others.connection()->namesReader() && isBeside);
    return isLent ? own.hasSamePlace(others) : own.isEquivalentConnection(others);
}

void unite(const Databases& all, const QETableRef& table, const QETableRef& other) {
    const auto joining = table.companions;
    forEachTable(all, [&](QETableRef& each, auto&&) {
        if (each.companions == joining) each.companions = other.companions;
    });
}

}  // namespace

void DBDatabaseDefinition::noteCompanions() const {
    const Databases all = databasesOfReport(document_);
    forEachTable(all, [&](QETableRef& table, const DBDatabaseDefinition& database) {
        if (table.companions) return;
        Databases nearest = all;
        std::ranges::stable_partition(nearest, [&](const auto* one) { return one == &database; });
        forEachTable(nearest, [&](const QETableRef& other, const DBDatabaseDefinition& ofOther) {
            // A subreport that was given a logon by itself keeps it to itself.
            const bool mayJoin =
                &ofOther == &database || isMain(ofOther) || (other.companions && !other.companions->isGiven);
            if (!table.companions && mayJoin && readsAlike(table, database, other, ofOther))
                table.companions = other.companions;
        });
        if (!table.companions) table.companions = new TableCompanions(false);
    });
}

void DBDatabaseDefinition::beginRun() const {
    const Databases all = databasesOfReport(document_);
    forEachTable(all, [&](const QETableRef& table, const DBDatabaseDefinition& database) {
        if (table.givenFor == 0) return;
        forEachTable(all, [&](const QETableRef& other, const DBDatabaseDefinition& ofOther) {
            const bool hasLogonOfMain =
                isMain(ofOther) && !isMain(database) && other.companions && other.companions->isGiven;
            if ((other.givenFor != 0 || hasLogonOfMain) && other.companions != table.companions &&
                readsAlike(table, database, other, ofOther))
                unite(all, table, other);
        });
    });
    forEachTable(all, [](QETableRef& table, auto&&) {
        table.givenFor = 0;
        table.isLoggingOn = false;
        if (table.companions && !table.companions->isGiven) table.companions = nullptr;
    });
}

// Hosts log on to the first table and mean the report, or to each table by itself.
ErrorNumber DBDatabaseDefinition::getConnectionToLogOn(std::size_t index, QEObjectRef& connection,
                                                       bool isSetting) const {
    if (index >= tables_.size()) return setError(errors::tableNotFound);
    QETableRef& table = *tables_[index];
    noteCompanions();
    const bool goesOn = isSetting && table.isLoggingOn;
    const Databases all = databasesOfReport(document_);
    int user = 1;
    forEachTable(all, [&](const QETableRef& each, auto&&) { user = std::max(user, each.givenFor); });
    const bool isNextUser = !goesOn && table.givenFor != 0;
    if (isNextUser && table.givenFor == user) ++user;
    const auto former = table.companions;
    const bool goesAlone = !isNextUser && std::ranges::any_of(tables_, [&](const auto& other) {
        return other.get() != &table && other->companions == former && other->givenFor != 0;
    });
    std::vector<QETableRef*> reached;
    std::vector<CountedPtr<const TableCompanions>> going;
    if (!goesAlone) going.push_back(former);
    forEachTable(all, [&](QETableRef& each, const DBDatabaseDefinition& database) {
        each.isLoggingOn = false;
        if (&database != this && !isMain(*this)) return;
        reached.push_back(&each);
        const bool isOfFormer = each.givenFor != 0 && each.givenFor < user;
        if (isNextUser && isOfFormer && readsAlike(each, database, table, *this))
            going.push_back(each.companions);
    });
    const CountedPtr<const TableCompanions> now(new TableCompanions(true));
    for (QETableRef* each : reached) {
        if (std::ranges::find(going, each->companions) == going.end()) continue;
        each->companions = now;
        if (each != &table) each->givenFor = 0;
    }
    table.companions = now;
    table.isLoggingOn = true;
    if (!goesOn) table.givenFor = user;

    connection = table.getConnection();
    const QEConnectionPtr shared = connection.connection();
    const bool isCopyNeeded = std::ranges::any_of(tables_, [&](const auto& other) {
        return other->companions != now && other->table()->connection == shared;
    });
    if (!isCopyNeeded) return errors::none;
    QEObjectRef own;
    if (ErrorNumber error = connection.copy(own)) return error;
    for (const auto& each : tables_) {
        if (each->companions == now && each->table()->connection == shared)
            each->table()->connection = own.connection();
    }
    connection = own;
    return errors::none;
}

bool DBDatabaseDefinition::leaveCompanions(std::size_t index) const {
    QETableRef& table = *tables_[index];
    const auto former = std::exchange(table.companions, nullptr);
    table.isLoggingOn = false;
    noteCompanions();
    const bool isLeft = isMain(*this) && std::ranges::none_of(tables_, [&](const auto& other) {
                            return other->companions == former && other->needsConnection();
                        });
    if (!isLeft) return false;
    forEachTable(databasesOfReport(document_), [&](QETableRef& each, auto&&) {
        if (each.companions == former && !each.hasOwnLocation) each.companions = table.companions;
    });
    return true;
}

std::vector<DBDatabaseDefinition*> DBDatabaseDefinition::followSchema(std::size_t index,
                                                                      const CString& former) const {
    const QETableRef& table = *tables_[index];
    const CString& now = table.table()->schema;
    const auto isLeftBehind = [&](const QETableRef& other) {
        return other.companions == table.companions && other.getKind() != QETableKind::command &&
               isSameEngineName(other.table()->schema, former);
    };
    Databases following;
    if (!isMain(*this) || isSameEngineName(now, former) ||
        std::ranges::any_of(tables_, [&](const auto& other) { return isLeftBehind(*other); }))
        return following;
    forEachTable(databasesOfReport(document_), [&](const QETableRef& each, DBDatabaseDefinition& database) {
        if (each.hasOwnLocation || !isLeftBehind(each)) return;
        // Without a schema, it was wherever its server had found it.
        QETablePtr found;
        if (former.empty() &&
            table.getConnection().findTable(now + u"." + each.getName(), each.getKind(), found))
            return clearCurrentError();
        each.table()->schema = now;
        if (following.empty() || following.back() != &database) following.push_back(&database);
    });
    return following;
}

bool DBDatabaseDefinition::follow(const DBDatabaseDefinition& leading,
                                  const std::vector<ConnectionChange::Move>& moves) {
    bool isAny = false;
    for (const ConnectionChange::Move& move : moves) {
        QEObjectRef shared = &leading == this ? move.to : QEObjectRef();
        std::vector<CountedPtr<const TableCompanions>> going;
        for (const auto& table : leading.tables_) {
            if (table->getConnection().isSameConnection(move.to) &&
                std::ranges::find(going, table->companions) == going.end())
                going.push_back(table->companions);
        }
        for (const auto& table : tables_) {
            if (!table->needsConnection() || std::ranges::find(going, table->companions) == going.end())
                continue;
            const QEObjectRef present = table->getConnection();
            const bool isThere = present.isEquivalentConnection(move.to) &&
                                 present.connection()->namesReader() == move.to.connection()->namesReader();
            if (isThere) continue;
            if (!shared.connection() && move.to.copy(shared)) return isAny;
            table->table()->connection = shared.connection();
            isAny = true;
        }
    }
    return isAny;
}

}  // namespace varnock
