// The parts of a data source's run that a report's file stores. A save fills them in, and loading restores
// them.
#pragma once

#include "records/source/record_run.h"
#include "records/stored/side_stream.h"

namespace varnock {

struct StoredRun : RecordRun {
    DWORD recordCount = 0;
    bool cameSorted = false;
    bool totallerUnicode = false;

    RecordSizes sizes;
    // The number of values in `databaseConstants`, which are the same for all records.
    WORD constantDatabaseValues = 0;
    DWORD formulaConstantsLength = 0;
    DSConstantRecordBuffer::Packed databaseConstants;
    DSConstantRecordBuffer::Packed formulaConstants;

    // Where the constants and the totals are stored, in streams of their own.
    SideStream::Place constantsPlace;
    SideStream::Place totallerPlace;
    WORD totallerType = 0;
    // True for the oldest files: each source has its own streams, and the totals are compressed by the old
    // "implode" method.
    bool streamsAreWhole = true;
};

}  // namespace varnock
