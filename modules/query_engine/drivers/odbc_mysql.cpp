// MySQL and MariaDB, each through its own or the other's driver.
#include "query_engine/drivers/odbc_driver.h"

namespace varnock::engine {

namespace {

class MySqlDialect final : public Dialect {
public:
    // `mode` is the session's sql_mode.
    MySqlDialect(char16_t quote, const CString& mode)
        : Dialect(quote),
          hasBackslashes_(mode.find(u"NO_BACKSLASH_ESCAPES") < 0),
          quotesNames_(mode.find(u"ANSI_QUOTES") >= 0) {}

    SqlToken firstToken(TextView text) const override {
        return firstMySqlToken(text, hasBackslashes_, quotesNames_);
    }

    bool joinsFully() const override { return false; }

    CString literal(const QEValue& value) const override {
        CString text = Dialect::literal(value);
        if (!hasBackslashes_) return text;
        text.replace(u"\\", u"\\\\");
        text.replace(u"\n", u"\\n");
        text.replace(u"\r", u"\\r");
        return text;
    }

    // The server doesn't list columns that the user may not read.
    bool hidesColumns() const override { return true; }
    Sql columnsByCatalogue(const QETable& table, TextView source) const override {
        // Returns no row if the list of columns is too long, because the server would cut it.
        Sql question =
            u"SELECT CONCAT('SELECT ', GROUP_CONCAT('`', REPLACE(column_name, '`', '``'), '`' "
            u"ORDER BY ordinal_position), ' FROM ', ?, ' WHERE 0 = 1') AS answer FROM "
            u"information_schema.columns WHERE FIND_IN_SET('select', privileges) AND "
            u"CAST(table_schema AS BINARY) = COALESCE(NULLIF(?, ''), DATABASE()) AND "
            u"CAST(table_name AS BINARY) = ? HAVING LENGTH(answer) < @@group_concat_max_len";
        for (const TextView value : {source, TextView(table.schema), TextView(table.name)})
            question.values.push_back(QEValue::ofText(value));
        return question;
    }

    std::optional<Sql> distinguishing(const Term& term) const override {
        return u"CAST(RTRIM(" + term.sql + u") AS BINARY)";
    }

    // Adds 0 to a column of years. Otherwise the server would take the numbers 1 to 99 for the years 2001 to
    // 1999.
    std::optional<Sql> indexable(const Term& term) const override {
        if (term.operand.field().nativeType == u"year") return u"(" + term.sql + u" + 0)";
        return Dialect::indexable(term);
    }

    // Adds 0 days to a date, which makes it null if it lacks its day or is all zeros. A time may be a
    // duration, which is null unless it fits into a day.
    Sql nullable(const Term& term) const override {
        const Sql& value = term.sql;
        switch (term.operand.field().type) {
            case ValueType::date:
            case ValueType::dateTime:
                return u"(" + value + u" + INTERVAL 0 DAY)";
            case ValueType::time:
                return u"CASE WHEN " + value + u" >= '00:00:00' AND " + value + u" < '24:00:00' THEN 1 END";
            default:
                return value;
        }
    }

private:
    bool hasBackslashes_;
    bool quotesNames_;
};

class MySqlOdbcDriver : public OdbcDriver {
public:
    // SQLCancel isn't safe: between two requests to the server, these drivers close the statement instead,
    // and free the rows that another thread is reading.
    TextView cancelQuestion() const override { return u"SELECT CONCAT('KILL QUERY ', CONNECTION_ID())"; }
    char16_t defaultQuote() const override { return u'`'; }
    bool keepsDurations() const override { return true; }
    bool hasWideIntegers() const override { return true; }
    Sql caseQuestion(const Sql&, std::size_t, const OriginOf& originOf) const override {
        Sql question =
            u"SELECT 1 FROM information_schema.columns WHERE table_schema = ? AND table_name = ? AND "
            u"column_name = ? AND (RIGHT(collation_name, 3) = '_ci' OR data_type = 'uuid')";
        for (const CString& part : originOf()) question.values.push_back(QEValue::ofText(part));
        return question;
    }
    // The server refuses to compare two columns of one character set if their collations differ and neither
    // is binary. Takes the second column's collation, so that its index can still be used.
    TextView collationQuestion() const override {
        return u"SELECT t.collation_name FROM information_schema.columns f JOIN information_schema.columns t "
               u"ON f.character_set_name = t.character_set_name AND f.collation_name <> t.collation_name "
               u"WHERE f.table_schema = COALESCE(NULLIF(?, ''), DATABASE()) AND f.table_name = ? AND "
               u"f.column_name = ? AND t.table_schema = COALESCE(NULLIF(?, ''), DATABASE()) AND "
               u"t.table_name = ? AND t.column_name = ? AND RIGHT(f.collation_name, 4) <> '_bin' AND "
               u"RIGHT(t.collation_name, 4) <> '_bin'";
    }
    // Called only if preparing the statement has shown no columns, as for a procedure.
    bool mayGiveRows(TextView statement) const override {
        constexpr TextView changes[] = {u"ALTER", u"CREATE", u"DELETE",  u"DROP",   u"GRANT",    u"INSERT",
                                        u"LOAD",  u"RENAME", u"REPLACE", u"REVOKE", u"TRUNCATE", u"UPDATE"};
        std::vector<TextView> words;
        while (!statement.empty()) {
            words.push_back(firstMySqlToken(statement).text);
            statement.remove_prefix(words.back().size());
        }
        const auto has = [](std::span<const TextView> some, TextView word) {
            return std::ranges::any_of(some, [&](TextView one) { return isSameEngineName(one, word); });
        };
        return words.empty() || !has(changes, words.front()) || has(words, u"RETURNING");
    }

    std::shared_ptr<const Dialect> dialect(char16_t quote, const CString&, const Ask& ask) const override {
        return std::make_shared<MySqlDialect>(quote, TextView(ask(u"SELECT @@sql_mode").text));
    }
};

// MariaDB's driver, which reaches both servers.
class MariaDbOdbcDriver final : public MySqlOdbcDriver {
public:
    std::span<const Setting> settings() const override {
        // The server must prepare statements, because later drivers would otherwise quote all parameters and
        // read FLOAT with six digits.
        // There is no limit for reading from a network that has gone silent: the driver has only
        // READ_TIMEOUT, which would end slow queries too.
        static constexpr Setting own[] = {{u"charset", u"utf8mb4", true},
                                          {u"EDSERVER", u"1", true},
                                          {u"CONN_TIMEOUT", u"20"},
                                          {u"WRITE_TIMEOUT", u"20"}};
        return own;
    }
    // In UTF-16, the driver takes U+00D8 and all other characters whose lower byte is D8 to DB for the first
    // half of a surrogate pair. It then returns a text with too short a length, and sends the server whatever
    // follows the text in memory.
    bool usesUtf8() const override { return true; }
};

}  // namespace

const OdbcDriver& mySqlOdbcDriver() {
    static const MySqlOdbcDriver driver;
    return driver;
}

const OdbcDriver& mariaDbOdbcDriver() {
    static const MariaDbOdbcDriver driver;
    return driver;
}

}  // namespace varnock::engine
