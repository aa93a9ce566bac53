/*
 * Manages the indexes of the report's bursting fields, separately for database fields and formula
 * fields. `createIndexes`, `addBatch` and `finishIndexes` build an area's indexes in this order;
 * until the last of them, searching and storing pass over the area. `load` reads only the
 * descriptions of the indexes, and `bringIn` expands their contents from the file when they are
 * first needed. The indexes of an area share their rows, so a failure drops them all, and searches
 * then find no index instead of getting an error.
 */
#include "saved/bursting/index_set.h"

#include "fields/manager/field_manager.h"
#include "foundation/errors/error_chain.h"
#include "model/document/report_document.h"
#include "model/report/bursting_field.h"
#include "model/report/report_definition.h"
#include "rows/context/report_context.h"
#include "saved/batches/stored_stream.h"
#include "saved/bursting/field_index.h"

namespace varnock {

namespace {

constexpr RecordKind indexCountsRecord{.tag = 110, .version = 0x0701, .width = LengthWidth::one};
constexpr RecordKind indexSetEnd{.tag = 111, .version = 0x0701, .width = LengthWidth::none};

// Written with each stream. `load` drops the indexes of an area if one of its streams has a higher
// version.
constexpr WORD indexStreamVersion = 0x0800;
// The names of the streams with the entries and with the values, for database fields and for formula fields.
constexpr TextView indexStreamNames[2][2] = {{u"DBBatchIndexStream", u"DBBurstValueStream"},
                                             {u"FormulaBatchIndexStream", u"FormulaBurstValueStream"}};
// The indexes use the same spill stream as long values.
constexpr StoreKind indexWorkKind = StoreKind::databaseLongValues;

// The budget is divided among all bursting fields, even those that get no index in this area. With
// 4 fields each index gets 128 KB; from 8 fields on, each gets the minimum of 64 KB, so the sum
// can exceed the total.
constexpr std::size_t allIndexesBudget = 0x80000;
constexpr std::size_t minIndexBudget = 0x10000;

}  // namespace

// The indexes of one area with the data they share. Must not move in memory, because the indexes
// and the callback in `storeStreams` hold references into it.
struct SRBurstingIndexSet::ImageIndexes {
    ImageIndexes(KindEntryTable& streams, std::size_t area)
        : rows{{streams, indexWorkKind}, {streams, indexWorkKind}},
          stored{{streams.context(), CString(indexStreamNames[area][0]), indexStreamVersion},
                 {streams.context(), CString(indexStreamNames[area][1]), indexStreamVersion}} {}

    // Stream 0 has the entries and stream 1 the values, as in `stored`, `indexStreamNames` and the
    // locators.
    LongValuePart& row(std::size_t stream) noexcept { return stream == 0 ? rows.entries : rows.values; }

    // Declared before `indexes`, so that it is destroyed after the indexes that refer to it.
    SRFieldBurstingIndex::Rows rows;
    StoredStream stored[2];
    SaveAdoption adoption;
    std::vector<std::unique_ptr<SRFieldBurstingIndex>> indexes;
    bool isBuilding = false;
    // Whether the entries and values are still only in the file.
    bool isInFile = false;
    // Used only by the batch thread while the indexes are built.
    bool hasFailed = false;
};

SRBurstingIndexSet::SRBurstingIndexSet(KindEntryTable& streams) : streams_(streams) {}

SRBurstingIndexSet::~SRBurstingIndexSet() = default;

// --- Building

void SRBurstingIndexSet::createIndexes(RecordArea area, const RecordLayout& layout) {
    // Comes first, so that old indexes are gone even if the area gets no new ones.
    discardIndexes(area);
    const auto& burstingFields = streams_.context().report().burstingFields().all();
    std::vector<const FieldSlot*> slots;
    for (const auto& bursting : burstingFields) {
        const FieldSlot* slot = bursting->getField() ? layout.find(*bursting->getField()) : nullptr;
        // Fields that aren't in the layout, belong to the other area or are memos or blobs get no
        // index.
        if (slot && slot->area == area && !slot->isMemoOrBlob()) slots.push_back(slot);
    }
    if (slots.empty()) return;

    std::unique_ptr<ImageIndexes>& image = images_[static_cast<std::size_t>(area)];
    image = std::make_unique<ImageIndexes>(streams_, static_cast<std::size_t>(area));
    image->isBuilding = true;
    for (const FieldSlot* slot : slots) {
        // Each index gets a part of its own for its sorted runs, while entries and values go to
        // the common rows.
        image->indexes.push_back(std::make_unique<SRFieldBurstingIndex>(
            image->rows, streams_.context().getStringCompare(), *slot,
            std::max(allIndexesBudget / burstingFields.size(), minIndexBudget),
            LongValuePart(streams_, indexWorkKind)));
    }
}

ErrorNumber SRBurstingIndexSet::openWorkStreams() {
    SpillStream stream;
    // Does nothing unless an area has indexes, so it must be called after `createIndexes`. Only
    // the error is passed on; the stream itself isn't kept.
    return images_[0] || images_[1] ? streams_.getEntryStream(indexWorkKind, stream) : errors::none;
}

void SRBurstingIndexSet::addBatch(RecordArea area, FilledBatches& batch, std::span<const WORD> order) {
    ImageIndexes* image = images_[static_cast<std::size_t>(area)].get();
    if (!image || !image->isBuilding) return;
    for (const auto& index : image->indexes) {
        // After the first failure, all indexes of the area skip the remaining batches, because
        // `finishIndexes` will drop them anyway. The caller isn't told.
        if (!image->hasFailed && index->addBatch(batch, order)) image->hasFailed = true;
    }
}

void SRBurstingIndexSet::finishIndexes() {
    for (std::unique_ptr<ImageIndexes>& image : images_) {
        // Clearing the flag makes the indexes available to `bringIn`, and a second call passes
        // over them.
        if (!image || !std::exchange(image->isBuilding, false)) continue;
        const auto fails = [](const auto& index) { return static_cast<bool>(index->finish()); };
        // Each `finish` appends all values of its index before the next one starts, so the values
        // of an index lie together, as `checkOrder` expects.
        if (image->hasFailed || std::ranges::any_of(image->indexes, fails)) image.reset();
    }
}

void SRBurstingIndexSet::discardIndexes(RecordArea area) {
    // Also ends a build under way: later calls of `addBatch` for this area do nothing.
    images_[static_cast<std::size_t>(area)].reset();
}

// --- Searching

SRBurstingIndexSet::ImageIndexes* SRBurstingIndexSet::bringIn(std::size_t area) {
    std::unique_ptr<ImageIndexes>& image = images_[area];
    // Returns null for an area that is still being built, because its values aren't in the rows
    // yet.
    if (!image || image->isBuilding) return nullptr;
    const TextOrder texts = streams_.context().getStringCompare();
    // Repeated on each call, because a field may have been deleted or the text order changed since
    // the last one. The other indexes keep their offsets, because the rows stay as they are.
    std::erase_if(image->indexes, [&](const auto& index) { return !index->suits(texts); });
    bool isSound = !image->indexes.empty();
    // The flag is cleared at once, so the streams are expanded only once. If that fails, the whole
    // image is dropped below.
    if (isSound && std::exchange(image->isInFile, false)) {
        for (std::size_t stream = 0; stream < 2 && isSound; ++stream) {
            LongValuePart& row = image->row(stream);
            isSound = !image->stored[stream].expandWhole(
                [&](std::span<const BYTE> bytes) { return row.append(bytes); }, [&] { row.clear(); });
        }
        // Only loaded indexes need this check, and only now, because it reads the values that have
        // just been expanded.
        isSound = isSound &&
                  std::ranges::all_of(image->indexes, [](const auto& index) { return !index->checkOrder(); });
    }
    if (!isSound) image.reset();
    return image.get();
}

// May read from the file, through `bringIn`. The result stays valid only while its area's indexes
// are kept, so a later search can invalidate it by erasing unsuitable indexes.
const SRFieldBurstingIndex* SRBurstingIndexSet::findIndex(const RDFieldDefinition& field) {
    for (std::size_t area = 0; area < std::size(images_); ++area) {
        const ImageIndexes* image = bringIn(area);
        if (!image) continue;
        const auto found = std::ranges::find(image->indexes, &field, &SRFieldBurstingIndex::field);
        if (found != image->indexes.end()) return found->get();
    }
    return nullptr;
}

// --- In the file

ErrorNumber SRBurstingIndexSet::storeStreams(ImageIndexes& image, std::span<SavedStreamLocator, 2> locators) {
    CZBatchStreamCodec codec(nullptr, 0);
    for (std::size_t stream = 0; stream < locators.size(); ++stream) {
        const LongValuePart& row = image.row(stream);
        StoredStreamWriter writer(image.stored[stream], codec);
        const auto source = [&](DWORD offset, std::span<BYTE> buffer) { return row.read(offset, buffer); };
        if (ErrorNumber error = writer.compressWhole(row.size(), source)) return error;
        locators[stream] = writer.locator();
    }
    // Until the callback runs, `stored` still describes the earlier streams. The locators are
    // copied into the callback, because the array belongs to `store` and is gone by then.
    image.adoption.expect(*streams_.context().getDocument(),
                          [&image, entries = locators[0], values = locators[1]] {
                              image.stored[0].attachWritten(entries);
                              image.stored[1].attachWritten(values);
                          });
    return errors::none;
}

ErrorNumber SRBurstingIndexSet::store(TslvStream& stream) {
    // Brings the contents into memory first, because the streams are written from the rows. This
    // also leaves out indexes that no longer suit.
    ImageIndexes* const images[] = {bringIn(0), bringIn(1)};
    SavedStreamLocator locators[2][2];
    for (std::size_t area = 0; area < std::size(images); ++area) {
        // An area without indexes gets locators too, because `load` expects all four.
        for (std::size_t row = 0; row < 2; ++row)
            locators[area][row] = {.name = CString(indexStreamNames[area][row]),
                                   .version = indexStreamVersion};
        if (!images[area]) continue;
        // The streams must be written before the fields below, which include their locators.
        if (ErrorNumber error = storeStreams(*images[area], locators[area])) return error;
    }
    // The order is the counts, the four locators, the indexes of both areas and the end mark.
    // `load` must read them in the same order.
    return saveFields(stream, [&](RecordFields& record) {
        record.record(indexCountsRecord, [&](RecordFields& inner) {
            for (const ImageIndexes* image : images)
                inner.spare16(image ? static_cast<WORD>(image->indexes.size()) : 0);
        });
        for (const auto& pair : locators) {
            for (const SavedStreamLocator& locator : pair) {
                if (!record.error()) record.fail(locator.store(stream));
            }
        }
        for (const ImageIndexes* image : images) {
            if (!image) continue;
            for (const auto& index : image->indexes)
                index->fields(record, *streams_.context().report().getFieldManager());
        }
        record.mark(indexSetEnd);
    });
}

ErrorNumber SRBurstingIndexSet::load(TslvStream& stream, WORD stopTag) {
    RecordKind countsRecord = indexCountsRecord;
    // Without the counts record, there are no indexes to load and the set stays as it was.
    countsRecord.stopTag = stopTag;
    return loadFields(stream, [&](RecordFields& record) {
        WORD counts[2] = {};
        bool isThere = false;
        record.optionalRecord(countsRecord, isThere, [&](RecordFields& inner) {
            for (WORD& count : counts) inner.int16(count);
        });
        if (!isThere) return;
        for (std::size_t area = 0; area < std::size(images_); ++area) {
            // Made even if the area's count is zero, because its locators must still be read.
            images_[area] = std::make_unique<ImageIndexes>(streams_, area);
            images_[area]->isInFile = true;
            for (StoredStream& stored : images_[area]->stored) {
                SavedStreamLocator locator;
                if (!record.error()) record.fail(locator.load(stream));
                if (!record.error()) stored.attachLoaded(locator);
            }
        }
        for (std::size_t area = 0; area < std::size(images_); ++area) {
            ImageIndexes& image = *images_[area];
            // Stops at the first error, so that a damaged count doesn't lead to endless empty
            // indexes.
            while (image.indexes.size() < counts[area] && !record.error()) {
                image.indexes.push_back(std::make_unique<SRFieldBurstingIndex>(
                    image.rows, streams_.context().getStringCompare()));
                image.indexes.back()->fields(record, *streams_.context().report().getFieldManager());
            }
            const auto isNewer = [](const StoredStream& stored) {
                return stored.locator().version > indexStreamVersion;
            };
            // Dropped only now, because the area's index records had to be read to reach those of
            // the next area.
            if (image.indexes.empty() || std::ranges::any_of(image.stored, isNewer)) images_[area].reset();
        }
        record.mark(indexSetEnd);
    });
}

void SRBurstingIndexSet::discardSavedStreams() {
    for (std::size_t area = 0; area < std::size(images_); ++area) {
        // Expands the contents before the streams are discarded, since they may still be only in
        // the file.
        ImageIndexes* image = bringIn(area);
        if (!image) continue;
        // Keeps a pending callback from attaching streams after they have been discarded here.
        image->adoption.cancel();
        for (StoredStream& stored : image->stored) stored.discard();
    }
}

}  // namespace varnock
