// A file for output that is handed on and then no longer needed.
#pragma once

#include "foundation/files/disk_file.h"

namespace varnock {

class CZTempFile : public CZFile {
public:
    // `deleteOnClose`: the file that was opened last goes with the object, also when it was closed before.
    explicit CZTempFile(bool deleteOnClose) : deleteOnClose_(deleteOnClose) {}
    ~CZTempFile() override;

    // A new, empty file in the temporary folder, open for reading and writing.
    ErrorNumber createTemporary(TextView prefix);

private:
    bool deleteOnClose_;
};

}  // namespace varnock
