#include "foundation/files/temp_file.h"

#include "foundation/files/named_files.h"

namespace varnock {

CZTempFile::~CZTempFile() {
    if (isOpen()) abort();
    const bool hasPlace = !name().empty() && !name().view().starts_with(unnamedFileStart);
    if (deleteOnClose_ && hasPlace) safeRemoveFile(name()).ignore();
}

ErrorNumber CZTempFile::createTemporary(TextView prefix) {
    return createTempFile({}, CFile::modeReadWrite | CFile::shareDenyNone, prefix);
}

}  // namespace varnock
