// PostgreSQL and its own ODBC driver.
#include "platform/locale/locale_items.h"
#include "query_engine/drivers/odbc_driver.h"
#include "query_engine/sql/postgres_dialect.h"
#include "query_engine/values.h"

namespace varnock::engine {

namespace {

class PostgresOdbcDriver final : public OdbcDriver {
public:
    std::span<const Setting> settings() const override {
        // Statements aren't prepared on the server, because each runs only once and preparing would cost an
        // extra request. `readonly` is 0, because a data source that is only for reading would refuse to
        // declare a cursor. The time limits are for servers that go silent: the system would wait a quarter
        // of an hour, or two hours if nothing is being sent, and forever if a server accepts a logon and
        // doesn't answer.
        static constexpr Setting own[] = {{u"useserversideprepare", u"0"},
                                          {u"boolsaschar", u"0"},
                                          {u"keepalivetime", u"10"},
                                          {u"keepaliveinterval", u"5"},
                                          {u"pqopt", u"tcp_user_timeout=20000 connect_timeout=20"},
                                          {u"readonly", u"0", true}};
        return own;
    }

    bool readsFromSource(TextView setting) const override {
        constexpr TextView onlyInText[] = {u"Server", u"UID", u"PWD"};
        // Most short names, such as A6 for ConnSettings, are also known only in a connection string.
        constexpr TextView shortInSource[] = {u"AB", u"BI", u"D6"};
        return setting.size() == 2 ? isAmong(shortInSource, setting) : !isAmong(onlyInText, setting);
    }
    // Encodes characters that would need braces, because the driver decodes no password in braces.
    CString passwordFromSource(CString password) const override {
        constexpr std::pair<TextView, TextView> codes[] = {
            {u";", u"%3B"}, {u"{", u"%7B"}, {u"}", u"%7D"}, {u"\"", u"%22"}};
        for (const auto& [character, code] : codes) password.replace(character, code);
        return password;
    }
    // The driver decodes passwords like parts of a web address.
    TextView replacedInPasswords() const override { return u"+%"; }

    Fault faultOf(TextView state) const override {
        if (state == u"42703") return Fault::column;
        if (state == u"42P01") return Fault::table;
        return state.starts_with(u"57P") ? Fault::link : OdbcDriver::faultOf(state);
    }
    // If a server disappears without closing the connection, the driver reports only a general error, and
    // treats the connection as alive.
    TextView probe() const override { return u"SHOW server_version"; }
    char16_t defaultQuote() const override { return u'"'; }
    bool holdsAllRows() const override { return true; }
    bool readsAgain() const override { return true; }
    bool hasWideIntegers() const override { return true; }
    // The driver returns the current day for moments after the year 9999.
    bool guessesMoments() const override { return true; }

    std::shared_ptr<const Dialect> dialect(char16_t, const CString& language, const Ask& ask) const override {
        const auto firstCollation = [&](std::initializer_list<CString> names) {
            for (const CString& name : names) {
                // Only servers with UTF-8, from version 13 on, can normalize texts.
                Sql question =
                    u"SELECT 1 FROM pg_collation WHERE collname = ? AND getdatabaseencoding() = 'UTF8' AND "
                    u"CAST(current_setting('server_version_num') AS integer) >= 130000";
                question.values.push_back(QEValue::ofText(name));
                if (!ask(question).isNull()) return name;
            }
            return CString();
        };
        // Also tries names such as "zh-Hans-CN-x-icu", because the server lists languages with several
        // scripts only with their script.
        const CString order = firstCollation({language + u"-x-icu", tagWithScript(language) + u"-x-icu"});
        return std::make_shared<PostgresDialect>(
            order, firstCollation({u"pg_c_utf8", u"C.utf8", u"C.UTF-8", u"und-x-icu", order}));
    }
    // The driver looks only into the first schema, which may be the user's own.
    TextView schemasQuestion() const override { return u"SELECT unnest(current_schemas(false))"; }
    bool hasOverloads() const override { return true; }
    // Looks for the type `citext`, which the driver calls "unknown", like all types of extensions. COALESCE
    // with a null gives a domain's base type instead of the domain.
    Sql caseQuestion(const Sql& statement, std::size_t index, const OriginOf&) const override {
        Sql names;
        for (std::size_t i = 0; i <= index; ++i)
            names.add(u"\"{" + integerText(static_cast<std::int64_t>(i)) + u"}\"");
        return u"SELECT 1 FROM pg_type WHERE typname = 'citext' AND oid = pg_typeof(COALESCE((SELECT \"{" +
               integerText(static_cast<std::int64_t>(index)) + u"}\" FROM (" + statement + u") columns (" +
               names + u")), NULL))";
    }
    // The server refuses to compare columns with different collations, unless one of these is the database's
    // default, number 100. The query returns the second column's collation, or the first's if the second
    // column belongs to a command.
    TextView collationQuestion() const override {
        return u"SELECT (array_agg(quote_ident(nspname) || '.' || quote_ident(collname) ORDER BY place "
               u"DESC))[1] "
               u"FROM (VALUES (1, ?, ?, ?), (2, ?, ?, ?)) ends (place, own_schema, own_table, own_column) "
               u"JOIN pg_attribute ON attname = own_column AND attrelid = "
               u"to_regclass(concat_ws('.', quote_ident(NULLIF(own_schema, '')), quote_ident(own_table))) "
               u"JOIN pg_collation c ON c.oid = attcollation JOIN pg_namespace n ON n.oid = collnamespace "
               u"HAVING min(c.oid) <> 100 AND (count(*) = 1 OR min(c.oid) <> max(c.oid))";
    }

    void correct(QEField& field, std::uint64_t size) const override {
        // The size that the driver returns for a text without a limit.
        constexpr std::uint64_t sizeOfUnlimitedText = 255;
        OdbcDriver::correct(field, size);
        const CString native = field.nativeType;
        // Checks the native type, because the driver also treats a column of five bits as a boolean.
        if (native == u"bool")
            field = fieldOfType(ValueType::boolean);
        else if (field.type == ValueType::boolean)
            field = stringField(0);
        if (plainType(field.type) == ValueType::string) {
            const bool hasLimit = (native == u"varchar" || native == u"char" || native == u"bpchar") &&
                                  size != sizeOfUnlimitedText;
            field = stringField(hasLimit ? size : 0);
        }
        field.nativeType = native;
    }
};

}  // namespace

const OdbcDriver& postgresOdbcDriver() {
    static const PostgresOdbcDriver driver;
    return driver;
}

}  // namespace varnock::engine
