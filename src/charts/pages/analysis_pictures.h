// Creates single pictures of charts and maps, for exports without pages.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/memory/handle_table.h"

namespace varnock {

class RDAnalysisObject;
class RecordCursor;

// Creates the picture for the cursor's current record: for a chart an enhanced metafile of the object's size,
// for a map a memory block with a packed bitmap. If there is nothing to show, succeeds and sets `picture` to
// null.
ErrorNumber renderAnalysisPicture(RDAnalysisObject& object, RecordCursor& cursor,
                                  CountedPtr<HandleObject>& picture);

}  // namespace varnock
