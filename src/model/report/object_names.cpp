#include "model/report/object_names.h"

#include <algorithm>

#include "foundation/text/number_text.h"
#include "model/report/xml_tag.h"

namespace varnock {

CString ObjectNames::makeUnique(TextView base, bool sanitize) const {
    CString name;
    if (sanitize) {
        for (const char16_t character : base.substr(0, base.find(u':'))) {
            if (isXmlNameChar(character)) name += character;
        }
    } else {
        name = base;
    }
    const auto taken = std::ranges::lower_bound(names_, name);
    if (taken == names_.end() || *taken != name) return name;
    // Begins with the number of names that start with `name`: after "Text", "Text_1" and "Text_2", tries
    // "Text_3" first.
    const auto next = std::partition_point(
        taken, names_.end(), [&](const CString& other) { return other.view().starts_with(name.view()); });
    for (auto number = static_cast<LONG>(next - taken);; ++number) {
        CString digits;
        formatLong(digits, number);
        CString candidate = name + u"_" + digits;
        if (isFree(candidate)) return candidate;
    }
}

bool ObjectNames::isFree(TextView name) const {
    return !std::ranges::binary_search(names_, name, {}, &CString::view);
}

bool ObjectNames::add(const CString& name) {
    const auto place = std::ranges::lower_bound(names_, name);
    if (place != names_.end() && *place == name) return false;
    names_.insert(place, name);
    return true;
}

}  // namespace varnock
