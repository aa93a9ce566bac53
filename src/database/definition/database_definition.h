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

// Bits for the differences that a verification finds.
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
    bool onlyWhenNeeded = false;  // skips tables that needn't be verified before a run
    bool isForRun = false;        // fails if columns are missing that the run relies on
    LONG tableIndex = -1;         // negative: all tables
    const ProcedureParameterValues* values = nullptr;
};

struct ReplaceOptions {
    bool updateSubreports = false;
    bool byPosition = false;  // fields are mapped by position, not by name
    bool isAttachedRecordset = false;
};

class DBDatabaseDefinition final : public CZObjectWithProxy, public ReportDatabase {
    VARNOCK_RUNTIME_CLASS(DBDatabaseDefinition)

    // Called by `RDReportDocument::createDatabase`. The database is empty until it is loaded or tables are
    // added.
    explicit DBDatabaseDefinition(RDReportDocument& document);
    ~DBDatabaseDefinition() override;
    // Returns the report's database, or null if it has none or one of another kind.
    static DBDatabaseDefinition* of(const RDReportDefinition& report);

    OwnerDocument* getDocument() const override;
    RDReportDocument& document() const noexcept { return document_; }
    RDReportDefinition& report() const noexcept { return *document_.reportDefinition(); }
    // Returns the folder of the report's file, or an empty text if the report has no file yet.
    CString reportPath() const;
    LONG getConvertDateTimeType() const;

    // --- Tables (database_definition.cpp). Letter case and outer spaces of aliases are ignored.
    const std::vector<std::unique_ptr<QETableRef>>& getTables() const noexcept { return tables_; }
    WORD getTableCount() const override { return static_cast<WORD>(tables_.size()); }
    QETableRef* getTable(WORD index) const override;
    // Returns an empty text if the index is past the end.
    CString getTableAlias(std::size_t index) const;
    // Returns -1 if the table isn't in the list.
    LONG findTableIndex(const QETablePtr& table) const;
    QETableRef* findTableByAlias(TextView alias) const;
    // Returns the first unused alias of "base_1", "base_2" and so on.
    CString makeUniqueAlias(const CString& base) const;
    // Appends the table if the index is -1 or past the end.
    void insertTable(QETablePtr table, LONG index = -1);
    // Deletes the table, its links and its fields in the report. Without `removeFields`, fails if the report
    // uses any of these fields, or if the table joins other tables in use.
    ErrorNumber removeTable(CString alias, bool removeFields);
    ErrorNumber renameTableAlias(CString oldAlias, const CString& newAlias);
    bool tableHasReportFields(TextView alias) const;

    // Both tables of each link are in `getTables`.
    TableLinks links;
    ProcedureParameterSets parameterSets;
    void removeAllParameterSets() override { parameterSets.clear(); }

    // --- The report's fields (report_fields.cpp).
    // Finds a column by "alias.field" or "alias:field".
    ErrorNumber findDatabaseField(const CString& qualifiedName, ColumnRefPtr& field) const;
    ErrorNumber findFieldInTable(const CString& name, TextView alias, ColumnRefPtr& field) const;
    // Returns a database field, an SQL expression or a summary of either in the form that a query needs.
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
    // Returns each connection once, in the order of the tables.
    std::vector<QEObjectRef> collectConnections() const;
    ErrorNumber openConnections();
    ErrorNumber openTableConnection(const QETableRef& table);
    void closeIdleConnections(bool onlyIdle);
    // Finds out whether the databases have a capability, and connects if necessary. `answer` is false if the
    // tables are in several databases or have look-up links (see `QEJoinType`), and with most capabilities
    // also for procedures and commands.
    ErrorNumber getCapability(DatabaseCapability capability, bool& answer) const;
    // Whether a single query, written by the library, reads all tables. Never connects.
    bool readsByOneQuery() const;
    // Whether rows that are equal in all columns of the query are read only once. Never connects.
    static bool readsDistinctRecords(const RDReportDefinition& report);
    // Fails with `tableNotFound` if the index is past the end.
    ErrorNumber getTableConnection(std::size_t index, QEObjectRef& connection) const;
    // Returns an equivalent connection that a table of this report already has, or else the given one.
    QEObjectRef ownEquivalentOf(const QEObjectRef& connection) const;
    // Closes connections that would now read as another user, or from another database, than when they were
    // opened. Returns whether this makes records out of date. See QEConnection.
    bool closeForNextReader(bool holdsRecords);
    // Copies the logon that the report or its main report has for the same database to a connection without a
    // logon, such as that of a new table or subreport.
    void lendLogonTo(const QEObjectRef& connection) const;
    ErrorNumber getTableSessionUserId(std::size_t index, CString& userId) const;
    ErrorNumber setTableSessionInfo(std::size_t index, TextView userId, TextView password);
    ErrorNumber getTableLogOnInfo(std::size_t index, LogOnInfo& info) const;
    ErrorNumber setTableLogOnInfo(std::size_t index, const LogOnInfo& info, bool writeEmptyPassword = false);
    ErrorNumber testTableConnectivity(std::size_t index, bool closeAfter);
    // Sets the driver of all tables. The caller must verify them afterwards.
    ErrorNumber convertDatabaseDriver(const CString& driverName);

    // --- Companions: tables that share a logon (see the rules at the top of table_companions.cpp).
    // Returns the table's connection for a host that is about to set its logon. If tables to which this logon
    // won't apply share the connection, replaces it by a copy first. `isSetting`: the host sets only a part
    // of the logon, such as the user.
    ErrorNumber getConnectionToLogOn(std::size_t index, QEObjectRef& connection, bool isSetting = false);
    // Finds the companions of tables that have none yet: tables that currently read with the same logon.
    void noteCompanions();
    void beginRun();
    // After tables have got another location or logon (`moves`), changes the tables of this database that
    // share a logon with them in the same way. Returns the changes made here.
    ConnectionChange::Moves follow(const ConnectionChange::Moves& moves);
    // Separates a moved table from its companions. If it was the only one of them in the main report, returns
    // true and lets the companions in subreports follow it, except those that a host has moved separately.
    bool leaveCompanions(std::size_t index);
    // After a change of the table's schema from `former`, also changes it for the tables in subreports that
    // share the table's logon, unless such a table of the main report is still in `former`. Returns the
    // databases of the changed subreports.
    std::vector<DBDatabaseDefinition*> followSchema(std::size_t index, const CString& former);

    // --- Adding tables (tables/adding_tables.cpp); see also connections/server_logon.h.
    ErrorNumber addTableFromDescription(const CString& driverName, const CString& connectionText,
                                        const QESourceDescription& source,
                                        const TableValueSource& values = {});
    ErrorNumber addDescribedTable(QEObjectRef connection, const QESourceDescription& source,
                                  const TableValueSource& values = {});
    // Connects, makes the alias unique and reads the fields from the database. If this fails, the table isn't
    // added.
    ErrorNumber addTable(QETablePtr table, const TableValueSource& values = {});

    // --- Replacing tables (tables/replacing_tables.cpp). If this fails, the old table stays.
    // Makes the table read from another location. Empty texts keep the current name, connection and driver.
    ErrorNumber setTableLocation(const CString& alias, const CString& tableName, const CString& connectText,
                                 const CString& driverName, const CString& dataFile);
    ErrorNumber setTableLocation(ReportTable& table, const CString& location, const CString& connectText,
                                 const CString& dataFile) override;
    // Replaces the table by the rows of a host's object.
    ErrorNumber setDataSource(std::size_t index, IUnknown& dataObject);
    ErrorNumber replaceTable(const QETablePtr& oldTable, const QETablePtr& newTable,
                             const ReplaceOptions& options);

    // --- Verifying (tables/verifying.cpp). Adds bits of `table_difference` to `differences`.
    ErrorNumber verifyDatabase(const VerifyOptions& options, DWORD& differences);
    ErrorNumber verify(bool silent, const ReportParameterValues* values, VerifyReason reason,
                       bool& changed) override;
    FieldMappingType fieldMappingType = FieldMappingType::automatic;

    // --- Queries.
    SQLQueryChangeRecord hostClauses;
    const DBQueryCallback* getCallbackObject() const noexcept { return callback_.get(); }
    void setCallbackObject(CountedPtr<DBQueryCallback> callback) { callback_ = std::move(callback); }

    // --- Saving and loading (stored_definition.cpp).
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream) override;
    ErrorNumber loadFromChunkFile(CZChunkFile& file, ReportDatabaseSettings& settings) override;
    ErrorNumber finishLoading() override;
    bool usesColumnNumbers() const override { return !fromOlderDescription_; }
    // Returns the value that an older report file has for a parameter of a stored procedure, or null.
    const ValueCopy* findLegacyParameterValue(const CString& name) const;
    ErrorNumber getColumnNumber(const DatabaseColumn& column, DWORD& number) override;
    ErrorNumber getColumnByNumber(DWORD number, DatabaseColumnPtr& column) override;

private:
    friend class LegacyConversion;

    RDFieldManager* fieldManager() const;
    ErrorNumber checkJoins(const QETablePtr& table) const;
    // Returns the report's fields that show columns of the table; with `usedOnly`, only those in use.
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
    // Caches SQL expressions by their texts, with their tables and results, until the report's tables change.
    mutable std::unordered_map<CString, QEExpression> checkedExpressions_;
    CountedPtr<DBQueryCallback> callback_;

    // This and the next two members are for reports with an older description of their database.
    bool fromOlderDescription_ = false;
    bool queryFileReport_ = false;  // reads a query file; formulas can use any name for its only table
    std::unordered_map<CString, ValueCopy> legacyParameterValues_;
    // Unused, but kept in the report's file.
    CString storedText_;
    WORD storedFlag_ = 0;
};

}  // namespace varnock
