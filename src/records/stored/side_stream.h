// A data source's part of a numbered stream. It contains the source's totals or its constants.
#pragma once

#include "foundation/files/file_base.h"
#include "saved/batches/stored_stream.h"

namespace varnock {

class DSReportContext;

// Refers to a source's totals or constants by the number of their stream and their position in it, because
// every save closes the stream. The report context must outlive this object.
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
    // Uses a part that the file already contains, instead of the previous one.
    void attach(const Place& place);
    // Ends this object's use of the stream. If no other object uses the stream, deletes it from the file,
    // unless the report is being closed or a save is writing another file.
    void discard();
    // Opens the stream at the beginning of the part. Returns invalidRecord if the stream is too short.
    ErrorNumber openForReading(CZFileBase*& file) const;

    // Replaces the part during a save, when the old one isn't needed any more. `write` appends the new part
    // to the stream, and sets `written` to its place. The new part is used once the save has succeeded.
    using Write = std::function<ErrorNumber(CZFileBase& file, Place& written)>;
    ErrorNumber replace(const Write& write, Place& written);

private:
    DSReportContext& context_;
    CString name_;
    Place place_;
    SaveAdoption adoption_;
};

}  // namespace varnock
