#include "foundation/files/temp_file.h"

#include "foundation/files/named_files.h"

namespace varnock {

CZTempFile::~CZTempFile() {
    if (isOpen()) abort();
    if (deleteOnClose_ && !name().empty()) safeRemoveFile(name()).ignore();
}

ErrorNumber CZTempFile::createTemporary(TextView prefix) {
    return createTempFile({}, CFile::modeReadWrite | CFile::shareDenyNone, prefix);
}

}  // namespace varnock
