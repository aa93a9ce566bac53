// Removing, renaming, copying and replacing files on disk.
#pragma once

#include <ctime>

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

bool fileExists(TextView path);

struct FileTimes {
    std::time_t created = 0;
    std::time_t accessed = 0;
    std::time_t written = 0;
};
// Where the file system doesn't keep one of the times, it is the time of the last change.
bool getFileTimes(TextView path, FileTimes& times);

ErrorNumber safeRemoveFile(TextView path);
// In one step, also when another file has the new name, whose place it then takes.
ErrorNumber safeRenameFile(TextView oldPath, TextView newPath);

// The copy takes the place and the permissions of what stands there.
bool copyFileOrStream(TextView from, TextView to);
// Piece by piece through file objects, for file systems that copy in no other way.
bool copyFileByStreams(TextView from, TextView to);

// These two leave a link where it is and work on the file that it names.
// Makes room under a name: the file goes on under a temporary one in the same folder, or a copy of it does
// where it can't be renamed. `replaceFile(temporaryName, path)` brings it back.
bool moveToTempName(TextView path, CString& temporaryName);
// The source takes the target's name. When it can't, the source stays.
bool replaceFile(TextView source, TextView target);

}  // namespace varnock
