#include "records/stored/stored_source.h"

#include "formula/environment/formula_interface.h"
#include "foundation/errors/error_chain.h"
#include "foundation/logs/diagnostics_log.h"
#include "foundation/records/record_fields.h"
#include "model/report/report_definition.h"
#include "records/document/data_document.h"
#include "records/manager/data_source_manager.h"
#include "records/source/drill_down_source.h"
#include "records/source/source_errors.h"

namespace varnock {

namespace {

// Looking for a source's records ends with those of its manager.
constexpr WORD endOfAllSources = 2;
constexpr RecordKind sourceHeaderRecord{54, 0x0701, LengthWidth::one, endOfAllSources};
constexpr RecordKind sourceBaseRecord{66, 0x0701, LengthWidth::four, endOfAllSources};
constexpr RecordKind readingSourceRecord{43, 0x0900, LengthWidth::four, endOfAllSources};
constexpr RecordKind readingSourceEnd{47, 0x0701, LengthWidth::none, endOfAllSources};
constexpr RecordKind drillDownSourceRecord{52, 0x0900, LengthWidth::four, endOfAllSources};
constexpr RecordKind drillDownSourceEnd{53, 0x0701, LengthWidth::none, endOfAllSources};

constexpr WORD versionWithWideLengths = 0x0702;
constexpr WORD currentTotallerType = 0x0900;

constexpr auto noFields = [](RecordFields&) {};

void offsetTableFields(RecordFields& record, std::vector<DWORD>& offsets) {
    bool isThere = !offsets.empty();
    record.int16(isThere);
    if (isThere) record.list32(offsets, [&](DWORD& offset) { record.int32(offset); });
}

// The parameters by which the source with the records is found again.
ErrorNumber loadParentSource(TslvStream& stream, const DataDocument& document, DSDataSource*& parent) {
    DSDataSourceParameters parameters;
    if (ErrorNumber error = parameters.load(stream)) return error;
    const DSDataSourceBase* found = document.dataSourceManager().findDataSourceByPath(parameters);
    parent = found ? &found->recordHolder() : nullptr;
    return errors::none;
}

ErrorNumber loadOwnParameters(TslvStream& stream, const DataDocument& document,
                              DSDataSourceParameters& parameters) {
    if (ErrorNumber error = parameters.load(stream)) return error;
    return parameters.document() == &document ? errors::none : setError(errors::invalidRecord);
}

}  // namespace

// --- What both kinds have

StoredDataSource::Base StoredDataSource::Base::of(const DSDataSourceBase& source) {
    Base base;
    for (const DSDataSourceBase* linked : source.linkedDataSources()) {
        base.links.push_back(
            {linked->document().subdocumentNumber(), linked->getDataSourceManager().getStoredIndex(*linked)});
    }
    for (const auto& instance : source.alertInstances())
        base.alerts.push_back({instance.alert->alertName(), instance.count});
    base.recordsUnicode = source.recordHolder().recordsUnicode_;
    base.totallerUnicode = true;
    return base;
}

void StoredDataSource::Base::fields(RecordFields& record) {
    record.list16(links, [&](Link& link) {
        record.int32(link.subreport);
        record.int16(link.index);
    });
    record.whileBytesRemain();
    record.int16(recordsUnicode);
    record.list16(alerts, [&](Alert& alert) { record.string(alert.name); });
    if (!record.more()) totallerUnicode = recordsUnicode;
    record.int16(totallerUnicode);
    for (Alert& alert : alerts) record.int32(alert.count);
}

// Subreports are loaded before their main report.
void StoredDataSource::Base::giveTo(DSDataSourceBase& source) const {
    const DataDocument& document = source.document();
    for (const Link& link : links) {
        const auto* subreport = static_cast<DataDocument*>(document.findSubdocument(link.subreport));
        if (DSDataSourceBase* linked =
                subreport ? subreport->dataSourceManager().getDataSourceAt(link.index) : nullptr) {
            source.addLinkedDataSource(*linked);
        }
    }
    for (const Alert& stored : alerts) {
        if (ReportAlert* alert = document.reportDefinition()->findAlertByName(stored.name)) {
            source.addAlertInstance(static_cast<RDReportAlert&>(*alert), stored.count);
        }
    }
}

void StoredDataSource::State::fields(RecordFields& record) {
    record.record(sourceBaseRecord, base);
    for (WORD* count : {&constantDatabaseValues, &sizes.otherDatabaseFields, &sizes.memoFields,
                        &sizes.constantFormulas, &sizes.recurringSlots, &sizes.printTimeFormulas}) {
        record.int16(*count);
    }
    for (DWORD* length : {&sizes.constantDatabaseLength, &sizes.databaseLength, &sizes.constantFormulaLength,
                          &sizes.recurringFormulaLength, &sizes.specialFieldLength}) {
        record.version() >= versionWithWideLengths ? record.int32(*length) : record.int16(*length);
    }
    record.int32(recordsProcessed);
    record.spare16();
    record.int32(dataDate);
    record.int32(dataTime);
    record.int16(valid.savedRecords);
    record.int16(valid.formulas);
    record.int16(valid.totaller);
    record.int32(constants.number);
    if (valid.totaller) {
        record.int32(totaller.number);
        record.int16(totallerType);
    }
    record.int16(valid.sort);
    record.int16(hasFinalVariables);

    record.whileBytesRemain();
    if (record.loading()) formulaConstantsLength = sizes.constantFormulaLength;
    streamsAreWhole = !record.more();
    record.int32(totaller.offset);
    record.int32(totaller.length);
    record.int32(constants.offset);
    record.int32(constants.length);
    offsetTableFields(record, databaseConstants.offsets);
    offsetTableFields(record, formulaConstants.offsets);
    record.int32(formulaConstantsLength);
}

// --- Saving

ErrorNumber StoredDataSource::save(TslvStream& stream, DSDataSourceBase& source) {
    DiagnosticsEvent event(u"Storing the data source");
    DSDataSourceBase::Kind kind = source.getKind();
    bool hasSelection = source.hasParameterSelection();
    if (ErrorNumber error = saveRecord(stream, sourceHeaderRecord, [&](RecordFields& record) {
            record.packed15(kind);
            record.int16(hasSelection);
        })) {
        return error;
    }
    if (kind == DSDataSourceBase::Kind::reading) return saveReading(stream, source.recordHolder());

    Base base = Base::of(source);
    std::vector<DWORD>& counts = static_cast<DSDrillDownDataSource&>(source).storedCounts;
    ErrorNumber error = saveRecord(stream, drillDownSourceRecord, [&](RecordFields& record) {
        record.record(sourceBaseRecord, base);
        record.list16(counts, [&](DWORD& count) { record.int32(count); });
    });
    if (!error) error = source.parameters().save(stream);
    if (!error) error = source.recordHolder().parameters().save(stream);
    return error ? error : saveRecord(stream, drillDownSourceEnd, noFields);
}

ErrorNumber StoredDataSource::saveReading(TslvStream& stream, DSDataSource& source) {
    if (ErrorNumber error = source.completeSavedRecords()) return error;
    const DSDataSource::Validity& valid = source.valid_;
    const bool hasRecords = valid.view() && source.changesHandled_ && !source.root_;
    // What is left out must not stay behind in the file that this one replaces.
    if (ErrorNumber error = hasRecords || source.root_ ? errors::none : source.discardSavedData())
        return error;
    State state;
    state.base = Base::of(source);
    state.sizes = source.analysis_->sizes();
    state.base.recordsUnicode = true;
    state.sizes.databaseLength = source.layout_->databaseLength();
    state.valid = {.savedRecords = hasRecords,
                   .formulas = hasRecords,
                   .totaller = hasRecords && valid.totaller && source.getTotaller()};
    state.recordsProcessed = hasRecords ? source.view_.getRecordCount() : 0;
    state.dataDate = source.dataDate_;
    state.dataTime = source.dataTime_;
    state.hasFinalVariables = state.valid.formulas && source.finalVariables_;
    if (ErrorNumber error = saveSideStreams(source, state)) return setError(sourceErrors::savedData, error);

    if (ErrorNumber error = saveRecord(stream, readingSourceRecord, state)) return error;
    if (ErrorNumber error = source.parameters().save(stream)) return error;
    if (ErrorNumber error = hasRecords ? source.savedRecords_->store(stream) : errors::none) return error;
    if (ErrorNumber error = source.root_ ? source.root_->parameters().save(stream) : errors::none)
        return error;
    if (ErrorNumber error = state.hasFinalVariables ? source.finalVariables_->save(stream) : errors::none)
        return error;
    if (ErrorNumber error = hasRecords ? source.view_.store(stream) : DSDataView().store(stream))
        return error;
    return saveRecord(stream, readingSourceEnd, noFields);
}

ErrorNumber StoredDataSource::saveSideStreams(DSDataSource& source, State& state) {
    DiagnosticsEvent event(u"Compressing totaller stream");
    if (state.valid.totaller) {
        state.totallerType = currentTotallerType;
        const auto write = [&](CZFileBase& file, SideStream::Place& written) {
            DSTotaller::StoredPlace place;
            const ErrorNumber error = source.totaller_->store(file, place, source.sink_.get());
            written.offset = place.offset;
            written.length = place.length;
            return error;
        };
        if (ErrorNumber error = source.totallerStream_.replace(write, state.totaller)) return error;
        event.logInt(u"TotallerStream ID", static_cast<LONG>(state.totaller.number));
        event.logUShort(u"TotallerStream type", state.totallerType);
    }

    // The values have their true lengths, so the sizes that a reader adds up must be these.
    const RecordLayout& layout = *source.layout_;
    RecordSizes& sizes = state.sizes;
    sizes.constantFormulas = static_cast<WORD>(layout.places(RecordArea::constantFormula).size());
    state.constantDatabaseValues = static_cast<WORD>(layout.places(RecordArea::constantDatabase).size());
    event.logUShort(u"Number of constant formula fields", sizes.constantFormulas);
    if (sizes.constantFormulas > 0)
        state.formulaConstants = source.constants_.pack(layout, RecordArea::constantFormula);
    if (state.constantDatabaseValues > 0)
        state.databaseConstants = source.constants_.pack(layout, RecordArea::constantDatabase);
    const auto databaseLength = static_cast<DWORD>(state.databaseConstants.image.size());
    state.formulaConstantsLength = static_cast<DWORD>(state.formulaConstants.image.size());
    sizes.constantDatabaseLength = std::min(sizes.constantDatabaseLength, databaseLength);
    sizes.specialFieldLength = databaseLength - sizes.constantDatabaseLength;
    if (databaseLength + state.formulaConstantsLength == 0) return errors::none;
    const auto write = [&](CZFileBase& file, SideStream::Place& written) -> ErrorNumber {
        written.length = state.formulaConstantsLength + databaseLength;
        for (const std::vector<BYTE>* image :
             {&state.formulaConstants.image, &state.databaseConstants.image}) {
            if (image->empty()) continue;
            if (ErrorNumber error = file.write(image->data(), static_cast<DWORD>(image->size())))
                return error;
        }
        return errors::none;
    };
    return source.constantsStream_.replace(write, state.constants);
}

// --- Loading

ErrorNumber StoredDataSource::load(TslvStream& stream, const Surroundings& surroundings,
                                   std::unique_ptr<DSDataSourceBase>& source) {
    source.reset();
    DSDataSourceBase::Kind kind{};
    if (ErrorNumber error =
            loadRecord(stream, sourceHeaderRecord, [&](RecordFields& record) { record.packed15(kind); })) {
        return error;
    }
    if (kind == DSDataSourceBase::Kind::reading) return loadReading(stream, surroundings, source);
    return kind == DSDataSourceBase::Kind::drillDown ? loadDrillDown(stream, surroundings, source)
                                                     : errors::none;
}

ErrorNumber StoredDataSource::loadDrillDown(TslvStream& stream, const Surroundings& surroundings,
                                            std::unique_ptr<DSDataSourceBase>& loaded) {
    Base base;
    std::vector<DWORD> counts;
    DSDataSourceParameters parameters;
    DSDataSource* parent = nullptr;
    ErrorNumber error = loadRecord(stream, drillDownSourceRecord, [&](RecordFields& record) {
        record.record(sourceBaseRecord, base);
        record.list16(counts, [&](DWORD& count) { record.int32(count); });
    });
    if (!error) error = loadOwnParameters(stream, surroundings.document, parameters);
    if (!error) error = loadParentSource(stream, surroundings.document, parent);
    if (!error) error = loadRecord(stream, drillDownSourceEnd, noFields);
    if (error || !parent || &parent->reportContext() != &surroundings.context) return error;
    auto source = std::make_unique<DSDrillDownDataSource>(*parent, parameters);
    source->storedCounts = std::move(counts);
    base.giveTo(*source);
    loaded = std::move(source);
    return errors::none;
}

ErrorNumber StoredDataSource::loadReading(TslvStream& stream, const Surroundings& surroundings,
                                          std::unique_ptr<DSDataSourceBase>& loaded) {
    DataDocument& document = surroundings.document;
    State state;
    DSDataSourceParameters parameters;
    if (ErrorNumber error = loadRecord(stream, readingSourceRecord, state)) return error;
    if (ErrorNumber error = loadOwnParameters(stream, document, parameters)) return error;
    auto source = std::make_unique<DSDataSource>(document, surroundings.context, parameters);

    if (parameters.hasSelection() && !parameters.drillDown()) {
        // It selects among its parent's records again when it is next asked for.
        DSDataSource* parent = nullptr;
        if (ErrorNumber error = loadParentSource(stream, document, parent)) return error;
        if (ErrorNumber error = loadRecord(stream, readingSourceEnd, noFields); error || !parent)
            return error;
        source->showRecordsOf(*parent);
        source->analysis_ = &surroundings.analysis;
        loaded = std::move(source);
        return errors::none;
    }

    if (state.valid.savedRecords) {
        source->savedRecords_ = new SRSavedRecords(surroundings.context, surroundings.analysis.layout());
        if (ErrorNumber error = source->savedRecords_->load(stream, surroundings.format)) return error;
        source->view_.setSavedRecords(source->savedRecords_.get());
    }
    if (state.valid.formulas && state.hasFinalVariables) {
        FLFormulaInterface* formulas = document.getFormulaInterface();
        if (!formulas) return setError(errors::invalidRecord);
        source->finalVariables_ = new FLFormulaVariableSet(FLFormulaVariableSet::Mode::beforePrinting);
        if (ErrorNumber error =
                source->finalVariables_->load(stream, formulas->variableManager(), source->formulasDirty_)) {
            return error;
        }
    }
    if (ErrorNumber error = state.valid.savedRecords ? source->view_.load(stream) : errors::none) {
        if (error != errors::recordNotFound) return error;
    }
    if (ErrorNumber error = loadRecord(stream, readingSourceEnd, noFields)) return error;
    if (ErrorNumber error = takeState(*source, state, surroundings.analysis)) return error;
    loaded = std::move(source);
    return errors::none;
}

// The totals and the records themselves are read when they are first needed.
ErrorNumber StoredDataSource::takeState(DSDataSource& source, State& state,
                                        FirstPassAnalysisObject& analysis) {
    source.analysis_ = &analysis;
    source.takeLayout();
    source.dataDate_ = state.dataDate;
    source.dataTime_ = state.dataTime;
    if (state.valid.totaller) source.totallerStream_.attach(state.totaller);
    if (!state.valid.savedRecords) {
        source.constantsStream_.attach(state.constants);
        source.forgetData();
        source.recordsUnicode_ = state.base.recordsUnicode;
        return errors::none;
    }

    state.base.giveTo(source);
    source.recordsUnicode_ = state.base.recordsUnicode;
    source.totallerUnicode_ = state.base.totallerUnicode;
    source.totallerIsImploded_ = state.streamsAreWhole;
    source.valid_ = state.valid;
    source.valid_.filter = true;
    source.firstPassFinished_ = source.valid_.all();
    source.counts_.read = source.counts_.selected = state.recordsProcessed;
    source.selectionPending_ = source.view_.lostRecordFilter();
    source.view_.setKeyList(analysis.sortKeys());
    if (ErrorNumber error = source.variables_->copyFrom(source.finalVariables_.get())) return error;
    if (ErrorNumber error = loadConstants(source, state)) return setError(sourceErrors::savedData, error);

    // Totals of another form, or for other cross-tabs, are computed again from the records.
    if (state.valid.totaller && (state.totallerType != currentTotallerType ||
                                 analysis.crossTabCount() != source.context_->crossTabs().size())) {
        source.invalidateTotaller();
    }
    return errors::none;
}

ErrorNumber StoredDataSource::loadConstants(DSDataSource& source, State& state) {
    const DWORD formulaLength = state.sizes.constantFormulas > 0 ? state.formulaConstantsLength : 0;
    const std::uint64_t databaseLength =
        state.constantDatabaseValues > 0
            ? std::uint64_t{state.sizes.constantDatabaseLength} + state.sizes.specialFieldLength
            : 0;
    if (formulaLength + databaseLength == 0) return errors::none;
    if (formulaLength + databaseLength > 0xFFFFFFFF) return setError(errors::invalidRecord);
    // The stream is held against this length before any memory is taken.
    state.constants.length = static_cast<DWORD>(formulaLength + databaseLength);
    source.constantsStream_.attach(state.constants);
    CZFileBase* file = nullptr;
    if (ErrorNumber error = source.constantsStream_.openForReading(file)) return error;

    const auto read = [&](RecordArea area, DSConstantRecordBuffer::Packed& packed,
                          DWORD length) -> ErrorNumber {
        if (length == 0) return errors::none;
        DWORD done = 0;
        packed.image.resize(length);
        if (ErrorNumber error = file->read(packed.image.data(), length, done)) return error;
        if (done != length) return setError(errors::endOfFile);
        return state.base.recordsUnicode ? source.constants_.unpack(*source.layout_, area, packed)
                                         : errors::none;
    };
    if (ErrorNumber error = read(RecordArea::constantFormula, state.formulaConstants, formulaLength))
        return error;
    if (ErrorNumber error =
            read(RecordArea::constantDatabase, state.databaseConstants, static_cast<DWORD>(databaseLength)))
        return error;
    if (!state.base.recordsUnicode) source.narrowConstants_ = std::move(state.databaseConstants.image);
    return errors::none;
}

}  // namespace varnock
