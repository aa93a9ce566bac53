// The differences between ODBC drivers, and between the servers behind them.
#pragma once

#include "query_engine/drivers/driver.h"

namespace varnock::engine {

// An ODBC driver and its special features. This base class is used for unknown drivers.
class OdbcDriver {
public:
    struct Setting {
        TextView name;
        TextView value;
        // Whether this overrides the settings of the logon and the data source.
        bool always = false;
    };
    // Runs a statement and returns its first value, or null if there are no rows.
    using Ask = std::function<QEValue(const Sql&)>;
    enum class Fault { statement, column, table, link };

    virtual ~OdbcDriver() = default;

    // Returns the settings that the driver gets for each logon.
    virtual std::span<const Setting> settings() const { return {}; }
    // Whether the driver uses this setting if it is in a data source. Some have an effect only in a
    // connection string.
    virtual bool readsFromSource(TextView /*setting*/) const { return true; }
    // Returns a data source's password in the form that a connection string needs.
    virtual CString passwordFromSource(CString password) const { return password; }
    // Returns the characters that the driver replaces in a password, unless it is in braces.
    virtual TextView replacedInPasswords() const { return {}; }
    virtual Fault faultOf(TextView state) const;
    // Returns a statement that every server answers, to test the connection. Empty if the driver notices by
    // itself that its server is lost.
    virtual TextView probe() const { return {}; }
    // Returns a query whose result is a statement such as "KILL QUERY 5", with which another connection can
    // end this connection's queries. Empty if SQLCancel does this safely.
    virtual TextView cancelQuestion() const { return {}; }
    // Returns the quotation mark for names, if it is known before the server has answered; otherwise 0.
    virtual char16_t defaultQuote() const { return 0; }
    // Whether queries need an OdbcServerCursor, because the driver would keep all their rows in memory.
    virtual bool holdsAllRows() const { return false; }
    // Whether the driver can return the rest of a long value from a block of rows. Many drivers claim this
    // wrongly.
    virtual bool readsAgain() const { return false; }
    // Whether the driver supports 64-bit integers.
    virtual bool hasWideIntegers() const { return false; }
    // Whether the driver returns midnight of the current day for a moment that it can't read. If so, that
    // value is read again as text, which then has no valid date.
    virtual bool guessesMoments() const { return false; }
    // Whether a time may be a duration. It is then read as a text, which alone shows whether it fits into a
    // day.
    virtual bool keepsDurations() const { return false; }
    // Whether texts are sent and received as UTF-8, because the driver miscounts the units of UTF-16.
    virtual bool usesUtf8() const { return false; }

    // Returns the database, table and name of a column, as ODBC reports them.
    using OriginOf = std::function<std::vector<CString>()>;
    // Returns a query that has a row only if the server ignores letter case in the column at `place` of the
    // statement's result. Empty if the server can't be asked.
    virtual Sql caseQuestion(const Sql& /*statement*/, std::size_t /*place*/, const OriginOf&) const {
        return {};
    }
    // Returns a query for the collation that a comparison of two columns must name. Its "?" marks stand for
    // the schema, which may be empty, the table and the name of each column. Empty if the server can compare
    // all texts.
    virtual TextView collationQuestion() const { return {}; }
    // Whether the statement may return rows. If not, it only changes the database, and must not run just to
    // find out its columns.
    virtual bool mayGiveRows(TextView /*statement*/) const { return true; }

    virtual std::shared_ptr<const Dialect> dialect(char16_t quote, const CString& language,
                                                   const Ask& ask) const;
    // Returns a query for the schemas in which the server looks for a name without a schema, in this order.
    // Empty if the driver finds all tables of that name.
    virtual TextView schemasQuestion() const { return {}; }
    // Whether several procedures may have one name.
    virtual bool hasOverloads() const { return false; }
    // Corrects the field that was derived from the column's ODBC type and size.
    virtual void correct(QEField& field, std::uint64_t size) const;
};

// Returns the driver with this file name or, for the name of a database system such as "PostgreSQL", the
// driver for that system.
const OdbcDriver& odbcDriverNamed(const CString& name);
const OdbcDriver& postgresOdbcDriver();
const OdbcDriver& mySqlOdbcDriver();
const OdbcDriver& mariaDbOdbcDriver();
const OdbcDriver& sqliteOdbcDriver();

}  // namespace varnock::engine
