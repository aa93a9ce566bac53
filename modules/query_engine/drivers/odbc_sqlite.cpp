// SQLite through its ODBC driver, which is used only if a host asks for it.
#include "query_engine/drivers/odbc_driver.h"

namespace varnock::engine {

namespace {

class SqliteOdbcDialect final : public Dialect {
public:
    using Dialect::Dialect;
    bool hasLooseTypes() const override { return true; }
    std::optional<Sql> distinguishing(const Term& term) const override {
        return u"rtrim(" + term.sql + u") COLLATE BINARY";
    }
};

class SqliteOdbcDriver final : public OdbcDriver {
public:
    char16_t defaultQuote() const override { return u'"'; }
    std::shared_ptr<const Dialect> dialect(char16_t quote, const CString&, const Ask&) const override {
        return std::make_shared<SqliteOdbcDialect>(quote);
    }
};

}  // namespace

const OdbcDriver& sqliteOdbcDriver() {
    static const SqliteOdbcDriver driver;
    return driver;
}

}  // namespace varnock::engine
