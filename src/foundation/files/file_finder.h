// The search for files in a list of folders, by which the system finds its modules.
#pragma once

#include <vector>

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class CZFileFinder {
public:
    // Further places to search, after the folders that `init` gets.
    struct Places {
        // The registry value, among the machine's settings, that lists further folders.
        TextView registryKey = {};
        TextView registryValue = {};
        // The folders in which an administrator installs modules for all users.
        bool systemFolders = false;
        bool environmentPath = false;
    };

    // Starts a search. The pattern may contain "*" and "?", and ignores case; "name.dll" finds the file of
    // that module on this system. Folders are separated by ";".
    ErrorNumber init(TextView pattern, TextView folders, const Places& places);
    // Starts a search for modules in the library's folder, the product's common folder and the system
    // folders.
    ErrorNumber initForModules(TextView pattern);

    // Gets the next match, folder by folder and sorted by name within a folder. Returns noMoreFiles after the
    // last. Skips folders that can't be read, but fails if the machine is the cause, for instance with too
    // many open files: the folder may then contain a match.
    ErrorNumber findNext(CString& path, bool withFolder = true);
    // `findNext` for loops: false at the end. Throws other errors.
    bool next(CString& path);

private:
    void addFolders(TextView list, char16_t separator = u';');
    ErrorNumber listFolder(const CString& folder);

    CString pattern_;
    // The folders and names that are still to come, the next one last.
    std::vector<CString> folders_;
    std::vector<CString> names_;
    CString folder_;
};

}  // namespace varnock
