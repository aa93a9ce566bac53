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

// Lets a new table share the connection of other tables in its report, because a logon to one of them applies
// to all. Doesn't share connections of other reports.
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

bool DBDatabaseDefinition::closeForNextReader(bool holdsRecords) {
    bool isAny = false;
    for (const QEObjectRef& connection : collectConnections())
        isAny |= connection.connection()->closeForNextReader(logOnMatchMode(), holdsRecords);
    return isAny;
}

void DBDatabaseDefinition::lendLogonTo(const QEObjectRef& connection) const {
    const RDReportDefinition* main = document_.rootReport().reportDefinition();
    if (connection.connection()->isFileConnection() || connection.connection()->namesReader()) return;
    for (const DBDatabaseDefinition* database : {this, main ? of(*main) : this}) {
        if (!database) continue;
        for (const auto& table : database->tables_) {
            const QEObjectRef own = table->getConnection();
            if (own.connection()->namesReader() &&
                own.connection()->hasSameDatabase(*connection.connection()))
                return connection.copyLogonOf(own);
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
    if (ErrorNumber error = getTableConnection(index, connection)) return error;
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
