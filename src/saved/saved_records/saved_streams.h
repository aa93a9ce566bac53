// The streams of one set of saved records, and the directory by which a file finds them again.
#pragma once

#include "saved/batches/spill_streams.h"
#include "saved/batches/stored_stream.h"
#include "saved/saved_records/saved_records.h"

namespace varnock {

// The streams in the order of the directory.
enum SavedStream : std::size_t {
    databaseStream,  // the database batches, then those of the memo items
    memoStream,
    formulaStream,
    indexStream,
    databaseLongStream,
    formulaLongStream,
    savedStreamCount
};

class SavedRecordStreams {
public:
    explicit SavedRecordStreams(DSReportContext& context);

    KindEntryTable spilled;
    std::array<StoredStream, savedStreamCount> stored;
    SaveAdoption adoption;
};

// Record 45, as a value: a save makes a new one, and nothing else changes until the save is kept.
struct SavedRecordsDirectory {
    // How streams are laid out.
    enum class Form {
        imploded,  // a stream for each store, in one piece
        whole,     // a part of a stream for each store, in one piece
        batches,   // each batch by itself
        unknown    // of a later program
    };

    // `format` is that of the document's saved data.
    explicit SavedRecordsDirectory(WORD format);

    ErrorNumber save(TslvStream& stream) const;
    ErrorNumber load(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive);
    void fields(RecordFields& record);
    // Otherwise the values of all memos are in one piece.
    bool hasMemosInBatches() const noexcept;

    Form form;
    DWORD databaseSize = 0;
    DWORD formulaSize = 0;
    WORD memoCount = 0;
    DWORD recordCount = 0;
    StoreMode mode = StoreMode::sortedInBatches;
    WORD reservedWords[2] = {};
    bool keepsMemos = true;
    bool finished = false;
    bool unevenBatches = false;
    bool hasIndex = false;
    DWORD memoPositionOffset = 0;
    DWORD memoPositionLimit = 0;
    std::array<SavedStreamLocator, savedStreamCount> locators;
    BatchStates databaseBatches;
    BatchStates formulaBatches;
    BatchStates indexBatches;
    // With the values of each batch as its long values.
    BatchStates memoBatches;

private:
    void streamFields(RecordFields& record);
    void batchFields(RecordFields& record);
};

}  // namespace varnock
