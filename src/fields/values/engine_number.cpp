#include "fields/values/engine_number.h"

#include <algorithm>
#include <string>

#include "foundation/text/number_text.h"

namespace varnock {

double parseEngineNumber(TextView text, bool& valid) {
    constexpr std::size_t places = 2;
    parseNumberWithDot(text, valid);
    if (!valid) return 0;
    const std::size_t point = std::min(text.find(u'.'), text.size());
    std::u16string moved(text.substr(0, point));
    const TextView decimals = text.substr(std::min(point + 1, text.size()));
    moved += decimals.substr(0, places);
    if (decimals.size() < places) moved.append(places - decimals.size(), u'0');
    if (decimals.size() > places) moved.append(1, u'.').append(decimals.substr(places));
    return parseNumberWithDot(moved, valid);
}

}  // namespace varnock
