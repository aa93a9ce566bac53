// The indexes that saved records have for the report's bursting fields. They only make selections faster:
// when anything goes wrong with those of an image they are discarded, and the records are evaluated one by
// one.
#pragma once

#include <memory>

#include "rows/layout/record_layout.h"
#include "saved/batches/spill_streams.h"

namespace varnock {

class FilledBatches;
class SRFieldBurstingIndex;
class TslvStream;
struct SavedStreamLocator;

// For the report's thread; `SRSavedRecords` keeps `addBatch` on the batch thread apart.
class SRBurstingIndexSet {
public:
    explicit SRBurstingIndexSet(KindEntryTable& streams);
    ~SRBurstingIndexSet();

    // --- Building. Before an image's first batch: for the bursting fields that it holds.
    void createIndexes(RecordArea area, const RecordLayout& layout);
    // Before a batch goes to another thread.
    ErrorNumber openWorkStreams();
    // Entry i of the order is the record that comes to stand at i; without one they stay where they are.
    void addBatch(RecordArea area, FilledBatches& batch, std::span<const WORD> order);
    void finishIndexes();
    void discardIndexes(RecordArea area);

    // A finished one, or none. Valid until the set is next called.
    const SRFieldBurstingIndex* findIndex(const RDFieldDefinition& field);

    // --- In the report's file. Records that a file doesn't have before the stop tag are no error.
    ErrorNumber store(TslvStream& stream);
    ErrorNumber load(TslvStream& stream, WORD stopTag);
    // The indexes no longer need the file.
    void discardSavedStreams();

private:
    struct ImageIndexes;

    // The finished indexes of an image, read from the file if need be; or none.
    ImageIndexes* bringIn(std::size_t area);
    ErrorNumber storeStreams(ImageIndexes& image, std::span<SavedStreamLocator, 2> locators);

    KindEntryTable& streams_;
    // By area; none for an image without indexes.
    std::unique_ptr<ImageIndexes> images_[2];
};

}  // namespace varnock
