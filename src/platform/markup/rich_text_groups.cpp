#include "platform/markup/rich_text_groups.h"

#include <algorithm>
#include <cassert>

#include "platform/text/characters.h"

namespace varnock {

namespace {

bool isOneOf(TextView word, std::initializer_list<TextView> words) {
    return std::ranges::find(words, word) != words.end();
}

// Returns the position after the group that begins at `start`.
std::size_t endOfGroup(TextView text, std::size_t start) {
    constexpr TextView binary = u"\\bin";
    std::size_t depth = 0;
    for (std::size_t at = start; at < text.size(); ++at) {
        if (text[at] == u'{') {
            ++depth;
        } else if (text[at] == u'}') {
            if (--depth == 0) return at + 1;
        } else if (text[at] == u'\\' && text.substr(at).starts_with(binary)) {
            std::size_t length = 0;
            std::size_t digit = at + binary.size();
            for (; digit < text.size() && isAsciiDigit(text[digit]) && length < text.size(); ++digit)
                length = length * 10 + (text[digit] - u'0');
            at = digit + length;
        } else if (text[at] == u'\\') {
            ++at;
        }
    }
    return text.size();
}

}  // namespace

bool isUnseenGroup(TextView text) noexcept {
    assert(text.starts_with(u'{'));
    constexpr TextView lineEnds = u"\r\n";
    constexpr TextView mark = u"\\*";  // marks groups that a reader may skip if it doesn't know them
    const auto skip = [&](std::size_t count) {
        text.remove_prefix(count);
        text.remove_prefix(std::min(text.find_first_not_of(lineEnds), text.size()));
    };
    skip(1);
    const bool isMarked = text.starts_with(mark);
    if (isMarked) skip(mark.size());
    if (!text.starts_with(u'\\')) return isMarked;
    text.remove_prefix(1);
    const TextView word(text.begin(), std::ranges::find_if_not(text, isAsciiLetter));
    if (isMarked) return !isOneOf(word, {u"cs", u"do", u"fldrslt", u"footnote", u"shpinst"});
    return isOneOf(word, {u"annotation", u"atnid", u"fldinst", u"footer", u"footerf", u"footerl", u"footerr",
                          u"header", u"headerf", u"headerl", u"headerr", u"info", u"objdata", u"nonshppict",
                          u"pict", u"shprslt", u"tc", u"stylesheet", u"xe"});
}

void removeUnseenGroups(std::u16string& richText) {
    const TextView text = richText;
    std::u16string seen;
    std::size_t copied = 0;
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (text[at] == u'\\') {
            ++at;
        } else if (text[at] == u'{' && isUnseenGroup(text.substr(at))) {
            // Replaces the group by "{}", because digits after the group would otherwise continue a number
            // before it.
            seen.append(text, copied, at - copied).append(u"{}");
            copied = endOfGroup(text, at);
            at = copied - 1;
        }
    }
    seen.append(text, copied);
    richText = std::move(seen);
}

}  // namespace varnock
