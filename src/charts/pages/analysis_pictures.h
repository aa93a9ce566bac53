// Charts and maps as pictures by themselves, for exports that have no pages.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/memory/handle_table.h"

namespace varnock {

class RDAnalysisObject;
class RecordCursor;

// For the cursor's current record: a chart as an enhanced metafile of its size, a map as a memory block with
// a packed bitmap. None, and no error, for an object that has nothing to show.
ErrorNumber renderAnalysisPicture(RDAnalysisObject& object, RecordCursor& cursor,
                                  CountedPtr<HandleObject>& picture);

}  // namespace varnock
