/*
 * Reads the application's settings from two stores, the machine's registry and the user's profile,
 * and falls back to the caller's default. `buildAppRegistryKeyPath` makes the path for both from
 * the current application object, so without one the reads give defaults and the writes fail.
 * Settings of the whole product and of no particular application skip that path. Nothing is cached
 * here: the functions look the value up again at each call.
 */
#include "foundation/settings/app_settings.h"

#include <charconv>

#include "foundation/errors/error_chain.h"
#include "foundation/modules/application.h"
#include "platform/settings/atoms.h"
#include "platform/settings/profile.h"
#include "platform/settings/registry.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

// Returns none alike for a missing path, a missing value and a value of another type, so callers
// can't tell these cases apart.
template <class T>
std::optional<T> appValue(TextView subKey, TextView name) {
    CString key;
    const std::optional<registry::Value> value =
        buildAppRegistryKeyPath(subKey, key) ? registry::value(key, name) : std::nullopt;
    const T* wanted = value ? std::get_if<T>(&*value) : nullptr;
    return wanted ? std::optional<T>(*wanted) : std::nullopt;
}

}  // namespace

bool buildAppRegistryKeyPath(TextView subKey, CString& path) {
    // Cleared first, so that a failure doesn't leave an old path behind.
    path.clear();
    const CZWinApp* application = CZWinApp::current();
    if (!application || application->registryKey().empty() || application->profileName().empty())
        return false;
    path = u"SOFTWARE\\" + application->registryKey() + u"\\" + application->profileName() + u"\\" + subKey;
    return true;
}

CString readAppRegistryValue(TextView subKey, TextView name, const CString& defaultText) {
    if (const auto text = appValue<CString>(subKey, name)) return *text;
    const auto number = appValue<DWORD>(subKey, name);
    if (!number) return defaultText;
    // Treats all values as texts, whatever their type: the four bytes of a number are up to two characters.
    const char16_t units[]{static_cast<char16_t>(*number), static_cast<char16_t>(*number >> 16), 0};
    // The low half comes first: 0x00420041 gives "AB", and 0x41 gives "A", because the zero above
    // it ends the text.
    return CString(units);
}

DWORD readAppRegistryDword(TextView subKey, TextView name, DWORD defaultValue) {
    return appValue<DWORD>(subKey, name).value_or(defaultValue);
}

// Reads a user's setting, which has the same path as that of the machine.
CString getAppProfileString(TextView section, TextView entry, const CString& defaultText) {
    CString path;
    if (!buildAppRegistryKeyPath(section, path)) return defaultText;
    return profile::text(path, entry).value_or(defaultText);
}

// Accepts the text only if all of it is a number within the range of LONG. "-12" gives -12, but
// "12 ", "+12", an empty text or a number that is too large gives the default.
LONG getAppProfileInt(TextView section, TextView entry, LONG defaultValue) {
    const std::string text = toUtf8(getAppProfileString(section, entry, {}));
    const char* end = text.data() + text.size();
    LONG number = 0;
    const auto parsed = std::from_chars(text.data(), end, number);
    return parsed.ec == std::errc() && parsed.ptr == end ? number : defaultValue;
}

bool writeAppProfileString(TextView section, std::optional<TextView> entry, std::optional<TextView> text) {
    CString path;
    return buildAppRegistryKeyPath(section, path) && profile::write(path, entry, text);
}

CString getProfileStringLocked(TextView section, TextView key, TextView defaultText) {
    constexpr LONG longest = 259;
    // The limit applies to the default as well as to a stored text.
    CString text = profile::text(section, key).value_or(CString(defaultText));
    text.truncate(longest);
    return text;
}

ErrorNumber readProductRegistryString(TextView name, CString& text) {
    const std::optional<registry::Value> value = registry::value(registry::productKey, name);
    if (!value) return setError(errors::notSupported);
    if (const auto* found = std::get_if<CString>(&*value)) text = *found;
    return errors::none;
}

ErrorNumber readCommonFilesPath(CString& path) {
    return readProductRegistryString(u"CommonFiles", path);
}

LANGID getDesignerLanguageAtom() {
    // The order decides if several atoms exist: "QVWLCID7" is found before "QVWLCID9".
    for (const LANGID language : {7, 9, 10, 12, 16, 17, 22}) {
        if (findGlobalAtom(u"QVWLCID" + fromUtf8(std::to_string(language)))) return language;
    }
    return 0;
}

}  // namespace varnock
