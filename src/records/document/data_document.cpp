#include "records/document/data_document.h"

#include <algorithm>

#include "database/definition/database_definition.h"
#include "database/engine/session_cache.h"
#include "model/report/report_definition.h"
#include "records/manager/data_source_manager.h"
#include "records/parameters/shared_object_pool.h"

namespace varnock {

VARNOCK_CLASS_RECORD(DataDocument, RDReportDocument)

DataDocument::DataDocument()
    : self_(std::make_shared<DataDocument*>(this)),
      manager_(std::make_unique<DataSourceManager>(*this)),
      pool_(std::make_unique<SharedObjectPool>()) {}

DataDocument::DataDocument(DataDocument& parent, DWORD number)
    : RDReportDocument(parent, number),
      self_(std::make_shared<DataDocument*>(this)),
      manager_(std::make_unique<DataSourceManager>(*this)),
      pool_(std::make_unique<SharedObjectPool>()) {}

DataDocument::~DataDocument() {
    // Marks the document as closing, so that deleting its data sources leaves the file's saved data alone.
    if (!isSubreport()) setClosing(true);
    DataDocument::reportEnding();
}

void DataDocument::reportEnding() {
    pool_->clear();
    manager_->deleteAllDataSources();
}

void DataDocument::deleteContents() {
    RDReportDocument::deleteContents();
    if (DBSessionCache* const cache = isSubreport() ? nullptr : currentSessionCache())
        cache->restUnusedConnections();
}

std::unique_ptr<ReportDatabase> DataDocument::createDatabase() {
    return std::make_unique<DBDatabaseDefinition>(*this);
}

// --- Subreports

CZDoc* DataDocument::createSubdocumentObject(DWORD number) {
    return new DataDocument(*this, number);
}

std::vector<DataDocument*> DataDocument::subreportDocuments() const {
    std::vector<DataDocument*> documents;
    for (CZDoc* subdocument : subdocuments()) {
        auto* document = static_cast<DataDocument*>(subdocument);
        if (document->reportDefinition()) documents.push_back(document);
    }
    return documents;
}

// --- Data

bool DataDocument::hasSavedData(bool thisDocumentOnly) const {
    return manager_->canUseSavedData() &&
           (thisDocumentOnly || std::ranges::all_of(subreportDocuments(), [](const DataDocument* each) {
                return each->hasSavedData();
            }));
}

void DataDocument::followLogon() const {
    std::vector<DataDocument*> documents = rootData().subreportDocuments();
    documents.push_back(&rootData());
    for (const DataDocument* each : documents) {
        DBDatabaseDefinition* database = DBDatabaseDefinition::of(*each->reportDefinition());
        if (!database) continue;
        if (each == &rootData()) database->beginRun();
        if (!database->closeForNextReader(each->dataSourceManager().hasRecords())) continue;
        each->dataSourceManager().endTableChange(true);
        each->dataSourceManager().discardCubeData();
    }
}

void DataDocument::noteNewData() noexcept {
    if (getSaveDataWithReport()) rootData().setModifiedFlag(true);
}

void DataDocument::markDataSourcesChanged() {
    manager_->resetDataSetStates();
}

void DataDocument::discardAllSavedData() {
    manager_->discardAllSavedData(true);
}

void DataDocument::notifyChange(CObject* sender, DWORD hint, CZChangeData* record) {
    manager_->onUpdate(hint);
    RDReportDocument::notifyChange(sender, hint, record);
}

// --- Parameters

DSReportParametersRef& DataDocument::internSharedObject(std::unique_ptr<DSReportParametersRef> handle) {
    return getSharedObjectPool().intern(std::move(handle));
}

void DataDocument::releaseSharedObject(const DSReportParametersRef* handle) {
    getSharedObjectPool().remove(handle);
}

void DataDocument::purgeSharedObjects() {
    pool_->purge();
}

ErrorNumber DataDocument::createParameters(bool quiet, std::unique_ptr<ReportParameters>& parameters) {
    std::unique_ptr<DSReportParameters> made;
    const ErrorNumber error =
        DSReportParameters::create(*this, {.requireValues = !quiet, .storedProceduresOnly = true}, made);
    parameters = std::move(made);
    return error;
}

ErrorNumber DataDocument::syncParameterValues() {
    SharedObjectPool& pool = getSharedObjectPool();
    if (pool.empty()) return errors::none;
    pool.removeOrphans(rootData());
    for (const auto& handle : pool.handles()) {
        if (ErrorNumber error = handle->updateParameters({})) return error;
    }
    return errors::none;
}

}  // namespace varnock
