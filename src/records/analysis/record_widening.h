// Moves the records of older files, whose texts have a byte for each character, into the present layout.
#pragma once

#include "rows/layout/record_layout.h"

namespace varnock {

class DSConstantRecordBuffer;
class DSRecordValueBuffer;

// Knows where older records have their values.
class ReportRecordLayout {
public:
    explicit ReportRecordLayout(RecordLayoutPtr narrowLayout) : narrow_(std::move(narrowLayout)) {}

    const RecordLayout& narrowLayout() const noexcept { return *narrow_; }

    // Begins a new record in the buffer, with the same sequence number. An image that is shorter than the
    // narrow layout says counts as missing. Memos and blobs are left to the caller.
    void convertRecord(std::span<const BYTE> database, std::span<const BYTE> formulas,
                       DSRecordValueBuffer& record) const;
    // `area` is one of the two constant ones. Values outside the image are null.
    void convertConstants(RecordArea area, std::span<const BYTE> image, const RecordLayout& layout,
                          DSConstantRecordBuffer& constants) const;

private:
    RecordLayoutPtr narrow_;
};

}  // namespace varnock
