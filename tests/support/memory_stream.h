// Record streams in memory.
#pragma once

#include <memory>

#include "foundation/files/memory_files.h"
#include "foundation/records/record_stream.h"

namespace varnock {

inline TslvStream memoryStream() {
    return TslvStream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
}

inline std::vector<BYTE> bytesOfStream(TslvStream& written) {
    std::unique_ptr<CZFileBase> file;
    written.detachFile(file).ignore();
    return static_cast<CZMemoryFile&>(*file).detach();
}

inline TslvStream streamOverBytes(const std::vector<BYTE>& bytes) {
    auto file = std::make_unique<CZMemoryFile>();
    file->attach(bytes, 0);
    return TslvStream(std::move(file), TslvStream::reportVersion);
}

// Returns a stream that reads what was written to the other one.
inline TslvStream readAgain(TslvStream& written) {
    return streamOverBytes(bytesOfStream(written));
}

}  // namespace varnock
