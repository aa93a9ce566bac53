// A file for what is handed on and then no longer needed. It goes with the object, and what
// createTemporary() has made with the process, too.
#pragma once

#include "foundation/files/disk_file.h"

namespace varnock {

class CZTempFile : public CZFile {
public:
    ~CZTempFile() override;

    // A new, empty file for reading and writing. Its name leads to it while it is open, for this process.
    ErrorNumber createTemporary();
};

}  // namespace varnock
