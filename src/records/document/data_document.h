// A report document with its database and the data of its runs. The document that formats pages is derived
// from it.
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

    // Returns the main document. The cast is safe, because either all documents of a report are of this class
    // or none.
    DataDocument& rootData() const noexcept { return static_cast<DataDocument&>(rootReport()); }
    std::vector<DataDocument*> subreportDocuments() const;
    CZDoc* createSubdocumentObject(DWORD number) override;
    // Returns a reference that expires with the document, for objects that may outlive it.
    std::weak_ptr<DataDocument*> weakSelf() const noexcept { return self_; }

    DataSourceManager& dataSourceManager() const noexcept { return *manager_; }
    // Whether the saved data is enough to run without the database; unless `thisDocumentOnly`, also for the
    // subreports.
    bool hasSavedData(bool thisDocumentOnly = false) const;

    // Called before a run or a save. Makes the report read its records again if its connections would now use
    // another logon or another database.
    void followLogon() const;
    // Marks the document as modified if data is saved with the report, because the file lacks the new data.
    void noteNewData() noexcept;

    // --- The parameter handles. All documents of a report share them.
    SharedObjectPool& getSharedObjectPool() const noexcept { return *rootData().pool_; }
    DSReportParametersRef& internSharedObject(std::unique_ptr<DSReportParametersRef> handle);
    // Deletes the parameter handle, unless it is in use.
    void releaseSharedObject(const DSReportParametersRef* handle);
    // Deletes all parameter handles that aren't in use. Must be called on the main document.
    void purgeSharedObjects();

    // Called when a run loses its data source. The document that formats pages overrides it to delete the
    // run's pages.
    virtual void removeViewFormatInfo(const DSDataSourceBase&, const DSReportParameters&) {}

    void markDataSourcesChanged() override;
    void discardAllSavedData() override;
    ErrorNumber createParameters(bool quiet, std::unique_ptr<ReportParameters>& parameters) override;
    ErrorNumber syncParameterValues() override;
    // Notifies the data sources before all others, because some changes must stop a running pass.
    void notifyChange(CObject* sender, DWORD hint, CZChangeData* record) override;
    void closeStorage() override;
    void deleteContents() override;

protected:
    std::unique_ptr<ReportDatabase> createDatabase() override;
    // Deletes the parameter handles and data sources. An override deletes its pages first. A derived class
    // must call `deleteContents` in its destructor, because the override can't be called later.
    void reportEnding() override;

    // These functions save and load the data as it is. To complete it before a save, call
    // `prepareDataForParameters`.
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
