#include "platform/markup/embedded_pictures.h"

#include <algorithm>

#include "platform/markup/rich_text_groups.h"

namespace varnock {

void removePictures(std::u16string& text) {
    if (isRichText(text)) return removeUnseenGroups(text);
    constexpr TextView mark = u";base64,";
    std::u16string seen;
    std::size_t copied = 0;
    for (std::size_t at = text.find(mark); at != text.npos; at = text.find(mark, copied)) {
        const std::size_t start = at + mark.size();
        seen.append(text, copied, start - copied);
        copied = std::min(text.find_first_of(u"\"'<>)", start), text.size());
    }
    if (copied > 0) text = seen.append(text, copied);
}

bool mayHavePictures(std::span<const BYTE> text, bool isUtf8) noexcept {
    const std::string_view bytes(reinterpret_cast<const char*>(text.data()), text.size());
    const auto written = [isUtf8](std::string_view narrow, TextView wide) {
        return isUtf8 ? narrow
                      : std::string_view(reinterpret_cast<const char*>(wide.data()), 2 * wide.size());
    };
    return bytes.starts_with(written("{\\rtf", u"{\\rtf")) ||
           bytes.find(written(";base64,", u";base64,")) != bytes.npos;
}

}  // namespace varnock
