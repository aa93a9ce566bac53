#include "platform/markup/unseen_markup.h"

#include <algorithm>

#include "platform/markup/rich_text_groups.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

// Whether the text is HTML. A plain text that only mentions tags begins with a word.
bool isMarkup(TextView text) {
    return trimmed(text.substr(0, 100)).starts_with(u'<');
}

void removePictures(std::u16string& text) {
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

// Removes styles, scripts and comments. Keeps an element without an end, so that it still hides all text
// after it.
void removeHiddenElements(std::u16string& text) {
    struct Hidden {
        TextView start;
        TextView end;
        std::size_t next;
    };
    std::u16string small(text);
    std::ranges::transform(small, small.begin(), toLowerChar);
    Hidden kinds[] = {{u"<style", u"</style", 0}, {u"<script", u"</script", 0}, {u"<!--", u"-->", 0}};
    for (Hidden& kind : kinds) kind.next = small.find(kind.start);
    std::u16string seen;
    std::size_t copied = 0;
    for (;;) {
        for (Hidden& kind : kinds) {
            if (kind.next < copied) kind.next = small.find(kind.start, copied);
        }
        Hidden& first = *std::ranges::min_element(kinds, {}, &Hidden::next);
        if (first.next == small.npos) break;
        std::size_t end = small.find(first.end, first.next);
        // Searches for the ">" separately, because an end tag may have blanks after its name.
        if (end != small.npos) end = small.find(u'>', end + first.end.size() - 1);
        if (end == small.npos) {
            first.next = small.npos;
            continue;
        }
        seen.append(text, copied, first.next - copied);
        copied = end + 1;
    }
    if (copied > 0) text = seen.append(text, copied);
}

}  // namespace

void removeUnseenMarkup(std::u16string& text) {
    if (isRichText(text)) return removeUnseenGroups(text);
    if (isMarkup(text)) removeHiddenElements(text);
    removePictures(text);
}

bool mayHaveUnseenMarkup(std::span<const BYTE> text, bool isUtf8) noexcept {
    const std::string_view bytes(reinterpret_cast<const char*>(text.data()), text.size());
    const auto written = [isUtf8](std::string_view narrow, TextView wide) {
        return isUtf8 ? narrow
                      : std::string_view(reinterpret_cast<const char*>(wide.data()), 2 * wide.size());
    };
    return bytes.starts_with(written("{\\rtf", u"{\\rtf")) || bytes.starts_with(written("<", u"<")) ||
           bytes.find(written(";base64,", u";base64,")) != bytes.npos;
}

}  // namespace varnock
