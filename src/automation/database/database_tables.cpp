// The list of a report's tables: hosts add and delete them here.
#include "automation/database/database_changes.h"
#include "automation/database/database_faces.h"
#include "automation/database/database_objects.h"
#include "automation/frame/automation_objects.h"
#include "automation/parameters/parameter_objects.h"
#include "automation/parameters/parameters_interfaces.h"
#include "automation/report/hosted_report.h"
#include "database/connections/server_logon.h"
#include "database/tables/table_aliases.h"
#include "fields/definitions/database_field.h"
#include "fields/definitions/field_collector.h"
#include "fields/definitions/sql_expression_field.h"
#include "fields/manager/saved_data_fields.h"
#include "foundation/text/text_compare.h"
#include "rows/context/report_context.h"

namespace varnock {

namespace {

constexpr LONG storedProcedureType = 2;

// The arguments that `Add` and `AddStoredProcedure` share.
struct NewTable {
    NewTable(TextView where, Argument below, Argument connectInfo, Argument tableType, Argument driver,
             Argument server, Argument serverType, Argument database, Argument user, Argument password)
        : location(where), connection(connectInfo), type(tableType.valueOr<LONG>(1)) {
        const auto text = [](Argument given) { return given.valueOr<TextView>({}); };
        subLocation = text(below);
        logon.driverName = text(driver);
        logon.serverType = text(serverType);
        logon.info = {text(server), text(database), text(user), text(password)};
    }

    void addTo(DBDatabaseDefinition& database, const SuppliedParameters* values) {
        if (!rows) logon.connectionText = connection.valueOr<TextView>({});
        QESourceDescription source;
        const CString text =
            logon.info.serverName.empty() && !rows && !values
                ? buildDataFileLogonString(location, subLocation, source)
                : buildServerLogonString(logon, location, type == storedProcedureType, rows, source);
        const bool prompt =
            HostedReport::of(database.document()).mayPromptForParameters() && (!values || values->empty());
        check(database.addTableFromDescription(logon.driverName, text, source, {prompt, values}));

        RDReportDefinition& report = database.report();
        check(report.getFieldManager()->refreshParameters(false));
        report.changed(ReportChange::database);
    }

    CString location;
    CString subLocation;
    Argument connection;
    LONG type;
    ServerLogon logon;
    // The host's object that supplies the rows; null for a table from a database.
    IUnknown* rows = nullptr;
};

bool isMonitorDriver(TextView name) {
    return compareStringsNoCase(name, u"p7smon.dll") == 0 || compareStringsNoCase(name, u"pqsmon.dll") == 0;
}

// Whether the report itself needs a column of the table. Columns that only its saved data uses don't count.
bool isTableNeeded(RDReportDefinition& report, TextView alias) {
    DSReportContext context(report);
    context.prepare(0, static_cast<WORD>(report.getGroupCount() + 1), true, true);
    FieldCollector needed(FieldCollector::Choice::all, true);
    for (const FieldKind kind : {FieldKind::database, FieldKind::sqlExpression}) {
        for (RDFieldDefinition* field : context.fields().getFields(kind)) needed.add(*field);
    }
    // Adds the fields that formulas and totals use, even if nothing shows them.
    for (const FieldKind kind : {FieldKind::formula, FieldKind::summary, FieldKind::runningTotal}) {
        for (RDFieldDefinition* field : report.getFieldManager()->getFields(kind))
            field->collectFields(needed);
    }
    const auto isOfTable = [&](const RDFieldDefinition* field) {
        const auto* column = objectCast<RDDatabaseFieldDefinition>(field);
        return column && isSameAlias(column->tableName(), alias);
    };
    return std::ranges::any_of(needed.fields(), [&](const RDFieldDefinition* field) {
        const auto* expression = objectCast<RDSQLExpressionFieldDefinition>(field);
        return isOfTable(field) || (expression && std::ranges::any_of(expression->usedFields(), isOfTable));
    });
}

struct TablesMembers : CollectionMembers {
    using Database = DBDatabaseDefinition;

    static Database& Parent(Database& database) { return database; }
    static WORD Count(Database& database) { return database.getTableCount(); }
    static auto Item(Database& database, LONG index) {
        return createDatabaseTable({database, *database.getTables()[placeOf(index, Count(database))]});
    }

    static void Add(Database& database, auto... given) {
        const DatabaseChange change(database);
        NewTable table(given...);
        require(table.type >= 0 && table.type <= storedProcedureType);
        if (const auto object = table.connection.find<IUnknown*>()) table.rows = &existing(*object);
        table.addTo(database, nullptr);
    }

    static void AddStoredProcedure(Database& database, TextView location, Argument subLocation,
                                   Argument connectInfo, Argument type, Argument driver, Argument server,
                                   Argument serverType, Argument databaseName, Argument user,
                                   Argument password, Argument valueInfos) {
        const DatabaseChange change(database);
        NewTable table(location, subLocation, connectInfo, type, driver, server, serverType, databaseName,
                       user, password);
        table.type = storedProcedureType;
        // With this driver, `connectInfo` is the host's object that supplies the rows. The location never
        // contains its address, because locations are saved with the report.
        if (isMonitorDriver(table.logon.driverName)) table.rows = &existing(connectInfo.as<IUnknown*>());
        if (!valueInfos.isGiven()) return table.addTo(database, nullptr);

        const auto infos = queryInterface<IParameterValueInfos>(valueInfos.as<IUnknown*>());
        const SuppliedParameters values = readParameterValueInfos(existing(infos.get(), E_NOINTERFACE));
        table.addTo(database, &values);
    }

    static void Delete(Database& database, LONG index) {
        const DatabaseChange change(database);
        const CString alias = database.getTableAlias(placeOf(index, Count(database)));
        RDReportDefinition& report = database.report();
        {
            const RDReportDocument::Operation operation(database.document());
            const std::size_t links = database.links.all().size();
            const ErrorNumber inUse = database.removeTable(alias, false);
            if (inUse && (inUse != errors::tableInUse || isTableNeeded(report, alias))) check(inUse);
            // Discards the saved data, which still has the table's fields and the records that its links
            // selected.
            if (inUse || database.links.all().size() != links) database.document().discardAllSavedData();
            if (inUse) check(database.removeTable(alias, false));
            check(report.getFieldManager()->refreshParameters(true));
        }
        report.changed(ReportChange::database);
    }
};

using CMDatabaseTables = Collection<OfDatabase, IDatabaseTablesFace, TablesMembers>;

}  // namespace

CountedPtr<CZCollection> createDatabaseTables(RDReportDocument& document) {
    return makeObject<CMDatabaseTables>(OfDatabase(document));
}

}  // namespace varnock
