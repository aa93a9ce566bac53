// Converts the records of older files, whose texts have one byte per character, to the current layout.
#pragma once

#include "rows/layout/record_layout.h"

namespace varnock {

class DSConstantRecordBuffer;
class DSRecordValueBuffer;

// The layout of older records, with functions that convert them.
class ReportRecordLayout {
public:
    explicit ReportRecordLayout(RecordLayoutPtr narrowLayout) : narrow_(std::move(narrowLayout)) {}

    const RecordLayout& narrowLayout() const noexcept { return *narrow_; }

    // Begins a new record in the buffer, with the same sequence number, and stores the converted values in
    // it. Ignores an image that is shorter than in the old layout. The caller must copy memos and blobs.
    void convertRecord(std::span<const BYTE> database, std::span<const BYTE> formulas,
                       DSRecordValueBuffer& record) const;
    // `area` must be one of the two constant areas. Values outside the image become null.
    void convertConstants(RecordArea area, std::span<const BYTE> image, const RecordLayout& layout,
                          DSConstantRecordBuffer& constants) const;

private:
    RecordLayoutPtr narrow_;
};

}  // namespace varnock
