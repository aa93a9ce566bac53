// Saving and loading of run data: the data sources, the parameters by which runs find them again, and the
// values that charts, maps and grids store for their groups.
#include "foundation/archives/archive_fields.h"
#include "foundation/errors/error_chain.h"
#include "foundation/records/record_fields.h"
#include "model/report/report_definition.h"
#include "records/document/data_document.h"
#include "records/manager/data_source_manager.h"
#include "records/parameters/shared_object_pool.h"
#include "records/stored/record_streams.h"
#include "totals/olap/olap_grid_manager.h"

namespace varnock {

namespace {

constexpr TextView parameterStreamName = u"ReportParametersStream";
constexpr RecordKind parameterCountsRecord{.tag = 303, .width = LengthWidth::one};
constexpr WORD parametersEndTag = 304;

constexpr ErrorNumber storingParametersFailed{29838};
constexpr ErrorNumber loadingParametersFailed{29839};

}  // namespace

bool DataDocument::keepsSavedData() const {
    return rootData().manager_->fitsInFile();
}

void DataDocument::closeStorage() {
    manager_->closeAllSubStorages().ignore();
    RDReportDocument::closeStorage();
}

// --- Saving

ErrorNumber DataDocument::storeSavedData(TslvStream& stream, DWORD number) {
    if (ErrorNumber error = manager_->prepareToStore()) return error;
    if (manager_->leavesRecordsOut()) {
        if (ErrorNumber error = manager_->discardAllStoredData()) return error;
    }
    if (ErrorNumber error = manager_->store(number, stream.creatorFlags())) return error;
    if (ErrorNumber error = storeReportParameters(stream.creatorFlags())) return error;
    return manager_->storeObjectData(stream);
}

ErrorNumber DataDocument::leaveOutSavedData() {
    // Moves the data to temporary files if the report will use the saved file from now on, because that file
    // won't contain the data.
    if (isRemember() || isSameAsLoad()) {
        if (ErrorNumber error = manager_->discardAllStoredData()) return error;
    }
    return RDReportDocument::leaveOutSavedData();
}

ErrorNumber DataDocument::storeReportParameters(WORD format) {
    if (isSubreport()) return errors::none;
    pool_->removeOrphans(*this);
    std::vector<const DSReportParameters*> runs;
    for (const auto& handle : pool_->handles()) {
        if (!handle->hasSelection() && (handle->isPlain() || handle->isBoundToDrillDownRoot()))
            runs.push_back(&handle->parameters());
    }
    const auto write = [&](TslvStream& stream) {
        return saveFields(stream, [&](RecordFields& record) {
            auto count = static_cast<WORD>(std::min<std::size_t>(runs.size(), 0xFFFF));
            record.record(parameterCountsRecord, [&](RecordFields& inner) {
                inner.int16(count);
                inner.spare16();
            });
            for (WORD index = 0; index < count && !record.error(); ++index)
                record.fail(runs[index]->save(stream));
            record.mark(parametersEndTag);
        });
    };
    const ErrorNumber error =
        writeRecordStream(*this, {.name = parameterStreamName, .format = format}, write);
    return error ? setError(storingParametersFailed, error) : errors::none;
}

// --- Loading

// Ignores damaged data, because the report itself is sound and can run from its database. Returns only errors
// such as too little memory, because the next save would lose data that is still readable.
ErrorNumber DataDocument::loadSavedData(TslvStream& stream, DWORD number, WORD format, bool& usable) {
    const ErrorNumber error = guarded([&]() -> ErrorNumber {
        if (ErrorNumber failed = reportDefinition()->prepareSavedDataLoad()) return failed;
        if (ErrorNumber failed = manager_->load(number, format, usable); failed || !usable) return failed;
        if (ErrorNumber failed = loadReportParameters(format)) return failed;
        return manager_->loadObjectData(stream);
    });
    if (error) {
        if (ensureCurrentError(error)->isOfMachine()) return error;
        usable = false;
        pool_->clear();
        manager_->closeAllSubStorages().ignore();
        manager_->deleteAllDataSources();
        clearCurrentError();
    }
    return errors::none;
}

ErrorNumber DataDocument::loadReportParameters(WORD format) {
    if (isSubreport()) return errors::none;
    const auto read = [this](TslvStream& stream) -> ErrorNumber {
        WORD counts[2] = {};
        if (ErrorNumber error = loadRecord(stream, parameterCountsRecord, [&](RecordFields& record) {
                record.int16(counts[0]);
                record.whileBytesRemain();
                record.int16(counts[1]);
            })) {
            return error;
        }
        for (DWORD left = DWORD{counts[0]} + counts[1]; left > 0; --left) {
            std::unique_ptr<DSReportParameters> parameters;
            if (ErrorNumber error = DSReportParameters::createFromStream(stream, parameters)) return error;
            pool_->importParameters(std::move(parameters));
        }
        return loadMark(stream, parametersEndTag);
    };
    bool found = false;
    const ErrorNumber error =
        readRecordStream(*this, {.name = parameterStreamName, .format = format}, read, found);
    return error ? setError(loadingParametersFailed, error) : errors::none;
}

ErrorNumber DataDocument::loadArchivedData(CArchive& archive, WORD schema, bool& usable) {
    ErrorNumber error = manager_->loadV60(archive, schema, usable);
    if (!error && usable) error = loadParametersFromArchive();
    if (!error && usable && !reportDefinition()->grids().olapGrids().empty())
        error = manager_->getOlapGridManager().loadArchive(archive);
    if (error) manager_->deleteAllDataSources();
    return error;
}

ErrorNumber DataDocument::loadParametersFromArchive() {
    if (isSubreport()) return errors::none;
    const ErrorNumber error = readArchiveStream(*this, parameterStreamName, 0, [this](CArchive& archive) {
        ArchiveFields fields(archive);
        WORD count = 0;
        fields.int16(count);
        for (; count > 0 && !fields.error(); --count) {
            std::unique_ptr<DSReportParameters> parameters;
            fields.custom(
                [&](CArchive& from) { return DSReportParameters::readFromArchive(from, parameters); });
            if (parameters) pool_->importParameters(std::move(parameters));
        }
        return fields.error();
    });
    return error == errors::fileNotFound ? errors::none : error;
}

ErrorNumber DataDocument::prepareSavedDataForLoad(bool withData) {
    if (withData) manager_->markChanged(false);
    return manager_->prepareLoadedSavedData();
}

}  // namespace varnock
