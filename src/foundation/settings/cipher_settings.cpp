/*
 * Reads cipher keys from the product's registry key and explains why one can't be used. Both
 * functions rely on `parseKey`, so they agree on what a valid key is. `configuredCipherBlock`
 * gives the key or none, and `faultOfCipherSetting` gives a text for the user.
 */
#include "foundation/settings/cipher_settings.h"

#include "foundation/logs/diagnostics_log.h"
#include "platform/settings/registry.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

std::optional<CipherBlock> parseKey(TextView text) {
    CipherBlock key;
    if (text.size() != key.size() * 2) return {};
    // Two digits make one byte, the high one first: "1F" gives 1 * 16 + 15 = 31.
    for (std::size_t i = 0; i < key.size(); ++i) {
        const int high = hexDigitValue(text[i * 2]);
        const int low = hexDigitValue(text[i * 2 + 1]);
        if (high < 0 || low < 0) return {};
        key[i] = static_cast<BYTE>(high * 16 + low);
    }
    return key;
}

}  // namespace

std::optional<CipherBlock> configuredCipherBlock(const CString& name) {
    const std::optional<CString> text = registry::text(registry::productKey, name);
    if (!text) return {};
    const std::optional<CipherBlock> block = parseKey(*text);
    // Logs the length but not the text, so that a mistyped key doesn't get into the log.
    if (!block)
        DiagnosticsEvent(u"The setting " + name + u" is not a key", true).logInt(u"Length", text->length());
    return block;
}

CString faultOfCipherSetting(const CString& name) {
    if (!registry::isReadable())
        return u"The settings can't be read by this user, and \"" + name + u"\" may be among them.";
    const std::optional<registry::Value> value = registry::value(registry::productKey, name);
    const auto* text = value ? std::get_if<CString>(&*value) : nullptr;
    // An empty text counts as not set. A value that isn't a text leaves `text` null and so gets
    // the message below.
    if (!value || (text && (text->empty() || parseKey(*text)))) return {};
    return u"The setting \"" + name + u"\" is not a key: it must have 32 hexadecimal digits.";
}

}  // namespace varnock
