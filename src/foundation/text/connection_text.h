// The forms in which report files store connection texts, which say how to reach a database or a cube.
#pragma once

#include <optional>

#include "platform/crypto/aes.h"
#include "platform/text/string.h"

namespace varnock {

// Scramble a connection text for a report file, and restore it. Scrambled texts aren't secret, so remove
// passwords first.
CString encryptConnectionText(TextView text);
CString decryptConnectionText(TextView text);

// The key with which some files of version 10 encrypt connection texts. It comes from the machine's settings.
struct ConnectionTextKey {
    CipherBlock key;
    CipherBlock initialVector;
};
// Reads the registry values "ConnectionTextKey" and "ConnectionTextVector". None unless both are set.
std::optional<ConnectionTextKey> configuredConnectionTextKey();
CString encryptConnectionText(TextView text, const ConnectionTextKey& key);
CString decryptConnectionText(TextView text, const ConnectionTextKey& key);

}  // namespace varnock
