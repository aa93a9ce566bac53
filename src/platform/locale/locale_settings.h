// Which locales stand behind "the user's" and "the system's".
#pragma once

#include <string_view>

#include "platform/text/string.h"

namespace varnock {

inline constexpr LCID userDefaultLocale = 0x0400;
inline constexpr LCID systemDefaultLocale = 0x0800;

// Language tags such as "de-DE"; false, and no change, for an unknown one. An empty tag brings the process's
// own locale back, which both start with.
bool setUserLocale(std::string_view tag);
bool setSystemLocale(std::string_view tag);

// The locale id that the user's locale has itself; its low 16 bits are the language id.
LCID userLocaleId() noexcept;

}  // namespace varnock
