// The numbered streams that a file has for saved data, apart from the report itself. Loading deletes each
// stream after reading it, and the next save writes it again.
#pragma once

#include <functional>

#include "foundation/records/record_stream.h"

namespace varnock {

class CArchive;
class CZDoc;

struct RecordStreamName {
    TextView name;
    DWORD number = 0;
    WORD version = TslvStream::reportVersion;
    // The format of the document's saved data.
    WORD format = 0;
};

using RecordStreamUse = std::function<ErrorNumber(TslvStream&)>;

// Writes a compressed stream with a header. Deletes it after an error.
ErrorNumber writeRecordStream(CZDoc& document, const RecordStreamName& stream, const RecordStreamUse& write);
// Reads a stream, with or without a header, and deletes it. `found` is false, without an error, if the file
// doesn't have the stream.
ErrorNumber readRecordStream(CZDoc& document, const RecordStreamName& stream, const RecordStreamUse& read,
                             bool& found);
// Reads the archive that the oldest files have instead of the stream. Returns fileNotFound if there is none.
ErrorNumber readArchiveStream(CZDoc& document, TextView name, DWORD number,
                              const std::function<ErrorNumber(CArchive&)>& read);

}  // namespace varnock
