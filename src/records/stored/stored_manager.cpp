// Saving and loading of a document's data sources. One stream contains its data sets, each with its analysis
// and its sources.
#include <algorithm>

#include "foundation/archives/archive_fields.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/stream_file.h"
#include "foundation/logs/diagnostics_log.h"
#include "foundation/records/record_fields.h"
#include "foundation/text/number_text.h"
#include "model/data/saved_record_file.h"
#include "model/report/report_definition.h"
#include "records/document/data_document.h"
#include "records/manager/data_set.h"
#include "records/manager/data_source_manager.h"
#include "records/parameters/shared_object_pool.h"
#include "records/source/data_source.h"
#include "records/stored/record_streams.h"
#include "records/stored/stored_source.h"
#include "rows/context/stream_caches.h"

namespace varnock {

namespace {

constexpr WORD managerVersion = 0x0701;
constexpr TextView managerStreamName = u"DataSourceManager";
constexpr RecordKind managerRecord{1, managerVersion, LengthWidth::one};
constexpr RecordKind managerEnd{2, managerVersion, LengthWidth::none};
constexpr RecordKind dataSetRecord{3, managerVersion, LengthWidth::one, managerEnd.tag};
constexpr RecordKind dataSetEnd{4, managerVersion, LengthWidth::none, managerEnd.tag};

// Stands for a source that has no place in the stream. fitsInFile allows at most 0xFFFF sources,
// whose indexes end at 0xFFFE, so no stored source gets this index.
constexpr WORD noStoredIndex = 0xFFFF;
constexpr WORD schemaWithEntries = 0x0501;

// Whether a file must store the source. Other sources can be created from the primary ones without reading
// records.
bool isPrimarySource(const DSDataSourceBase& source) {
    return !source.hasParameterSelection() && (!source.hasDrillDownParameters() || source.isDrillDownRoot());
}

CString archivedSourceName(WORD position) {
    CString digits;
    formatUShort(digits, position);
    return u"DataSource" + digits;
}

// The names run parallel to `entry.values`: the first value is the number of the source's own
// stream, and 0 means that there is no such element to remove.
void removeV60Elements(CZDoc& document, const V60DataSourceEntry& entry, WORD position) {
    const CString names[] = {archivedSourceName(position), u"TotallerStream", u"SavedRecordsStream",
                             u"FormulaRecordsStream",      u"IndexStream",    u"MemoValuesStream"};
    for (std::size_t index = 0; index < std::size(names); ++index) {
        if (entry.values[index] != 0) document.destroyBinaryData(entry.values[index], names[index]);
    }
}

}  // namespace

// The indexes come from the last saveDataSets. A main report asks for those of its linked
// subreport sources while it is being saved, so the subreports must have been stored before.
WORD DataSourceManager::getStoredIndex(const DSDataSourceBase& source) const {
    const auto found = storedIndexes_.find(source.handle());
    return found == storedIndexes_.end() ? noStoredIndex : found->second;
}

// Turns an index from the file back into a source. Gives null for an index past the end of the
// list and for a handle that isn't among the nodes.
DSDataSourceBase* DataSourceManager::getDataSourceAt(WORD index) const {
    const auto found = index < storedHandles_.size() ? nodes_.find(storedHandles_[index]) : nodes_.end();
    return found == nodes_.end() ? nullptr : found->second.source.get();
}

// Counts and indexes have 16 bits in the file. The sources of the subreports are added up because
// one source's list of links can name them all: two subreports with 40000 sources each fit by
// themselves, but 80000 links don't.
bool DataSourceManager::fitsInFile() const {
    std::size_t linkable = 0;
    for (const DataSourceManager* subreport : subreportManagers()) linkable += subreport->nodes_.size();
    return nodes_.size() <= noStoredIndex && linkable <= noStoredIndex;
}

// Goes on after an error, so that one failure doesn't leave the other caches open, and returns the
// first error.
ErrorNumber DataSourceManager::closeAllSubStorages() {
    ErrorNumber first;
    for (const auto& dataSet : dataSets_) {
        const ErrorNumber error = dataSet->context().getSubStorageCache().closeAll();
        if (!first) first = error;
    }
    return first;
}

ErrorNumber DataSourceManager::discardAllStoredData() {
    for (const auto& source : observeAllSources()) {
        if (!source || source->getKind() != DSDataSourceBase::Kind::reading) continue;
        if (ErrorNumber error = discardStoredData(source->recordHolder())) return error;
    }
    return closeAllSubStorages();
}

ErrorNumber DataSourceManager::discardStoredData(DSDataSource& source) {
    const ErrorNumber error = source.discardSavedData();
    // Discards damaged data, so that it is read again. After errors such as too little memory, keeps the
    // data, and the save fails.
    if (!error || ensureCurrentError(error)->isOfMachine()) return error;
    source.invalidate();
    return errors::none;
}

// --- Saving

ErrorNumber DataSourceManager::store(DWORD number, WORD format) {
    DiagnosticsEvent event(u"Storing data sources");
    ErrorNumber error = closeAllSubStorages();
    if (!error) {
        error = writeRecordStream(document_, {managerStreamName, number, managerVersion, format},
                                  [this](TslvStream& stream) { return saveDataSets(stream); });
    }
    const ErrorNumber closed = closeAllSubStorages();
    return error ? error : closed;
}

// Rebuilds both directions of the numbering, index to handle and handle to index, while it writes.
// The stream holds a count, then for each data set its own record, its analysis, its sources and
// an end mark, and loadDataSets reads them in the same order.
ErrorNumber DataSourceManager::saveDataSets(TslvStream& stream) {
    storedHandles_.clear();
    storedIndexes_.clear();
    // Begins with the outermost levels, so that each source is loaded after that of its outer groups.
    std::vector<DSDataSet*> sets;
    for (const auto& dataSet : dataSets_) {
        if (dataSet->nodeCount > 0 && dataSet->analysis().isAnalysed()) sets.push_back(dataSet.get());
    }
    // loadDataSets rejects a set whose last level isn't above that of the set before it, so this
    // order is part of the format.
    std::ranges::sort(sets, {}, [](const DSDataSet* dataSet) { return dataSet->range().last; });
    // Leaves out the first data set that a file can't store and all inner ones, because the source of a group
    // can only be found through the sources of its outer groups.
    sets.erase(std::ranges::find_if(
                   sets, [this](const DSDataSet* dataSet) { return staysOut(dataSet->analysis()); }),
               sets.end());

    auto setCount = static_cast<WORD>(sets.size());
    if (ErrorNumber error =
            saveRecord(stream, managerRecord, [&](RecordFields& record) { record.int16(setCount); }))
        return error;
    for (DSDataSet* dataSet : sets) {
        std::vector<DSDataSourceBase*> sources;
        for (const auto& [handle, node] : nodes_) {
            // If inner groups have records of their own, also stores the sources of their outer groups,
            // through which those of the inner groups are found.
            const bool isNeeded = isPrimarySource(*node.source) ||
                                  (levelRanges_.size() > 1 && !node.source->hasParameterSelection());
            // Leaves out subreports that haven't been read again with the main report.
            if (node.dataSet == dataSet && isNeeded && !node.source->recordHolder().isOlderThanMainReport() &&
                node.source->firstPassAnalysis() == &dataSet->analysis()) {
                // With a single level range, a source with drill-down parameters that isn't the
                // root is left out; with two ranges it is stored. A source with a parameter
                // selection is left out in both cases.
                sources.push_back(node.source.get());
            }
        }
        // The cast keeps the number only up to 65535 sources, the limit that fitsInFile tests.
        auto count = static_cast<WORD>(sources.size());
        LevelRange range = dataSet->range();
        ErrorNumber error = saveRecord(stream, dataSetRecord, [&](RecordFields& record) {
            record.int16(count);
            record.int16(range.first);
            record.int16(range.last);
        });
        // Comes before the sources because loading them needs the layout of the analysis.
        if (!error) error = dataSet->analysis().save(stream);
        for (DSDataSourceBase* source : sources) {
            if (!error) error = saveDataSource(stream, *source);
            // The numbers run on through all data sets: if the first set has two sources, 0 and 1,
            // the second set begins with 2. Loading must give the same source the same position.
            storedIndexes_[source->handle()] = static_cast<WORD>(storedHandles_.size());
            storedHandles_.push_back(source->handle());
        }
        if (!error) error = saveMark(stream, dataSetEnd);
        if (error) return error;
    }
    return saveMark(stream, managerEnd);
}

// --- Loading

ErrorNumber DataSourceManager::load(DWORD number, WORD format, bool& loaded) {
    DiagnosticsEvent event(u"Loading data sources");
    const ErrorNumber error = readRecordStream(
        document_, {managerStreamName, number, managerVersion, format},
        [&](TslvStream& stream) { return loadDataSets(stream, format); }, loaded);
    if (!loaded) event.logInt(u"Deleting all data sources.  Error code", errors::memoryFull.value());
    loaded = loaded && !error;
    return error;
}

// Lists the handles of the sources in the order of the file, so that getDataSourceAt can resolve
// the links of a main report that is loaded later.
ErrorNumber DataSourceManager::loadDataSets(TslvStream& stream, WORD format) {
    const auto detailsLevel = static_cast<WORD>(report().getGroupCount() + 1);
    storedHandles_.clear();
    levelRanges_.clear();
    WORD setCount = 0;
    if (ErrorNumber error =
            loadRecord(stream, managerRecord, [&](RecordFields& record) { record.int16(setCount); }))
        return error;
    for (; setCount > 0; --setCount) {
        WORD count = 0;
        // A record without levels keeps this default, the whole report. With three groups the
        // details are level 4, so the range is 0 to 4.
        LevelRange range{0, detailsLevel};
        if (ErrorNumber error = loadRecord(stream, dataSetRecord, [&](RecordFields& record) {
                record.int16(count);
                record.whileBytesRemain();
                record.int16(range.first);
                record.int16(range.last);
                // Ranges begin at 0 and must grow. With three groups, sets that end at 2 and then
                // at 4 pass, while 4 after 4, or a 5, fails the check.
                record.check(range.first == 0 && range.last > 0 && range.last <= detailsLevel &&
                             (levelRanges_.empty() || levelRanges_.back().last < range.last));
            })) {
            return error;
        }
        levelRanges_.push_back(range);
        DSDataSet& dataSet = findOrAddDataSet(range);
        if (ErrorNumber error = dataSet.analysis().load(stream)) return error;
        for (; count > 0; --count) {
            std::unique_ptr<DSDataSourceBase> source;
            if (ErrorNumber error = loadDataSource(
                    stream, {document_, dataSet.context(), dataSet.analysis(), format}, source)) {
                return error;
            }
            // Must come before the source is moved away. A single source with records in the old
            // form marks the analysis that all sources of the set share.
            if (source && source->recordHolder().hasOldRecordForm()) dataSet.analysis().markNarrowTexts();
            // A source that wasn't created still takes up a position, with handle 0, or every
            // later index in the links would point to the wrong source.
            storedHandles_.push_back(source ? addDataSource(std::move(source), dataSet).handle() : 0);
        }
        if (ErrorNumber error = loadMark(stream, dataSetEnd)) return error;
    }
    hasRangesOfFile_ = true;
    return loadMark(stream, managerEnd);
}

// Loads the report without data if a source can't be loaded. Returns errors such as too little memory,
// because the next attempt may succeed.
ErrorNumber DataSourceManager::loadV60(CArchive& archive, WORD schema, bool& loaded) {
    DiagnosticsEvent event(u"Loading data sources for V60 report");
    storedHandles_.clear();
    levelRanges_ = {{0, static_cast<WORD>(report().getGroupCount() + 1)}};
    ArchiveFields fields(archive);
    WORD count = 0;
    fields.int16(count);
    std::vector<V60DataSourceEntry> entries;
    // Ends at the first read error, so a damaged count can't make the list grow up to 65535
    // entries.
    while (entries.size() < count && !fields.error()) {
        V60DataSourceEntry& entry = entries.emplace_back();
        if (schema < schemaWithEntries)
            fields.int32(entry.values[0]);
        else
            fields.part(entry);
    }
    loaded = !fields.error();
    for (WORD position = 0; position < entries.size(); ++position) {
        if (loaded) {
            clearCurrentError();
            const ErrorNumber error = loadV60DataSource(entries[position].values[0], position);
            // Returns before anything is removed for this source, so its streams are still there
            // for another attempt.
            if (error && ensureCurrentError(error)->isOfMachine()) return error;
            loaded = !error;
        }
        // The first failure also gives up all later sources. If position 2 of 5 fails, the
        // elements of 2, 3 and 4 are removed, and 3 and 4 aren't even tried.
        if (!loaded) removeV60Elements(document_, entries[position], position);
    }
    if (!loaded) removeAllOwnSources();
    // Reports only a failure to read the entries. A source that couldn't be loaded shows in
    // `loaded` alone.
    return fields.error();
}

ErrorNumber DataSourceManager::loadV60DataSource(DWORD number, WORD position) {
    const CString name = archivedSourceName(position);
    DSDataSet& dataSet = findOrAddDataSet(levelRanges_.front());
    std::unique_ptr<DSDataSourceBase> source;
    const ErrorNumber error = readArchiveStream(document_, name, number, [&](CArchive& archive) {
        return loadArchivedDataSource(archive, {document_, dataSet.context(), dataSet.analysis(), 0}, source);
    });
    if (error) return error;
    storedHandles_.push_back(source ? addDataSource(std::move(source), dataSet).handle() : 0);
    return errors::none;
}

ErrorNumber DataSourceManager::resetDataSetsWithLegacyRecords(std::unique_ptr<SavedRecordFile> records) {
    removeAllOwnSources();
    levelRanges_ = {{0, static_cast<WORD>(report().getGroupCount() + 1)}};
    DSDataSet& dataSet = findOrAddDataSet(levelRanges_.front());
    return dataSet.analysis().setPreviousState(std::move(records));
}

// Binding the runs and releasing unused sources is left to the main report, while special values
// and data set states are set for every report.
ErrorNumber DataSourceManager::prepareLoadedSavedData() {
    if (!document_.isSubreport()) {
        // Lets each run use its data source, which keeps the sources of its subreports alive. Then deletes
        // the sources that nothing uses.
        const SharedObjectPool& pool = document_.getSharedObjectPool();
        // All handles must be bound before the release, which would otherwise delete sources that
        // a run still needs.
        for (const auto& handle : pool.handles()) handle->bindExistingDataSource();
        releaseUnusedDataSources();
        releaseIdleDataSources();
        for (const auto& handle : pool.handles()) {
            if (ErrorNumber error = handle->updateParameters({})) return error;
        }
    }
    specialValues_ = specialValuesOf(document_);
    for (const DSDataSource* source : readingSources()) source->takeFormerValues(specialValues_);
    resetDataSetStates();
    return errors::none;
}

}  // namespace varnock
