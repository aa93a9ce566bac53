/*
 * Converts connection texts to and from their stored forms, of which there are two. The overloads
 * without a key only scramble; those with a `ConnectionTextKey` use AES through `ciphered`.
 */
#include "foundation/text/connection_text.h"

#include <string>

#include "foundation/settings/cipher_settings.h"
#include "foundation/text/scrambler.h"

namespace varnock {

namespace {

using Direction = void (CfbStream::*)(void*, std::size_t);

// Works in place on a copy of the UTF-16 units. CFB needs no padding, so five units stay five. The
// result can contain any unit, even zero, so its length must be kept with it.
CString ciphered(TextView text, const ConnectionTextKey& key, Direction direction) {
    const AesCipher cipher(key.key);
    CfbStream stream(cipher, key.initialVector);
    std::u16string units(text);
    (stream.*direction)(units.data(), units.size() * sizeof(char16_t));
    return CString(units);
}

}  // namespace

CString encryptConnectionText(TextView text) {
    return scrambleText(text);
}

CString decryptConnectionText(TextView text) {
    return unscrambleTextWide(text);
}

std::optional<ConnectionTextKey> configuredConnectionTextKey() {
    const std::optional<CipherBlock> key = configuredCipherBlock(u"ConnectionTextKey");
    const std::optional<CipherBlock> vector = configuredCipherBlock(u"ConnectionTextVector");
    // A malformed value counts as missing, since it gives none too.
    if (!key || !vector) return {};
    return ConnectionTextKey{*key, *vector};
}

CString encryptConnectionText(TextView text, const ConnectionTextKey& key) {
    return ciphered(text, key, &CfbStream::encrypt);
}

CString decryptConnectionText(TextView text, const ConnectionTextKey& key) {
    return ciphered(text, key, &CfbStream::decrypt);
}

}  // namespace varnock
