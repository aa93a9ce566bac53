// The file that a reader uses: with `wantOwnCopy`, the given file opened a second time. If that fails, or
// without `wantOwnCopy`, the given file itself.
#pragma once

#include "foundation/errors/error_chain.h"
#include "foundation/files/file_base.h"

namespace varnock {

class CZObjectOwnerPtr {
public:
    CZObjectOwnerPtr(CZFileBase& file, bool wantOwnCopy) : file_(&file) {
        if (!wantOwnCopy) return;
        const CZErrorInfoPtr before = getCurrentError();
        if (!file.duplicate(copy_, 0)) {
            file_ = copy_.get();
        } else {
            setCurrentError(before).ignore();
        }
    }

    CZFileBase& operator*() const noexcept { return *file_; }
    CZFileBase* operator->() const noexcept { return file_; }

private:
    std::unique_ptr<CZFileBase> copy_;
    CZFileBase* file_;
};

}  // namespace varnock
