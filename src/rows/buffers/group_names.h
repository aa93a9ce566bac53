// The names under which groups are shown.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class DSRecordCursor;
class DSRecordValueBuffer;
class RDFieldFormat;
class RDGroupOptions;

// The results of a group's order formula, which tell in which group a record is. The n groups that the
// report's author has defined have the numbers -n-1 to -2, in their order.
namespace groupCode {
inline constexpr LONG topNOthers = -1;
inline constexpr LONG specifiedOthers = 0;
inline constexpr LONG discarded = 1;
inline constexpr LONG ownGroup = 2;
}  // namespace groupCode

// Converts the stored result of a group's order formula to a `groupCode`. A null becomes `ownGroup`: the
// record is grouped by its own value.
LONG groupCodeOf(const void* orderValue) noexcept;

// `value` is the value of the condition field, `nameText` the result of the group name formula. If `format`
// is null, values get the default format of their type.
ErrorNumber formatGroupNameText(LONG code, const void* value, TextView nameText,
                                const RDGroupOptions& options, CString& text,
                                const RDFieldFormat* format = nullptr);
// Gets the name of the record's group.
ErrorNumber getGroupNameText(DSRecordValueBuffer& record, const RDGroupOptions& options, CString& text,
                             DSRecordCursor* cursor = nullptr, const RDFieldFormat* format = nullptr);

}  // namespace varnock
