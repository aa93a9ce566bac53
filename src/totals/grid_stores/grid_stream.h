// A separate stream of a report file, with all computed grids of one kind: a header, the records of the
// grids, and their index. The report's other data contains the number of this stream.
#pragma once

#include <functional>

#include "saved/batches/stored_stream.h"
#include "totals/grid_stores/grid_record.h"

namespace varnock {

class GridStream {
public:
    GridStream(RDReportDocument& document, TextView name) : document_(document), name_(name) {}

    // `key` identifies the grid among those of the same object.
    using AddGrid = std::function<ErrorNumber(BYTE gridId, const CString& key, const SpillWriter& record)>;
    // Saves the grids that `writeGrids` adds. If the function is empty, writes no stream.
    ErrorNumber save(TslvStream& stream, const std::function<ErrorNumber(const AddGrid&)>& writeGrids);

    using TakeEntry = std::function<ErrorNumber(WORD gridId, const CString& key, DWORD offset)>;
    // Passes the entries of the saved index to `takeEntry`, but doesn't read the grids. Does nothing if no
    // grids were saved.
    ErrorNumber load(TslvStream& stream, const TakeEntry& takeEntry);
    // Returns a reader for the grid at an offset that `load` has passed to `takeEntry`.
    SpillReader readerAt(DWORD offset) const { return SpillReader(*loaded_, offset); }
    const GridRecordForm& loadedForm() const noexcept { return loadedForm_; }

    // Drops the loaded grids, and deletes the stream from the file.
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
