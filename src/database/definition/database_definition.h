// The database of a report or subreport: its tables, and all that changes or opens them.
#pragma once

#include <unordered_map>

#include "database/definition/connection_change.h"
#include "database/definition/table_ref.h"
#include "database/engine/engine_errors.h"
#include "database/engine/query_engine.h"
#include "database/queries/query_callback.h"
#include "database/queries/sql_clauses.h"
#include "database/tables/field_mapping.h"
#include "database/tables/parameter_sets.h"
#include "database/tables/source_description.h"
#include "database/tables/table_links.h"
#include "foundation/automation/object_proxy.h"
#include "model/document/report_document.h"

namespace varnock {

class CZChunkFile;

enum class DatabaseCapability : LONG {
    pushDownSorting = 1,
    pushDownGrouping,
    pushDownSelection,
    pushDownOrSelections,
    pushDownSelectIsNull,
    selectDistinct,
    expressions,
    executeAsynchronously,
    applyInnerJoinsFirst,
    linksAreReadOnly,
    tablesAreTableJoined,
    leftOuterJoins,
    rightOuterJoins,
    fullOuterJoins,
    unionJoins,
    crossJoins,
    parameterizedCommands
};

// What a verification finds.
namespace table_difference {
inline constexpr DWORD databaseNotFound = 1;
inline constexpr DWORD serverNotFound = 2;
inline constexpr DWORD serverNotOpened = 4;
inline constexpr DWORD aliasChanged = 8;
inline constexpr DWORD numberOfFieldsChanged = 65536;
inline constexpr DWORD fieldsChanged = 131072;
}  // namespace table_difference

struct VerifyOptions {
    bool silent = true;           // no message at the end
    bool checkOnly = false;       // the report stays as it is
    bool onlyWhenNeeded = false;  // only tables that the report asks to have verified
    bool isForRun = false;        // fails when columns have gone that the run relies on
    LONG tableIndex = -1;         // negative: all
    const ProcedureParameterValues* values = nullptr;
};

struct ReplaceOptions {
    bool updateSubreports = false;
    bool byPosition = false;  // fields are mapped by their places, not their names
    bool isAttachedRecordset = false;
};

class DBDatabaseDefinition final : public CZObjectWithProxy, public ReportDatabase {
    VARNOCK_RUNTIME_CLASS(DBDatabaseDefinition)

    // What RDReportDocument::createDatabase makes; empty until it is loaded or gets tables.
    explicit DBDatabaseDefinition(RDReportDocument& document);
    ~DBDatabaseDefinition() override;
    // None for a report without a database, or with another kind.
    static DBDatabaseDefinition* of(const RDReportDefinition& report);

    OwnerDocument* getDocument() const override;
    RDReportDocument& document() const noexcept { return document_; }
    RDReportDefinition& report() const noexcept { return *document_.reportDefinition(); }
    // The folder of the report's file; empty before it has one.
    CString reportPath() const;
    LONG getConvertDateTimeType() const;

    // --- Tables (database_definition.cpp). Aliases are found in any letter case and without outer blanks.
    const std::vector<std::unique_ptr<QETableRef>>& getTables() const noexcept { return tables_; }
    WORD getTableCount() const override { return static_cast<WORD>(tables_.size()); }
    QETableRef* getTable(WORD index) const override;
    // Empty past the end.
    CString getTableAlias(std::size_t index) const;
    // -1 when it isn't there.
    LONG findTableIndex(const QETablePtr& table) const;
    QETableRef* findTableByAlias(TextView alias) const;
    // "base_1", "base_2", ...
    CString makeUniqueAlias(const CString& base) const;
    // An index past the end, or -1, appends.
    void insertTable(QETablePtr table, LONG index = -1);
    // tableInUse while the report uses its fields, unless they are to go too. What joins tables in use stays,
    // too.
    ErrorNumber removeTable(CString alias, bool removeFields);
    ErrorNumber renameTableAlias(CString oldAlias, const CString& newAlias);
    bool tableHasReportFields(TextView alias) const;

    // Only between tables that `getTables` has.
    TableLinks links;
    ProcedureParameterSets parameterSets;
    void removeAllParameterSets() override { parameterSets.clear(); }

    // --- The report's fields (report_fields.cpp).
    // By "alias.field" or "alias:field".
    ErrorNumber findDatabaseField(const CString& qualifiedName, ColumnRefPtr& field) const;
    ErrorNumber findFieldInTable(const CString& name, TextView alias, ColumnRefPtr& field) const;
    // A database field, an SQL expression or a summary of one, as a part of a query.
    ErrorNumber getFieldObject(RDFieldDefinition& field, QEOperand& operand) const;
    ErrorNumber refreshProcedureParameters();

    ErrorNumber getColumns(std::vector<DatabaseColumnPtr>& columns) override;
    ErrorNumber findColumn(const CString& qualifiedName, DatabaseColumnPtr& column) override;
    ErrorNumber findColumn(const CString& table, const CString& name, DatabaseColumnPtr& column) override;
    bool isTableName(TextView written, TextView alias) const override;
    bool isColumnName(TextView written, TextView name) const override;
    ColumnDisplay getColumnDisplay() const override;
    ErrorNumber loadColumn(TslvStream& stream, ValueType type, DWORD length,
                           DatabaseColumnPtr& column) override;
    ErrorNumber loadColumn(CArchive& archive, ValueType type, DWORD length,
                           DatabaseColumnPtr& column) override;
    ErrorNumber checkSQLExpression(const CString& expression, const std::vector<RDFieldDefinition*>& fields,
                                   ValueType& type, DWORD& length) override;
    ErrorNumber getParameters(std::vector<std::unique_ptr<DatabaseParameter>>& parameters) override;
    std::unique_ptr<BlobReader> openBlob(RDFieldDefinition& field) override;

    // --- Connections (table_connections.cpp).
    // Each once, in the order of the tables.
    std::vector<QEObjectRef> collectConnections() const;
    ErrorNumber openConnections();
    ErrorNumber openTableConnection(const QETableRef& table);
    void closeIdleConnections(bool onlyIdle);
    // `answer` is false for tables of several databases, for look-up links, and mostly for procedures and
    // commands. May connect.
    ErrorNumber getCapability(DatabaseCapability capability, bool& answer) const;
    // One query of the report's own reads all tables. Never connects.
    bool readsByOneQuery() const;
    // Whether records that are alike in the columns of the query are read once. Never connects.
    static bool readsDistinctRecords(const RDReportDefinition& report);
    // tableNotFound for an index past the end.
    ErrorNumber getTableConnection(std::size_t index, QEObjectRef& connection) const;
    // The report's connection to the same place, or the given one where no table has such.
    QEObjectRef ownEquivalentOf(const QEObjectRef& connection) const;
    // Closes the connections by which somebody else would read now, or from elsewhere, than when they were
    // opened. Answers whether there are any. See QEConnection.
    bool closeForNextReader(bool holdsRecords);
    // A table or subreport that comes later reads by the logon that the report has for its database.
    void lendLogonTo(const QEObjectRef& connection) const;
    ErrorNumber getTableSessionUserId(std::size_t index, CString& userId) const;
    ErrorNumber setTableSessionInfo(std::size_t index, TextView userId, TextView password);
    ErrorNumber getTableLogOnInfo(std::size_t index, LogOnInfo& info) const;
    ErrorNumber setTableLogOnInfo(std::size_t index, const LogOnInfo& info, bool writeEmptyPassword = false);
    ErrorNumber testTableConnectivity(std::size_t index, bool closeAfter);
    // For all tables; the caller verifies afterwards.
    ErrorNumber convertDatabaseDriver(const CString& driverName);

    // --- Who goes along with a logon; table_companions.cpp begins with the rule.
    // The connection to change for a logon to that table, with those that go along in this report.
    // `isSetting`: only a part of a logon, such as its user.
    ErrorNumber getConnectionToLogOn(std::size_t index, QEObjectRef& connection, bool isSetting = false);
    // Those who read alike just now, for tables that have none.
    void noteCompanions();
    void beginRun();
    // The tables here read as their companions do that have moved. Answers the moves of those here.
    ConnectionChange::Moves follow(const ConnectionChange::Moves& moves);
    // That table has another place, and companions there. Once none of its former ones is left in the report,
    // those of its subreports go where it has gone, but for tables that have a place of their own. Answers
    // whether they do.
    bool leaveCompanions(std::size_t index);
    // Schemas, too, are places. Answers the subreports whose tables are in that of the table now.
    std::vector<DBDatabaseDefinition*> followSchema(std::size_t index, const CString& former);

    // --- Adding tables (tables/adding_tables.cpp); see also connections/server_logon.h.
    ErrorNumber addTableFromDescription(const CString& driverName, const CString& connectionText,
                                        const QESourceDescription& source,
                                        const TableValueSource& values = {});
    ErrorNumber addDescribedTable(QEObjectRef connection, const QESourceDescription& source,
                                  const TableValueSource& values = {});
    // Connects, makes the alias unique and has the database tell the fields. A failure changes nothing.
    ErrorNumber addTable(QETablePtr table, const TableValueSource& values = {});

    // --- Other tables in their place (tables/replacing_tables.cpp). A failure leaves the old one.
    // Empty texts keep the present name, connection and driver.
    ErrorNumber setTableLocation(const CString& alias, const CString& tableName, const CString& connectText,
                                 const CString& driverName, const CString& dataFile);
    ErrorNumber setTableLocation(ReportTable& table, const CString& location, const CString& connectText,
                                 const CString& dataFile) override;
    // The rows of a host's object take the table's place.
    ErrorNumber setDataSource(std::size_t index, IUnknown& dataObject);
    ErrorNumber replaceTable(const QETablePtr& oldTable, const QETablePtr& newTable,
                             const ReplaceOptions& options);

    // --- Verifying (tables/verifying.cpp). Adds to `differences`.
    ErrorNumber verifyDatabase(const VerifyOptions& options, DWORD& differences);
    ErrorNumber verify(bool silent, const ReportParameterValues* values, VerifyReason reason,
                       bool& changed) override;
    FieldMappingType fieldMappingType = FieldMappingType::automatic;

    // --- Queries.
    SQLQueryChangeRecord hostClauses;
    const DBQueryCallback* getCallbackObject() const noexcept { return callback_.get(); }
    void setCallbackObject(CountedPtr<DBQueryCallback> callback) { callback_ = std::move(callback); }

    // --- In the report's file (stored_definition.cpp).
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream) override;
    ErrorNumber loadFromChunkFile(CZChunkFile& file, ReportDatabaseSettings& settings) override;
    ErrorNumber finishLoading() override;
    bool usesColumnNumbers() const override { return !fromOlderDescription_; }
    // What an older description kept for a parameter of a stored procedure.
    const ValueCopy* findLegacyParameterValue(const CString& name) const;
    ErrorNumber getColumnNumber(const DatabaseColumn& column, DWORD& number) override;
    ErrorNumber getColumnByNumber(DWORD number, DatabaseColumnPtr& column) override;

private:
    friend class LegacyConversion;

    RDFieldManager* fieldManager() const;
    ErrorNumber checkJoins(const QETablePtr& table) const;
    // The report's fields that show columns of the table; with `usedOnly`, only those in use.
    std::vector<ColumnRefPtr> reportFieldsOf(const QETablePtr& table, bool usedOnly) const;
    ErrorNumber loadOlderColumn(WORD kind, std::span<const BYTE> bytes, ValueType type, DWORD length,
                                DatabaseColumnPtr& column);
    ErrorNumber makeExpression(const CString& name, const CString& text,
                               const std::vector<RDFieldDefinition*>& fields, QEExpression& expression) const;
    ErrorNumber explainTableNames(TextView expression, ErrorNumber failure) const;
    void renameTableInExpressions(const QETableRef& table, TextView oldAlias);

    bool usesSeveralConnections() const;
    bool allowsPushDown() const;
    ErrorNumber describeTable(QETable& table) const;

    bool repairAlias(const QETableRef& table);
    struct VerifyFindings;
    ErrorNumber verifyTable(const QETableRef& table, const VerifyOptions& options, VerifyFindings& found);
    ErrorNumber checkColumnsOfRun(const FieldMapping& mapping) const;
    ErrorNumber checkOtherDocuments(const VerifyOptions& options) const;
    std::vector<ColumnRefPtr> fieldsToMap(const QETablePtr& table) const;
    ErrorNumber mapFieldsByName(const std::vector<ColumnRefPtr>& fields, FieldMapping& mapping) const;
    ErrorNumber checkCountedOrder(const FieldMapping& mapping) const;
    void applyMapping(const QETablePtr& oldTable, const FieldMapping& mapping, bool updateTexts);
    struct Replacement;
    ErrorNumber prepareReplacement(QETablePtr oldTable, const QETablePtr& newTable,
                                   const ReplaceOptions& options, std::vector<Replacement>& replacements);
    ErrorNumber prepareSubreports(const QETable& oldTable, const QETablePtr& newTable,
                                  const ReplaceOptions& options, std::vector<Replacement>& replacements);
    ErrorNumber apply(const Replacement& replacement, const ReplaceOptions& options);

    void fields(RecordFields& record, const QESession& session);
    ErrorNumber loadSession(TslvStream& stream, std::span<const BYTE> bytes);
    QESession session() const;

    RDReportDocument& document_;
    std::vector<std::unique_ptr<QETableRef>> tables_;
    // SQL expressions by their texts, with their tables and results, until the report's tables change.
    mutable std::unordered_map<CString, QEExpression> checkedExpressions_;
    CountedPtr<DBQueryCallback> callback_;

    // For reports with an older description of their database, like the next two.
    bool fromOlderDescription_ = false;
    bool queryFileReport_ = false;  // any table name means the only table
    std::unordered_map<CString, ValueCopy> legacyParameterValues_;
    // Unused, but kept in the report's file.
    CString storedText_;
    WORD storedFlag_ = 0;
};

}  // namespace varnock
