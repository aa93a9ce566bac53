// One table, and its fields.
#include "automation/database/database_changes.h"
#include "automation/database/database_faces.h"
#include "automation/database/database_objects.h"
#include "automation/frame/automation_objects.h"
#include "automation/frame/explained_refusal.h"
#include "automation/frame/messages.h"
#include "database/tables/table_aliases.h"
#include "foundation/automation/com_errors.h"

namespace varnock {

namespace {

// Returns the table's location. Parts that can't be read are empty.
RDReportDefinition::TableLocation locationOfTable(const OfTable& place) {
    RDReportDefinition::TableLocation location;
    place.database().report().getTableLocation(place.index(), location);
    return location;
}

LogOnInfo logOnOfTable(const OfTable& place) {
    LogOnInfo info;
    place.database().getTableLogOnInfo(place.index(), info).ignore();
    return info;
}

struct TableMembers {
    static DBDatabaseDefinition& Parent(DBDatabaseDefinition& database) { return database; }
    static auto Fields(CCmdTarget* table) {
        const auto& place = dynamic_cast<const OfTable&>(*table);
        place.table();
        return createDatabaseFields(place, {}, table);
    }
    static auto ConnectionProperties(OfTable& place) {
        place.table();
        return createConnectionProperties(place);
    }

    static CString Name(OfTable& place) { return place.table().getAlias(); }
    static void Name(OfTable& place, TextView alias) {
        const DatabaseChange database(place.database());
        require(alias.data(), E_POINTER);
        // Keeps an alias with invalid characters if formulas can contain it, because hosts then use it in the
        // names of fields. These names stay valid when the next run replaces the characters.
        const CString name = canFormulasName(alias) ? CString(alias) : makeValidAlias(alias);
        check(database->renameTableAlias(place.table().getAlias(), name));
        database->report().changed(ReportChange::tableAlias);
    }

    // --- Where the table's data is.
    static CString Location(OfTable& place) { return locationOfTable(place).location; }
    static void Location(OfTable& place, TextView location) { SetTableLocation(place, location, u"", u""); }
    static CString SubLocation(OfTable& place) { return locationOfTable(place).subLocation; }
    static void SetTableLocation(OfTable& place, TextView location, TextView subLocation,
                                 TextView connectText) {
        const DatabaseChange database(place.database());
        require(location.data() && subLocation.data() && connectText.data(), E_POINTER);
        moveTable(database, place.index(), [&] {
            check(database->report().setTableLocation(place.index(), location, connectText, subLocation));
        });
    }
    static void SetPrivateData(OfTable& place, LONG tag, Argument data) {
        const DatabaseChange database(place.database());
        setTableDataSource(database, place.index(), tag, data);
    }
    static void SetDataSource(OfTable& place, Argument data, Argument tag) {
        SetPrivateData(place, tag.valueOr(rowsObjectTag), data);
    }

    // --- The table's connection. Changes take effect when it is used next.
    static CString ConnectBufferString(OfTable& place) { return locationOfTable(place).connectText; }
    static HRESULT ConnectBufferString(OfTable& place, TextView text) {
        if (text.empty() || text == ConnectBufferString(place).view()) return S_OK;
        require(text.find(u'=') != TextView::npos, E_INVALIDARG,
                u"A connection is described by names and values, such as \"Data File=/srv/sales.db\".");
        HRESULT result = S_OK;
        changeConnection(*place.document(),
                         [&] { result = place.connectionToLogOn().connection()->setConnectionString(text); });
        return result;
    }
    // Returns the SQLite driver for a table that was added only by its file, because its connection has no
    // driver.
    static CString DllName(OfTable& place) {
        const QEObjectRef connection = place.table().getConnection();
        const CString name = connection.getDllName();
        return name.empty() && connection.connection()->isFileConnection() ? u"qvdb_sqlite.dll" : name;
    }
    static void DllName(OfTable& place, TextView name) {
        changeConnection(*place.document(), [&] { place.connectionToLogOn(true).setDllName(name); });
    }
    static CString DecriptiveName(OfTable& place) {
        return place.table().getConnection().getDescriptiveName();
    }
    static host::QVDatabaseType DatabaseType(OfTable& place) {
        return place.table().getConnection().canShowSqlQuery() ? host::qvSQLDatabase
                                                               : host::qvStandardDatabase;
    }

    static CString LogOnServerName(OfTable& place) { return logOnOfTable(place).serverName; }
    static CString LogOnDatabaseName(OfTable& place) { return logOnOfTable(place).databaseName; }
    static CString LogOnUserID(OfTable& place) { return logOnOfTable(place).userId; }
    static void SetLogOnInfo(OfTable& place, TextView server, Argument databaseName, Argument user,
                             Argument password) {
        const DatabaseChange database(place.database());
        const LogOnInfo info{server, databaseName.valueOr<TextView>({}), user.valueOr<TextView>({}),
                             password.valueOr<TextView>({})};
        // Prevents a user with an explicitly empty password from logging on with the previous user's
        // password.
        const bool hasNoPassword = !info.userId.empty() && password.find<TextView>();
        changeConnection(*place.document(),
                         [&] { database->setTableLogOnInfo(place.index(), info, hasNoPassword).ignore(); });
        database->report().setModified();
    }
    static CString SessionUserID(OfTable& place) {
        CString user;
        place.database().getTableSessionUserId(place.index(), user).ignore();
        return user;
    }
    static void SetSessionInfo(OfTable& place, TextView user, TextView password) {
        const DatabaseChange database(place.database());
        database->setTableSessionInfo(place.index(), user, password).ignore();
        database->report().setModified();
    }

    // If this returns false, the call's error information says why.
    static bool TestConnectivity(OfTable& place) {
        const ErrorNumber error =
            DatabaseChange(place.database())->testTableConnectivity(place.index(), false);
        if (error) setComErrorFromEngineError(IDatabaseTable::iid, error);
        return !error;
    }
    // Always returns 0, as hosts expect. To compare the tables, they call IDatabase::Verify.
    static void CheckDifferences(OfTable&, Out<LONG> differences, Argument) { differences.set(0); }
};
using CMDatabaseTable = Wrapper<OfTable, IDatabaseTableFace, TableMembers>;

struct OfTableFields : OfTable {
    OfTableFields(const OfTable& table, std::optional<std::vector<CString>> some, CCmdTarget* asked)
        : OfTable(table), columnNames(std::move(some)), maker(asked) {}

    // Returns the names of the columns, as they were at the first call.
    const std::vector<CString>& names() {
        if (!columnNames) {
            std::vector<CString> found;
            for (const ColumnRefPtr& column : table().listFields()) found.push_back(column->getName());
            columnNames = std::move(found);
        }
        return *columnNames;
    }
    // Returns the field of a column, and adds it to the report if necessary.
    RDFieldDefinition& field(const CString& name) const {
        RDFieldDefinition* found = nullptr;
        check(database().report().getFieldManager()->getDatabaseFieldByName(name, table().getAlias(), found));
        return existing(found);
    }

    std::optional<std::vector<CString>> columnNames;
    CountedPtr<CCmdTarget> maker;
};

struct TableFieldsMembers : CollectionMembers {
    static auto Parent(OfTableFields& fields) {
        return fields.maker ? fields.maker : createDatabaseTable(fields);
    }
    static std::size_t Count(OfTableFields& fields) { return fields.names().size(); }
    static RDFieldDefinition& Item(OfTableFields& fields, LONG index) {
        return fields.field(fields.names()[placeOf(index, Count(fields))]);
    }
    static RDFieldDefinition* GetItemByName(OfTableFields& fields, TextView name) {
        if (name.empty()) return nullptr;
        if (std::ranges::find(fields.names(), name, &CString::view) == fields.names().end())
            refuse(refusal::invalidName,
                   u"The table has no column \"" + CString(name) + u"\"; case counts here.");
        return &fields.field(name);
    }
};
using CMDatabaseFieldDefinitions =
    Collection<OfTableFields, IDatabaseFieldDefinitionsFace, TableFieldsMembers>;

}  // namespace

CountedPtr<CCmdTarget> createDatabaseTable(const OfTable& table) {
    return makeObject<CMDatabaseTable>(table);
}

CountedPtr<CZCollection> createDatabaseFields(const OfTable& table, std::optional<std::vector<CString>> names,
                                              CCmdTarget* maker) {
    return makeObject<CMDatabaseFieldDefinitions>(OfTableFields(table, std::move(names), maker));
}

}  // namespace varnock
