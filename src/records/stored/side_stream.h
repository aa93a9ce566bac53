// A data source's part of a numbered stream beside its records: that of its totals, or of its constants.
#pragma once

#include "foundation/files/file_base.h"
#include "saved/batches/stored_stream.h"

namespace varnock {

class DSReportContext;

// Only number and place are kept: every save closes the stream. The context outlives it.
class SideStream {
public:
    struct Place {
        DWORD number = 0;  // 0 when nothing is stored
        DWORD offset = 0;
        DWORD length = 0;
    };

    SideStream(DSReportContext& context, TextView name) : context_(context), name_(name) {}
    ~SideStream() { discard(); }
    SideStream(const SideStream&) = delete;
    SideStream& operator=(const SideStream&) = delete;

    const Place& place() const noexcept { return place_; }
    bool isStored() const noexcept { return place_.number != 0; }
    // A part of the file that is being read.
    void attach(const Place& place);
    // The stream leaves the file with its last user, unless the report is being closed.
    void discard();
    // Stands at the part's beginning. invalidRecord when the stream is shorter than the part.
    ErrorNumber openForReading(CZFileBase*& file) const;

    // During a save, when the old part isn't needed any more. `write` appends to the stream and tells where;
    // the new part is taken over if the save is kept.
    using Write = std::function<ErrorNumber(CZFileBase& file, Place& written)>;
    ErrorNumber replace(const Write& write, Place& written);

private:
    DSReportContext& context_;
    CString name_;
    Place place_;
    SaveAdoption adoption_;
};

}  // namespace varnock
