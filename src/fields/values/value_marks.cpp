#include "fields/values/value_marks.h"

#include <algorithm>
#include <ranges>

#include "fields/formats/field_format.h"
#include "foundation/drawing/draw_context.h"

namespace varnock {

bool staysWhole(ValueType type, const RDFieldFormatInstance& format) {
    return isNumericType(type) ? !format.mayCutNumbers(type) : type == ValueType::date;
}

bool needsMarks(CZDrawContext& context, LONG width, LONG room) {
    return width - room > context.getTextExtent(u"#").cx / 5;
}

CString valueMarks(CZDrawContext& context, LONG room) {
    const LONG width = std::max<LONG>(context.getTextExtent(u"#").cx, 1);
    return CString(static_cast<std::size_t>(std::max<LONG>(room / width, 1)), u'#');
}

CString marksFor(CZDrawContext& context, const CString& text, ValueType type, SIZE room) {
    const SIZE line = context.getTextExtent(text);
    LONG width = line.cx;
    if (!isNumericType(type) && room.cy >= 2 * line.cy) {
        width = 0;
        for (const auto word : std::views::split(text.view(), u' '))
            width = std::max(width, context.getTextExtent(TextView(word.begin(), word.end())).cx);
    }
    return width > room.cx ? valueMarks(context, room.cx) : CString();
}

}  // namespace varnock
