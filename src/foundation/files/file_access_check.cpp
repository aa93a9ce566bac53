#include "foundation/files/file_access_check.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "foundation/errors/error_chain.h"
#include "foundation/files/named_files.h"
#include "platform/files/native_path.h"
#include "platform/files/share_locks.h"

namespace varnock {

ErrorNumber CZFileAccessCheck::checkInputFile(TextView path) {
    rights_ = FileRights::of(nativePath(path));
    if (rights_) return errors::none;
    return setError(fileExists(path) ? errors::accessDenied : errors::fileNotFound);
}

ErrorNumber CZFileAccessCheck::checkOutputFile(TextView path) {
    if (!rights_) return errors::none;
    const int file = openLeased(nativePath(path), O_RDONLY | O_NONBLOCK);
    if (file < 0) return setError(errno == ENOENT ? errors::fileNotFound : errors::accessDenied);
    const int failure = rights_->giveTo(file);
    ::close(file);
    return failure ? setError(errors::accessDenied) : errors::none;
}

}  // namespace varnock
