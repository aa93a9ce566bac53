// The search for files along a list of folders, which is how the system finds its modules.
#pragma once

#include <vector>

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class CZFileFinder {
public:
    // Where the search goes beyond the folders that `init` is given.
    struct Places {
        // A text under the machine's settings that names further folders.
        TextView registryKey = {};
        TextView registryValue = {};
        // The folders where an administrator puts modules for everybody.
        bool systemFolders = false;
        bool environmentPath = false;
    };

    // The pattern may hold "*" and "?", and ignores case; "name.dll" stands for the file that holds such a
    // module here. Folders are separated by ";".
    ErrorNumber init(TextView pattern, TextView folders, const Places& places);
    // The search for a module: beside the library, in the product's common folder, in the system folders.
    ErrorNumber initForModules(TextView pattern);

    // Every match in every folder, folder by folder and by name within one; then noMoreFiles. Folders that
    // can't be read are passed over, unless too many files are open: then nobody knows what is there.
    ErrorNumber findNext(CString& path, bool withFolder = true);
    // `findNext` for loops: false at the end. Throws other errors.
    bool next(CString& path);

private:
    void addFolders(TextView list, char16_t separator = u';');
    ErrorNumber listFolder(const CString& folder);

    CString pattern_;
    // What is still to come, the next one last.
    std::vector<CString> folders_;
    std::vector<CString> names_;
    CString folder_;
};

}  // namespace varnock
