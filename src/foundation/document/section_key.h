// The key of the compressed sections of report files.
#pragma once

#include <optional>

#include "platform/crypto/aes.h"

namespace varnock {

// The machine's registry value "SectionKey", 32 hexadecimal digits; none when it isn't set. Reports are read
// only with the key that they were written with.
std::optional<CipherBlock> configuredSectionKey();

}  // namespace varnock
