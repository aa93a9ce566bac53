// A report document with a real database (SQLite, PostgreSQL or MariaDB) that runs queries without laying out
// pages, and fixtures for tests with it.
#pragma once

#include "database/definition/database_definition.h"
#include "database/engine/session_cache.h"
#include "database/queries/field_binding.h"
#include "database/queries/query_builder.h"
#include "foundation/dates/day_numbers.h"
#include "platform/text/code_page.h"
#include "rows/layout/record_image.h"
#include "support/last_error.h"
#include "support/server_logons.h"
#include "support/stored_report.h"

namespace varnock {

class DatabaseReport : public StoredReport {
public:
    using StoredReport::StoredReport;
    using QueryStep = std::function<ErrorNumber(QEQueryBuilder&)>;

    static CountedPtr<DatabaseReport> create() {
        CountedPtr<DatabaseReport> document(new DatabaseReport);
        EXPECT_TRUE(document->newDocument());
        return document;
    }
    static CountedPtr<DatabaseReport> open(const CString& path) {
        CountedPtr<DatabaseReport> document(new DatabaseReport);
        EXPECT_EQ(document->openDocument(path, AccessMode::readOnly, false), errors::none) << lastErrorText();
        return document;
    }

    DBDatabaseDefinition& database() const { return *DBDatabaseDefinition::of(report()); }

    ErrorNumber addFileTable(const CString& path, const CString& table) {
        QESourceDescription source;
        return database().addTableFromDescription(u"qvdb_sqlite.dll",
                                                  buildDataFileLogonString(path, table, source), source);
    }
    ErrorNumber addServerTable(const CString& table, const ServerLogon& logon = postgresLogon(),
                               const TableValueSource& values = {}) {
        QESourceDescription source;
        const CString text = buildServerLogonString(logon, table, false, nullptr, source);
        return database().addTableFromDescription(logon.driverName, text, source, values);
    }
    // Adds an SQL command that uses the connection of the first table.
    ErrorNumber addCommand(const CString& alias, const CString& text) {
        QESourceDescription source;
        source.kind = QETableKind::command;
        source.alias = alias;
        source.commandText = text;
        return database().addDescribedTable(database().getTable(0)->getConnection(), source);
    }
    void link(const CString& from, const CString& to, QEJoinType join = QEJoinType::inner,
              QELinkOperator comparison = QELinkOperator::equal) {
        ColumnRefPtr source, target;
        ASSERT_EQ(database().findDatabaseField(from, source), errors::none);
        ASSERT_EQ(database().findDatabaseField(to, target), errors::none);
        ASSERT_EQ(database().links.add({source->column(), target->column(), comparison, join}), errors::none);
    }

    // Runs a query for these fields. Returns the rows in the form of `runSqlite`, followed by "error N:
    // reason" if reading fails.
    std::string rows(const std::vector<CString>& names, const QueryStep& more = {}) {
        std::vector<RDFieldDefinition*> fields;
        for (const CString& name : names) fields.push_back(&field(name));
        return rowsOf(fields, more);
    }
    std::string rowsOf(const std::vector<RDFieldDefinition*>& fields, const QueryStep& more = {}) {
        std::string text;
        const ErrorNumber error = read(fields, more, text);
        return error ? text + "error " + std::to_string(error.value()) + ": " + lastErrorText() : text;
    }

    CZDoc* createSubdocumentObject(DWORD number) override { return new DatabaseReport(*this, number); }

    bool readsInBackground = false;

protected:
    std::unique_ptr<ReportDatabase> createDatabase() override {
        return std::make_unique<DBDatabaseDefinition>(*this);
    }

private:
    ErrorNumber read(const std::vector<RDFieldDefinition*>& fields, const QueryStep& more,
                     std::string& text) {
        constexpr DWORD slotSize = maxStringLength + 2;
        QEQueryBuilder query(database());
        if (ErrorNumber error = query.prepareQuery()) return error;
        BoundFields bound;
        for (RDFieldDefinition* one : fields) {
            if (ErrorNumber error = query.addField(*one)) return error;
            bound.push_back(
                {one, static_cast<WORD>(bound.size()), static_cast<DWORD>(8 + bound.size() * slotSize)});
        }
        if (ErrorNumber error = query.addLinks()) return error;
        if (ErrorNumber error = more ? more(query) : errors::none) return error;
        QEFieldBinding binding(database());
        if (ErrorNumber error =
                query.openRowset(binding, report().getCaseInsensitiveSQLData(), readsInBackground))
            return error;
        binding.bind(bound);
        std::vector<BYTE> record(8 + bound.size() * slotSize);
        while (!binding.isAtEnd()) {
            if (ErrorNumber error = binding.readRowValues(bound, record.data(), nullptr)) return error;
            for (const BoundField& one : bound) {
                if (isValuePresent(record.data(), one.slot))
                    text += valueText(binding, one, &record[one.offset]);
                text += &one == &bound.back() ? '\n' : '|';
            }
            if (ErrorNumber error = binding.moveNext()) return error;
        }
        return errors::none;
    }

    static std::string valueText(const QEFieldBinding& binding, const BoundField& bound, const BYTE* place) {
        const auto printed = [](const char* format, auto... values) {
            char text[64];
            std::snprintf(text, sizeof text, format, values...);
            return std::string(text);
        };
        const auto date = [&] {
            const auto [year, month, day] = splitDayNumber(static_cast<LONG>(loadLittle<DWORD>(place)));
            return printed("%04d-%02d-%02d", year, month, day);
        };
        const auto time = [&](LONG seconds) {
            return printed("%02d:%02d:%02d", seconds / 3600, seconds / 60 % 60, seconds % 60);
        };
        GlobalBlockPtr blob;
        switch (bound.type) {
            case ValueType::int16s:
            case ValueType::boolean:
                return std::to_string(static_cast<std::int16_t>(loadLittle<WORD>(place)));
            case ValueType::int32s:
                return std::to_string(static_cast<LONG>(loadLittle<DWORD>(place)));
            case ValueType::date:
                return date();
            case ValueType::time:
                return time(static_cast<LONG>(loadLittle<DWORD>(place)));
            case ValueType::dateTime:
                return date() + " " + time(static_cast<LONG>(loadLittle<DWORD>(place + 4)));
            case ValueType::string:
                return toUtf8(reinterpret_cast<const char16_t*>(place));
            case ValueType::persistentMemo:
                return toUtf8(binding.readMemoValue(bound).value_or(u""));
            case ValueType::blob:
                EXPECT_EQ(binding.readBlobValue(bound, blob), errors::none);
                return blob ? std::string(blob->bytes().begin(), blob->bytes().end()) : "";
            default:
                return printed("%.15g", std::bit_cast<double>(loadLittle<std::uint64_t>(place)) / 100);
        }
    }
};

// The databases on which an `EachDriverTest` runs.
enum class TestDriver { sqlite, postgres };

class DatabaseTest : public testing::Test {
protected:
    // Ends all logons, so that the next test begins without one.
    ~DatabaseTest() override { releaseSharedQueryEngine(); }

    virtual TestDriver driver() const { return TestDriver::sqlite; }
    bool onServer() const { return driver() == TestDriver::postgres; }
    void SetUp() override {
        if (onServer())
            run("SET client_min_messages = error; DROP SCHEMA public CASCADE; CREATE SCHEMA public;");
    }

    std::string run(const std::string& statements) const {
        return onServer() ? sharedPostgresCluster().run(statements)
                          : runSqlite(folder.path("data.db"), statements);
    }
    void add(const CString& table) {
        ASSERT_EQ(onServer() ? document->addServerTable(table)
                             : document->addFileTable(folder.text("data.db"), table),
                  errors::none)
            << lastErrorText();
    }
    DBDatabaseDefinition& database() const { return document->database(); }

    TempFolder folder;
    CountedPtr<DatabaseReport> document = DatabaseReport::create();
};

class PostgresTest : public DatabaseTest {
    TestDriver driver() const override { return TestDriver::postgres; }
};

class EachDriverTest : public DatabaseTest, public testing::WithParamInterface<TestDriver> {
    TestDriver driver() const override { return GetParam(); }
};

#define VARNOCK_FOR_EACH_DRIVER(Suite)                                        \
    INSTANTIATE_TEST_SUITE_P(                                                 \
        On, Suite, testing::Values(TestDriver::sqlite, TestDriver::postgres), \
        [](const auto& one) { return one.param == TestDriver::sqlite ? "SQLite" : "PostgreSQL"; })

}  // namespace varnock
