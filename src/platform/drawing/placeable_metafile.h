// Windows metafiles with the placeable header, which gives them a size.
#pragma once

#include <span>

#include "platform/drawing/metafile.h"

namespace varnock {

inline constexpr DWORD placeableMetafileKey = 0x9AC6CDD7;

// Converts a metafile with the placeable header to the enhanced form, at the size in that header. Returns
// null for other bytes.
MetafilePtr placeableMetafileToEnhanced(std::span<const BYTE> bytes);

}  // namespace varnock
