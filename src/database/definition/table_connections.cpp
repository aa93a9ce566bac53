// The connections of a report's tables: opening them, their logon values, and what their databases can do.
#include <unordered_set>

#include "database/connections/driver_words.h"
#include "database/definition/database_definition.h"
#include "database/engine/session_cache.h"
#include "foundation/errors/error_chain.h"
#include "foundation/logs/diagnostics_log.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

// In the order of DatabaseCapability.
constexpr TextView capabilityNames[] = {
    u"Can Push Down Sorting",
    u"Can Push Down Grouping",
    u"Can Push Down Selection",
    u"Can Push Down Or Selections",
    u"Can Push Down Select Is Null",
    u"Can Do Select Distinct",
    u"Expressions Supported",
    u"Can Execute Asynchronously",
    u"Apply Inner Joins First",
    u"Links Are Read Only",
    u"Tables Are Table Joined",
    u"Left Outer Joins Are Supported",
    u"Right Outer Joins Are Supported",
    u"Full Outer Joins Are Supported",
    u"Union Joins Are Supported",
    u"Cross Joins Are Supported",
    u"Can Handle Parameterized Command",
};

}  // namespace

std::vector<QEObjectRef> DBDatabaseDefinition::collectConnections() const {
    std::vector<QEObjectRef> connections;
    std::unordered_set<const QEConnection*> seen;
    for (const auto& table : tables_) {
        if (seen.insert(table->table()->connection.get()).second)
            connections.push_back(table->getConnection());
    }
    return connections;
}

bool DBDatabaseDefinition::usesSeveralConnections() const {
    return std::ranges::any_of(tables_, [&](const auto& table) {
        return !table->getConnection().isEquivalentConnection(tables_.front()->getConnection());
    });
}

// Tables of one database share their connection within a report, but never between reports: a host that logs
// on to one table of a report means them all, and no other report.
QEObjectRef DBDatabaseDefinition::ownEquivalentOf(const QEObjectRef& connection) const {
    const QEObjectRef given(connection.connection(), this);
    given.passReport();
    for (const auto& table : tables_) {
        const QEObjectRef own = table->getConnection();
        own.passReport();
        if (table->needsConnection() && own.isEquivalentConnection(given)) return own;
    }
    return given;
}

ErrorNumber DBDatabaseDefinition::openConnections() {
    DiagnosticsEvent event(u"Opening database connections");
    event.logInt(u"Number of tables in report", getTableCount());
    for (const auto& table : tables_) {
        if (ErrorNumber error = openTableConnection(*table)) return error;
    }
    return errors::none;
}

ErrorNumber DBDatabaseDefinition::openTableConnection(const QETableRef& table) {
    for (const QEParameter& parameter : table.table()->parameters) {
        if (parameter.kind == QEParameterKind::undeclared)
            return setError(errors::procedureParameterNotFound, errors::none, parameter.name);
    }
    return table.needsConnection() ? table.getConnection().connect() : errors::none;
}

void DBDatabaseDefinition::closeIdleConnections(bool onlyIdle) {
    const DBSessionCache* cache = currentSessionCache();
    const bool sparesBusyOnes = onlyIdle && cache && cache->hasConnections();
    for (QEObjectRef& connection : collectConnections()) {
        if (!sparesBusyOnes || cache->isIdle(*connection.connection())) connection.close();
    }
}

bool DBDatabaseDefinition::allowsPushDown() const {
    return std::ranges::none_of(tables_, [](const auto& table) {
        return table->getKind() == QETableKind::procedure || table->getKind() == QETableKind::command;
    });
}

bool DBDatabaseDefinition::readsByOneQuery() const {
    return allowsPushDown() && !usesSeveralConnections() && !links.hasSpecialJoins();
}

bool DBDatabaseDefinition::readsDistinctRecords(const RDReportDefinition& report) {
    const DBDatabaseDefinition* database = of(report);
    return report.databaseSettings.enableSelectDistinctRecords && database && database->readsByOneQuery();
}

ErrorNumber DBDatabaseDefinition::getCapability(DatabaseCapability capability, bool& answer) const {
    answer = false;
    if (usesSeveralConnections() || links.hasSpecialJoins()) return errors::none;
    if (capability != DatabaseCapability::executeAsynchronously && !allowsPushDown()) return errors::none;
    const auto index = static_cast<std::size_t>(capability) - 1;
    if (index >= std::size(capabilityNames)) return errors::notSupported;
    if (tables_.empty() || (capability == DatabaseCapability::pushDownSorting && hostClauses.orderBy.changed))
        return errors::none;

    QEObjectRef connection = tables_.front()->getConnection();
    const ErrorNumber unknown = connection.getInfoProperty(capabilityNames[index], answer);
    if (!unknown || connection.isOpen()) return unknown;
    clearCurrentError();
    if (ErrorNumber error = connection.connect()) return error;
    return connection.getInfoProperty(capabilityNames[index], answer);
}

ErrorNumber DBDatabaseDefinition::getTableConnection(std::size_t index, QEObjectRef& connection) const {
    if (index >= tables_.size()) return setError(errors::tableNotFound);
    connection = tables_[index]->getConnection();
    return errors::none;
}

// Hosts log on to the first table and mean the report, or to each table by itself.
ErrorNumber DBDatabaseDefinition::getConnectionToLogOn(std::size_t index, QEObjectRef& connection) const {
    if (index >= tables_.size()) return setError(errors::tableNotFound);
    QETableRef& table = *tables_[index];
    table.logon = TableLogon::given;
    connection = table.getConnection();
    const bool isCopyNeeded = std::ranges::any_of(tables_, [&](const auto& other) {
        return other->table() != table.table() && other->logon == TableLogon::given &&
               other->getConnection().isSameConnection(connection);
    });
    if (!isCopyNeeded) return errors::none;
    QEObjectRef own;
    if (ErrorNumber error = connection.copy(own)) return error;
    table.table()->connection = own.connection();
    connection = own;
    return errors::none;
}

bool DBDatabaseDefinition::follow(const std::vector<ConnectionChange::Move>& moves) {
    bool isAny = false;
    for (const ConnectionChange::Move& move : moves) {
        if (move.leavesOthers) continue;
        const std::vector<QEObjectRef> own = collectConnections();
        const bool isOwn =
            std::ranges::any_of(own, [&](const QEObjectRef& one) { return one.isSameConnection(move.to); });
        QEObjectRef shared = isOwn ? move.to : QEObjectRef();
        for (const auto& table : tables_) {
            const QEObjectRef present = table->getConnection();
            // With the table that it has followed.
            const bool hasLogonOfOther = std::ranges::any_of(tables_, [&](const auto& other) {
                return other->hasOwnLogon() && other->getConnection().isSameConnection(present);
            });
            const bool stays = hasLogonOfOther || (move.isByLocation && table->hasOwnLocation);
            if (stays || !table->needsConnection() || present.isSameConnection(shared)) continue;
            // Without a logon, a table belongs to its database. Else it goes with those of the same logon.
            const bool belongsToThem = present.connection()->namesReader()
                                           ? present.isEquivalentConnection(move.from)
                                           : present.hasSamePlace(move.from);
            if (!belongsToThem) continue;
            if (!shared.connection() && move.to.copy(shared)) return isAny;
            table->table()->connection = shared.connection();
            isAny = true;
        }
    }
    return isAny;
}

bool DBDatabaseDefinition::closeForNextReader() {
    bool isAny = false;
    for (QEObjectRef& connection : collectConnections()) {
        if (!connection.connection()->hasOtherReader(logOnMatchMode())) continue;
        connection.close();
        isAny = true;
    }
    return isAny;
}

void DBDatabaseDefinition::uniteLogons() {
    const RDReportDefinition* main = document_.rootReport().reportDefinition();
    const DBDatabaseDefinition* const ofMain = main ? of(*main) : nullptr;
    std::vector<QETableRef*> united;
    // The name of a file is all of its logon.
    for (const bool areFiles : {false, true}) {
        const auto readersOf = [&](const DBDatabaseDefinition* database) {
            std::vector<QETableRef*> readers;
            if (!database) return readers;
            for (const auto& table : database->tables_) {
                const QEConnection& connection = *table->getConnection().connection();
                if (connection.isFileConnection() ? areFiles : !areFiles && connection.namesReader())
                    readers.push_back(table.get());
            }
            return readers;
        };
        // Those whose next logon could be for a table of this database, too.
        const std::vector<QETableRef*> here = readersOf(this),
                                       above = readersOf(ofMain == this ? nullptr : ofMain);
        const std::vector<QETableRef*>& leading = above.empty() ? here : above;
        for (QETableRef* table : here) {
            if (!table->hasOwnLogon() || table->logon == TableLogon::apart) continue;
            const auto isOther = [&](const QETableRef* one) { return one != table; };
            const auto isAlike = [&](const QETableRef* one) {
                return isOther(one) && one->getConnection().isEquivalentConnection(table->getConnection());
            };
            const auto isGivenToBoth = [&](const QETableRef* one) {
                return one->hasOwnLogon() && isAlike(one);
            };
            const auto isFree = [&](const QETableRef* one) {
                return one->logon != TableLogon::apart && isGivenToBoth(one);
            };
            if (std::ranges::any_of(leading, isOther) && std::ranges::none_of(leading, isAlike))
                table->logon = TableLogon::apart;
            else if (std::ranges::any_of(here, isFree) || std::ranges::any_of(above, isGivenToBoth))
                united.push_back(table);
        }
    }
    for (const auto& table : tables_)
        if (table->logon == TableLogon::given) table->logon = TableLogon::used;
    for (QETableRef* table : united) table->logon = TableLogon::shared;
}

void DBDatabaseDefinition::lendLogonTo(const QEObjectRef& connection) const {
    const RDReportDefinition* main = document_.rootReport().reportDefinition();
    if (connection.connection()->isFileConnection() || connection.connection()->namesReader()) return;
    for (const DBDatabaseDefinition* database : {this, main ? of(*main) : this}) {
        if (!database) continue;
        for (const auto& table : database->tables_) {
            const QEObjectRef own = table->getConnection();
            if (own.connection()->namesReader() && own.hasSamePlace(connection))
                return connection.takeLogonOf(own);
        }
    }
}

ErrorNumber DBDatabaseDefinition::getTableSessionUserId(std::size_t index, CString& userId) const {
    QEObjectRef connection;
    if (ErrorNumber error = getTableConnection(index, connection)) return error;
    userId = connection.getSessionUserId();
    return errors::none;
}

ErrorNumber DBDatabaseDefinition::setTableSessionInfo(std::size_t index, TextView userId, TextView password) {
    QEObjectRef connection;
    if (ErrorNumber error = getConnectionToLogOn(index, connection)) return error;
    connection.setSessionInfo(userId, password);
    return errors::none;
}

ErrorNumber DBDatabaseDefinition::getTableLogOnInfo(std::size_t index, LogOnInfo& info) const {
    QEObjectRef connection;
    if (ErrorNumber error = getTableConnection(index, connection)) return error;
    info = connection.readLogOnInfo();
    return errors::none;
}

ErrorNumber DBDatabaseDefinition::setTableLogOnInfo(std::size_t index, const LogOnInfo& info,
                                                    bool writeEmptyPassword) {
    QEObjectRef connection;
    if (ErrorNumber error = getConnectionToLogOn(index, connection)) return error;
    connection.writeLogOnInfo(info, writeEmptyPassword);
    return errors::none;
}

ErrorNumber DBDatabaseDefinition::testTableConnectivity(std::size_t index, bool closeAfter) {
    QEObjectRef connection;
    if (ErrorNumber error = getTableConnection(index, connection)) return error;
    return tables_[index]->needsConnection() ? connection.testConnectivity(closeAfter) : errors::none;
}

ErrorNumber DBDatabaseDefinition::convertDatabaseDriver(const CString& driverName) {
    const CString word = serverTypeToDriverWord(driverName);
    if (word.empty()) return setError(errors::notSupported);
    for (QEObjectRef& connection : collectConnections()) connection.setDllName(word);
    return errors::none;
}

}  // namespace varnock
