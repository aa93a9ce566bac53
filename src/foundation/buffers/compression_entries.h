// The functions of the compression module, and the callbacks that they need. They use only plain C types, so
// that a module from any compiler fits.
#pragma once

extern "C" {

// Reads up to *size bytes into `buffer`, and returns their number; 0 at the end of the data.
typedef unsigned CompressionRead(char* buffer, unsigned* size, void* parameter);
// Writes *size bytes, and returns how many were written, which is less after a failure.
typedef unsigned CompressionWrite(char* buffer, unsigned* size, void* parameter);

// Both return a CompressionResult. `work` is a buffer of the caller for the module's state while it runs,
// aligned like allocated memory.
typedef unsigned ImplodeEntry(CompressionRead* read, CompressionWrite* write, char* work, void* parameter,
                              const unsigned* type, const unsigned* dictionarySize);
typedef unsigned ExplodeEntry(CompressionRead* read, CompressionWrite* write, char* work, void* parameter);
}

namespace varnock {

enum CompressionResult : unsigned {
    compressionDone = 0,
    badDictionarySize = 1,
    badCompressionType = 2,
    badCompressedData = 3,
    compressionAborted = 4,
    noCompressionModule = 0xFFFFFFFF,
};

// How the module stores bytes that don't repeat earlier ones: unchanged, or in a code that suits text.
inline constexpr unsigned binaryCompression = 0;
inline constexpr unsigned textCompression = 1;
// Dictionaries have 1024, 2048 or 4096 bytes.
inline constexpr unsigned maxDictionarySize = 4096;

inline constexpr unsigned implodeWorkSize = 36312;
inline constexpr unsigned explodeWorkSize = 12596;

}  // namespace varnock
