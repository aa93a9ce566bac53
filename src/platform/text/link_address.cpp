#include "platform/text/link_address.h"

#include <algorithm>

#include "platform/text/code_page.h"

namespace varnock {

bool isSafeLink(TextView address) {
    // Rejects a leading space and control characters, because browsers skip them when they look for the
    // scheme.
    if (address.empty() || address.front() == u' ' ||
        std::ranges::any_of(address, [](char16_t c) { return c < u' '; }))
        return false;
    const std::size_t colon = address.find_first_of(u":/?#");
    if (colon == TextView::npos || address[colon] != u':') return true;
    CString scheme = address.substr(0, colon);
    scheme.makeLower();
    return scheme == u"http" || scheme == u"https" || scheme == u"mailto";
}

bool hasHost(TextView address) {
    const std::size_t index = std::min(address.find_first_of(u"/?#"), address.size());
    return address.substr(index).starts_with(u"//") && (index == 0 || address[index - 1] == u':');
}

std::string plainAddress(TextView address) {
    constexpr std::string_view digits = "0123456789ABCDEF";
    std::string plain;
    for (const char c : toUtf8(address)) {
        const auto byte = static_cast<unsigned char>(c);
        if (byte > ' ' && byte < 0x7F &&
            std::string_view("\"<>\\^`{|}()").find(c) == std::string_view::npos) {
            plain += c;
        } else {
            plain += {'%', digits[byte >> 4], digits[byte & 0xF]};
        }
    }
    return plain;
}

}  // namespace varnock
