/*
 * Writes a data source as a sequence of records and rebuilds it from them. A header tells reading
 * sources from drill-down ones; then come a record with the fields, the source's parameters,
 * further parts that depend on the kind, and an end mark. The functions that list fields work in
 * both directions, so the order of their calls fixes the layout for saving and loading alike. A
 * source that shows the records of another one stores that one's parameters and finds it by them,
 * so the other must already be in the document's manager.
 */
#include "records/stored/stored_source.h"

#include "formula/environment/formula_interface.h"
#include "foundation/errors/error_chain.h"
#include "foundation/logs/diagnostics_log.h"
#include "foundation/records/record_fields.h"
#include "model/report/report_definition.h"
#include "records/document/data_document.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source.h"
#include "records/source/drill_down_source.h"

namespace varnock {

namespace {

// The end mark of the manager's records: the search for a source's records stops there.
constexpr WORD endOfAllSources = 2;
constexpr RecordKind sourceHeaderRecord{54, 0x0701, LengthWidth::one, endOfAllSources};
constexpr RecordKind sourceBaseRecord{66, 0x0701, LengthWidth::four, endOfAllSources};
constexpr RecordKind readingSourceRecord{43, 0x0900, LengthWidth::four, endOfAllSources};
constexpr RecordKind readingSourceEnd{47, 0x0701, LengthWidth::none, endOfAllSources};
constexpr RecordKind drillDownSourceRecord{52, 0x0900, LengthWidth::four, endOfAllSources};
constexpr RecordKind drillDownSourceEnd{53, 0x0701, LengthWidth::none, endOfAllSources};

// From this version on the value lengths take 32 bits. Reading sources are written as 0x0900 and
// so have them; a record of 0x0701 has 16-bit lengths.
constexpr WORD versionWithWideLengths = 0x0702;

void offsetTableFields(RecordFields& record, std::vector<DWORD>& offsets) {
    bool isThere = !offsets.empty();
    record.int16(isThere);
    if (isThere) record.list32(offsets, [&](DWORD& offset) { record.int32(offset); });
}

// Loads the parameters of the source that has the records, and finds the source by them.
ErrorNumber loadParentSource(TslvStream& stream, const DataDocument& document, DSDataSource*& parent) {
    DSDataSourceParameters parameters;
    if (ErrorNumber error = parameters.load(stream)) return error;
    // `parent` becomes null without an error if no such source exists, so that callers can skip
    // the dependent source. If a drill-down source is found, the one that holds its records is
    // taken.
    const DSDataSourceBase* found = document.dataSourceManager().findDataSourceByPath(parameters);
    parent = found ? &found->recordHolder() : nullptr;
    return errors::none;
}

// A source belongs to the document that is being loaded; parameters that name another document
// make the record invalid.
ErrorNumber loadOwnParameters(TslvStream& stream, const DataDocument& document,
                              DSDataSourceParameters& parameters) {
    if (ErrorNumber error = parameters.load(stream)) return error;
    return parameters.document() == &document ? errors::none : setError(errors::invalidRecord);
}

// --- Data of both kinds of sources

struct StoredBase {
    // `index` counts in the subreport's own list of stored sources, and is 0xFFFF if the source
    // wasn't stored.
    struct Link {
        DWORD subreport = 0;
        WORD index = 0;
    };
    struct Alert {
        CString name;
        // Stays 1 if the record ends before the counts.
        DWORD count = 1;
    };

    StoredBase() = default;
    explicit StoredBase(const DSDataSourceBase& source);
    void fields(RecordFields& record);
    void giveTo(DSDataSourceBase& source) const;

    std::vector<Link> links;
    std::vector<Alert> alerts;
    bool recordsUnicode = false;
    bool totallerUnicode = false;
};

// The totals are marked as Unicode in any case; only the records can still have the old form.
StoredBase::StoredBase(const DSDataSourceBase& source)
    : recordsUnicode(!source.recordHolder().hasOldRecordForm()), totallerUnicode(true) {
    for (const DSDataSourceBase* linked : source.linkedDataSources()) {
        links.push_back(
            {linked->document().subdocumentNumber(), linked->getDataSourceManager().getStoredIndex(*linked)});
    }
    for (const auto& instance : source.alertInstances())
        alerts.push_back({instance.alert->alertName(), instance.count});
}

void StoredBase::fields(RecordFields& record) {
    record.list16(links, [&](Link& link) {
        record.int32(link.subreport);
        record.int16(link.index);
    });
    record.whileBytesRemain();
    record.int16(recordsUnicode);
    record.list16(alerts, [&](Alert& alert) { record.string(alert.name); });
    // A record that ends here has no separate mark for the totals, which then have the form of the
    // records.
    if (!record.more()) totallerUnicode = recordsUnicode;
    record.int16(totallerUnicode);
    for (Alert& alert : alerts) record.int32(alert.count);
}

// Links the source to the stored sources of its subreports, which are loaded before their main report, and
// adds the alerts.
void StoredBase::giveTo(DSDataSourceBase& source) const {
    const DataDocument& document = source.document();
    for (const Link& link : links) {
        const auto* subreport = static_cast<DataDocument*>(document.findSubdocument(link.subreport));
        // An unknown subreport or an index without a source only loses this link; the source
        // itself is still loaded.
        if (DSDataSourceBase* linked =
                subreport ? subreport->dataSourceManager().getDataSourceAt(link.index) : nullptr) {
            source.addLinkedDataSource(*linked);
        }
    }
    for (const Alert& stored : alerts) {
        if (RDReportAlert* alert = document.reportDefinition()->alerts().find(stored.name)) {
            source.addAlertInstance(*alert, stored.count);
        }
    }
}

void runFields(RecordFields& record, StoredBase& base, StoredRun& run) {
    RecordSizes& sizes = run.sizes;
    RunValidity& valid = run.valid;
    record.record(sourceBaseRecord, base);
    for (WORD* count : {&run.constantDatabaseValues, &sizes.otherDatabaseFields, &sizes.memoFields,
                        &sizes.constantFormulas, &sizes.recurringSlots, &sizes.printTimeFormulas}) {
        record.int16(*count);
    }
    for (DWORD* length : {&sizes.constantDatabaseLength, &sizes.databaseLength, &sizes.constantFormulaLength,
                          &sizes.recurringFormulaLength, &sizes.specialFieldLength}) {
        record.version() >= versionWithWideLengths ? record.int32(*length) : record.int16(*length);
    }
    record.int32(run.recordCount);
    record.int16(run.cameSorted);  // always 0 in older files
    record.int32(run.dataDate);
    record.int32(run.dataTime);
    record.int16(valid.savedRecords);
    record.int16(valid.formulas);
    record.int16(valid.totaller);
    record.int32(run.constantsPlace.number);
    if (valid.totaller) {
        record.int32(run.totallerPlace.number);
        record.int16(run.totallerType);
    }
    record.int16(valid.sort);
    bool hasFinalVariables = run.finalVariables != nullptr;
    record.int16(hasFinalVariables);
    // Creates the empty set that loadRecords fills once the parameters and records before it in
    // the stream have been read.
    if (record.loading() && valid.formulas && hasFinalVariables)
        run.finalVariables = new FLFormulaVariableSet(FLFormulaVariableSet::Mode::beforePrinting);

    record.whileBytesRemain();
    // The default for a record that ends before the explicit length below. It must be set before
    // that field is reached, or it would overwrite the value from the file.
    if (record.loading()) run.formulaConstantsLength = sizes.constantFormulaLength;
    // Without places in the record, the streams belong to this run as a whole; otherwise the
    // offsets and lengths mark its parts.
    run.streamsAreWhole = !record.more();
    record.int32(run.totallerPlace.offset);
    record.int32(run.totallerPlace.length);
    record.int32(run.constantsPlace.offset);
    record.int32(run.constantsPlace.length);
    offsetTableFields(record, run.databaseConstants.offsets);
    offsetTableFields(record, run.formulaConstants.offsets);
    record.int32(run.formulaConstantsLength);
    // An empty selection isn't written at all. Loading can still ask for it, because the fields
    // are optional here.
    if (record.loading() || !run.selection.empty()) run.selection.fields(record);
}

// --- Saving

ErrorNumber saveReading(TslvStream& stream, DSDataSource& source) {
    StoredRun run;
    if (ErrorNumber error = source.handOutRun(run)) return error;
    StoredBase base(source);
    base.recordsUnicode = run.isUnicode;
    const DSDataSourceBase& root = source.getDrillDownRoot();
    ErrorNumber error =
        saveRecord(stream, readingSourceRecord, [&](RecordFields& record) { runFields(record, base, run); });
    if (!error) error = source.parameters().save(stream);
    if (!error && run.records) error = run.records->store(stream);
    // The root's parameters, by which loadReading finds the source whose records a source with a
    // selection shows.
    if (!error && &root != &source) error = root.parameters().save(stream);
    if (!error && run.finalVariables) error = run.finalVariables->save(stream);
    if (!error) error = run.view->store(stream);
    return error ? error : saveMark(stream, readingSourceEnd);
}

// Writes no records, only the base, the counts and two sets of parameters: its own and those of
// the source that holds the records, through which loading finds it again.
ErrorNumber saveDrillDown(TslvStream& stream, DSDrillDownDataSource& source) {
    StoredBase base(source);
    ErrorNumber error = saveRecord(stream, drillDownSourceRecord, [&](RecordFields& record) {
        record.record(sourceBaseRecord, base);
        record.list16(source.storedCounts, [&](DWORD& count) { record.int32(count); });
    });
    if (!error) error = source.parameters().save(stream);
    if (!error) error = source.recordHolder().parameters().save(stream);
    return error ? error : saveMark(stream, drillDownSourceEnd);
}

// --- Loading

ErrorNumber loadDrillDown(TslvStream& stream, const SourceSurroundings& surroundings,
                          std::unique_ptr<DSDataSourceBase>& loaded) {
    StoredBase base;
    std::vector<DWORD> counts;
    DSDataSourceParameters parameters;
    DSDataSource* parent = nullptr;
    ErrorNumber error = loadRecord(stream, drillDownSourceRecord, [&](RecordFields& record) {
        record.record(sourceBaseRecord, base);
        record.list16(counts, [&](DWORD& count) { record.int32(count); });
    });
    if (!error) error = loadOwnParameters(stream, surroundings.document, parameters);
    if (!error) error = loadParentSource(stream, surroundings.document, parent);
    // Reads to the end mark before the parent is checked. If the source is then skipped without an
    // error, the stream stands behind it, ready for the next one.
    if (!error) error = loadMark(stream, drillDownSourceEnd);
    // The parent must also have the report context of this data set; one from another context
    // counts as missing.
    if (error || !parent || &parent->reportContext() != &surroundings.context) return error;
    auto source = std::make_unique<DSDrillDownDataSource>(*parent, parameters);
    source->storedCounts = std::move(counts);
    base.giveTo(*source);
    loaded = std::move(source);
    return errors::none;
}

// Loads the records, variables and view that the file has according to `run`.
ErrorNumber loadRecords(TslvStream& stream, const SourceSurroundings& surroundings, StoredRun& run) {
    if (run.valid.savedRecords) {
        run.records = new SRSavedRecords(surroundings.context, surroundings.analysis.layout());
        if (ErrorNumber error = run.records->load(stream, surroundings.format)) return error;
        run.records->setCameSorted(run.cameSorted);
        // Comes before the view is loaded below, since the view refers to these records.
        run.view->setSavedRecords(run.records.get());
    }
    if (run.finalVariables) {
        FLFormulaInterface* formulas = surroundings.document.getFormulaInterface();
        if (!formulas) return setError(errors::invalidRecord);
        bool mustRecompute = false;
        if (ErrorNumber error =
                run.finalVariables->load(stream, formulas->variableManager(), mustRecompute)) {
            return error;
        }
        // Leaves the recomputing to the run, which is marked as having formula values pending.
        if (mustRecompute) run.pending = otherFormulaValues;
    }
    if (ErrorNumber error = run.valid.savedRecords ? run.view->load(stream) : errors::none) {
        // A missing view is no error; the run keeps the view that it already has. Other errors end
        // the loading.
        if (error != errors::recordNotFound) return error;
    }
    return loadMark(stream, readingSourceEnd);
}

ErrorNumber loadReading(TslvStream& stream, const SourceSurroundings& surroundings,
                        std::unique_ptr<DSDataSourceBase>& loaded) {
    DataDocument& document = surroundings.document;
    StoredBase base;
    StoredRun run;
    DSDataSourceParameters parameters;
    if (ErrorNumber error = loadRecord(stream, readingSourceRecord,
                                       [&](RecordFields& record) { runFields(record, base, run); })) {
        return error;
    }
    if (ErrorNumber error = loadOwnParameters(stream, document, parameters)) return error;
    auto source = std::make_unique<DSDataSource>(document, surroundings.context, parameters);

    // A selection without drill-down shows the records of another source. The file then has that
    // source's parameters instead of records, so the parent must have been loaded earlier.
    if (parameters.hasSelection() && !parameters.drillDown()) {
        DSDataSource* parent = nullptr;
        if (ErrorNumber error = loadParentSource(stream, document, parent)) return error;
        // Without a parent `loaded` stays null and no error is returned. The end mark is searched
        // first, past the view that saveReading writes in any case.
        if (ErrorNumber error = loadMark(stream, readingSourceEnd); error || !parent) return error;
        source->showRecordsOf(*parent);
    } else {
        if (ErrorNumber error = loadRecords(stream, surroundings, run)) return error;
        run.isUnicode = base.recordsUnicode;
        run.totallerUnicode = base.totallerUnicode;
        // Links and alerts are given only to a source that has its saved records.
        if (run.valid.savedRecords) base.giveTo(*source);
    }
    // The source is handed over only after this succeeds, so a failure never leaves the caller
    // with a partly restored one.
    if (ErrorNumber error = source->restoreRun(std::move(run), surroundings.analysis)) return error;
    loaded = std::move(source);
    return errors::none;
}

}  // namespace

ErrorNumber saveDataSource(TslvStream& stream, DSDataSourceBase& source) {
    DiagnosticsEvent event(u"Storing the data source");
    DSDataSourceBase::Kind kind = source.getKind();
    // loadDataSource reads just the kind from this record, and loadReading takes the selection
    // from the parameters.
    bool hasSelection = source.hasParameterSelection();
    if (ErrorNumber error = saveRecord(stream, sourceHeaderRecord, [&](RecordFields& record) {
            record.packed15(kind);
            record.int16(hasSelection);
        })) {
        return error;
    }
    // Anything but a reading source is taken to be a drill-down one, on which the cast relies.
    return kind == DSDataSourceBase::Kind::reading
               ? saveReading(stream, source.recordHolder())
               : saveDrillDown(stream, static_cast<DSDrillDownDataSource&>(source));
}

ErrorNumber loadDataSource(TslvStream& stream, const SourceSurroundings& surroundings,
                           std::unique_ptr<DSDataSourceBase>& source) {
    source.reset();
    DSDataSourceBase::Kind kind{};
    if (ErrorNumber error =
            loadRecord(stream, sourceHeaderRecord, [&](RecordFields& record) { record.packed15(kind); })) {
        return error;
    }
    if (kind == DSDataSourceBase::Kind::reading) return loadReading(stream, surroundings, source);
    // The records of an unknown kind stay unread; the search for the next header goes past them.
    return kind == DSDataSourceBase::Kind::drillDown ? loadDrillDown(stream, surroundings, source)
                                                     : errors::none;
}

}  // namespace varnock
