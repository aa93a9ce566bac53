// Small streams of compound files, read and written whole.
#pragma once

#include <span>
#include <vector>

#include "platform/storage/storage.h"

namespace varnock {

// Empty when there is no such stream or it is damaged. A failure of the machine is thrown as a COleException.
std::vector<BYTE> readElement(IStorage& storage, TextView name);
HRESULT writeElement(IStorage& storage, TextView name, std::span<const BYTE> bytes);

}  // namespace varnock
