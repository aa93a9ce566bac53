// The parts of file paths, and whether two paths mean one file. "/" and "\" both part folders; "/" is what is
// put between parts here.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Which parts splitPath found.
namespace path_part {
inline constexpr WORD wildcards = 0x01;  // "*" or "?" in the name or extension
inline constexpr WORD extension = 0x02;
inline constexpr WORD name = 0x04;
inline constexpr WORD folder = 0x08;
inline constexpr WORD drive = 0x10;
}  // namespace path_part

struct PathParts {
    WORD found = 0;
    TextView drive;      // "C:"
    TextView folder;     // with the separator at its end
    TextView name;       // up to the last "."
    TextView extension;  // with its "."
};
// The parts point into the path.
PathParts splitPath(TextView path) noexcept;
// The part of the path before the file's name, with the separator at its end.
TextView folderOfPath(TextView path) noexcept;
WORD splitPathToStrings(TextView path, CString& drive, CString& folder, CString& name, CString& extension);

void appendPathComponent(CString& path, TextView name);
// Missing parts are left out; the extension may have its "." or not.
CString makePath(TextView folder, TextView name, TextView extension = {});
// The whole path of a relative name in a folder; false when there is no such folder.
bool getFullPathIn(TextView folder, TextView name, CString& path);

// The whole path without steps such as "..", in one form for each file. Case is kept, since it tells files
// apart.
CString normalizeFileName(TextView path);

// True when both paths lead to one name, where a file may stand or not. Two hard links are two names.
bool compareFileNames(TextView a, TextView b);

}  // namespace varnock
