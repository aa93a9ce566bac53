// Connection texts of cubes, such as "Provider=MSOLAP;User=ann;PWD=...#Sales". Values may be in quotes and
// contain settings themselves. The cube's name comes last.
//
// Reports store the texts in the form of `encryptConnectionText`. Texts that can't be decrypted are stored
// and used unchanged.
#pragma once

#include <utility>
#include <vector>

#include "platform/text/string.h"

namespace varnock {

// Converts a text from a file of the given version to the current form.
CString upgradeOlapConnectionText(const CString& text, const CString& cube, WORD fileVersion);

// Whether both texts describe the same connection. Ignores passwords, the case of values and the order of all
// settings but the first.
bool sameOlapConnectionText(const CString& a, const CString& b);

// The parts of a connection text, without quotes.
struct OlapConnectionSettings {
    std::vector<std::pair<CString, CString>> values;
    CString cube;

    // Returns the value of the setting, or null. Ignores the case of the name.
    CString* find(TextView name);
};
// `cube` is used if the text doesn't name a cube.
OlapConnectionSettings splitOlapConnectionText(const CString& text, const CString& cube);
CString joinOlapConnectionText(const OlapConnectionSettings& settings);

// Returns the text without its password. `cube` helps to find the end of a password without quotes.
CString withoutOlapPassword(const CString& text, TextView cube);

}  // namespace varnock
