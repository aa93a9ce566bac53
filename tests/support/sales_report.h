// A report on a SQLite file with orders, for tests of everything between the database and the pages: records,
// groups and totals.
//
//     SalesReport sales(500);                        // or SalesReport<YourDocument>
//     RecordCursor cursor(sales.run());
//     sales.query("SELECT ... FROM Orders")          // SQLite's own answer
#pragma once

#include <gtest/gtest.h>

#include "database/connections/server_logon.h"
#include "database/definition/database_definition.h"
#include "database/engine/session_cache.h"
#include "fields/definitions/formula_field.h"
#include "fields/definitions/parameter_field.h"
#include "fields/definitions/summary_field.h"
#include "fields/manager/field_manager.h"
#include "model/groups/sort_field.h"
#include "model/objects/field_object.h"
#include "model/objects/subreport_object.h"
#include "model/report/report_definition.h"
#include "model/settings/new_object_defaults.h"
#include "platform/text/code_page.h"
#include "records/cursor/record_cursor.h"
#include "records/document/data_document.h"
#include "records/manager/data_source_manager.h"
#include "records/parameters/shared_object_pool.h"
#include "records/source/data_source_base.h"
#include "rows/parameters/prompting_value.h"
#include "support/fonts.h"
#include "support/last_error.h"
#include "support/sql_databases.h"
#include "support/temp_folder.h"
#include "support/text.h"

namespace varnock {

// Adds fields, groups and formulas to a report or subreport.
class ReportEditor {
public:
    explicit ReportEditor(DataDocument& document) : edited_(&document) {}

    RDReportDefinition& report() const { return *edited_->reportDefinition(); }
    RDFieldManager& fields() const { return *report().getFieldManager(); }
    // Returns a field by its name in formulas, without the braces.
    RDFieldDefinition& field(const CString& name) const {
        RDFieldDefinition* found = nullptr;
        EXPECT_EQ(fields().findFieldByFormulaName(name, found), errors::none) << narrow(name);
        return *found;
    }
    RDSection& section(AreaPairKind kind, bool isHeader, WORD group = 0) const {
        return *report().getSection(kind, 0, group, isHeader);
    }
    RDSection& details() const { return section(AreaPairKind::details, true); }
    // Returns the footer of a group, or the report footer if `level` is 0.
    RDSection& footer(LONG level) const {
        return level == 0 ? section(AreaPairKind::report, false)
                          : section(AreaPairKind::group, false, static_cast<WORD>(level - 1));
    }

    void addTable(const CString& path, const CString& table) const {
        QESourceDescription source;
        addTable(u"qvdb_sqlite.dll", buildDataFileLogonString(path, table, source), source);
    }
    void addTable(const ServerLogon& logon, const CString& table) const {
        QESourceDescription source;
        addTable(logon.driverName, buildServerLogonString(logon, table, false, nullptr, source), source);
    }
    // Places the field to the right of the section's other objects.
    RDFieldDefinition& show(RDFieldDefinition& shown, RDSection& in) const {
        report().insertObject(std::make_unique<RDFieldObject>(&in, &shown, font(), 0), in, nextPlace(in));
        return shown;
    }
    RDFieldDefinition& show(const CString& name) const { return show(field(name), details()); }
    RDFormulaFieldDefinition& addFormula(const CString& name, const CString& text) const {
        RDFormulaFieldDefinition* formula = nullptr;
        EXPECT_EQ(fields().createFormulaField(name, formula), errors::none);
        report().setFormulaText(*formula, text, QVFormulaSyntax::varnock);
        return *formula;
    }
    RDPromptingVarFieldDefinition& addParameter(const CString& name, ValueType type) const {
        ParameterSettings settings;
        settings.name = name;
        settings.valueType = type;
        RDPromptingVarFieldDefinition* parameter = nullptr;
        EXPECT_EQ(fields().createParameterField(settings, parameter), errors::none);
        return *parameter;
    }
    RDFieldDefinition& total(LONG level, const CString& name = u"Orders.Amount",
                             QVSummaryType operation = QVSummaryType::sum) const {
        RDFieldDefinition* summary = nullptr;
        const SummarySettings settings{
            .areaPair = report().getAreaPairForLevel(level), .field = &field(name), .operation = operation};
        EXPECT_EQ(fields().getOrCreateSummaryField(settings, summary), errors::none);
        return *summary;
    }
    void select(const CString& text, SpecialFormula which = SpecialFormula::recordSelection) const {
        report().setFormulaText(*report().getSpecialFormula(which), text, QVFormulaSyntax::varnock);
    }
    void sortBy(const CString& name, QVSortDirection direction = QVSortDirection::ascending,
                WORD index = 0) const {
        EXPECT_TRUE(report().recordSort().set(index, std::make_unique<RDSortField>(&field(name), direction)));
    }
    // Adds a subreport without tables. To edit it, cast the result of its `getSubreportDocument()` to
    // DataDocument*.
    RDSubreportObject& addSubreport(RDSection& in) const {
        const CZDoc* made = edited_->createSubdocument();
        return report().insertObject(
            std::make_unique<RDSubreportObject>(&in, font(), 0, made->subdocumentNumber()), in,
            nextPlace(in));
    }

protected:
    DataDocument* edited_;

private:
    void addTable(const CString& driver, const CString& logon, const QESourceDescription& source) const {
        EXPECT_EQ(DBDatabaseDefinition::of(report())->addTableFromDescription(driver, logon, source),
                  errors::none)
            << lastErrorChain();
    }
    LogicalFont* font() const { return getDefaultObjectFont(*report().getFontCache(), object_font::field); }
    static RECT nextPlace(const RDSection& in) {
        const LONG left = 1300 * static_cast<LONG>(in.objects().size());
        return {left, 0, left + 1200, 220};
    }
};

template <class Document = DataDocument>
class SalesReport : public ReportEditor {
public:
    // Returns the SQL that makes the table. The orders aren't sorted by their groups, and some have no city
    // or no amount.
    static std::string ordersScript(int count) {
        return "CREATE TABLE Orders (Id INTEGER, Region VARCHAR(10), City VARCHAR(20), Day DATE, Amount "
               "REAL, Note CLOB);"
               "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < " +
               std::to_string(count) +
               ") "
               "INSERT INTO Orders SELECT i, trim(substr('East NorthSouthWest ', i * 7 % 4 * 5 + 1, 5)), "
               "CASE WHEN i % 29 <> 0 THEN 'City ' || char(65 + i * 11 % 7) END, date('2024-01-01', '+' || "
               "(i * 37 % 365) || ' days'), "
               "CASE WHEN i % 17 <> 0 THEN i * 7919 % 1000 / 4.0 END, CASE WHEN i % 3 = 0 THEN 'Note ' || i "
               "END "
               "FROM n WHERE i <= " +
               std::to_string(count) + ";";
    }

    // Creates a report without tables in this document.
    explicit SalesReport(Document* made) : ReportEditor(*made), document(made) {
        pinFonts();
        EXPECT_TRUE(document->newDocument());
    }
    // Creates a report on this number of orders. `groups` is 0, 1 (by region) or 2 (by region and city).
    explicit SalesReport(int orders = 200, int groups = 2) : SalesReport(new Document) {
        query(ordersScript(orders));
        addTable(folder.text("sales.db"), u"Orders");
        for (const char16_t* name : {u"Orders.Id", u"Orders.Region", u"Orders.City", u"Orders.Amount"})
            show(name);
        if (groups > 0) report().addGroup(field(u"Orders.Region"));
        if (groups > 1) report().addGroup(field(u"Orders.City"));
        for (int level = 0; level <= groups; ++level) show(total(level), footer(level));
    }
    ~SalesReport() {
        handle.set(nullptr);
        document.reset();
        releaseSharedQueryEngine();
    }

    // Runs the statements on the report's database. Returns the rows on separate lines, with "|" between
    // values.
    std::string query(const std::string& statements) const {
        return runSqlite(folder.path("sales.db"), statements);
    }

    // Returns the parameters of the next run, with a set of values for each parameter in use.
    DSReportParametersRef& parameters() {
        if (!handle) handle.set(document->getSharedObjectPool().findParametersRef(*document, true, true));
        if (!handle) {
            std::unique_ptr<DSReportParametersRef> made;
            EXPECT_EQ(DSReportParametersRef::create(*document, {}, made), errors::none) << lastErrorChain();
            handle.set(&document->internSharedObject(std::move(made)));
        }
        return *handle;
    }
    // Checks the report for changes and returns its data source, which reads the records when they are
    // needed. Errors are thrown.
    DSDataSourceBase& run() {
        DSDataSourceBase* source = nullptr;
        if (parameters().prepareDataSource(source)) throw std::runtime_error(lastErrorChain());
        return *source;
    }

    DSDataSourceBase& runToEnd() {
        DSDataSourceBase& source = run();
        if (source.startBackgroundProcessing()) throw std::runtime_error(lastErrorChain());
        return source;
    }

    void saveWithData(const std::string& name = "sales.rpt") {
        document->setSaveDataWithReport(true);
        EXPECT_TRUE(document->doSaveCopy(folder.text(name), true, 0)) << lastErrorChain();
    }
    // Opens the saved file, and continues with that report.
    ErrorNumber reopen(const std::string& name = "sales.rpt") {
        handle.set(nullptr);
        document = new Document;
        edited_ = document.get();
        return document->openDocument(folder.text(name), AccessMode::edit, false);
    }
    // Moves the database away, so that reading it fails from now on.
    void takeDatabaseAway() {
        DBDatabaseDefinition::of(report())->closeIdleConnections(false);
        releaseSharedQueryEngine();
        std::filesystem::rename(folder.path("sales.db"), folder.path("away.db"));
    }

    TempFolder folder;
    CountedPtr<Document> document;
    ParametersUse handle;
};

}  // namespace varnock
