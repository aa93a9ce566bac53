// Data that older report files, queries and dictionaries keep as imploded chunks, one after another.
#pragma once

#include <span>

#include "foundation/files/file_base.h"
#include "foundation/objects/status_sink.h"
#include "foundation/records/chunk_file.h"

namespace varnock {

// True when the next chunk has the tag and fits.
bool readImplodedChunk(CZChunkFile& file, WORD tag, std::span<BYTE> buffer, WORD& length);

// All chunks of the tag from here on; an empty chunk ends them. False when there is none, or what is there is
// damaged: what came before stays written. The sink is told how many bytes were read since the last reset.
bool decompressImplodedData(CZChunkFile& file, WORD tag, CZFileBase& output, CZStatusSink* sink = nullptr,
                            DWORD progressScale = 0, bool resetTotal = false);

// The next chunk alone. False when the output has no room for all of it.
bool decompressImplodedChunk(CZChunkFile& file, WORD tag, std::span<BYTE> output, WORD& length);

}  // namespace varnock
