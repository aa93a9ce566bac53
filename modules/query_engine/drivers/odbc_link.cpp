#include "query_engine/drivers/odbc_link.h"

#include <chrono>
#include <unordered_map>

#include "platform/locale/locale_items.h"
#include "query_engine/drivers/odbc_cursor.h"
#include "query_engine/drivers/odbc_logon.h"
#include "query_engine/drivers/spare_links.h"
#include "query_engine/failure.h"
#include "query_engine/values.h"

namespace varnock::engine {

namespace {

OdbcHandle createOdbcEnvironment() {
    OdbcHandle environment(SQL_HANDLE_ENV, OdbcHandle());
    environment.check(SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, odbcNumber(SQL_OV_ODBC3), 0));
    return environment;
}

QEField fieldOfOdbcType(SQLLEN sqlType, std::uint64_t size, bool isUnsigned) {
    switch (sqlType) {
        case SQL_BIT:
            return fieldOfType(ValueType::boolean);
        case SQL_TINYINT:
            return fieldOfType(isUnsigned ? ValueType::int8u : ValueType::int8s);
        case SQL_SMALLINT:
            return fieldOfType(isUnsigned ? ValueType::int16u : ValueType::int16s);
        case SQL_INTEGER:
            return fieldOfType(isUnsigned ? ValueType::int32u : ValueType::int32s);
        case SQL_BIGINT:
        case SQL_NUMERIC:
        case SQL_DECIMAL:
        case SQL_REAL:
        case SQL_FLOAT:
        case SQL_DOUBLE:
            return fieldOfType(ValueType::number);
        case SQL_TYPE_DATE:
            return fieldOfType(ValueType::date);
        case SQL_TYPE_TIME:
            return fieldOfType(ValueType::time);
        case SQL_TYPE_TIMESTAMP:
            return fieldOfType(ValueType::dateTime);
        case SQL_BINARY:
        case SQL_VARBINARY:
        case SQL_LONGVARBINARY:
            return fieldOfType(ValueType::blob);
        case SQL_LONGVARCHAR:
        case SQL_WLONGVARCHAR:
            return fieldOfType(ValueType::persistentMemo);
        case SQL_CHAR:
        case SQL_VARCHAR:
        case SQL_WCHAR:
        case SQL_WVARCHAR:
            return stringField(size);
        default:
            return stringField(0);
    }
}

// Returns a text attribute of the column, or an empty text if the driver doesn't know it.
CString columnText(const OdbcHandle& statement, SQLUSMALLINT column, SQLUSMALLINT attribute) {
    char16_t text[256] = {};
    SQLColAttributeW(statement, column, attribute, text, sizeof text - sizeof *text, nullptr, nullptr);
    return text;
}

// Column indexes in the results of ODBC's catalogue functions.
namespace catalogue_column {
constexpr std::size_t catalogue = 0, schema = 1, name = 2, tableType = 3, tableRemarks = 4,
                      procedureRemarks = 6;
constexpr std::size_t parameterName = 3, parameterKind = 4, sqlType = 5, typeName = 6, size = 7;
}  // namespace catalogue_column

using CatalogueRow = std::vector<QEValue>;

CString textInCatalogue(const CatalogueRow& row, std::size_t column) {
    return row[column].kind == QEValue::Kind::text ? CString(TextView(row[column].text)) : CString();
}

std::int64_t numberInCatalogue(const CatalogueRow& row, std::size_t column) {
    return row[column].kind == QEValue::Kind::integer ? row[column].integer : 0;
}

SQLWCHAR* textOrNone(const CString& text) {
    return text.empty() ? nullptr : odbcText(text.c_str());
}

// Returns all spellings of the names to try: as given, in lower case and in upper case, because servers
// convert names that weren't quoted.
std::vector<std::pair<CString, CString>> spellingsOf(TextView schema, TextView name) {
    const auto variants = [](TextView text) {
        std::vector<CString> all(3, text);
        all[1].makeLower();
        all[2].makeUpper();
        return all;
    };
    std::vector<std::pair<CString, CString>> spellings;
    for (const CString& first : variants(schema)) {
        for (const CString& second : variants(name)) {
            if (std::ranges::count(spellings, std::pair(first, second)) == 0)
                spellings.emplace_back(first, second);
        }
    }
    return spellings;
}

// What precedes a table's name in a statement.
enum class Owner { none, schema, catalogue };

QETableKind kindOfOdbcTable(const CString& type) {
    if (type.findNoCase(u"VIEW") >= 0) return QETableKind::view;
    if (type == u"SYSTEM TABLE") return QETableKind::systemTable;
    return type == u"SYNONYM" ? QETableKind::synonym
           : type == u"ALIAS" ? QETableKind::alias
                              : QETableKind::table;
}

class OdbcLink final : public Link {
public:
    explicit OdbcLink(const Settings& settings);

    std::shared_ptr<const Dialect> dialect() override;
    bool isThere() const override { return connection_.session().isAlive(); }
    std::vector<CatalogueEntry> listTables() override;
    std::optional<CatalogueEntry> findTable(TextView schema, TextView name, QETableKind wanted) override;
    std::vector<QEParameter> describeParameters(const CatalogueEntry& procedure) override;
    std::vector<QEField> describe(const Sql& statement, const QETable* known) override;
    bool ignoresCase(const Sql& statement, TextView column) override;
    CString collationFor(const QELink& link) override;
    std::unique_ptr<Cursor> open(const Request& request) override;

private:
    class Rows;

    CString information(SQLUSMALLINT item) const;
    // Returns a function that ends this connection's queries through another connection.
    std::function<void()> queryEnder(const Settings& settings) const;
    Owner chooseOwner() const;
    // Returns the first value of the result, or null if there are no rows.
    QEValue firstValue(const Sql& statement);
    std::vector<CString> allValues(const Sql& statement);
    // Returns the result of `ask`, or a recent one for the same question, because a subreport asks again for
    // each group. Results are kept for seconds only, as somebody may alter a column.
    template <class Ask>
    CString remembered(const std::u16string& question, Ask&& ask);
    bool findsCaselessColumn(const Sql& statement, TextView column);
    template <class Call>
    std::vector<CatalogueRow> catalogue(std::size_t columns, Call&& call) const;
    // This and the next function find tables or procedures by a name pattern. With an empty owner, the driver
    // decides where to look. The results have the owner that the driver returns.
    std::vector<CatalogueEntry> tablesLike(const CString& owner, const CString& pattern) const;
    std::vector<CatalogueEntry> proceduresLike(const CString& owner, const CString& pattern) const;
    using Search = decltype(&OdbcLink::tablesLike);
    std::vector<CString> ownersToSearch(TextView schema);
    std::optional<CatalogueEntry> findNamed(Search search, const CString& owner, TextView name);
    CString patternFor(TextView name) const;
    // An owner as the catalogue functions expect it: a catalogue by its name, or a schema as a pattern.
    struct OwnerArguments {
        CString catalogue;
        CString schema;
    };
    OwnerArguments argumentsFor(const CString& owner) const;
    std::size_t ownerColumn() const {
        return owner_ == Owner::catalogue ? catalogue_column::catalogue : catalogue_column::schema;
    }
    CatalogueEntry chooseByOwner(const std::vector<CatalogueEntry>& candidates);
    // Returns the entry, without its schema if statements needn't name it.
    CatalogueEntry named(CatalogueEntry entry) const;
    QEField fieldOf(const CString& typeName, SQLLEN sqlType, std::uint64_t size, bool isUnsigned) const;
    const OdbcDriver& driver() const noexcept { return *connection_.session().driver; }

    const OdbcHandle environment_ = createOdbcEnvironment();
    const OdbcHandle connection_;
    const Owner owner_ = chooseOwner();
    // Empty if owners aren't catalogues.
    const CString ownCatalogue_ = owner_ == Owner::catalogue ? information(SQL_DATABASE_NAME) : CString();

    std::unordered_map<std::u16string, CString> answers_;
    std::chrono::steady_clock::time_point answersEnd_;
    CString dialectLanguage_;
    std::shared_ptr<const Dialect> dialect_;
};

class OdbcLink::Rows final : public Cursor {
public:
    Rows(std::shared_ptr<OdbcLink> link, const Request& request)
        : link_(std::move(link)), statement_(SQL_HANDLE_STMT, link_->connection_) {
        const Sql& asked = request.statement;
        if (link_->driver().holdsAllRows()) cursor_.emplace(statement_, request);
        executeOdbc(statement_, cursor_ ? cursor_->opening(asked.text) : asked.text, asked.values);
        reader_.emplace(statement_, request, link_->driver().readsAgain(), cursor_ ? &*cursor_ : nullptr);
    }

    bool fetch(std::span<QEValue> row) override {
        const bool hasRow = reader_->fetch(row);
        if (!hasRow && cursor_) cursor_->markReadToEnd();
        return hasRow;
    }

private:
    std::shared_ptr<OdbcLink> link_;
    const OdbcHandle statement_;
    std::optional<OdbcServerCursor> cursor_;
    std::optional<OdbcRowReader> reader_;
};

OdbcLink::OdbcLink(const Settings& settings) : connection_(logOnThroughOdbc(environment_, settings)) {
    const OdbcDriver*& driver = connection_.session().driver;
    const OdbcDriver* const unknown = driver;
    driver = &odbcDriverNamed(information(SQL_DRIVER_NAME));
    if (driver == unknown) driver = &odbcDriverNamed(information(SQL_DBMS_NAME));
    if (!driver->cancelQuestion().empty()) connection_.session().endQuery = queryEnder(settings);
}

std::function<void()> OdbcLink::queryEnder(const Settings& settings) const {
    const Request question{driver().cancelQuestion(), std::vector<QEField>(1)};
    const OdbcHandle asking(SQL_HANDLE_STMT, connection_);
    executeOdbc(asking, question.statement.text, {});
    QEValue answer;
    OdbcRowReader(asking, question, false).fetch({&answer, 1});
    return [settings, statement = CString(TextView(answer.text))]() noexcept {
        try {
            const OdbcHandle environment = createOdbcEnvironment();
            const OdbcHandle connection = logOnThroughOdbc(environment, settings);
            const OdbcHandle ending(SQL_HANDLE_STMT, connection);
            SQLExecDirectW(ending, odbcText(statement.c_str()), SQL_NTS);
        } catch (...) {
            // Ignored: the server accepts no more connections or is lost, or memory is full.
        }
    };
}

CString OdbcLink::information(SQLUSMALLINT item) const {
    return answeredText(connection_, [&](char16_t* text, SQLSMALLINT bytes) {
        return SQLGetInfoW(connection_, item, text, bytes, nullptr);
    });
}

Owner OdbcLink::chooseOwner() const {
    const auto servesStatements = [&](SQLUSMALLINT item, SQLUINTEGER bit) {
        SQLUINTEGER usage = 0;
        SQLGetInfoW(connection_, item, &usage, sizeof usage, nullptr);
        return (usage & bit) != 0;
    };
    if (servesStatements(SQL_SCHEMA_USAGE, SQL_SU_DML_STATEMENTS)) return Owner::schema;
    if (!servesStatements(SQL_CATALOG_USAGE, SQL_CU_DML_STATEMENTS)) return Owner::none;
    SQLUSMALLINT place = 0;
    SQLGetInfoW(connection_, SQL_CATALOG_LOCATION, &place, sizeof place, nullptr);
    const bool standsAsSchemasDo = place == SQL_CL_START && information(SQL_CATALOG_NAME_SEPARATOR) == u".";
    return standsAsSchemasDo ? Owner::catalogue : Owner::none;
}

std::shared_ptr<const Dialect> OdbcLink::dialect() {
    const CString language = userTextOrderTag();
    if (!dialect_ || language != dialectLanguage_) {
        const CString quote = information(SQL_IDENTIFIER_QUOTE_CHAR);
        dialect_ = driver().dialect(quote.empty() ? u' ' : quote[0], language,
                                    [this](const Sql& question) { return firstValue(question); });
        dialectLanguage_ = language;
    }
    return dialect_;
}

std::unique_ptr<Cursor> OdbcLink::open(const Request& request) {
    return std::make_unique<Rows>(std::static_pointer_cast<OdbcLink>(shared_from_this()), request);
}

QEValue OdbcLink::firstValue(const Sql& statement) {
    QEValue value;
    open({statement, std::vector<QEField>(1)})->fetch({&value, 1});
    return value;
}

std::vector<CString> OdbcLink::allValues(const Sql& statement) {
    std::vector<CString> values;
    const std::unique_ptr<Cursor> rows = open({statement, std::vector<QEField>(1)});
    for (QEValue value; rows->fetch({&value, 1});) values.emplace_back(TextView(value.text));
    return values;
}

template <class Call>
std::vector<CatalogueRow> OdbcLink::catalogue(std::size_t columns, Call&& call) const {
    const OdbcHandle statement(SQL_HANDLE_STMT, connection_);
    statement.ask([&] { return call(statement); });
    OdbcRowReader reader(statement, {{}, std::vector<QEField>(columns)}, false);
    std::vector<CatalogueRow> rows;
    for (CatalogueRow row(columns); reader.fetch(row);) rows.push_back(row);
    return rows;
}

std::vector<CatalogueEntry> OdbcLink::tablesLike(const CString& owner, const CString& pattern) const {
    namespace column = catalogue_column;
    const OwnerArguments wanted = argumentsFor(owner);
    const auto call = [&](SQLHANDLE statement) {
        return SQLTablesW(statement, textOrNone(wanted.catalogue), SQL_NTS, textOrNone(wanted.schema),
                          SQL_NTS, odbcText(pattern.c_str()), SQL_NTS, nullptr, 0);
    };
    std::vector<CatalogueEntry> entries;
    for (const CatalogueRow& row : catalogue(column::tableRemarks + 1, call)) {
        entries.push_back({kindOfOdbcTable(textInCatalogue(row, column::tableType)),
                           textInCatalogue(row, ownerColumn()), textInCatalogue(row, column::name),
                           textInCatalogue(row, column::tableRemarks)});
    }
    return entries;
}

std::vector<CatalogueEntry> OdbcLink::proceduresLike(const CString& owner, const CString& pattern) const {
    namespace column = catalogue_column;
    if (information(SQL_PROCEDURES) != u"Y") return {};
    const OwnerArguments wanted = argumentsFor(owner);
    const auto call = [&](SQLHANDLE statement) {
        return SQLProceduresW(statement, textOrNone(wanted.catalogue), SQL_NTS, textOrNone(wanted.schema),
                              SQL_NTS, odbcText(pattern.c_str()), SQL_NTS);
    };
    std::vector<CatalogueEntry> entries;
    for (const CatalogueRow& row : catalogue(column::procedureRemarks + 1, call)) {
        // Removes ";1", which some servers append to the name.
        const CString name = textInCatalogue(row, column::name);
        entries.push_back({QETableKind::procedure, textInCatalogue(row, ownerColumn()),
                           name.view().substr(0, name.view().rfind(u';')),
                           textInCatalogue(row, column::procedureRemarks)});
    }
    return entries;
}

CString OdbcLink::patternFor(TextView name) const {
    const CString escape = information(SQL_SEARCH_PATTERN_ESCAPE);
    CString pattern;
    for (const char16_t c : name) {
        if (c == u'%' || c == u'_' || escape == TextView(&c, 1)) pattern += escape;
        pattern += c;
    }
    return pattern;
}

OdbcLink::OwnerArguments OdbcLink::argumentsFor(const CString& owner) const {
    return owner_ == Owner::catalogue ? OwnerArguments{owner, {}} : OwnerArguments{{}, patternFor(owner)};
}

std::vector<CatalogueEntry> OdbcLink::listTables() {
    std::vector<CatalogueEntry> entries = tablesLike(ownCatalogue_, u"%");
    // Removes tables of other catalogues, because "_" in the own catalogue's name may match any letter.
    std::erase_if(entries, [&](const CatalogueEntry& entry) {
        return !ownCatalogue_.empty() && entry.schema != ownCatalogue_;
    });
    std::ranges::transform(entries, entries.begin(), [&](CatalogueEntry& entry) { return named(entry); });
    return entries;
}

std::optional<CatalogueEntry> OdbcLink::findTable(TextView schema, TextView name, QETableKind wanted) {
    const std::vector<CString> owners = ownersToSearch(schema);
    Search searches[] = {&OdbcLink::tablesLike, &OdbcLink::proceduresLike};
    if (wanted == QETableKind::procedure) std::ranges::reverse(searches);
    for (const Search search : searches) {
        for (const CString& owner : owners) {
            std::optional<CatalogueEntry> entry = findNamed(search, owner, name);
            if (!entry) continue;
            // Leaves out the schema if the server finds the table without it, so that the report can move to
            // another schema with another logon.
            const bool isFoundByServer = schema.empty() && !owner.empty() && owner_ == Owner::schema;
            if (isFoundByServer && entry->kind != QETableKind::procedure) entry->schema.clear();
            return entry;
        }
    }
    return {};
}

std::vector<CString> OdbcLink::ownersToSearch(TextView schema) {
    if (!schema.empty()) return {schema};
    const TextView question = driver().schemasQuestion();
    std::vector<CString> owners = question.empty() ? std::vector<CString>() : allValues(question);
    // If the server searches no schema, lets the driver search. Tables that it finds must be named with their
    // schema.
    if (owners.empty()) owners.push_back(ownCatalogue_);
    return owners;
}

std::optional<CatalogueEntry> OdbcLink::findNamed(Search search, const CString& owner, TextView name) {
    for (const auto& [ownerSpelling, nameSpelling] : spellingsOf(owner, name)) {
        std::vector<CatalogueEntry> found = (this->*search)(ownerSpelling, patternFor(nameSpelling));
        std::erase_if(found, [&](const CatalogueEntry& entry) {
            return !isSameEngineName(entry.name, name) ||
                   (!owner.empty() && !isSameEngineName(entry.schema, owner));
        });
        if (found.empty()) continue;
        // Prefers the exact spelling: some servers find names in any case, but two tables may differ only in
        // that.
        for (const auto& [part, wanted] :
             {std::pair(&CatalogueEntry::schema, owner), std::pair(&CatalogueEntry::name, CString(name))}) {
            if (std::ranges::count(found, wanted, part) > 0)
                std::erase_if(found, [&](const CatalogueEntry& entry) { return entry.*part != wanted; });
        }
        const CatalogueEntry chosen = chooseByOwner(found);
        // Refuses overloaded functions, because the catalogue would list all their parameters as those of one
        // function.
        if (driver().hasOverloads() &&
            std::ranges::count(found, chosen.schema, &CatalogueEntry::schema) > 1) {
            fail(u"Several functions have the name " + inQuotes(chosen.name) +
                 u". Add a command that calls the right one.");
        }
        return named(chosen);
    }
    return {};
}

CatalogueEntry OdbcLink::chooseByOwner(const std::vector<CatalogueEntry>& candidates) {
    const CatalogueEntry& first = candidates.front();
    if (std::ranges::all_of(candidates,
                            [&](const CatalogueEntry& one) { return one.schema == first.schema; }))
        return first;
    const CString own = information(SQL_USER_NAME);
    for (const CatalogueEntry& candidate : candidates) {
        if (isSameEngineName(candidate.schema, own)) return candidate;
    }
    fail(u"Several schemas have a table " + inQuotes(first.name) + u". Add the schema to the name, as in " +
         inQuotes(first.schema + u"." + first.name) + u".");
}

// Leaves out the logon's own catalogue, so that a report can move to another one.
CatalogueEntry OdbcLink::named(CatalogueEntry entry) const {
    if (owner_ == Owner::none || (owner_ == Owner::catalogue && entry.schema == ownCatalogue_))
        entry.schema.clear();
    return entry;
}

QEField OdbcLink::fieldOf(const CString& typeName, SQLLEN sqlType, std::uint64_t size,
                          bool isUnsigned) const {
    CString native = typeName;
    native.makeLower();
    QEField field = fieldOfOdbcType(sqlType, size, isUnsigned);
    field.nativeType = native;
    driver().correct(field, size);
    return field;
}

std::vector<QEParameter> OdbcLink::describeParameters(const CatalogueEntry& procedure) {
    namespace column = catalogue_column;
    const OwnerArguments wanted = argumentsFor(procedure.schema.empty() ? ownCatalogue_ : procedure.schema);
    const CString name = patternFor(procedure.name);
    const auto call = [&](SQLHANDLE statement) {
        return SQLProcedureColumnsW(statement, textOrNone(wanted.catalogue), SQL_NTS,
                                    textOrNone(wanted.schema), SQL_NTS, odbcText(name.c_str()), SQL_NTS,
                                    nullptr, 0);
    };
    std::vector<QEParameter> parameters;
    for (const CatalogueRow& row : catalogue(column::size + 1, call)) {
        const std::int64_t kind = numberInCatalogue(row, column::parameterKind);
        if (kind != SQL_PARAM_INPUT && kind != SQL_PARAM_INPUT_OUTPUT && kind != SQL_PARAM_OUTPUT) continue;
        QEParameter& parameter = parameters.emplace_back();
        static_cast<QEField&>(parameter) =
            fieldOf(textInCatalogue(row, column::typeName), numberInCatalogue(row, column::sqlType),
                    static_cast<std::uint64_t>(numberInCatalogue(row, column::size)), false);
        parameter.name = textInCatalogue(row, column::parameterName);
        if (parameter.name.empty()) parameter.name = u"Parameter " + integerText(std::ssize(parameters));
        parameter.kind = kind == SQL_PARAM_INPUT    ? QEParameterKind::input
                         : kind == SQL_PARAM_OUTPUT ? QEParameterKind::output
                                                    : QEParameterKind::inputOutput;
    }
    return parameters;
}

template <class Ask>
CString OdbcLink::remembered(const std::u16string& question, Ask&& ask) {
    const auto now = std::chrono::steady_clock::now();
    if (now > answersEnd_) {
        answers_.clear();
        answersEnd_ = now + std::chrono::seconds(10);
    }
    const auto known = answers_.find(question);
    return known != answers_.end() ? known->second : answers_[question] = ask();
}

bool OdbcLink::ignoresCase(const Sql& statement, TextView column) {
    const auto ask = [&] { return findsCaselessColumn(statement, column) ? u"yes" : u""; };
    return !remembered(statement.text + u'\0' + std::u16string(column), ask).empty();
}

bool OdbcLink::findsCaselessColumn(const Sql& statement, TextView column) {
    const OdbcHandle prepared(SQL_HANDLE_STMT, connection_);
    SQLSMALLINT columns = 0;
    if (!SQL_SUCCEEDED(SQLPrepareW(prepared, odbcText(statement.text.c_str()), SQL_NTS)) ||
        !SQL_SUCCEEDED(SQLNumResultCols(prepared, &columns)) || columns == 0)
        return false;
    const std::vector<OdbcColumn> described = describeOdbcResult(prepared);
    const auto place = std::ranges::find(described, CString(column), &OdbcColumn::name) - described.begin();
    if (place == std::ssize(described)) return false;
    const auto originOf = [&] {
        std::vector<CString> names;
        for (const SQLUSMALLINT part :
             {SQL_DESC_CATALOG_NAME, SQL_DESC_BASE_TABLE_NAME, SQL_DESC_BASE_COLUMN_NAME})
            names.push_back(columnText(prepared, static_cast<SQLUSMALLINT>(place + 1), part));
        return names;
    };
    const Sql question = driver().caseQuestion(statement, static_cast<std::size_t>(place), originOf);
    return !question.empty() && !firstValue(question).isNull();
}

CString OdbcLink::collationFor(const QELink& link) {
    const auto isText = [](const QEColumn& end) { return plainType(end.field.type) == ValueType::string; };
    Sql question = driver().collationQuestion();
    if (question.empty() || !isText(link.from) || !isText(link.to)) return {};
    std::u16string names;
    for (const QEColumn* end : {&link.from, &link.to}) {
        for (const CString& name : {end->table->schema, end->table->name, end->field.name}) {
            question.values.push_back(QEValue::ofText(name));
            names += name.view();
            names += u'\0';
        }
    }
    return remembered(names, [&] { return CString(TextView(firstValue(question).text)); });
}

std::vector<QEField> OdbcLink::describe(const Sql& statement, const QETable*) {
    const bool runsWhole = !dialect()->nestsQueries();
    // For a text that is computed from untyped values, the server returns the length that it would have for
    // nulls, which is too short.
    const bool hasUntypedValues = !statement.values.empty() && runsWhole;
    const OdbcHandle described(SQL_HANDLE_STMT, connection_);
    // If the server would run a whole command, first only prepares the statement, because most commands
    // needn't run to find out their columns.
    SQLSMALLINT columns = 0;
    if (!runsWhole || !SQL_SUCCEEDED(SQLPrepareW(described, odbcText(statement.text.c_str()), SQL_NTS)) ||
        !SQL_SUCCEEDED(SQLNumResultCols(described, &columns)) || columns == 0) {
        if (!driver().mayGiveRows(statement.text)) failWithoutRows();
        executeOdbc(described, statement.text, statement.values);
    }
    std::vector<QEField> fields;
    for (const OdbcColumn& column : describeOdbcResult(described)) {
        const auto number = static_cast<SQLUSMALLINT>(fields.size() + 1);
        SQLLEN isUnsigned = SQL_FALSE;
        SQLColAttributeW(described, number, SQL_DESC_UNSIGNED, nullptr, 0, nullptr, &isUnsigned);
        const auto answer = [&](SQLUSMALLINT attribute) { return columnText(described, number, attribute); };
        fields.push_back(
            fieldOf(answer(SQL_DESC_TYPE_NAME), column.sqlType, column.size, isUnsigned == SQL_TRUE));
        fields.back().name = column.name;
        if (hasUntypedValues && fields.back().type == ValueType::string &&
            answer(SQL_DESC_BASE_COLUMN_NAME).empty())
            fields.back().length = maxStringLength;
    }
    return fields;
}

}  // namespace

LinkPtr openOdbcLink(const Settings& settings) {
    const auto make = [settings] { return makeForThisProcess<OdbcLink>(settings); };
    return linkWithSpares(make(), make);
}

}  // namespace varnock::engine
