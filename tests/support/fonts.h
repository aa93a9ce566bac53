// Makes tests use the same fonts on every machine.
#pragma once

#include "platform/fonts/font_catalogue.h"

namespace varnock {

// Limits this process to the Liberation and DejaVu fonts. Call this in SetUpTestSuite, before any text is
// measured.
inline void pinFonts() {
    static const bool done = [] {
        FontCatalogue::useFolders(
            {"/usr/share/fonts/truetype/liberation", "/usr/share/fonts/truetype/dejavu"});
        return true;
    }();
    static_cast<void>(done);
}

}  // namespace varnock
