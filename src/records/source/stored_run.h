// What a report's file keeps of a data source's run: the source hands it out for a save, and takes it back
// when the file is read.
#pragma once

#include "records/source/record_run.h"
#include "records/stored/side_stream.h"

namespace varnock {

struct StoredRun : RecordRun {
    DWORD recordCount = 0;
    bool cameSorted = false;
    bool totallerUnicode = false;

    RecordSizes sizes;
    // With the special fields.
    WORD constantDatabaseValues = 0;
    DWORD formulaConstantsLength = 0;
    DSConstantRecordBuffer::Packed databaseConstants;
    DSConstantRecordBuffer::Packed formulaConstants;

    // In their streams beside the records.
    SideStream::Place constantsPlace;
    SideStream::Place totallerPlace;
    WORD totallerType = 0;
    // The oldest files have a stream for each source, and implode its totals.
    bool streamsAreWhole = true;
};

}  // namespace varnock
