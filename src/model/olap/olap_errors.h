// Errors in the use of a report's cubes.
#pragma once

#include "foundation/errors/error_chain.h"

namespace varnock::olapErrors {

inline constexpr ErrorNumber dimensionsMissing{29464};
inline constexpr ErrorNumber sliceRemoved{29478};
inline constexpr ErrorNumber cubeNotOpened{31776};
inline constexpr ErrorNumber viewUnreadable{31777};
// The error's detail names the missing member or dimension.
inline constexpr ErrorNumber notInCube{31779};
inline constexpr ErrorNumber logonRefused{31794};

}  // namespace varnock::olapErrors
