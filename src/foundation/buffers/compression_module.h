// The module that compresses (implodes) and expands (explodes) the data of older report files.
#pragma once

#include "foundation/buffers/compression_entries.h"

namespace varnock {

// Loads the module at the first call, and returns whether it is loaded. A module that was found but is
// unusable isn't tried again.
bool loadCompressionLibrary();
// Called at shutdown.
void unloadCompressionLibrary();

// Both return noCompressionModule if the module isn't loaded.
unsigned callImplode(CompressionRead* read, CompressionWrite* write, char* work, void* parameter,
                     const unsigned* type, const unsigned* dictionarySize);
unsigned callExplode(CompressionRead* read, CompressionWrite* write, char* work, void* parameter);

}  // namespace varnock
