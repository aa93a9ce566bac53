// The functions of `SRSavedRecords` that save records in the report's file and load them.
#include "fields/manager/field_manager.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/errors/error_chain.h"
#include "foundation/logs/diagnostics_log.h"
#include "model/document/report_document.h"
#include "model/report/report_definition.h"
#include "rows/context/report_context.h"
#include "rows/progress/status_sinks.h"
#include "saved/batches/memo_store.h"
#include "saved/bursting/index_set.h"
#include "saved/saved_records/saved_streams.h"

namespace varnock {

namespace {

// Comes first in the section. `load` has to hold the count until the directory is read, because
// the keys themselves follow the directory.
constexpr RecordKind keyCountRecord{.tag = 44, .version = 0x0701, .width = LengthWidth::one};
constexpr RecordKind savedRecordsEnd{.tag = 46, .version = 0x0701, .width = LengthWidth::none};
constexpr WORD currentSavedFormat = 0x1001;

// The shape is fixed, so it doesn't depend on sizes in the directory. A full batch has 1000 * 4 =
// 4000 bytes.
constexpr BatchShape recordIndexShape{.kind = StoreKind::recordIndex, .recordSize = 4, .capacity = 1000};

using DirectoryForm = SavedRecordsDirectory::Form;

// The data of a stream from an older file, expanded into a spill stream.
class ExpandedStream {
public:
    // Appends each expanded piece to the entry stream of `kind` and keeps only the range, which
    // `fill` hands to a store. For pieces of 100 and 50 bytes, the first at offset 4000, the
    // second must be at 4100, and the range ends up as 150 bytes from 4000.
    ErrorNumber expand(const StoredStream& stored, DirectoryForm form, KindEntryTable& streams,
                       StoreKind kind) {
        if (ErrorNumber error = streams.getEntryStream(kind, stream_)) return error;
        const auto sink = [this](std::span<const BYTE> bytes) {
            DWORD offset = 0;
            const ErrorNumber error = stream_.append(bytes, offset);
            // Applies to the first piece, and again after the callback below has set `size_` back
            // to 0. Pieces appended before that stay in the spill stream, outside the range.
            if (size_ == 0) start_ = offset;
            // Fails if another store's batch thread has written in between, because the data must be
            // contiguous.
            if (!error && offset != start_ + size_) return setError(errors::sharingViolation);
            size_ += static_cast<DWORD>(bytes.size());
            return error;
        };
        return form == DirectoryForm::imploded ? stored.explodeWhole(sink)
                                               : stored.expandWhole(sink, [this] { size_ = 0; });
    }
    // Needs a successful `expand` first. The range isn't used up, so `loadOlderStreams` can fill
    // two stores from the same data.
    ErrorNumber fill(RecordBatchStore& store) const {
        return store.reloadFromSpillStream(stream_, start_, size_);
    }

private:
    SpillStream stream_;
    DWORD start_ = 0;
    DWORD size_ = 0;
};

}  // namespace

// --- Saving

ErrorNumber SRSavedRecords::verifyStores() const {
    // The stores of an older file aren't filled until `expandOlderData` runs, so their counts
    // can't match yet.
    if (older_) return errors::none;
    // Records still in the fill buffer belong to no closed batch, so writing must be finished
    // before a save. The formula store isn't compared here; `findFormulaMismatch` does that, and a
    // mismatch there isn't an error.
    if (failure_ || database_->fillCount() != 0 || database_->recordCount() != recordCount_)
        return setError(savedErrors::unsoundRecords, failure_);
    if (memos_ && memos_->items().recordCount() != recordCount_) return setError(savedErrors::unsoundMemos);
    return errors::none;
}

// Writes the key count, directory, keys, bursting indexes and end mark in the order in which
// `load` reads them, so the two must change together. The batches are kept or compressed before
// that, because the directory needs their states and locators.
ErrorNumber SRSavedRecords::store(TslvStream& stream) {
    // Waits for closed batches that are still in work. Their errors end up in `failure_`, where
    // `verifyStores` finds them.
    endPacker();
    if (ErrorNumber error = expandOlderData()) return error;
    if (ErrorNumber error = verifyStores()) return error;
    SavedRecordsDirectory directory(currentSavedFormat);
    directory.databaseSize = database_->shape().recordSize;
    directory.formulaSize = formula_ ? formula_->shape().recordSize : 0;
    directory.memoCount = memos_ ? memos_->itemCount() : 0;
    directory.recordCount = recordCount_;
    directory.mode = mode_;
    std::ranges::copy(reservedWords_, directory.reservedWords);
    directory.finished = finished_;
    directory.unevenBatches = database_->hasPartialBatches();
    if (!keepStreams(directory)) {
        if (ErrorNumber error = storeStreams(directory)) return setError(batchErrors::storedStream, error);
    }

    std::size_t keyCount = keys_.entries().size();
    if (ErrorNumber error =
            saveRecord(stream, keyCountRecord, [&](RecordFields& record) { record.int16(keyCount); }))
        return error;
    if (ErrorNumber error = directory.save(stream)) return error;
    for (const DSKeyEntry& key : keys_.entries()) {
        if (ErrorNumber error = key.store(stream)) return error;
    }
    if (ErrorNumber error = bursting_->store(stream)) return error;
    return saveMark(stream, savedRecordsEnd);
}

// Fills in the states and locators only after all stores have agreed, so after `false` the
// directory is still unchanged for `storeStreams`. A store that doesn't exist counts as having no
// batches, and doesn't prevent keeping the streams.
bool SRSavedRecords::keepStreams(SavedRecordsDirectory& directory) const {
    const auto statesOf = [](const RecordBatchStore* store) {
        return store ? store->statesThatStay() : BatchStates();
    };
    std::optional<BatchStates> database = statesOf(database_.get());
    if (!database) return false;
    std::optional<BatchStates> formula = statesOf(formula_.get());
    std::optional<BatchStates> memos = statesOf(memos_ ? &memos_->items() : nullptr);
    if (!formula || !memos) return false;
    directory.databaseBatches = std::move(*database);
    directory.formulaBatches = std::move(*formula);
    directory.memoBatches = std::move(*memos);
    for (std::size_t stream = 0; stream < savedStreamCount; ++stream) {
        const StoredStream& stored = streams_->stored[stream];
        directory.locators[stream] =
            stream != indexStream && stored.canStay() ? stored.locator() : stored.emptyLocator();
    }
    return true;
}

// Compresses the batches of all stores through one codec and enters the new states and locators in
// the directory. The stores themselves keep their present sources until `adoptStreams` runs.
ErrorNumber SRSavedRecords::storeStreams(SavedRecordsDirectory& directory) {
    const DiagnosticsEvent event(u"Compressing saved records to V80");
    if (sink_) sink_->stageNotice(StatusStage::savingRecords);
    CZBatchStreamCodec codec(sink_.get(), recordCount_);
    // The codec gets the total before the first batch. With images of 300,000 bytes for the
    // database, 100,000 for formulas and no memos, it is 400,000.
    codec.setOverallTotal(database_->imageSize() + (formula_ ? formula_->imageSize() : 0) +
                          (memos_ ? memos_->items().imageSize() : 0));
    std::vector<StoredStreamWriter> writers;
    for (const StoredStream& stored : streams_->stored) writers.emplace_back(stored, codec);

    // The database and memo stores share the writer of `databaseStream`, so the memo batches
    // follow the database batches in one stream. The streams used here must be those that each
    // store got as its `Sources`, because `adoptStreams` binds the batches to them.
    ErrorNumber error = database_->storeBatches(writers[databaseStream], &writers[databaseLongStream],
                                                directory.databaseBatches);
    if (!error && memos_)
        error = memos_->items().storeBatches(writers[databaseStream], &writers[memoStream],
                                             directory.memoBatches);
    if (!error && formula_)
        error = formula_->storeBatches(writers[formulaStream], &writers[formulaLongStream],
                                       directory.formulaBatches);
    // Loads the index of an older file, because it isn't saved again, and a view may still need it.
    if (!error && recordIndex_) error = recordIndex_->bringAllBatchesIn();
    if (sink_) sink_->finishTask();
    if (error) return error;
    std::ranges::transform(writers, directory.locators.begin(), &StoredStreamWriter::locator);
    // Captures a copy of the directory, because the callback can run after the caller's object is
    // gone. `discardAllStreams` and `resetFormulaLayout` cancel the adoption, since the copied
    // states would no longer fit the stores.
    streams_->adoption.expect(*context_->getDocument(), [this, directory] { adoptStreams(directory); });
    return errors::none;
}

// Updates the entries of `stored` in place, because the stores hold pointers to them. The locators
// come first, so that the batches are bound to streams that are already attached.
void SRSavedRecords::adoptStreams(const SavedRecordsDirectory& directory) {
    for (std::size_t stream = 0; stream < savedStreamCount; ++stream)
        streams_->stored[stream].attachWritten(directory.locators[stream]);
    database_->bindCompressedSources(directory.databaseBatches);
    if (formula_) formula_->bindCompressedSources(directory.formulaBatches);
    if (memos_) memos_->items().bindCompressedSources(directory.memoBatches);
}

// With `bringIn`, the stores take in all their data before the streams are discarded, and an error
// stops this first. Without it, data that is only in the file is given up.
ErrorNumber SRSavedRecords::discardAllStreams(bool bringIn) {
    if (bringIn) {
        if (ErrorNumber error = expandOlderData()) return error;
    }
    // Without `bringIn` the older directory may still be set, and a later `expandOlderData` would
    // try to read the discarded streams.
    older_.reset();
    streams_->adoption.cancel();
    for (RecordBatchStore* store :
         {database_.get(), formula_.get(), recordIndex_.get(), memos_ ? &memos_->items() : nullptr}) {
        if (!store || !bringIn) continue;
        if (ErrorNumber error = store->bringAllBatchesIn()) return setError(batchErrors::storedStream, error);
    }
    for (StoredStream& stored : streams_->stored) stored.discard();
    bursting_->discardSavedStreams();
    return errors::none;
}

// --- Loading

ErrorNumber SRSavedRecords::load(TslvStream& stream, WORD format) {
    DiagnosticsEvent event(u"Loading saved records");
    event.logInt(u"Saved format", format);
    WORD keyCount = 0;
    if (ErrorNumber error =
            loadRecord(stream, keyCountRecord, [&](RecordFields& record) { record.int16(keyCount); }))
        return error;
    SavedRecordsDirectory directory(format);
    if (ErrorNumber error = directory.load(stream)) return error;
    // Must come before the bursting indexes are loaded, because `createStores` replaces
    // `bursting_` and would lose them.
    if (ErrorNumber error = applyDirectory(directory)) return setError(batchErrors::storedStream, error);

    keys_ = DSKeyList();
    for (WORD index = 0; index < keyCount; ++index) {
        DSKeyEntry key;
        if (ErrorNumber error = key.load(stream, *context_->report().getFieldManager())) return error;
        keys_.addUnique(std::move(key));
    }
    keys_.adopt(context_->getStringCompare(), context_->getNullConversion());
    if (ErrorNumber error = bursting_->load(stream, savedRecordsEnd.tag)) return error;
    return loadMark(stream, savedRecordsEnd);
}

// A nonzero first word means that there are no records: the function succeeds and leaves `records`
// as it was. After a 0, a second word of 1 creates a new object, and another value loads into the
// object passed by the caller, which then must not be null.
ErrorNumber SRSavedRecords::loadFromArchive(CArchive& archive, DSReportContext& context,
                                            RecordLayoutPtr layout, CountedPtr<SRSavedRecords>& records) {
    ArchiveFields fields(archive);
    WORD isMissing = 0;
    WORD isNew = 0;
    fields.int16(isMissing);
    if (!isMissing) fields.int16(isNew);
    if (fields.error() || isMissing) return fields.error();
    if (isNew == 1) records = new SRSavedRecords(context, layout);
    if (!records) return setError(errors::invalidRecord);
    records->setRecordLayout(std::move(layout));
    SavedRecordsDirectory directory(0);
    ErrorNumber error = directory.loadArchive(archive);
    if (!error) error = records->applyDirectory(directory);
    return error ? setError(batchErrors::storedStream, error) : errors::none;
}

// Creates empty stores with the record sizes from the file and attaches its streams. Batches in
// the current form are built at once. For older data only a copy of the directory is kept, and
// `expandOlderData` does the conversion when the data is first needed.
ErrorNumber SRSavedRecords::applyDirectory(const SavedRecordsDirectory& directory) {
    if (directory.form == DirectoryForm::unknown) return setError(errors::wrongVersion);
    if (directory.databaseSize < sequenceNumberLength) return setError(errors::invalidRecord);
    createStores(directory.databaseSize, directory.formulaSize,
                 directory.keepsMemos ? directory.memoCount : 0, 0);
    // These members must be set after `createStores`, which clears them.
    recordCount_ = directory.recordCount;
    mode_ = directory.mode;
    std::ranges::copy(directory.reservedWords, reservedWords_.begin());
    finished_ = directory.finished;
    comesFromFile_ = awaitsLoading_ = true;
    for (std::size_t stream = 0; stream < savedStreamCount; ++stream)
        streams_->stored[stream].attachLoaded(directory.locators[stream]);
    // Has to follow the loop above, because it checks whether the index stream is stored.
    createIndexStore(directory);
    if (directory.form != DirectoryForm::batches || (memos_ && !directory.hasMemosInBatches())) {
        older_ = std::make_unique<SavedRecordsDirectory>(directory);
        return errors::none;
    }
    if (ErrorNumber error = buildBatches(directory)) return error;
    dropUnfitIndex();
    return verifyStores();
}

// A file without an index isn't an error; `recordIndex_` then stays null. For older files this
// runs twice, the second time from `expandOlderData`.
void SRSavedRecords::createIndexStore(const SavedRecordsDirectory& directory) {
    recordIndex_.reset();
    if (!directory.hasIndex || !streams_->stored[indexStream].isStored()) return;
    recordIndex_ = std::make_unique<RecordBatchStore>(
        streams_->spilled, recordIndexShape, RecordBatchStore::Sources{&streams_->stored[indexStream]});
}

void SRSavedRecords::dropUnfitIndex() {
    // The index needs one entry for each record: with 2,400 entries for 2,500 records it is
    // dropped together with its stream. The comparison makes sense only once the index has been
    // loaded.
    if (recordIndex_ && recordIndex_->recordCount() != recordCount_) resetIndexStore();
}

// Converts the data of an older file to batches. The next save writes it in the current format.
ErrorNumber SRSavedRecords::expandOlderData() {
    if (!older_) return errors::none;
    // Decides how the data is loaded, and also what can be discarded afterwards. Whole streams
    // have been copied completely, but batches may still read from their compressed streams, so
    // these must stay.
    const bool isWhole = older_->form != DirectoryForm::batches;
    const ErrorNumber error = guarded([&]() -> ErrorNumber {
        // Creates the stores again, because an earlier attempt may have filled some of them before it failed,
        // for instance for lack of memory.
        createBatchStores(older_->databaseSize, older_->formulaSize,
                          older_->keepsMemos ? older_->memoCount : 0, 0);
        createIndexStore(*older_);
        if (ErrorNumber failed = isWhole ? loadOlderStreams(*older_) : buildBatches(*older_)) return failed;
        return memos_ && recordCount_ > 0 ? loadOlderMemoData(*older_) : errors::none;
    });
    // Leaves `older_` and the streams as they are, so that a later call can try again.
    if (error) return error;
    for (const SavedStream stream : {databaseStream, formulaStream, indexStream}) {
        if (isWhole) streams_->stored[stream].discard();
    }
    streams_->stored[memoStream].discard();
    // Must come before `verifyStores`, which checks nothing while `older_` is set.
    older_.reset();
    dropUnfitIndex();
    return verifyStores();
}

ErrorNumber SRSavedRecords::buildBatches(const SavedRecordsDirectory& directory) {
    const DiagnosticsEvent event(u"Building batches for V80");
    ErrorNumber error = database_->loadBatchesFromStates(directory.databaseBatches);
    if (!error && memos_) error = memos_->items().loadBatchesFromStates(directory.memoBatches);
    if (!error && formula_) error = formula_->loadBatchesFromStates(directory.formulaBatches);
    if (!error && recordIndex_) error = recordIndex_->loadBatchesFromStates(directory.indexBatches);
    return error;
}

// Loads whole streams, because those of older files can't be read batch by batch.
ErrorNumber SRSavedRecords::loadOlderStreams(const SavedRecordsDirectory& directory) {
    const DiagnosticsEvent event(u"Loading saved data for pre-8.0");
    if (recordCount_ == 0) return errors::none;
    if (sink_) sink_->stageNotice(StatusStage::loadingSavedRecords);
    const auto reload = [&](SavedStream stream, RecordBatchStore& store, RecordBatchStore* second) {
        ExpandedStream expanded;
        ErrorNumber error =
            expanded.expand(streams_->stored[stream], directory.form, streams_->spilled, store.shape().kind);
        if (!error) error = expanded.fill(store);
        if (!error && second) error = expanded.fill(*second);
        // Ignores a missing stream, unless it has the records themselves: the report can do without the rest.
        return error == batchErrors::missingStream && stream != databaseStream ? errors::none : error;
    };
    // An older database stream serves two stores: the memo items are loaded from the same expanded
    // range as the records.
    ErrorNumber error = reload(databaseStream, *database_, memos_ ? &memos_->items() : nullptr);
    if (!error && formula_) error = reload(formulaStream, *formula_, nullptr);
    if (!error && recordIndex_) error = reload(indexStream, *recordIndex_, nullptr);
    if (sink_) sink_->finishTask();
    return error;
}

// The older memo items only refer to positions in one long run of memo data. This expands that
// data, and then adds all values to a new store in the current form. `memos_` is read meanwhile,
// so it is replaced only at the end.
ErrorNumber SRSavedRecords::loadOlderMemoData(const SavedRecordsDirectory& directory) {
    LongValuePart bytes(streams_->spilled, StoreKind::memoData);
    const auto sink = [&](std::span<const BYTE> piece) { return bytes.append(piece); };
    const StoredStream& stored = streams_->stored[memoStream];
    if (ErrorNumber error = directory.form == DirectoryForm::imploded
                                ? stored.explodeWhole(sink)
                                : stored.expandWhole(sink, [&] { bytes.clear(); }))
        return error;
    std::unique_ptr<MemoValueStore> converted = createMemoStore(memos_->itemCount());
    if (ErrorNumber error = converted->addAllValues(
            *memos_, {bytes, directory.memoPositionOffset, directory.memoPositionLimit}))
        return error;
    memos_ = std::move(converted);
    return errors::none;
}

// Does its work once after loading; after an error `awaitsLoading_` stays set, and the next call
// tries again. Database records that don't fit the layout are an error, but unfit formulas are
// only discarded and reported through `formulasInvalid`, because they can be written again with
// `appendFormulaRecord`.
ErrorNumber SRSavedRecords::loadSavedData(bool& formulasInvalid) {
    formulasInvalid = false;
    if (!awaitsLoading_) return errors::none;
    if (ErrorNumber error = expandOlderData()) return error;
    if (!fitsLayout(RecordArea::database)) return setError(batchErrors::storedStream, errors::invalidRecord);
    const TextView mismatch = findFormulaMismatch();
    formulasInvalid = !mismatch.empty();
    if (formulasInvalid) {
        DiagnosticsEvent(u"Will invalidate formulas").logString(u"Reason", mismatch);
        resetFormulaLayout(layout_);
    }
    awaitsLoading_ = false;
    return errors::none;
}

TextView SRSavedRecords::findFormulaMismatch() const {
    // Comes before the null check, because a layout with formulas but no formula store is a
    // mismatch too.
    if (!fitsLayout(RecordArea::formula)) return u"Formula records have another length";
    if (!formula_) return {};
    if (formula_->recordCount() != recordCount_)
        return u"Number of batch items different from number of records";
    // Equal totals aren't enough, because both images of a record must be in batches with the same
    // number. Batches of 300 and 200 records don't match batches of 250 and 250.
    for (WORD batch = 0; batch < getBatchCount(); ++batch) {
        if (formula_->batchRecordCount(batch) != getBatchRecordCount(batch))
            return u"Formula batch count different from record batch count";
    }
    return {};
}

}  // namespace varnock
