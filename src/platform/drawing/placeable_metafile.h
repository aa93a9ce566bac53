// Windows metafiles with the placeable header, which gives them a size.
#pragma once

#include <span>

#include "platform/drawing/metafile.h"

namespace varnock {

inline constexpr DWORD placeableMetafileKey = 0x9AC6CDD7;

// At the size that the header records; none when the bytes are no such picture.
MetafilePtr placeableMetafileToEnhanced(std::span<const BYTE> bytes);

}  // namespace varnock
