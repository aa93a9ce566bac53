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

    // Converts an older record to a new one in the buffer, with the same sequence number. Ignores `database`
    // or `formulas` if it is shorter than the old layout. The caller must copy memos and blobs.
    void convertRecord(std::span<const BYTE> database, std::span<const BYTE> formulas,
                       DSRecordValueBuffer& record) const;
    // `area` must be `constantDatabase` or `constantFormula`. Values that `image` doesn't contain become
    // null.
    void convertConstants(RecordArea area, std::span<const BYTE> image, const RecordLayout& layout,
                          DSConstantRecordBuffer& constants) const;

private:
    RecordLayoutPtr narrow_;
};

}  // namespace varnock
