// A temporary file, which is deleted with the object. A file from `createTemporary` is also deleted if the
// process crashes.
#pragma once

#include "foundation/files/disk_file.h"

namespace varnock {

class CZTempFile : public CZFile {
public:
    ~CZTempFile() override;

    // Creates an empty file for reading and writing. While it is open, this process can open it again by its
    // name.
    ErrorNumber createTemporary();
};

}  // namespace varnock
