// Reads data that older report files, queries and dictionaries store in compressed ("imploded") chunks, one
// after another.
#pragma once

#include <span>

#include "foundation/files/file_base.h"
#include "foundation/objects/status_sink.h"
#include "foundation/records/chunk_file.h"

namespace varnock {

// Reads the next chunk without decompressing it. False unless it has the tag and fits.
bool readImplodedChunk(CZChunkFile& file, WORD tag, std::span<BYTE> buffer, WORD& length);

// Decompresses the next chunks, up to an empty one or one without the tag. False if the first chunk doesn't
// have the tag, if a chunk is damaged (`output` then has the data before it), or if the compression module is
// missing. Reports the number of bytes read to the sink; without `resetTotal`, it includes those of earlier
// calls.
bool decompressImplodedData(CZChunkFile& file, WORD tag, CZFileBase& output, CZStatusSink* sink = nullptr,
                            DWORD progressScale = 0, bool resetTotal = false);

// Decompresses only the next chunk. Also false if `output` has no room for all of it.
bool decompressImplodedChunk(CZChunkFile& file, WORD tag, std::span<BYTE> output, WORD& length);

}  // namespace varnock
