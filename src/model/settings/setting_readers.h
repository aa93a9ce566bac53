// One group of the application's settings: the machine's values are the defaults of the user's own.
#pragma once

#include "foundation/settings/app_settings.h"

namespace varnock {

class SettingReader {
public:
    // The name of the group; it outlives the reader.
    explicit constexpr SettingReader(TextView key) noexcept : key_(key) {}

    CString text(TextView name, const CString& usual = {}) const;
    LONG number(TextView name, LONG usual) const;
    WORD shortNumber(TextView name, WORD usual) const { return static_cast<WORD>(number(name, usual)); }
    // Written as a text: decimal, hexadecimal behind "0x", or octal behind "0".
    DWORD numberText(TextView name, DWORD usual) const;
    // "Yes" or "No", in these letters; anything else leaves the usual answer.
    bool yesNo(TextView name, bool usual) const;

private:
    TextView key_;
};

}  // namespace varnock
