// The names under which groups are shown.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class DSRecordCursor;
class DSRecordValueBuffer;
class RDFieldFormat;
class RDGroupOptions;

// What the formula of a specified order answers for a record. With n specified groups, these have the codes
// -n-1 to -2, in their order.
namespace groupCode {
inline constexpr LONG topNOthers = -1;
inline constexpr LONG specifiedOthers = 0;
inline constexpr LONG discarded = 1;
inline constexpr LONG ownGroup = 2;
}  // namespace groupCode

// Of the order formula's raw value; `ownGroup` without one.
LONG groupCodeOf(const void* orderValue) noexcept;

// `value` is that of the condition field, `nameText` that of the formula that names the groups. Without a
// format, values get the default one of their type.
ErrorNumber formatGroupNameText(LONG code, const void* value, TextView nameText,
                                const RDGroupOptions& options, CString& text,
                                const RDFieldFormat* format = nullptr);
// The name of the group that holds the record.
ErrorNumber getGroupNameText(DSRecordValueBuffer& record, const RDGroupOptions& options, CString& text,
                             DSRecordCursor* cursor = nullptr, const RDFieldFormat* format = nullptr);

}  // namespace varnock
