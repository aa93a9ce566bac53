// The file for a reader: opened a second time if the reader wants that and it is possible, otherwise as
// given.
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
