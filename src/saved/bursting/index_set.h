// The indexes of saved records by the report's bursting fields (`RDBurstingField`). They only make selections
// faster: after an error, indexes are discarded, and the selection is evaluated for each record.
#pragma once

#include <memory>

#include "rows/layout/record_layout.h"
#include "saved/batches/spill_streams.h"

namespace varnock {

class FilledBatches;
class SRFieldBurstingIndex;
class TslvStream;
struct SavedStreamLocator;

// Belongs to the report's thread. Only `addBatch` runs on the batch thread, and `SRSavedRecords` prevents
// conflicts.
class SRBurstingIndexSet {
public:
    explicit SRBurstingIndexSet(KindEntryTable& streams);
    ~SRBurstingIndexSet();

    // --- Building.
    // Creates indexes for the bursting fields whose values are stored in `area`. Must be called before the
    // first batch is added.
    void createIndexes(RecordArea area, const RecordLayout& layout);
    // Opens the spill streams that the batch thread needs. Must be called before a batch is passed to that
    // thread.
    ErrorNumber openWorkStreams();
    // Adds a batch. Entry i of `order` is the index of the record that moves to position i; if it is empty,
    // no record moves.
    void addBatch(RecordArea area, FilledBatches& batch, std::span<const WORD> order);
    void finishIndexes();
    void discardIndexes(RecordArea area);

    // Returns the finished index of the field, or null. Valid until the next call of any function here.
    const SRFieldBurstingIndex* findIndex(const RDFieldDefinition& field);

    // --- In the report's file.
    ErrorNumber store(TslvStream& stream);
    // Loads the indexes, if there are any before the record `stopTag`.
    ErrorNumber load(TslvStream& stream, WORD stopTag);
    // Loads the indexes from the report's file, if necessary, and releases their streams there.
    void discardSavedStreams();

private:
    struct ImageIndexes;

    // Returns the finished indexes on the fields of a `RecordArea`, or null if there are none. Reads them
    // from the file on first use.
    ImageIndexes* bringIn(std::size_t area);
    ErrorNumber storeStreams(ImageIndexes& image, std::span<SavedStreamLocator, 2> locators);

    KindEntryTable& streams_;
    // Indexed by `RecordArea`. Null for an area without indexes.
    std::unique_ptr<ImageIndexes> images_[2];
};

}  // namespace varnock
