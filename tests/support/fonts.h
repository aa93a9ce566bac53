// The same fonts on every machine.
#pragma once

#include "platform/fonts/font_catalogue.h"

namespace varnock {

// Text is measured and drawn with Liberation and DejaVu alone from here on; for SetUpTestSuite.
inline void pinFonts() {
    static const bool done = [] {
        FontCatalogue::useFolders(
            {"/usr/share/fonts/truetype/liberation", "/usr/share/fonts/truetype/dejavu"});
        return true;
    }();
    static_cast<void>(done);
}

}  // namespace varnock
