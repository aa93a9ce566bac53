#include "document/legacy_reader/legacy_report_file.h"

#include "document/legacy_reader/legacy_report_reader.h"
#include "foundation/document/storage_open.h"
#include "foundation/errors/machine_failures.h"
#include "foundation/files/stream_file.h"
#include "model/data/saved_record_file.h"
#include "records/document/data_document.h"
#include "records/manager/data_source_manager.h"
#include "records/parameters/parameter_handle.h"
#include "records/parameters/source_parameters.h"
#include "records/source/data_source_base.h"

namespace varnock {

namespace {

// Adds the saved records to the document. They were saved for the default values of the parameters, so a run
// with these values finds them.
void adoptLegacyRecords(DataDocument& document, std::unique_ptr<SavedRecordFile> records) {
    DataSourceManager& manager = document.dataSourceManager();
    orThrow(manager.resetDataSetsWithLegacyRecords(std::move(records)));
    DSDataSourceParameters parameters(&document);
    orThrow(parameters.syncWithParameterFields(false, false));
    orThrow(parameters.setDefaultValues());
    DSDataSourceBase* source = nullptr;
    orThrow(manager.findDataSourceForParameters(parameters, source));
    if (!document.isSubreport()) {
        std::unique_ptr<DSReportParametersRef> handle;
        orThrow(DSReportParametersRef::create(document, {}, handle));
        handle->refresh(parameters);
        document.internSharedObject(std::move(handle)).bindExistingDataSource();
    }
    orThrow(manager.checkForDataSourceChanges(source, {.whileLoading = true}));
    manager.markChanged(false);
}

ErrorNumber readLegacyReport(DataDocument& document, CZChunkFile& file, IStorage* storage,
                             bool skipSavedData) {
    WORD tag = 0;
    WORD length = 0;
    const ErrorNumber error = file.peekChunkHeader(tag, length);
    if (isFailureOfMachine(error)) return error;
    if (error || legacy::RecordTag{tag} != legacy::RecordTag::header)
        return setError(storage ? errors::notOldestReport : errors::invalidRecord);

    return guarded([&] {
        std::unique_ptr<SavedRecordFile> records =
            legacy::LegacyReportReader(document, file, storage).load(skipSavedData);
        document.reportDefinition()->purgeUnusedFields();
        orThrow(document.reportDefinition()->prepareSavedDataLoad());
        if (records) adoptLegacyRecords(document, std::move(records));
        document.setModified(false, false);
    });
}

}  // namespace

ErrorNumber loadLegacyReportStorage(DataDocument& document, IStorage& storage, bool skipSavedData) {
    ChunkFilePtr file;
    if (ErrorNumber error = openChunkFile(storage, u"CONTENTS", file))
        return error == errors::fileNotFound ? setError(errors::invalidFileHandle) : error;
    return readLegacyReport(document, *file, &storage, skipSavedData);
}

ErrorNumber loadLegacyReportFile(DataDocument& document, TextView path, bool skipSavedData) {
    HRESULT result = StgIsStorageFile(path);
    if (result == S_FALSE) {
        ChunkFilePtr file;
        if (ErrorNumber error = createChunkFile(path, CFile::modeRead | CFile::shareDenyWrite, file))
            return error;
        return readLegacyReport(document, *file, nullptr, skipSavedData);
    }
    CountedPtr<IStorage> storage;
    if (succeeded(result))
        result =
            openStorageWithRetry(path, stgm::transacted | stgm::read | stgm::shareDenyNone, storage.out());
    if (failed(result)) return setError(storageErrorToCode(result));
    return loadLegacyReportStorage(document, *storage, skipSavedData);
}

}  // namespace varnock
