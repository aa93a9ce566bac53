// Opening a report's compound file while others use it.
#pragma once

#include "platform/storage/storage.h"

namespace varnock {

// Tries up to ten times, 100 ms apart, while another program keeps the file to itself. A small file that is
// only read comes into memory and isn't kept open.
HRESULT openStorageWithRetry(TextView path, DWORD mode, IStorage** out);
// Only for reading, and only files of up to 1 MiB.
HRESULT openStorageInMemory(TextView path, DWORD mode, IStorage** out);
// Opens a copy in the temporary folder, which the caller removes.
HRESULT openTemporaryCopy(TextView path, IStorage** out, CString& copyPath);
// Whether the storage keeps other writers from the file; one that only reads it, or a copy, doesn't.
bool holdsForWriting(IStorage* storage, TextView path);

}  // namespace varnock
