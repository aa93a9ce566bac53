// Reports that run over a small SQLite file of orders.
#pragma once

#include <gtest/gtest.h>

#include "database/connections/server_logon.h"
#include "database/definition/database_definition.h"
#include "document/report_document/running_document.h"
#include "export/request/export_request.h"
#include "fields/definitions/formula_field.h"
#include "fields/manager/field_manager.h"
#include "model/objects/field_object.h"
#include "model/objects/subreport_object.h"
#include "model/report/report_definition.h"
#include "support/fonts.h"
#include "support/outside_readers.h"
#include "support/shown_messages.h"
#include "support/sql_databases.h"
#include "support/temp_folder.h"
#include "support/text.h"

namespace varnock {

class RunningReportTest : public testing::Test {
protected:
    using Document = CountedPtr<RunningDocument>;

    static void SetUpTestSuite() { pinFonts(); }
    RunningReportTest() {
        changeDatabase(
            "CREATE TABLE Regions(Region VARCHAR(20)); INSERT INTO Regions VALUES ('North'), ('South');"
            "CREATE TABLE Orders(Region VARCHAR(20), Item VARCHAR(20));"
            "INSERT INTO Orders VALUES ('South', 'pears'), ('North', 'apples'), ('South', 'plums');");
    }

    void changeDatabase(const std::string& sql) const { runSqlite(folder_.path("orders.db"), sql); }
    void removeDatabase() const { std::filesystem::remove(folder_.path("orders.db")); }

    static RDSection& detailsOf(const RunningDocument& document) {
        return *document.reportDefinition()->getSection(AreaPairKind::details, 0, 0, true);
    }
    static LogicalFont* fontOf(const RunningDocument& document) {
        return document.reportDefinition()->getFontCache()->getFont(u"Arial", 0, 0, {.size = 200});
    }
    static RDFieldDefinition& fieldOf(const RunningDocument& document, const CString& name) {
        RDFieldDefinition* field = nullptr;
        EXPECT_EQ(document.reportDefinition()->getFieldManager()->findFieldByFormulaName(name, field),
                  errors::none);
        return *field;
    }
    static RDFormulaFieldDefinition& selectionOf(const RunningDocument& document) {
        return *document.reportDefinition()->getSpecialFormula(SpecialFormula::recordSelection);
    }
    static void select(const RunningDocument& document, const CString& formula) {
        document.reportDefinition()->setFormulaText(selectionOf(document), formula, QVFormulaSyntax::varnock);
        EXPECT_EQ(selectionOf(document).compile(), errors::none);
    }

    // Creates a report that lists one column of a table.
    Document createListing(const CString& table, const CString& column) const {
        Document document(new RunningDocument);
        EXPECT_TRUE(document->newDocument());
        RDReportDefinition& report = *document->reportDefinition();
        QESourceDescription source;
        const CString logon = buildDataFileLogonString(folder_.text("orders.db"), table, source);
        EXPECT_EQ(
            DBDatabaseDefinition::of(report)->addTableFromDescription(u"qvdb_sqlite.dll", logon, source),
            errors::none);
        RDSection& details = detailsOf(*document);
        report.insertObject(std::make_unique<RDFieldObject>(
                                &details, &fieldOf(*document, table + u'.' + column), fontOf(*document), 0),
                            details, {0, 0, 2000, 220});
        return document;
    }
    Document open(const std::string& name, AccessMode mode = AccessMode::edit) const {
        Document document(new RunningDocument);
        EXPECT_EQ(document->openDocument(folder_.text(name), mode, false), errors::none);
        return document;
    }

    // Returns the words on the report's pages, or "failed".
    std::string wordsOf(RunningDocument& document) const {
        ExportRequest& request = document.exportRequest();
        ExportOptionValues& options = request.getExportOptionValues();
        constexpr LONG pdf = 31;
        EXPECT_EQ(options.setFormatType(pdf), S_OK);
        options.destinationType = ExportDestinationType::diskFile;
        options.diskFileName = folder_.text("pages.pdf");
        // Deletes the former file, because an export that is cancelled would leave it.
        std::filesystem::remove(folder_.path("pages.pdf"));
        if (request.exportReport(Variant(false), IID{}) != S_OK) return "failed";
        std::istringstream text(textOfPdf(folder_.path("pages.pdf")));
        std::string words;
        for (std::string word; text >> word;) words += (words.empty() ? "" : " ") + word;
        return words;
    }

    ShownMessages messages_;
    TempFolder folder_;
};

}  // namespace varnock
