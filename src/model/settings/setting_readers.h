// Reads one group of the application's settings. The machine's values are the defaults for the user's own.
#pragma once

#include "foundation/settings/app_settings.h"

namespace varnock {

class SettingReader {
public:
    // `key` is the name of the group, and must outlive the reader.
    explicit constexpr SettingReader(TextView key) noexcept : key_(key) {}

    CString text(TextView name, const CString& defaultValue = {}) const;
    LONG number(TextView name, LONG defaultValue) const;
    WORD shortNumber(TextView name, WORD defaultValue) const {
        return static_cast<WORD>(number(name, defaultValue));
    }
    // Reads a number stored as text: decimal, hexadecimal after "0x", or octal after "0".
    DWORD numberText(TextView name, DWORD defaultValue) const;
    // Reads "Yes" or "No", which are case-sensitive. Any other text gives `defaultValue`.
    bool yesNo(TextView name, bool defaultValue) const;

private:
    TextView key_;
};

}  // namespace varnock
