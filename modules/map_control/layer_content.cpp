#include "layer_content.h"

#include "platform/locale/locale_items.h"

namespace varnock::map {
namespace {

// Returns the digits without leading zeros; empty if the text contains anything else.
CString plainDigitsOf(TextView text) {
    if (text.empty() || text.find_first_not_of(u"0123456789") != text.npos) return {};
    return text.substr(std::min(text.find_first_not_of(u'0'), text.size() - 1));
}

// Returns the digits of a whole number that is written as in the user's locale; empty for other texts.
CString digitsOfWrittenNumber(TextView text) {
    if (text.empty() || text.front() < u'0' || text.front() > u'9') return {};
    const CString decimal = localeItem(userDefaultLocale, locale_item::decimalSymbol);
    const CString thousand = localeItem(userDefaultLocale, locale_item::thousandSymbol);
    const std::size_t point = decimal.empty() ? text.npos : text.find(decimal.view());
    if (point != text.npos && text.find_first_not_of(u'0', point + decimal.view().size()) != text.npos)
        return {};
    std::u16string whole(text.substr(0, point));
    std::erase_if(whole, [&](char16_t c) { return thousand.view().find(c) != TextView::npos; });
    return plainDigitsOf(whole);
}

}  // namespace

CString comparableName(CString name) {
    name.trim();
    name.makeLower();
    return name;
}

SoughtName::SoughtName(const CString& name)
    : text(comparableName(name)), digits(digitsOfWrittenNumber(text)) {}

void KeyColumn::add(std::size_t feature, const CString& text) {
    CString name = comparableName(text);
    if (name.empty() || !texts_.try_emplace(feature, text).second) return;
    if (const CString digits = plainDigitsOf(name); !digits.empty() && digits != name)
        paddedNames_.try_emplace(digits, name);
    featuresByName_[std::move(name)].push_back(feature);
}

const std::vector<std::size_t>* KeyColumn::find(const SoughtName& name) const {
    auto found = featuresByName_.find(name.text);
    if (found == featuresByName_.end() && !name.digits.empty()) {
        found = featuresByName_.find(name.digits);
        const auto padded = paddedNames_.find(name.digits);
        if (found == featuresByName_.end() && padded != paddedNames_.end())
            found = featuresByName_.find(padded->second);
    }
    return found == featuresByName_.end() ? nullptr : &found->second;
}

CString KeyColumn::textOf(std::size_t feature) const {
    const auto found = texts_.find(feature);
    return found == texts_.end() ? CString() : found->second;
}

std::size_t LayerContent::add(std::shared_ptr<const Shape> shape) {
    bounds.include(shape->bounds);
    hasAreas |= !shape->isPlace();
    shapes.push_back(std::move(shape));
    return shapes.size() - 1;
}

}  // namespace varnock::map
