// The numbered record streams that a report's saved data has beside its contents. Each is read once: loading
// removes it, and the next save writes it anew.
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
    // That of the document's saved data.
    WORD format = 0;
};

using RecordStreamUse = std::function<ErrorNumber(TslvStream&)>;

// Compressed, behind a header. After an error there is no stream.
ErrorNumber writeRecordStream(CZDoc& document, const RecordStreamName& stream, const RecordStreamUse& write);
// Older streams have no header. `found` is false, without an error, when the file doesn't have the stream.
ErrorNumber readRecordStream(CZDoc& document, const RecordStreamName& stream, const RecordStreamUse& read,
                             bool& found);
// The oldest files have an archive in its place. fileNotFound when they don't have it.
ErrorNumber readArchiveStream(CZDoc& document, TextView name, DWORD number,
                              const std::function<ErrorNumber(CArchive&)>& read);

}  // namespace varnock
