// The module that implodes and explodes: older report files hold such data.
#pragma once

#include "foundation/buffers/compression_entries.h"

namespace varnock {

// True when the module is loaded, which the first call does. One that was found but can't be loaded is not
// tried again.
bool loadCompressionLibrary();
// At shut-down.
void unloadCompressionLibrary();

// Both need the module to be loaded, else they answer noCompressionModule.
unsigned callImplode(CompressionRead* read, CompressionWrite* write, char* work, void* parameter,
                     const unsigned* type, const unsigned* dictionarySize);
unsigned callExplode(CompressionRead* read, CompressionWrite* write, char* work, void* parameter);

}  // namespace varnock
