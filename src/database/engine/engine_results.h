// How the query engine tells that a call failed, and why.
#pragma once

#include <span>

#include "platform/com/unknown.h"
#include "platform/text/string.h"

namespace varnock {

namespace engine_result {
inline constexpr HRESULT logonFailed = makeResult(0x80049000);
inline constexpr HRESULT databaseFailed = makeResult(0x80049001);
inline constexpr HRESULT columnGone = makeResult(0x80049003);
inline constexpr HRESULT sessionUnreadable = makeResult(0x80049005);
inline constexpr HRESULT tableGone = makeResult(0x80049100);
inline constexpr HRESULT cannotOpen = makeResult(0x80049204);
}  // namespace engine_result

struct QEErrorRecord {
    HRESULT result;
    CString description;
};

// An additional interface that the error object of a failed call may have.
class QEErrorRecords : public IUnknown {
public:
    static constexpr IID iid{0x210D3820, 0x32A9, 0x11D4, {0xAA, 0xA2, 0x00, 0x90, 0x27, 0x41, 0xF1, 0xFC}};

    // Returns the causes, beginning with the innermost.
    virtual std::span<const QEErrorRecord> records() = 0;
};

}  // namespace varnock
