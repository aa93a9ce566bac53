// The stream of a report file that holds the computed grids of one kind: a header, the records of the grids,
// and their index. A record in the document's own stream tells where it is.
#pragma once

#include <functional>

#include "saved/batches/stored_stream.h"
#include "totals/grid_stores/grid_record.h"

namespace varnock {

class GridStream {
public:
    GridStream(RDReportDocument& document, TextView name) : document_(document), name_(name) {}

    // `key` tells the grids of one object apart.
    using AddGrid = std::function<ErrorNumber(BYTE gridId, const CString& key, const SpillWriter& record)>;
    // Without the function there are no grids, and no stream.
    ErrorNumber save(TslvStream& stream, const std::function<ErrorNumber(const AddGrid&)>& writeGrids);

    using TakeEntry = std::function<ErrorNumber(WORD gridId, const CString& key, DWORD offset)>;
    // Reads the index alone. Without the record there is nothing to load.
    ErrorNumber load(TslvStream& stream, const TakeEntry& takeEntry);
    // `offset`: one that `load` has handed to `takeEntry`.
    SpillReader readerAt(DWORD offset) const { return SpillReader(*loaded_, offset); }
    const GridRecordForm& loadedForm() const noexcept { return loadedForm_; }

    // What was loaded, and the stream in the file.
    void discard();

private:
    void discardStream();
    ErrorNumber writeStore(SpillFile& store,
                           const std::function<ErrorNumber(const AddGrid&)>& writeGrids) const;
    ErrorNumber writeGridStream(SpillFile& store, DWORD& number, DWORD& length);
    ErrorNumber loadGridStream(WORD formatVersion, const TakeEntry& takeEntry);
    ErrorNumber readIndex(bool hasUnicodeTexts, const TakeEntry& takeEntry);

    RDReportDocument& document_;
    TextView name_;
    std::unique_ptr<SpillFile> loaded_;
    GridRecordForm loadedForm_;
    DWORD streamNumber_ = 0;
    SaveAdoption adoption_;
};

}  // namespace varnock
