// Small streams of compound files, read and written whole.
#pragma once

#include <span>
#include <vector>

#include "platform/storage/storage.h"

namespace varnock {

// Returns an empty vector if the stream doesn't exist or is damaged. Throws a COleException if the machine
// failed, for instance because memory ran out.
std::vector<BYTE> readElement(IStorage& storage, TextView name);
HRESULT writeElement(IStorage& storage, TextView name, std::span<const BYTE> bytes);

}  // namespace varnock
