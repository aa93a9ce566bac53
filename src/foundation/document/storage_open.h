// Opening a report's compound file while others use it.
#pragma once

#include "platform/storage/storage.h"

namespace varnock {

// Tries up to ten times, 100 ms apart, while another program locks the file. If `mode` only reads, a small
// file is copied into memory and not kept open.
HRESULT openStorageWithRetry(TextView path, DWORD mode, IStorage** out);
// Opens a copy of the file in memory. Only for reading, and only for files of up to 1 MiB.
HRESULT openStorageInMemory(TextView path, DWORD mode, IStorage** out);
// Creates the storage for a save that replaces the file at `path`. `own` is the storage through which the
// caller may have that file open. Waits for other saves of the same file.
HRESULT createStorageWithRetry(TextView path, DWORD mode, IStorage* own, IStorage** out);
// Opens a copy that no other program can see, and that is deleted with the storage.
HRESULT openTemporaryCopy(TextView path, IStorage** out);
// Whether the storage has this file open for writing. False if it only reads the file, or a copy of it.
bool holdsForWriting(IStorage* storage, TextView path);

}  // namespace varnock
