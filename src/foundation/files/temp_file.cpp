#include "foundation/files/temp_file.h"

#include "foundation/files/named_files.h"

namespace varnock {

CZTempFile::~CZTempFile() {
    if (isOpen()) abort();
    if (!name().empty() && !name().view().starts_with(unnamedFileStart)) safeRemoveFile(name()).ignore();
}

ErrorNumber CZTempFile::createTemporary() {
    if (ErrorNumber error = createUnnamedFile()) return error;
    // Without /proc, an unnamed file can't be opened again, so this creates a named one in the temporary
    // folder.
    return fileExists(name()) ? errors::none
                              : createTempFile({}, CFile::modeReadWrite | CFile::shareDenyNone);
}

}  // namespace varnock
