#include "automation/database/database_changes.h"
#include "automation/database/database_faces.h"
#include "automation/database/database_objects.h"
#include "automation/frame/automation_objects.h"
#include "automation/links/table_links.h"
#include "automation/report/hosted_report.h"

namespace varnock {

namespace {

// Returns `given` if it is a text, or else the text of the object's property.
CString textOrProperty(Argument given, const char16_t* property) {
    if (const auto text = given.find<TextView>()) return *text;
    require(given.value().vt == VT_DISPATCH, DISP_E_TYPEMISMATCH);
    IDispatch& object = existing(given.value().dispatch);
    DISPID member = 0;
    check(object.GetIDsOfNames(IID(), &property, 1, systemDefaultLocale, &member));
    DISPPARAMS none;
    Variant value;
    check(object.Invoke(member, IID(), userDefaultLocale, DISPATCH_PROPERTYGET, &none, value.out(), nullptr,
                        nullptr));
    require(succeeded(variantChangeType(value, value, 0, VT_BSTR)), DISP_E_TYPEMISMATCH);
    return value.textView();
}

void verifyForHost(DBDatabaseDefinition& database, bool mayPrompt) {
    RDReportDefinition& report = database.report();
    check(report.resyncParameterSets(false, !mayPrompt, nullptr, false));
    report.changed(ReportChange::database);
}

struct DatabaseMembers {
    using Database = DBDatabaseDefinition;

    static auto Tables(Database& database) { return createDatabaseTables(database.document()); }
    static auto Links(Database& database) { return createTableLinks(database.document()); }
    static RDReportDocument& Parent(Database& database) { return database.document(); }

    static void LogOnServer(Database&, auto... given) { ServerLogons::logOn(given...); }
    static void LogOnServerEx(Database&, auto... given) { ServerLogons::logOn(given...); }
    static void LogOffServer(Database&, auto... given) { ServerLogons::logOff(given...); }
    static void LogOnServerWithPrivateInfo(Database&, auto... given) {
        ServerLogons::logOnWithHandle(given...);
    }

    static void SetDataSource(Database& database, Argument data, Argument tag, Argument tableNumber) {
        const DatabaseChange change(database);
        const LONG number = tableNumber.valueOr<LONG>(1);
        const LONG kind = tag.valueOr(rowsObjectTag);
        setTableDataSource(database, placeOf(number, database.getTableCount()), kind, data);
    }

    static void Verify(Database& database) {
        const DatabaseChange change(database);
        verifyForHost(database, HostedReport::of(database.document()).mayPromptForParameters());
    }

    static void AddOLEDBSource(Database& database, TextView connection, TextView tableName) {
        const DatabaseChange change(database);
        require(!connection.empty() && !tableName.empty());
        QESourceDescription source;
        source.tableName = tableName;
        check(database.addTableFromDescription(u"OLE DB", CString(connection) + u';', source));
    }

    static void AddADOCommand(Database& database, Argument connection, Argument command) {
        const DatabaseChange change(database);
        const CString connectionText = textOrProperty(connection, u"ConnectionString");
        QESourceDescription source;
        source.kind = QETableKind::command;
        source.tableName = u"ado";
        source.commandText = textOrProperty(command, u"CommandText");

        QEObjectRef made;
        check(QEObjectRef::create(&database, made));
        made.setDllName(u"qvdb_ado.dll");
        check(made.setConnectionString(connectionText));
        check(made.connect({.keepInCache = true}));
        check(database.addDescribedTable(made, source));
        database.report().changed(ReportChange::database);
    }

    static CString DictionaryLocation(Database& database) {
        return database.getTableCount() > 0 ? database.getTables().front()->getConnection().getProperty(
                                                  property_name::dictionaryLocation)
                                            : CString();
    }
    static void DictionaryLocation(Database& database, TextView location) {
        const DatabaseChange change(database);
        require(location.data(), E_POINTER);
        beginTableChange(database);
        if (database.getTableCount() > 0) {
            database.getTables().front()->getConnection().setProperty(property_name::dictionaryLocation,
                                                                      location);
        }
        endTableChange(database);
        database.report().changed(ReportChange::tableLocation);
    }

    static void ConvertDatabaseDriver(Database& database, TextView driver, bool verifyNow) {
        const DatabaseChange change(database);
        changeConnection(database.document(), [&] { check(database.convertDatabaseDriver(driver)); });
        change->report().setModified();
        if (verifyNow) return verifyForHost(change, true);
        change->report().databaseSettings.verifyOnEveryPrint = true;
    }
};

using DBDatabaseDefinitionProxy = Proxy<DBDatabaseDefinition, IDatabaseFace, DatabaseMembers>;
const ProxyRegistration<DBDatabaseDefinition, DBDatabaseDefinitionProxy> databaseRegistration;

}  // namespace

}  // namespace varnock
