#include "foundation/files/file_base.h"

#include "foundation/errors/error_chain.h"

namespace varnock {

ErrorNumber CZFileBase::duplicate(std::unique_ptr<CZFileBase>& out, DWORD) {
    out.reset();
    return setError(errors::notImplemented);
}

CFile* CZFileBase::getMfcFile() {
    return nullptr;
}

}  // namespace varnock
