// Where ODBC's drivers and the servers behind them differ.
#pragma once

#include "query_engine/drivers/driver.h"

namespace varnock::engine {

// This class itself is a driver of which nothing is known.
class OdbcDriver {
public:
    struct Setting {
        TextView name;
        TextView value;
        // Even where the logon or the data source says otherwise.
        bool always = false;
    };
    // Answers the first value of a statement, and null for no rows.
    using Ask = std::function<QEValue(const Sql&)>;
    enum class Fault { statement, column, table, link };

    virtual ~OdbcDriver() = default;

    // What the driver gets for each logon.
    virtual std::span<const Setting> settings() const { return {}; }
    virtual Fault faultOf(TextView state) const;
    // A statement that every server answers. Empty where the driver knows by itself whether its server is
    // there.
    virtual TextView probe() const { return {}; }
    // Gives the statement by which another connection ends the queries of the one that is asked. Empty where
    // SQLCancel does that safely.
    virtual TextView cancelQuestion() const { return {}; }
    // What marks names, as far as that is known before the server has answered; else 0.
    virtual char16_t usualQuote() const { return 0; }
    // Whether queries need an OdbcServerCursor, since the driver would hold all their rows in memory.
    virtual bool holdsAllRows() const { return false; }
    // Whether the rest of a long value can be read out of a block of rows. Many drivers claim it that can't.
    virtual bool readsAgain() const { return false; }
    // Whether it knows integers of 64 bits.
    virtual bool hasWideIntegers() const { return false; }
    // Whether a moment that the driver can't read comes as the beginning of the current day. Its text then
    // has no date.
    virtual bool guessesMoments() const { return false; }
    // Whether a time may be a duration, of which only a text tells whether it fits into a day.
    virtual bool keepsDurations() const { return false; }
    // Whether texts go to it and come from it as the bytes of UTF-8, since it miscounts the units of UTF-16.
    virtual bool usesUtf8() const { return false; }

    // Gives a row where texts of a statement's column are equal that differ in case only. Empty where that
    // can't be asked. `originOf` answers the database, table and name that ODBC knows of the column.
    using OriginOf = std::function<std::vector<CString>()>;
    virtual Sql caseQuestion(const Sql& /*statement*/, std::size_t /*place*/, const OriginOf&) const {
        return {};
    }
    // Gives a row with the collation that a comparison of two columns must name, for schema, table and name
    // of each; a schema may be empty. Empty where the server compares all texts.
    virtual TextView collationQuestion() const { return {}; }
    // False for a statement that only changes the database. It mustn't run to have its columns known.
    virtual bool mayGiveRows(TextView /*statement*/) const { return true; }

    virtual std::shared_ptr<const Dialect> dialect(char16_t quote, const CString& language,
                                                   const Ask& ask) const;
    // Gives the schemas in which the server looks for a name that has none, in this order. Empty where the
    // driver finds all tables of that name.
    virtual TextView schemasQuestion() const { return {}; }
    // Whether several procedures may have one name.
    virtual bool hasOverloads() const { return false; }
    // `field` is what ODBC's type and size make of the column.
    virtual void correct(QEField& field, std::uint64_t size) const;
};

// By the name of the driver's file or of the server's system.
const OdbcDriver& odbcDriverNamed(const CString& name);
const OdbcDriver& postgresOdbcDriver();
const OdbcDriver& mySqlOdbcDriver();
const OdbcDriver& mariaDbOdbcDriver();
const OdbcDriver& sqliteOdbcDriver();

}  // namespace varnock::engine
