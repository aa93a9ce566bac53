// What new report objects look like, as the application's settings say.
#pragma once

#include "foundation/drawing/font_cache.h"

namespace varnock {

// Of the objects that show fields (0), or one of the other kinds that have a font of their own; none for others.
LogicalFont* getDefaultObjectFont(FontManager& fonts, LONG objectKind);

}  // namespace varnock
