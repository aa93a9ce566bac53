// The root object of the query engine, and the module's entry point.
#include "database/engine/engine_version.h"
#include "query_engine/connections/connection.h"
#include "query_engine/failure.h"
#include "query_engine/rows/query_plan.h"
#include "query_engine/rows/rowset.h"
#include "query_engine/session.h"
#include "query_engine/sql/plain_dialect.h"

namespace varnock::engine {

namespace {

class Engine final : public QEEngine {
public:
    QEConnectionPtr createConnection() override { return new Connection(pool_); }
    HRESULT matchConnection(QEConnection& connection, QEMatchMode mode) override {
        return answering([&] { return Connection::of(connection).shareMatchingLink(mode) ? S_OK : S_FALSE; });
    }
    bool closeMatchingConnections(const QEConnection& connection, QEMatchMode mode) override {
        return pool_->closeMatching(Connection::of(connection).settings(), mode);
    }

    HRESULT openRowset(const QEQuery& query, bool inBackground, std::unique_ptr<QERowset>& rowset) override {
        return answering([&] {
            rowset = openRows(query, inBackground);
            for (const QETablePtr& table : tablesOf(query))
                if (!table->holdsHostRows()) Connection::of(*table->connection).noteReader();
        });
    }
    HRESULT getSqlStatements(const QEQuery& query, std::vector<CString>& statements,
                             bool& holdSelection) override {
        return answering([&] {
            const QueryPlan plan(query, ValueForm::writtenOut);
            statements = plan.statements();
            holdSelection = plan.holdsSelection();
        });
    }
    HRESULT writeCommand(const QEQuery& query, std::span<const CString> names, CString& text) override {
        return answering([&] {
            text =
                TextView(SqlWriter(PlainDialect(), ValueForm::writtenOut).select(query, false, names).text);
        });
    }
    HRESULT validateExpression(QEExpression& expression) override {
        return answering([&] {
            const LinkPtr link = expression.tables.empty() ? Connection::of(*expression.connection).link()
                                                           : linkOfTable(*expression.tables.front());
            const std::shared_ptr<const Dialect> dialect = link->dialect();
            SqlWriter writer(*dialect, ValueForm::bound);
            const bool isBesideCommand = std::erase_if(
                expression.tables, [&](const QETablePtr& table) { return writer.standsAlone(*table); });
            for (const QETablePtr& table : expression.tables) nameSharedColumns(writer, *link, *table, {});
            std::vector<QEField> columns;
            try {
                columns = link->describe(writer.describe(expression), nullptr);
            } catch (const Failure& failure) {
                if (!isBesideCommand) throw;
                fail(failure.reason +
                         u". This server can't evaluate SQL expressions with a command's columns: write the "
                         u"expression into the command, or use a formula.",
                     failure.result);
            }
            if (columns.size() != 1) fail(u"An SQL expression must return exactly one value.");
            expression.result = columns.front();
            expression.result.name = expression.name;
        });
    }

    HRESULT saveSession(const QESession& session, std::vector<BYTE>& bytes) override {
        return answering([&] { bytes = writeSession(session); });
    }
    HRESULT loadSession(std::span<const BYTE> bytes, QESession& session) override {
        return answering([&] { session = readSession(bytes, *this); });
    }

private:
    const std::shared_ptr<LinkPool> pool_ = std::make_shared<LinkPool>(connectTo);
};

}  // namespace

extern "C" [[gnu::visibility("default")]] QEEngine* CreateQueryEngine(DWORD version) noexcept {
    QEEnginePtr engine;
    if (version == queryEngineVersion) answering([&] { engine = new Engine; });
    return engine.detach();
}

}  // namespace varnock::engine
