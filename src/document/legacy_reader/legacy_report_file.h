// Loads reports of version 4 and earlier. They are a flat sequence of records, either in a plain file or in
// the stream "CONTENTS" of a compound file. The library doesn't write such files.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class DataDocument;
class IStorage;

// Create a new report in the document, which must have its own storage for the objects of other programs.
// After an error, the document has the part that was read.
ErrorNumber loadLegacyReportFile(DataDocument& document, TextView path, bool skipSavedData);
ErrorNumber loadLegacyReportStorage(DataDocument& document, IStorage& storage, bool skipSavedData);

}  // namespace varnock
