// Splits, joins and compares file paths. Both "/" and "\" separate folders; joined parts get "/".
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
// Returns parts that point into the path.
PathParts splitPath(TextView path) noexcept;
// Returns the path up to the file's name, with the separator at the end.
TextView folderOfPath(TextView path) noexcept;
WORD splitPathToStrings(TextView path, CString& drive, CString& folder, CString& name, CString& extension);

void appendPathComponent(CString& path, TextView name);
// Leaves out empty parts. The extension may begin with "." or not.
CString makePath(TextView folder, TextView name, TextView extension = {});
// Gets the absolute path of a relative name in a folder. False if there is no such folder or the name is
// empty.
bool getFullPathIn(TextView folder, TextView name, CString& path);

// Returns the absolute path without steps such as "..", so that paths can be compared. Keeps the case,
// because file names may differ only in it.
CString normalizeFileName(TextView path);

// Whether both paths lead to the same file name, even if there is no such file. Two hard links are two names.
bool compareFileNames(TextView a, TextView b);

}  // namespace varnock
