// Opening a report's compound file while others use it.
#pragma once

#include "platform/storage/storage.h"

namespace varnock {

// Tries up to ten times, 100 ms apart, while another program keeps the file to itself. A small file that is
// only read comes into memory and isn't kept open.
HRESULT openStorageWithRetry(TextView path, DWORD mode, IStorage** out);
// Only for reading, and only files of up to 1 MiB.
HRESULT openStorageInMemory(TextView path, DWORD mode, IStorage** out);
// For a save that replaces the file, which may be open in `own` (see `StgCreateDocfile`). Simultaneous saves
// take turns.
HRESULT createStorageWithRetry(TextView path, DWORD mode, IStorage* own, IStorage** out);
// Opens a copy that nobody else sees, and that goes with the storage.
HRESULT openTemporaryCopy(TextView path, IStorage** out);
// Whether the storage keeps other writers from the file; one that only reads it, or a copy, doesn't.
bool holdsForWriting(IStorage* storage, TextView path);

}  // namespace varnock
