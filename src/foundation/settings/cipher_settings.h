// Keys that the machine's administrator sets. The library has no key of its own.
#pragma once

#include <optional>

#include "platform/crypto/aes.h"
#include "platform/text/string.h"

namespace varnock {

// Returns the key in the registry value of that name, which has 32 hexadecimal digits. None if it isn't set
// or isn't valid. Data can only be read with the key with which it was written.
std::optional<CipherBlock> configuredCipherBlock(const CString& name);
// Returns why a key that seems to be set can't be used. Empty if it can, or if none is set.
CString faultOfCipherSetting(const CString& name);

}  // namespace varnock
