#include "records/source/stored_run.h"

#include "foundation/errors/error_chain.h"
#include "foundation/logs/diagnostics_log.h"
#include "records/source/data_source.h"
#include "records/source/source_errors.h"

namespace varnock {

namespace {

constexpr WORD currentTotallerType = 0x0900;

}  // namespace

// --- Saving

ErrorNumber DSDataSource::handOutRun(StoredRun& run) {
    // If report changes are still unhandled, the records are saved as they were read. Otherwise, finishes
    // processing them first.
    if (ErrorNumber error = changesHandled_ ? completeSavedRecords() : loadSavedData()) return error;
    const bool isWhole = run_.valid.view() && changesHandled_;
    if (ErrorNumber error = isWhole || root_ ? errors::none : keepOnlyRecords()) return error;
    const bool hasRecords = run_.valid.savedRecords && !root_;
    // If no records are saved this time, removes older ones from the file.
    if (ErrorNumber error = hasRecords || root_ ? errors::none : discardSavedData()) return error;
    static_cast<RecordRun&>(run) = run_;
    run.valid = {.savedRecords = hasRecords,
                 .formulas = hasRecords && isWhole,
                 .sort = !hasRecords || isWhole,
                 .totaller = hasRecords && isWhole && run_.valid.totaller && getTotaller()};
    run.sizes = run_.analysis->sizes();
    run.sizes.databaseLength = run_.layout->databaseLength();
    if (!hasRecords || run.selection.serves(document())) run.selection = {};
    if (hasRecords) {
        run.recordCount = run_.view->getRecordCount();
        run.cameSorted = run_.records->cameSorted();
    } else {
        run.records.reset();
        run.finalVariables.reset();
        run.view = new DSDataView;
    }
    const ErrorNumber error = storeSideStreams(run);
    return error ? setError(sourceErrors::savedData, error) : errors::none;
}

// Drops everything derived from the records, so that the next run, here or from the file, computes it again.
ErrorNumber DSDataSource::keepOnlyRecords() {
    if (!run_.valid.savedRecords && !run_.previousRecords) return errors::none;
    // Halts a pass that is rereading the records, because its results are dropped below.
    if (isBusy()) halt();
    changesHandled_ = false;
    if (run_.valid.savedRecords) run_.previousRecords = run_.records;
    invalidateSavedRecords();
    switchLayout();
    // Converts texts with one byte per character to UTF-16 only if the record layout, which several sources
    // share, has already been converted for another source.
    if (!run_.isUnicode && run_.analysis->getWidening()) {
        if (ErrorNumber error = widenRecords(nullptr)) return error;
    }
    if (!run_.previousRecords) return errors::none;
    run_.records = std::exchange(run_.previousRecords, {});
    run_.records->resetFormulaLayout(run_.layout);
    run_.view = new DSDataView;
    run_.view->setSavedRecords(run_.records.get());
    run_.view->buildBlocks();
    run_.view->loseRecordFilter();
    run_.valid = {.savedRecords = true, .filter = false, .sort = false};
    run_.isPreSorted = false;
    run_.pending = otherFormulaValues | ReportChangeSet{DataChange::selectionValues};
    return errors::none;
}

ErrorNumber DSDataSource::storeSideStreams(StoredRun& run) {
    DiagnosticsEvent event(u"Compressing totaller stream");
    if (run.valid.totaller) {
        run.totallerType = currentTotallerType;
        const auto write = [&](CZFileBase& file, SideStream::Place& written) {
            DSTotaller::StoredPlace place;
            const ErrorNumber error = totaller_->store(file, place, sink_.get());
            written.offset = place.offset;
            written.length = place.length;
            return error;
        };
        if (ErrorNumber error = totallerStream_.replace(write, run.totallerPlace)) return error;
        event.logInt(u"TotallerStream ID", static_cast<LONG>(run.totallerPlace.number));
        event.logUShort(u"TotallerStream type", run.totallerType);
    }

    // Packs the constants, the values that are the same in all records, because the file contains them
    // without unused bytes. Loading adds up their `sizes`, so these must match the packed length.
    const RecordLayout& layout = *run_.layout;
    RecordSizes& sizes = run.sizes;
    sizes.constantFormulas = static_cast<WORD>(layout.slots(RecordArea::constantFormula).size());
    run.constantDatabaseValues = static_cast<WORD>(layout.slots(RecordArea::constantDatabase).size());
    event.logUShort(u"Number of constant formula fields", sizes.constantFormulas);
    if (!run_.isUnicode) {
        run.databaseConstants.image = run_.narrowConstants;
    } else {
        if (sizes.constantFormulas > 0)
            run.formulaConstants = run_.constants.pack(layout, RecordArea::constantFormula);
        if (run.constantDatabaseValues > 0)
            run.databaseConstants = run_.constants.pack(layout, RecordArea::constantDatabase);
    }
    const auto databaseLength = static_cast<DWORD>(run.databaseConstants.image.size());
    run.formulaConstantsLength = static_cast<DWORD>(run.formulaConstants.image.size());
    sizes.constantDatabaseLength = std::min(sizes.constantDatabaseLength, databaseLength);
    sizes.specialFieldLength = databaseLength - sizes.constantDatabaseLength;
    if (databaseLength + run.formulaConstantsLength == 0) return errors::none;
    const auto write = [&](CZFileBase& file, SideStream::Place& written) -> ErrorNumber {
        written.length = run.formulaConstantsLength + databaseLength;
        for (const std::vector<BYTE>* image : {&run.formulaConstants.image, &run.databaseConstants.image}) {
            if (image->empty()) continue;
            if (ErrorNumber error = file.write(image->data(), static_cast<DWORD>(image->size())))
                return error;
        }
        return errors::none;
    };
    return constantsStream_.replace(write, run.constantsPlace);
}

// --- Loading

ErrorNumber DSDataSource::restoreRun(StoredRun run, FirstPassAnalysisObject& analysis) {
    run_.analysis = &analysis;
    // A source that selects by alerts needs no stored run: on its next use it selects again among the records
    // of `root_`.
    if (root_) return errors::none;
    run.analysis = &analysis;
    run_ = run;
    switchLayout();
    if (run.valid.totaller) totallerStream_.attach(run.totallerPlace);
    if (!run.valid.savedRecords) {
        constantsStream_.attach(run.constantsPlace);
        forgetData();
        run_.isUnicode = run.isUnicode;
        return errors::none;
    }

    totallerUnicode_ = run.totallerUnicode;
    totallerIsImploded_ = run.streamsAreWhole;
    run_.valid.filter = true;
    firstPassFinished_ = run_.valid.all();
    counts_.read = counts_.selected = run.recordCount;
    run_.pending.set(DataChange::selectionValues, run_.view->lostRecordFilter());
    run_.view->setKeyList(analysis.sortKeys());
    if (ErrorNumber error = variables_->copyFrom(run_.finalVariables.get())) return error;
    if (ErrorNumber error = loadConstants(run)) return setError(sourceErrors::savedData, error);

    // Drops totals of another format or for other cross-tabs, so that they are computed again.
    if (run_.valid.totaller && (run.totallerType != currentTotallerType ||
                                analysis.crossTabCount() != context_->crossTabs().size())) {
        invalidateTotaller();
    }
    return errors::none;
}

ErrorNumber DSDataSource::loadConstants(StoredRun& run) {
    const DWORD formulaLength = run.sizes.constantFormulas > 0 ? run.formulaConstantsLength : 0;
    const std::uint64_t databaseLength =
        run.constantDatabaseValues > 0
            ? std::uint64_t{run.sizes.constantDatabaseLength} + run.sizes.specialFieldLength
            : 0;
    if (formulaLength + databaseLength == 0) return errors::none;
    if (formulaLength + databaseLength > 0xFFFFFFFF) return setError(errors::invalidRecord);
    // Sets the expected length, so that a stream that is too short is refused before memory is allocated.
    run.constantsPlace.length = static_cast<DWORD>(formulaLength + databaseLength);
    constantsStream_.attach(run.constantsPlace);
    CZFileBase* file = nullptr;
    if (ErrorNumber error = constantsStream_.openForReading(file)) return error;

    const auto read = [&](RecordArea area, DSConstantRecordBuffer::Packed& packed,
                          DWORD length) -> ErrorNumber {
        if (length == 0) return errors::none;
        DWORD done = 0;
        packed.image.resize(length);
        if (ErrorNumber error = file->read(packed.image.data(), length, done)) return error;
        if (done != length) return setError(errors::endOfFile);
        return run.isUnicode ? run_.constants.unpack(*run_.layout, area, packed) : errors::none;
    };
    if (ErrorNumber error = read(RecordArea::constantFormula, run.formulaConstants, formulaLength))
        return error;
    if (ErrorNumber error =
            read(RecordArea::constantDatabase, run.databaseConstants, static_cast<DWORD>(databaseLength)))
        return error;
    if (!run.isUnicode) run_.narrowConstants = std::move(run.databaseConstants.image);
    return errors::none;
}

}  // namespace varnock
