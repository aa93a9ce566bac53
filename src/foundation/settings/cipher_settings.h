// Keys that the machine's administrator sets; the library has none of its own.
#pragma once

#include <optional>

#include "platform/crypto/aes.h"
#include "platform/text/string.h"

namespace varnock {

// The registry value of that name, 32 hexadecimal digits; none when it isn't set. What was written with a key
// is read only with the same one.
std::optional<CipherBlock> configuredCipherBlock(const CString& name);
// It is set, but to something else: whoever set it believes that files are enciphered.
bool isCipherSettingFaulty(const CString& name);

}  // namespace varnock
