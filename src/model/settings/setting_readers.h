// Reads one group of the application's settings. The machine's values are the defaults for the user's own.
#pragma once

#include "foundation/settings/app_settings.h"

namespace varnock {

class SettingReader {
public:
    // `key` is the name of the group, and must outlive the reader.
    explicit constexpr SettingReader(TextView key) noexcept : key_(key) {}

    CString text(TextView name, const CString& usual = {}) const;
    LONG number(TextView name, LONG usual) const;
    WORD shortNumber(TextView name, WORD usual) const { return static_cast<WORD>(number(name, usual)); }
    // Reads a number stored as text: decimal, hexadecimal after "0x", or octal after "0".
    DWORD numberText(TextView name, DWORD usual) const;
    // Reads "Yes" or "No", which are case-sensitive. Any other text gives the default `usual`.
    bool yesNo(TextView name, bool usual) const;

private:
    TextView key_;
};

}  // namespace varnock
