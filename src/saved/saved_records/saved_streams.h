// The streams of one set of saved records, and the directory with their places in a file.
#pragma once

#include "saved/batches/spill_streams.h"
#include "saved/batches/stored_stream.h"
#include "saved/saved_records/saved_records.h"

namespace varnock {

// The streams in the order of the directory.
enum SavedStream : std::size_t {
    databaseStream,  // the batches of records, then those of memo items (see `MemoValueStore`)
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

// The directory of the streams, which is record 45 in files. A save fills a new directory, but the records
// are read from the old streams until the document continues with the saved file.
struct SavedRecordsDirectory {
    // How the data of the stores is arranged in the streams.
    enum class Form {
        imploded,  // each store has a stream of its own, in one piece
        whole,     // each store has a part of a shared stream, in one piece
        batches,   // each batch is stored separately
        unknown    // written by a later program
    };

    // `format` is the format of the document's saved data.
    explicit SavedRecordsDirectory(WORD format);

    ErrorNumber save(TslvStream& stream) const;
    ErrorNumber load(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive);
    void fields(RecordFields& record);
    // Whether the memos are stored by batches. Otherwise, the values of all memos are in one piece.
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
    // The batches of memos. Their records say where each memo is among the long values of the batch.
    BatchStates memoBatches;

private:
    void streamFields(RecordFields& record);
    void batchFields(RecordFields& record);
};

}  // namespace varnock
