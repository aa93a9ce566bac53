#include "database/definition/connection_change.h"

#include "database/definition/database_definition.h"
#include "foundation/errors/error_chain.h"

namespace varnock {

ConnectionChange::Move::Move(const QETableRef& table, const QEObjectRef& from)
    : table(table),
      from(from),
      to(table.getConnection()),
      hasSameReader(to.connection()->hasReadersOf(*from.connection(), logOnMatchMode())),
      hasSamePlace(to.hasSamePlace(from)) {}

ConnectionChange::ConnectionChange(DBDatabaseDefinition& database) {
    database.noteCompanions();
    for (const auto& table : database.getTables()) {
        const QEObjectRef present = table->getConnection();
        // Passes on the report's folder, because a report's file may name its database by a relative path.
        present.passReport();
        Former& former = former_.emplace_back(ObservedPtr(table.get()));
        // Ignores a failure, because without an engine no connection can change.
        if (present.copy(former.connection)) clearCurrentError();
    }
}

ConnectionChange::Moves ConnectionChange::moves() const {
    Moves moves;
    for (const auto& [table, from] : former_) {
        if (!table) continue;
        const QEObjectRef to = table->getConnection();
        const auto isSame = [&](const Move& other) {
            return other.to.connection() == to.connection() && other.table.companions == table->companions;
        };
        if (!from.connection() || !table->needsConnection() || std::ranges::any_of(moves, isSame)) continue;
        if (!to.isWrittenAs(from)) moves.emplace_back(*table.get(), from);
    }
    return moves;
}

}  // namespace varnock
