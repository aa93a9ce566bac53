// What the compression module offers, and what it expects of its callers. Nothing but plain C types, so that
// modules of any origin fit.
#pragma once

extern "C" {

// Brings up to *size bytes; answers how many, 0 at the end of the data.
typedef unsigned CompressionRead(char* buffer, unsigned* size, void* parameter);
// Takes *size bytes; answers how many, fewer when they can't be written.
typedef unsigned CompressionWrite(char* buffer, unsigned* size, void* parameter);

// Both answer a CompressionResult. The work area belongs to the caller and holds what the module needs while
// it runs; it is aligned as memory blocks are.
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

// Bytes stand as they are, or in a code that suits text.
inline constexpr unsigned binaryCompression = 0;
inline constexpr unsigned textCompression = 1;
// 1024, 2048 or 4096.
inline constexpr unsigned largestDictionary = 4096;

inline constexpr unsigned implodeWorkSize = 36312;
inline constexpr unsigned explodeWorkSize = 12596;

}  // namespace varnock
