// Companions are tables that share a logon. When a host logs on to a table, these rules decide to which other
// tables the logon also applies:
// - It applies to all tables that have read with the same logon as this one: those of the same report and, if
//   that is the main report, also those of its subreports.
// - If the host logs on to a second table before the next run, that logon is for the second table alone. The
//   two tables then have separate logons until a host gives both the same one. The same is true of a
//   subreport to which a host has logged on separately.
// - If the host logs on to the same table again, this is the logon of the next user. It applies to all tables
//   that had the same logon from the previous user.
#include "database/definition/database_definition.h"
#include "foundation/errors/error_chain.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

using Databases = std::vector<DBDatabaseDefinition*>;

// Returns the databases of the main report and its subreports, beginning with the main report's.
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

// Whether both tables read from the same database with the same logon. A table without a logon uses that of
// its report or of the main report (see `lendLogonTo`).
bool readsAlike(const QETableRef& table, const DBDatabaseDefinition& in, const QETableRef& other,
                const DBDatabaseDefinition& ofOther) {
    if (&table == &other || !table.needsConnection() || !other.needsConnection()) return false;
    const QEObjectRef own = table.getConnection(), others = other.getConnection();
    own.passReport();
    others.passReport();
    const bool isBeside = &in == &ofOther;
    const bool isLent = (!own.connection()->namesReader() && (isBeside || isMain(ofOther))) ||
                        (!others.connection()->namesReader() && isBeside);
    return own.connection()->hasSameDatabase(*others.connection()) &&
           (isLent || own.connection()->hasSameLogon(*others.connection()));
}

void beginNextUser(const Databases& all) {
    forEachTable(all, [](QETableRef& each, auto&&) { each.logon = std::min(each.logon, OwnLogon::former); });
}

// Merges the companions of `table` with those of other tables that read with the same logon: tables to which
// a host logged on for the previous user and, if `table` is in a subreport, all tables of the main report to
// which a host has logged on.
void unite(const Databases& databases, const QETableRef& table, const DBDatabaseDefinition& in) {
    forEachTable(databases, [&](const QETableRef& other, const DBDatabaseDefinition& ofOther) {
        const auto joining = table.companions;
        const bool isOfMain = isMain(ofOther) && !isMain(in) && other.companions && other.companions->isGiven;
        const bool mayUnite = other.companions != joining && (other.logon == OwnLogon::former || isOfMain);
        if (!mayUnite || !readsAlike(table, in, other, ofOther)) return;
        forEachTable(databases, [&](QETableRef& each, auto&&) {
            if (each.companions == joining) each.companions = other.companions;
        });
    });
}

}  // namespace

void DBDatabaseDefinition::noteCompanions() {
    const Databases all = databasesOfReport(document_);
    forEachTable(all, [&](QETableRef& table, const DBDatabaseDefinition& database) {
        if (table.companions) return;
        Databases nearest = all;
        std::ranges::stable_partition(nearest, [&](const auto* one) { return one == &database; });
        forEachTable(nearest, [&](const QETableRef& other, const DBDatabaseDefinition& ofOther) {
            // Doesn't join tables of another subreport if a host has logged on to them separately.
            const bool mayJoin =
                &ofOther == &database || isMain(ofOther) || (other.companions && !other.companions->isGiven);
            if (!table.companions && mayJoin && readsAlike(table, database, other, ofOther))
                table.companions = other.companions;
        });
        if (!table.companions) table.companions = new TableCompanions(false);
    });
}

void DBDatabaseDefinition::beginRun() {
    const Databases all = databasesOfReport(document_);
    beginNextUser(all);
    forEachTable(all, [&](const QETableRef& table, const DBDatabaseDefinition& database) {
        if (table.logon == OwnLogon::former) unite(all, table, database);
    });
    forEachTable(all, [](QETableRef& table, auto&&) {
        table.logon = OwnLogon::none;
        if (table.companions && !table.companions->isGiven) table.companions = nullptr;
    });
}

ErrorNumber DBDatabaseDefinition::getConnectionToLogOn(std::size_t index, QEObjectRef& connection,
                                                       bool isSetting) {
    if (index >= tables_.size()) return setError(errors::tableNotFound);
    QETableRef& table = *tables_[index];
    const Databases all = databasesOfReport(document_), reached = isMain(*this) ? all : Databases{this};
    noteCompanions();
    const bool goesOn = isSetting && table.logon == OwnLogon::latest;
    if (table.logon >= OwnLogon::present && !goesOn) beginNextUser(all);
    if (table.logon == OwnLogon::former) unite(reached, table, *this);
    const auto going = table.companions;
    const bool goesAlone =
        table.logon != OwnLogon::former && std::ranges::any_of(tables_, [&](const auto& other) {
            return other.get() != &table && other->companions == going && other->logon != OwnLogon::none;
        });
    const CountedPtr<const TableCompanions> now(new TableCompanions(true));
    forEachTable(all, [](QETableRef& each, auto&&) { each.logon = std::min(each.logon, OwnLogon::present); });
    forEachTable(reached, [&](QETableRef& each, auto&&) {
        if (&each != &table && (goesAlone || each.companions != going)) return;
        each.companions = now;
        each.logon = &each == &table ? OwnLogon::latest : OwnLogon::none;
    });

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

bool DBDatabaseDefinition::leaveCompanions(std::size_t index) {
    QETableRef& table = *tables_[index];
    const auto former = std::exchange(table.companions, nullptr);
    table.logon = std::min(table.logon, OwnLogon::present);
    noteCompanions();
    const bool isLeft = isMain(*this) && std::ranges::none_of(tables_, [&](const auto& other) {
                            return other->companions == former && other->needsConnection();
                        });
    if (!isLeft) return false;
    // Leaves a table in the old database if the new one, such as the next customer's, doesn't have it: all
    // customers may share that table.
    QEObjectRef place = table.getConnection();
    const auto stays = [&](const QETableRef& each) {
        if (each.hasFollowed || each.getKind() == QETableKind::command) return false;
        QETablePtr found;
        ErrorNumber error = place.connect();
        if (!error) error = place.findTable(each.getName(), each.getKind(), found);
        if (error) clearCurrentError();
        return error == errors::tableNotFound;
    };
    forEachTable(databasesOfReport(document_), [&](QETableRef& each, auto&&) {
        if (each.companions == former && !each.hasOwnLocation && !stays(each))
            each.companions = table.companions;
    });
    return true;
}

std::vector<DBDatabaseDefinition*> DBDatabaseDefinition::followSchema(std::size_t index,
                                                                      const CString& former) {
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
        // If the tables had no schema, sets the new schema only for tables that exist in it, because the
        // server may have found the others elsewhere.
        QETablePtr found;
        if (former.empty() &&
            table.getConnection().findTable(now + u"." + each.getName(), each.getKind(), found))
            return clearCurrentError();
        each.table()->schema = now;
        if (following.empty() || following.back() != &database) following.push_back(&database);
    });
    return following;
}

ConnectionChange::Moves DBDatabaseDefinition::follow(const ConnectionChange::Moves& moves) {
    ConnectionChange::Moves own;
    for (const ConnectionChange::Move& move : moves) {
        for (const auto& table : tables_) {
            const QEObjectRef present = table->getConnection();
            if (table->companions != move.table.companions || !table->needsConnection() ||
                present.isWrittenAs(move.to))
                continue;
            QEObjectRef now;
            if (present.copy(now)) return own;
            now.setDllName(move.to.getDllName());
            now.copyLogonOf(move.to, &move.from);
            table->table()->connection = now.connection();
            own.emplace_back(*table, present);
            table->hasFollowed |= !own.back().hasSamePlace;
        }
    }
    return own;
}

}  // namespace varnock
