// How the texts that say how to reach a database or cube stand in report files.
#pragma once

#include <optional>

#include "platform/crypto/aes.h"
#include "platform/text/string.h"

namespace varnock {

// Today's form, which is scrambled only: take passwords out before.
CString encryptConnectionText(TextView text);
CString decryptConnectionText(TextView text);

// The form of some files of version 10, under the key that the machine is set to.
struct ConnectionTextKey {
    CipherBlock key;
    CipherBlock initialVector;
};
// The registry values "ConnectionTextKey" and "ConnectionTextVector"; none unless both are set.
std::optional<ConnectionTextKey> configuredConnectionTextKey();
CString encryptConnectionText(TextView text, const ConnectionTextKey& key);
CString decryptConnectionText(TextView text, const ConnectionTextKey& key);

}  // namespace varnock
