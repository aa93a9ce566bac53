// An object of the oldest report files, as their archives hold it.
#pragma once

#include <functional>

#include "platform/objects/archive.h"

namespace varnock {

// Stands in an archive under the name of a stored class.
class Written : public CObject {
public:
    Written(const char* name, std::function<void(CArchive&)> write)
        : record_{name, 0, 0, []() -> CObject* { return nullptr; }, &CObject::runtimeClass},
          write_(std::move(write)) {}

    const CRuntimeClass& GetRuntimeClass() const noexcept override { return record_; }
    void Serialize(CArchive& archive) override { write_(archive); }

private:
    CRuntimeClass record_;
    std::function<void(CArchive&)> write_;
};

}  // namespace varnock
