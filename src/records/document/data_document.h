// A report document with its database and the data of its runs. The document that makes pages derives from
// it.
#pragma once

#include <memory>

#include "model/document/report_document.h"

namespace varnock {

class DSDataSourceBase;
class DSReportParameters;
class DSReportParametersRef;
class DataSourceManager;
class SharedObjectPool;

class DataDocument : public RDReportDocument {
    VARNOCK_RUNTIME_CLASS(DataDocument)

    DataDocument();
    DataDocument(DataDocument& parent, DWORD number);
    ~DataDocument() override;

    // All documents of a report are of this kind when one is.
    DataDocument& rootData() const noexcept { return static_cast<DataDocument&>(rootReport()); }
    std::vector<DataDocument*> subreportDocuments() const;
    CZDoc* createSubdocumentObject(DWORD number) override;
    // For holders that may outlive the document.
    std::weak_ptr<DataDocument*> weakSelf() const noexcept { return self_; }

    DataSourceManager& dataSourceManager() const noexcept { return *manager_; }
    // Whether a run can do without the database; unless `thisDocumentOnly`, those of the subreports too.
    bool hasSavedData(bool thisDocumentOnly = false) const;

    // Whoever logs on for all reports, or changes a connection while a job runs, has the records read anew,
    // in the whole report.
    void followLogon() const;
    // Where data is saved with the report, its file is out of date now. The report itself hasn't changed.
    void noteNewData() noexcept;

    // --- The parameter handles of the whole report, whichever document is asked.
    SharedObjectPool& getSharedObjectPool() const noexcept { return *rootData().pool_; }
    DSReportParametersRef& internSharedObject(std::unique_ptr<DSReportParametersRef> handle);
    // Ends the handle unless it is in use.
    void releaseSharedObject(const DSReportParametersRef* handle);
    // On a main document only: ends all that aren't in use.
    void purgeSharedObjects();

    // --- For the document that keeps pages: those of this run were made of data that is gone.
    virtual void removeViewFormatInfo(const DSDataSourceBase&, const DSReportParameters&) {}

    void markDataSourcesChanged() override;
    void discardAllSavedData() override;
    ErrorNumber createParameters(bool quiet, std::unique_ptr<ReportParameters>& parameters) override;
    ErrorNumber syncParameterValues() override;
    // Passes that are under way hear of changes too.
    void notifyChange(CObject* sender, DWORD hint, CZChangeData* record) override;
    void closeStorage() override;
    void deleteContents() override;

protected:
    std::unique_ptr<ReportDatabase> createDatabase() override;
    // Ends the handles and data sources. An override drops its pages first; the destructor of a derived class
    // calls `deleteContents`, so that its overrides still hear of it.
    void reportEnding() override;

    // A save writes the data as it is. Whoever wants it complete calls `prepareDataForParameters` first.
    bool keepsSavedData() const override;
    ErrorNumber loadSavedData(TslvStream& stream, DWORD number, WORD format, bool& usable) override;
    ErrorNumber storeSavedData(TslvStream& stream, DWORD number) override;
    ErrorNumber loadArchivedData(CArchive& archive, WORD schema, bool& usable) override;
    ErrorNumber leaveOutSavedData() override;
    ErrorNumber prepareSavedDataForLoad(bool withData) override;

private:
    ErrorNumber storeReportParameters(WORD format);
    ErrorNumber loadReportParameters(WORD format);
    ErrorNumber loadParametersFromArchive();

    std::shared_ptr<DataDocument*> self_;
    std::unique_ptr<DataSourceManager> manager_;
    std::unique_ptr<SharedObjectPool> pool_;
};

}  // namespace varnock
