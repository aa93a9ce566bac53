// The locales of the user and of the system.
#pragma once

#include <string_view>

#include "platform/text/string.h"

namespace varnock {

inline constexpr LCID userDefaultLocale = 0x0400;
inline constexpr LCID systemDefaultLocale = 0x0800;

// Sets the locale by a language tag such as "de-DE". Returns false and changes nothing if the tag is unknown.
// An empty tag restores the default, the process's own locale.
bool setUserLocale(std::string_view tag);
bool setSystemLocale(std::string_view tag);

// Returns the real id of the user's locale instead of `userDefaultLocale`. Its low 16 bits are the language
// id.
LCID userLocaleId() noexcept;

}  // namespace varnock
