// Compresses (implodes) one file into another, or expands (explodes) it.
#pragma once

#include "foundation/buffers/progress_reporter.h"
#include "foundation/files/file_base.h"
#include "platform/base/counted_ptr.h"

namespace varnock {

class CZImploder : public CZObject {
public:
    explicit CZImploder(CZFileBase* source = nullptr, CZFileBase* destination = nullptr,
                        CZStatusSink* sink = nullptr, DWORD scale = 0)
        : source_(source), destination_(destination), sink_(sink), scale_(scale) {}

    // `implode` and `explode` read the source from its current position to its end, and write at the
    // destination's position. A new source or destination replaces the previous one. If they return false
    // without a current error, the data is damaged or the compression module is missing.
    bool implode(CZFileBase* newSource = nullptr, CZFileBase* newDestination = nullptr);
    // With `grow`, enlarges the destination ahead of the data.
    bool explode(CZFileBase* newSource = nullptr, CZFileBase* newDestination = nullptr, bool grow = false,
                 std::uint32_t initialReserve = 0);

private:
    bool prepare(CZFileBase* newSource, CZFileBase* newDestination);

    CZFileBase* source_;
    CZFileBase* destination_;
    CountedPtr<CZStatusSink> sink_;
    DWORD scale_;
};

}  // namespace varnock
