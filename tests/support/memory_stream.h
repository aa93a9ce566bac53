// A record stream that lives in memory.
#pragma once

#include <memory>

#include "foundation/files/memory_files.h"
#include "foundation/records/record_stream.h"

namespace varnock {

inline TslvStream memoryStream() {
    return TslvStream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
}

}  // namespace varnock
