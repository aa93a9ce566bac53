// A complete report document over columns without data, for tests of the model. It can be saved to a record
// stream or a file, and loaded again.
//
//     CountedPtr<StoredReport> document = StoredReport::create();
//     RDGroupAreaPair& group = document->addGroup(u"Orders.Region");
//     CountedPtr<StoredReport> again = document->savedAndLoaded();
#pragma once

#include <gtest/gtest.h>

#include "foundation/files/memory_files.h"
#include "foundation/records/record_fields.h"
#include "model/report/report_definition.h"
#include "support/memory_report.h"
#include "support/text.h"

namespace varnock {

class StoredDatabase : public MemoryTables<ReportDatabase> {
public:
    StoredDatabase() {
        addColumn(u"Orders", u"Region", ValueType::string);
        addColumn(u"Orders", u"City", ValueType::string);
        addColumn(u"Orders", u"Date", ValueType::date);
        addColumn(u"Orders", u"Amount", ValueType::number);
    }

    ErrorNumber save(TslvStream& stream) const override {
        return saveRecord(stream, kind, [](RecordFields& record) { record.spare16(); });
    }
    ErrorNumber load(TslvStream& stream) override {
        return loadRecord(stream, kind, [](RecordFields& record) { record.spare16(); });
    }
    ErrorNumber loadFromChunkFile(CZChunkFile&, ReportDatabaseSettings&) override { return errors::none; }
    WORD getTableCount() const override { return tables; }
    ReportTable* getTable(WORD index) const override { return index < tables ? table : nullptr; }
    ErrorNumber setTableLocation(ReportTable&, const CString& location, const CString& connectText,
                                 const CString& dataFile) override {
        lastLocation = location + u"|" + connectText + u"|" + dataFile;
        return errors::none;
    }
    std::unique_ptr<BlobReader> openBlob(RDFieldDefinition&) override {
        struct Reader : BlobReader {
            explicit Reader(std::vector<std::vector<BYTE>>& parts) : parts(parts) {}
            ErrorNumber readNext(GlobalBlockPtr& part) override {
                part = next < parts.size() ? GlobalBlock::copyOf(parts[next++]) : nullptr;
                return errors::none;
            }
            std::vector<std::vector<BYTE>>& parts;
            std::size_t next = 0;
        };
        return std::make_unique<Reader>(blobParts);
    }
    ErrorNumber verify(bool, const ReportParameterValues*, VerifyReason, bool& changed) override {
        changed = false;
        return verifyResult;
    }

    ReportTable* table = nullptr;
    WORD tables = 0;
    CString lastLocation;
    ErrorNumber verifyResult;
    std::vector<std::vector<BYTE>> blobParts;

private:
    static constexpr RecordKind kind{.tag = 900};
};

class StoredReport : public RDReportDocument {
public:
    StoredReport() = default;
    StoredReport(RDReportDocument& parent, DWORD number) : RDReportDocument(parent, number) {}

    static CountedPtr<StoredReport> create(ReportKind kind = ReportKind::columnar) {
        CountedPtr<StoredReport> document(new StoredReport);
        document->kind = kind;
        EXPECT_EQ(document->createReportDefinition(), errors::none);
        document->changes.clear();
        return document;
    }

    RDReportDefinition& report() const { return *reportDefinition(); }
    RDFieldManager& fieldsOf() const { return *report().getFieldManager(); }
    RDFieldDefinition& field(const CString& name) const {
        RDFieldDefinition* found = nullptr;
        EXPECT_EQ(fieldsOf().findFieldByFormulaName(name, found), errors::none) << narrow(name);
        return *found;
    }
    RDFormulaFieldDefinition& addFormula(const CString& name, const CString& text) {
        RDFormulaFieldDefinition* formula = nullptr;
        EXPECT_EQ(fieldsOf().createFormulaField(name, formula), errors::none);
        formula->setFormulaText(text, QVFormulaSyntax::varnock);
        return *formula;
    }
    RDGroupAreaPair& addGroup(const CString& fieldName) { return report().addGroup(field(fieldName)); }

    // Returns the records in which the report definition is saved.
    std::vector<BYTE> saved() const {
        TslvStream stream(std::make_unique<CZMemoryFile>(1 << 16), TslvStream::reportVersion);
        EXPECT_EQ(report().save(stream), errors::none);
        std::unique_ptr<CZFileBase> file;
        EXPECT_EQ(stream.detachFile(file), errors::none);
        return static_cast<CZMemoryFile&>(*file).detach();
    }
    static CountedPtr<StoredReport> loaded(const std::vector<BYTE>& bytes, ErrorNumber* error = nullptr) {
        auto file = std::make_unique<CZMemoryFile>();
        file->attach(bytes, 0);
        TslvStream stream(std::move(file), TslvStream::reportVersion);
        CountedPtr<StoredReport> document(new StoredReport);
        document->setReportDefinition(std::make_unique<RDReportDefinition>(document.get()));
        const ErrorNumber result = document->report().load(stream);
        if (error) {
            *error = result;
        } else {
            EXPECT_EQ(result, errors::none);
        }
        if (!result) {
            EXPECT_EQ(document->createFormulaInterface(), errors::none);
            document->report().endChangingReportStructure(true).ignore();
            document->report().purgeUnusedFields();
            document->changes.clear();
        }
        return document;
    }
    CountedPtr<StoredReport> savedAndLoaded() const { return loaded(saved()); }

    ReportKind reportKind() const override { return kind; }
    CZDoc* createSubdocumentObject(DWORD number) override { return new StoredReport(*this, number); }
    void notifyChange(CObject* sender, DWORD hint, CZChangeData* record) override {
        changes.push_back(hint);
        RDReportDocument::notifyChange(sender, hint, record);
    }

    ReportKind kind = ReportKind::columnar;
    std::vector<DWORD> changes;

protected:
    std::unique_ptr<ReportDatabase> createDatabase() override { return std::make_unique<StoredDatabase>(); }
};

}  // namespace varnock
