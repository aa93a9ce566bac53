// Keys that the machine's administrator sets; the library has none of its own.
#pragma once

#include <optional>

#include "platform/crypto/aes.h"
#include "platform/text/string.h"

namespace varnock {

// The registry value of that name, 32 hexadecimal digits; none when it isn't set. What was written with a key
// is read only with the same one.
std::optional<CipherBlock> configuredCipherBlock(const CString& name);
// Why there is no key although somebody may believe that files are enciphered; empty when all is well.
CString faultOfCipherSetting(const CString& name);

}  // namespace varnock
