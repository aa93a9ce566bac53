// Texts that say how to reach a cube: "Provider=MSOLAP;User=ann;PWD=...#Sales". Values may stand in quotes,
// and hold settings themselves; the cube's name comes last.
//
// They are held as encryptConnectionText makes them. What can't be read, since it was written with another
// key or table, is held as it was written, and taken as it stands.
#pragma once

#include <utility>
#include <vector>

#include "platform/text/string.h"

namespace varnock {

// The text of a file that a program of the given version wrote, in today's form.
CString upgradeOlapConnectionText(const CString& text, const CString& cube, WORD fileVersion);

// Passwords don't count, nor the order of the settings and the letter case of their values.
bool sameOlapConnectionText(const CString& a, const CString& b);

// What a text says, without its quotes.
struct OlapConnectionSettings {
    std::vector<std::pair<CString, CString>> values;
    CString cube;

    // By its name, whatever the case; none when it isn't there.
    CString* find(TextView name);
};
// `cube` serves where the text names none.
OlapConnectionSettings splitOlapConnectionText(const CString& text, const CString& cube);
CString joinOlapConnectionText(const OlapConnectionSettings& settings);

// The same text, when it has no password.
CString withoutOlapPassword(const CString& text, TextView cube);

}  // namespace varnock
