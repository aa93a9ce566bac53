// Reports of version 4 and earlier: a flat sequence of records, in a file by itself or in the stream
// "CONTENTS" of a compound file. They are only read.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class DataDocument;
class IStorage;

// The document gets a new report, and must have a storage of its own for the objects of other programs. After
// a failure it keeps what was read until then.
ErrorNumber loadLegacyReportFile(DataDocument& document, TextView path, bool skipSavedData);
ErrorNumber loadLegacyReportStorage(DataDocument& document, IStorage& storage, bool skipSavedData);

}  // namespace varnock
