// Compares the tables of a report with the database, and updates the report.
#include "database/definition/connection_lease.h"
#include "database/definition/database_definition.h"
#include "database/tables/procedure_values.h"
#include "database/tables/table_aliases.h"
#include "fields/definitions/field_definition.h"
#include "fields/manager/field_manager.h"
#include "foundation/errors/error_chain.h"
#include "foundation/logs/diagnostics_log.h"
#include "foundation/text/message_box.h"
#include "model/objects/subreport_object.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

constexpr LONG verifiedCaption = 17078;
constexpr LONG upToDateText = 17079;

DWORD differencesOf(const QETableChanges& changes) {
    constexpr DWORD inNumber = QETableChanges::added | QETableChanges::missing;
    const DWORD all = changes.fields | changes.parameters;
    return (changes.notFound ? table_difference::databaseNotFound : 0) |
           (changes.kindChanged ? table_difference::aliasChanged : 0) |
           (all & inNumber ? table_difference::numberOfFieldsChanged : 0) |
           (all & ~inNumber ? table_difference::fieldsChanged : 0);
}

// Returns how the report's fields differ from the table. They can differ even if the table hasn't changed,
// because the report's setting for date-times may have.
DWORD checkTableFields(const std::vector<ColumnRefPtr>& reportFields, const QETableRef& table,
                       const RDFieldManager& manager, const DBDatabaseDefinition& database) {
    for (const ColumnRefPtr& field : reportFields) {
        const QEField* present = table.table()->findField(field->getName());
        if (!present) return QETableChanges::missing;
        const RDFieldDefinition* own = manager.findDatabaseFieldByName(field->qualifiedName());
        const ValueShape shape = reportShapeOf(*present, &database);
        if (shape.type != (own ? own->valueType() : field->valueType()) ||
            shape.length != (own ? own->valueLength() : field->valueLength())) {
            return QETableChanges::typeChanged;
        }
    }
    return 0;
}

// Returns the message for the user at the end.
CString describeFindings(DWORD differences, const std::vector<CString>& lostColumns) {
    if (lostColumns.empty()) {
        return differences ? CString(u"The database had changed. The report now matches it.")
                           : messageText(upToDateText);
    }
    CString text = u"These columns no longer exist, or have another type now: ";
    for (const CString& column : lostColumns) {
        if (&column != &lostColumns.front()) text += u", ";
        text += column;
    }
    return text + u". Check the links, groups, selections, formulas and running totals that need them.";
}

}  // namespace

struct DBDatabaseDefinition::VerifyFindings {
    DWORD differences = 0;
    // for the tables whose fields have changed
    std::vector<FieldMapping> mappings;
    bool parametersChanged = false;
};

ErrorNumber DBDatabaseDefinition::verify(bool silent, const ReportParameterValues* values,
                                         VerifyReason reason, bool& changed) {
    DWORD differences = 0;
    const ErrorNumber error =
        verifyDatabase({.silent = silent,
                        .onlyWhenNeeded = reason == VerifyReason::run,
                        .isForRun = reason != VerifyReason::request,
                        .values = dynamic_cast<const ProcedureParameterValues*>(values)},
                       differences);
    changed = differences != 0;
    return error;
}

ErrorNumber DBDatabaseDefinition::verifyDatabase(const VerifyOptions& options, DWORD& differences) {
    const DiagnosticsEvent event(u"Verifying database connections");
    // Fails before the verification if a link has lost its column, because a verification can't replace the
    // link.
    if (ErrorNumber error = options.isForRun ? links.checkColumns() : errors::none) return error;
    if (ErrorNumber error = openConnections()) {
        differences = error == errors::logonFailed ? table_difference::serverNotOpened
                                                   : table_difference::serverNotFound;
        return error;
    }
    const ConnectionUseLease lease(*this);
    const ReportDatabaseSettings& settings = report().databaseSettings;
    // Copies the list, because a host that is asked about fields may change it.
    const std::vector<QETablePtr> tables = session().tables;
    VerifyFindings found;
    ErrorNumber error;
    for (LONG index = 0; index < std::ssize(tables) && !error; ++index) {
        const QETableRef table(tables[static_cast<std::size_t>(index)], this);
        const bool isStatement = table.isStoredProcedure() || table.getKind() == QETableKind::command;
        // Always verifies the rows of a host, because their types may differ each time they are read, and
        // this costs nothing.
        const bool isWanted =
            !table.needsConnection() ||
            (isStatement ? settings.verifyStoredProceduresOnFirstRefresh : settings.verifyOnEveryPrint);
        if (options.tableIndex >= 0 && index != options.tableIndex) continue;
        if (options.onlyWhenNeeded && !report().databaseNeedsVerify && !isWanted) continue;
        error = verifyTable(table, options, found);
    }
    differences |= found.differences;
    const QEColumn* unmatched =
        !error && options.isForRun && !options.checkOnly ? links.findLostMatch() : nullptr;
    if (unmatched) {
        error = setError(errors::fieldsNotInResult, errors::none,
                         unmatched->fullName() + u" has another type now");
    }
    // Also checks subreports, because the run fails if they have lost columns. This must be known before any
    // document deletes its columns.
    if (!error && options.isForRun && !options.checkOnly &&
        std::ranges::any_of(found.mappings,
                            [](const FieldMapping& each) { return !each.unmapped.empty(); })) {
        error = checkOtherDocuments(options);
    }
    const CZErrorInfoPtr reason = error ? ensureCurrentError(error) : nullptr;
    std::vector<CString> lost;
    for (const FieldMapping& mapping : found.mappings) {
        for (const ColumnRefPtr& column : mapping.unmapped) lost.push_back(column->qualifiedName());
        const QETablePtr table = mapping.newTable.table();
        // Restores the tables if a run fails for a lost column.
        if (error == errors::fieldsNotInResult) {
            *table = *mapping.oldTable.table();
        } else {
            applyMapping(table, mapping, true);
        }
    }
    // Updates procedures whose parameters have changed, even if a later table fails.
    const ErrorNumber refreshed = found.parametersChanged ? refreshProcedureParameters() : errors::none;
    if (error) return setCurrentError(reason);
    if (refreshed) return refreshed;
    if (!options.silent) {
        messageBox(nullptr, describeFindings(found.differences, lost), messageText(verifiedCaption),
                   messageBoxStyle::ok | messageBoxStyle::exclamation);
    }
    return errors::none;
}

bool DBDatabaseDefinition::repairAlias(const QETableRef& table) {
    CString repaired = makeValidAlias(table.getAlias());
    if (repaired == table.getAlias() || !isValidAlias(repaired)) return false;
    if (findTableByAlias(repaired)) repaired = makeUniqueAlias(repaired);
    return !renameTableAlias(table.getAlias(), repaired);
}

ErrorNumber DBDatabaseDefinition::verifyTable(const QETableRef& table, const VerifyOptions& options,
                                              VerifyFindings& found) {
    if (repairAlias(table)) found.differences |= table_difference::aliasChanged;
    QETable& live = *table.table();
    const QETablePtr snapshot = live.clone();
    QEArguments arguments;
    if (ErrorNumber error = parameterSets.argumentsFor(live, options.values, arguments)) return error;
    QETableChanges changes;
    if (ErrorNumber error = reportQueryEngineError(live.connection->checkTable(live, arguments, changes))) {
        found.differences |= table_difference::databaseNotFound;
        return error;
    }
    const std::vector<ColumnRefPtr> reportFields = fieldsToMap(table.table());
    if (!changes.notFound && changes.fields == 0)
        changes.fields = checkTableFields(reportFields, table, *fieldManager(), *this);
    found.differences |= differencesOf(changes);

    std::optional<FieldMapping> mapping;
    ErrorNumber error;
    // Maps the columns for a run even with `checkOnly`, to find those that are lost.
    if (!options.checkOnly || options.isForRun) {
        if (changes.notFound) return setError(errors::tableNotFound, errors::none, live.location());
        // Maps the columns even if only fields that the report doesn't use differ from the table.
        if (live.fields != snapshot->fields || changes.fields != 0 ||
            checkTableFields(reportFieldsOf(table.table(), false), table, *fieldManager(), *this) != 0) {
            mapping.emplace(QETableRef(snapshot, this), table);
            error = mapFieldsByName(reportFields, *mapping);
            if (!error) error = options.isForRun ? checkColumnsOfRun(*mapping) : checkCountedOrder(*mapping);
        }
    }
    // Restores the table, because it must match the report's fields until these are mapped.
    if (error || options.checkOnly) {
        live = *snapshot;
        return error;
    }
    if (mapping) found.mappings.push_back(std::move(*mapping));
    found.parametersChanged |= changes.parameters != 0;
    return errors::none;
}

// Checks the subreports that are printed with the main report. Leaves out those whose columns a host or user
// maps: they are asked when these subreports are verified themselves.
ErrorNumber DBDatabaseDefinition::checkOtherDocuments(const VerifyOptions& options) const {
    const RDReportDefinition& main = *document_.rootReport().reportDefinition();
    for (const RDSubreportObject* subreport : main.subreports().all()) {
        const RDReportDocument* document = subreport->getSubreportDocument();
        RDReportDefinition* report = document ? document->reportDefinition() : nullptr;
        DBDatabaseDefinition* database = report ? of(*report) : nullptr;
        if (!database || database == this || subreport->isOnDemandSubreport() ||
            database->fieldMappingType != FieldMappingType::automatic)
            continue;
        DWORD differences = 0;
        const ErrorNumber error = database->verifyDatabase(
            {.checkOnly = true, .isForRun = true, .values = options.values}, differences);
        if (error == errors::fieldsNotInResult) return error;
    }
    return errors::none;
}

// Fails if the report relies on a lost column. Otherwise, the run would show other records or totals, or fail
// later.
ErrorNumber DBDatabaseDefinition::checkColumnsOfRun(const FieldMapping& mapping) const {
    if (mapping.isOfUser) return errors::none;
    const std::vector<QEColumn> linked = links.columnsOf(mapping.newTable.table());
    for (const ColumnRefPtr& column : mapping.unmapped) {
        const auto isSame = [&](const QEColumn& other) { return other.isSame(column->column()); };
        const RDFieldDefinition* field = fieldManager()->findDatabaseFieldByName(column->qualifiedName());
        if (std::ranges::none_of(linked, isSame) && !(field && report().reliesOnField(*field))) continue;
        const bool isThere = mapping.newTable.table()->findField(column->getName());
        return setError(errors::fieldsNotInResult, errors::none,
                        column->qualifiedName() + (isThere ? u" has another type now" : u""));
    }
    return errors::none;
}

}  // namespace varnock
