#include "query_engine/connections/connection.h"

#include <cassert>

#include "query_engine/connections/logon_pages.h"
#include "query_engine/drivers/odbc_driver.h"
#include "query_engine/drivers/odbc_link.h"
#include "query_engine/drivers/odbc_registry.h"
#include "query_engine/drivers/sqlite_link.h"
#include "query_engine/failure.h"
#include "query_engine/rows/host_rows.h"
#include "query_engine/sql/author_text.h"
#include "query_engine/sql/sql_writer.h"

namespace varnock::engine {

namespace {

enum class Answer { no, yes, whereExact };

constexpr std::pair<TextView, Answer> information[] = {
    {u"Can Push Down Sorting", Answer::whereExact},
    {u"Can Push Down Grouping", Answer::whereExact},
    {u"Can Push Down Selection", Answer::whereExact},
    {u"Can Push Down Or Selections", Answer::yes},
    {u"Can Push Down Select Is Null", Answer::yes},
    {u"Can Do Select Distinct", Answer::yes},
    {u"Expressions Supported", Answer::yes},
    {u"Can Execute Asynchronously", Answer::yes},
    {u"Apply Inner Joins First", Answer::no},
    {u"Links Are Read Only", Answer::no},
    {u"Tables Are Table Joined", Answer::no},
    {u"Left Outer Joins Are Supported", Answer::yes},
    {u"Right Outer Joins Are Supported", Answer::yes},
    {u"Full Outer Joins Are Supported", Answer::whereExact},
    {u"Union Joins Are Supported", Answer::no},
    {u"Cross Joins Are Supported", Answer::yes},
    {u"Can Handle Parameterized Command", Answer::yes},
    {u"Can Show Sql Query", Answer::yes},
    {u"Sort Links By Join Type", Answer::no},
    {u"Sort Links By Level", Answer::no},
};

// Returns how the columns or parameters have changed, as bits of `QETableChanges`.
template <class Named>
DWORD differencesBetween(const std::vector<Named>& before, const std::vector<Named>& now) {
    DWORD changes = 0;
    std::size_t kept = 0;
    for (const Named& old : before) {
        const auto same = std::ranges::find(now, old.name, &Named::name);
        if (same == now.end()) {
            changes |= QETableChanges::missing;
            continue;
        }
        ++kept;
        if (same->type != old.type) changes |= QETableChanges::typeChanged;
        if (same->length != old.length) changes |= QETableChanges::lengthChanged;
    }
    return kept < now.size() ? changes | QETableChanges::added : changes;
}

// Returns a dialect that can quote names while the connection is closed, or none if only the server knows the
// quotation mark.
std::optional<Dialect> closedDialect(const Settings& settings) {
    if (settings.kind == DriverKind::sqlite) return Dialect(u'"');
    const char16_t quote =
        settings.kind == DriverKind::odbc ? odbcDriverNamed(findOdbcDriver(settings).file).defaultQuote() : 0;
    return quote ? std::optional<Dialect>(quote) : std::nullopt;
}

// Adds known columns that are missing in `fields`, because the user may only lack the right to read them. A
// report that needs such a column still fails, with the server's reason.
void keepHidden(const std::vector<QEField>& known, std::vector<QEField>& fields) {
    for (const QEField& field : known) {
        const auto isSame = [&](const QEField& other) { return isSameEngineName(other.name, field.name); };
        if (std::ranges::none_of(fields, isSame)) fields.push_back(field);
    }
}

// Returns the table's columns. If selecting all columns fails, asks the catalogue for those that the user may
// read.
std::vector<QEField> columnsOf(Link& link, const QETable& table, const QEArguments& arguments,
                               const QETable& known) {
    const std::shared_ptr<const Dialect> dialect = link.dialect();
    const SqlWriter writer(*dialect, ValueForm::bound);
    try {
        return link.describe(writer.describe(table, arguments), &known);
    } catch (const Failure&) {
        const bool isCalled = table.kind == QETableKind::command || table.kind == QETableKind::procedure;
        const Sql question =
            isCalled ? Sql() : dialect->columnsByCatalogue(table, writer.source(table, arguments).text);
        if (question.empty()) throw;
        try {
            QEValue statement;
            link.open({question, {fieldOfType(ValueType::persistentMemo)}})->fetch({&statement, 1});
            if (!statement.isNull()) {
                std::vector<QEField> fields = link.describe(CString(TextView(statement.text)), &known);
                if (dialect->hidesColumns()) keepHidden(known.fields, fields);
                return fields;
            }
        } catch (const Failure&) {
            // Ignored: the first failure, thrown again below, says why the table can't be read.
        }
        throw;
    }
}

// Puts known columns into their previous order and new ones after them, because hosts rely on the order of
// columns even if the table was recreated with a different one.
void keepOrder(const std::vector<QEField>& known, std::vector<QEField>& fields) {
    auto place = fields.begin();
    for (const QEField& field : known) {
        auto same = std::ranges::find(place, fields.end(), field.name, &QEField::name);
        if (same == fields.end()) {
            same = std::find_if(place, fields.end(), [&](const QEField& other) {
                return isSameEngineName(other.name, field.name);
            });
        }
        if (same != fields.end()) std::rotate(place++, same, std::next(same));
    }
}

}  // namespace

LinkPtr connectTo(const Settings& settings) {
    if (settings.kind == DriverKind::sqlite) return openSqliteFile(settings.source);
    if (settings.kind == DriverKind::odbc) return openOdbcLink(settings);
    const CString what = settings.source == property_name::connectionHandle
                             ? CString(u"The library can't use a host's connection by its handle.")
                             : u"There is no database driver " + inQuotes(settings.source) + u" here.";
    fail(what + u" Use \"qvdb_sqlite.dll\" for a SQLite file, or \"qvdb_odbc.dll\" for an ODBC data source.",
         engine_result::cannotOpen);
}

LinkPtr linkOfTable(const QETable& table) {
    return table.holdsHostRows() ? linkOfHostRows(table) : Connection::of(*table.connection).link();
}

bool Connection::isResolved() const {
    const auto isSame = [](const Setting& known, const QEPropertyPtr& property) {
        const Variant& value = property->value();
        return known.name == property->name && known.isFromFile == property->isFromFile() &&
               known.value == (value.vt == VT_BSTR ? value.textView() : property->text().view());
    };
    // The settings are out of date once `missingFile_` exists.
    return resolved_.kind != DriverKind::missing && !resolvedFrom_.empty() &&
           resolvedFrom_.front() == Setting{driverName_, reportFolder_} && !isFileThere(missingFile_) &&
           std::ranges::equal(std::span(resolvedFrom_).subspan(1), properties_->items, isSame);
}

const Settings& Connection::settings() const {
    if (isResolved()) return resolved_;
    // Stores a failure, which `open` and `link` throw later, because callers that only ask about the
    // connection have no way to report it.
    unresolved_.reset();
    try {
        resolved_ = resolveSettings(driverName_, *properties_, reportFolder_, missingFile_);
    } catch (const Failure& failure) {
        unresolved_ = failure;
        resolved_ = {};
    }
    resolvedFrom_.clear();
    // After a cancel, the result may be incomplete, so the next call resolves the settings again.
    if (isJobCancelled()) return resolved_;
    resolvedFrom_.push_back({driverName_, reportFolder_});
    for (const QEPropertyPtr& property : properties_->items)
        resolvedFrom_.push_back({property->name, property->text(), property->isFromFile()});
    return resolved_;
}

LinkPtr Connection::link() const {
    LinkPtr link = openLink();
    if (link) return link;
    const DriverKind kind = settings().kind;
    if (unresolved_) throw *unresolved_;
    if (share_ && kind == DriverKind::sqlite) {
        fail(u"The database file " + inQuotes(databaseText()) +
             u" was replaced or closed meanwhile. Run the report again.");
    }
    fail(u"The connection to " + inQuotes(databaseText()) +
         (holdsLogon() ? u" is lost; run the report again when its server is back." : u" isn't open."));
}

void Connection::setDriverName(TextView name) {
    constexpr TextView start = u"qvdb_";
    constexpr TextView ending = u".dll";
    driverName_ = name;
    if (name.empty() || isSameEngineName(driverName_.right(ending.size()), ending)) return;
    driverName_ += ending;
    if (!isSameEngineName(name.substr(0, start.size()), start)) driverName_.insert(0, start);
}

CString Connection::descriptiveName() const {
    switch (settings().kind) {
        case DriverKind::sqlite:
            return u"SQLite";
        case DriverKind::odbc:
            return u"ODBC";
        case DriverKind::hostRows:
            return u"Rows of the host";
        default:
            return driverName_;
    }
}

bool Connection::isFileConnection() const {
    if (isSameEngineName(driverName_, queryFileDriver)) return false;
    const Settings& own = settings();
    // An ODBC connection to a missing file still counts as a file connection. Otherwise it would be taken for
    // a connection to a server, and stay one when the host names another file.
    const bool lacksFile = own.kind == DriverKind::odbc && !missingFile_.empty() && !own.driver() &&
                           (own.source.empty() || own.source[0] == u'/');
    return lacksFile || own.kind == DriverKind::sqlite ||
           (own.kind == DriverKind::missing && properties_->find(property_name::dataFile));
}

CString Connection::connectionString() const {
    CString text;
    for (const QEPropertyPtr& property : properties_->items) {
        if (property->isSecret() || (property->flags & QEProperty::hidden)) continue;
        if (!text.empty()) text += u';';
        text += settingText(property->name, property->text());
    }
    return text;
}

HRESULT Connection::setConnectionString(TextView text) {
    return answering([&] {
        if (text.empty()) return;
        const std::vector<Setting> given = parseConnectionText(text);
        const bool hasPassword = std::ranges::any_of(given, isNameOfSecret, &Setting::name);
        const std::vector<QEPropertyPtr> before = properties_->items;
        // Keeps old secrets if the new text has no password. Otherwise removes them, because an old
        // "Password" would take precedence over a new "PWD".
        std::erase_if(properties_->items,
                      [&](const QEPropertyPtr& one) { return hasPassword || !one->isSecret(); });
        for (const Setting& setting : given) {
            QEProperty& property = properties_->findOrAdd(setting.name);
            if (isNameOfSecret(setting.name)) property.flags |= QEProperty::secret;
            // A value that the host has only read and set again unchanged still counts as coming from the
            // report's file.
            const bool isFromFile = std::ranges::any_of(before, [&](const QEPropertyPtr& old) {
                return old->isFromFile() && isSameEngineName(old->name, setting.name) &&
                       old->text() == setting.value;
            });
            if (isFromFile)
                property.setValueFromFile(Variant(setting.value));
            else
                property.setValue(Variant(setting.value));
        }
    });
}

QEPropertySetPtr Connection::dialogProperties() const {
    return describeLogonPages(*properties_, isFileConnection());
}

QEPropertySetPtr Connection::handleLogonRequest(DWORD handler, TextView, QEPropertySet& dialogSet) {
    return answerLogonRequest(handler, dialogSet);
}

HRESULT Connection::getInformation(TextView name, bool& value) {
    return answering([&] {
        const auto* found = std::ranges::find_if(
            information, [&](const auto& one) { return isSameEngineName(one.first, name); });
        if (found == std::end(information))
            fail(u"A connection has no information called " + inQuotes(name) + u".", DISP_E_BADINDEX);
        const DriverKind kind = settings().kind;
        const auto isExact = [&] {
            return kind == DriverKind::sqlite || kind == DriverKind::hostRows || link()->dialect()->isExact();
        };
        value = found->second == Answer::yes || (found->second == Answer::whereExact && isExact());
    });
}

HRESULT Connection::quoteName(TextView name, CString& quoted) {
    return answering([&] {
        const std::optional<Dialect> known = openLink() ? std::nullopt : closedDialect(settings());
        quoted = known ? known->quoted(name) : link()->dialect()->quoted(name);
    });
}

HRESULT Connection::open() {
    return answering([&] {
        if (isOpen()) return;
        close();
        dropLogonPages(*properties_);
        const Settings wanted = settings();
        if (unresolved_) throw *unresolved_;
        share_ = pool_->add(wanted, report_, connectTo(wanted));
    });
}

bool Connection::shareMatchingLink(QEMatchMode mode) {
    // Keeps the open link, unless the connection may use another connection's logon: a newer logon may apply
    // by now.
    if (!settings().mayBeLent() && isOpen()) return true;
    try {
        if (LinkPool::SharePtr other = pool_->share(settings(), report_, mode)) share_ = std::move(other);
    } catch (const Failure&) {
        close();
        throw;
    }
    if (isOpen()) return true;
    close();
    return false;
}

void Connection::noteReader() {
    // Does nothing for files, because they have no users.
    if (settings().kind != DriverKind::odbc) return;
    assert(share_);
    const LinkPool::Reader& reader = LinkPool::readerOf(*share_);
    if (std::ranges::find(kept_.readers, reader) == kept_.readers.end()) kept_.readers.push_back(reader);
}

bool Connection::hasReadersOf(const QEConnection& former, QEMatchMode mode) const {
    if (isFileConnection()) return true;
    const Settings &own = settings(), &before = of(former).settings();
    // Requires the user of `former`, because records that came from the report's file were read by the user
    // whom the file names.
    const bool isNamed = before.hasPassword() ? own.hasSameLogon(before) : own.user == before.user;
    return isNamed && std::ranges::none_of(of(former).kept_.readers, [&](const LinkPool::Reader& one) {
               return pool_->hasOtherReader(one, own, mode);
           });
}

std::optional<CString> Connection::readerName() const {
    if (kept_.readers.empty() || namesReader()) return std::nullopt;
    const CString& reader = kept_.readers.back().logon.user;
    return kept_.areOfFile && reader != settings().user ? CString() : reader;
}

bool Connection::closeForNextReader(QEMatchMode mode, bool holdsRecords) {
    kept_.areOfFile = holdsRecords && (kept_.areOfFile || kept_.readers.empty());
    const auto isOther = [&](const LinkPool::Reader& one) {
        return pool_->hasOtherReader(one, settings(), mode);
    };
    const bool isElsewhere = share_ && isOther(LinkPool::readerOf(*share_));
    if (isElsewhere) share_.reset();
    if (std::ranges::none_of(kept_.readers, isOther)) return isElsewhere && isFileConnection();
    kept_ = {};
    return true;
}

bool Connection::hasSamePlace(const QEConnection& other) const {
    if (this == &other) return true;
    const Settings& own = settings();
    const Settings& others = of(other).settings();
    // Returns false if the settings of either connection couldn't be resolved, because its database is then
    // unknown.
    return !unresolved_ && !of(other).unresolved_ && own.hasSamePlace(others);
}

bool Connection::hasSameDatabase(const QEConnection& other) const {
    const Settings& own = settings();
    return hasSamePlace(other) || (own.kind == DriverKind::odbc && own.hasSameDatabase(of(other).settings()));
}

QETablePtr Connection::makeTable(const CatalogueEntry& entry) {
    QETablePtr table(new QETable);
    table->connection = this;
    table->kind = entry.kind;
    table->schema = entry.schema;
    table->alias = table->name = entry.name;
    table->description = entry.description;
    return table;
}

HRESULT Connection::listTables(std::vector<QETablePtr>& tables) {
    return answering([&] {
        for (const CatalogueEntry& entry : link()->listTables()) tables.push_back(makeTable(entry));
    });
}

HRESULT Connection::findTable(TextView name, QETableKind wanted, QETablePtr& table) {
    return answering([&] {
        const LinkPtr open = link();
        std::optional<CatalogueEntry> entry = open->findTable({}, name, wanted);
        // Tries each dot as the end of the schema, because a table's name may contain dots too. No server has
        // names of more than 256 characters.
        for (TextView qualifier = name; !entry && qualifier.rfind(u'.') != TextView::npos;) {
            qualifier = qualifier.substr(0, qualifier.rfind(u'.'));
            const TextView own = name.substr(qualifier.size() + 1);
            if (own.size() > 256) break;
            entry = open->findTable(qualifier.substr(qualifier.rfind(u'.') + 1), own, wanted);
        }
        if (!entry) return DISP_E_BADINDEX;
        table = makeTable(*entry);
        if (entry->kind == QETableKind::procedure) table->parameters = open->describeParameters(*entry);
        return S_OK;
    });
}

HRESULT Connection::createCommand(TextView name, TextView text, QETablePtr& table) {
    return answering([&] {
        if (name.empty() || text.empty()) fail(u"A command needs a name and a text.", E_INVALIDARG);
        QETablePtr command = makeTable({QETableKind::command, {}, name, {}});
        command->commandText = text;
        // Uses the general dialect if the connection isn't open yet, as for the command of an old query file.
        const LinkPtr open = openLink();
        const std::shared_ptr<const Dialect> dialect = open ? open->dialect() : std::make_shared<Dialect>();
        for (const CString& declared : declaredParameters(text, *dialect)) {
            QEParameter& parameter = command->parameters.emplace_back();
            parameter.length = maxStringLength;
            parameter.name = declared;
        }
        table = std::move(command);
    });
}

HRESULT Connection::createTableFromRows(TextView name, IDispatch& rows, QETablePtr& table) {
    return answering([&] {
        QETablePtr made = makeTable({QETableKind::command, {}, name, {}});
        copyHostRows(rows, *made);
        driverName_ = hostRowsDriver;
        table = std::move(made);
    });
}

HRESULT Connection::checkTable(QETable& table, const QEArguments& arguments, QETableChanges& changes) {
    changes = {};
    return answering([&] {
        const LinkPtr open = linkOfTable(table);
        if (table.holdsHostRows()) {
            const std::vector<QEField> known = table.fields;
            followHostRows(table);
            changes.fields = differencesBetween(known, table.fields);
            return;
        }
        QETable now = table;
        if (table.kind != QETableKind::command) {
            const std::optional<CatalogueEntry> entry = open->findTable(table.schema, table.name, table.kind);
            changes.notFound = !entry;
            if (!entry) return;
            now.kind = entry->kind;
            now.schema = entry->schema;
            now.name = entry->name;
            now.parameters.clear();
            if (now.kind == QETableKind::procedure) now.parameters = open->describeParameters(*entry);
        }
        now.fields = columnsOf(*open, now, arguments, table);
        if (table.kind == QETableKind::table || table.kind == QETableKind::view)
            keepOrder(table.fields, now.fields);
        changes.kindChanged = now.kind != table.kind;
        changes.fields = differencesBetween(table.fields, now.fields);
        changes.parameters = differencesBetween(table.parameters, now.parameters);
        table = std::move(now);
    });
}

}  // namespace varnock::engine
