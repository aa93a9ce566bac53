#include "automation/areas/section_references.h"

#include "model/report/report_definition.h"
#include "platform/locale/compare_strings.h"

namespace varnock {

namespace {

// Limits parsed numbers, which could overflow. No report has as many groups or sections.
constexpr LONG beyondAllCounts = 0x10000;

// Removes the digits at the beginning of the text and returns the number that they form, or nothing without
// digits.
std::optional<LONG> takeGroupNumber(TextView& text) {
    std::optional<LONG> number;
    for (; !text.empty() && text.front() >= u'0' && text.front() <= u'9'; text.remove_prefix(1))
        number = std::min(number.value_or(0) * 10 + (text.front() - u'0'), beyondAllCounts);
    return number;
}

// Removes the area's code at the beginning of the text and returns the area. A group without a number is the
// first.
RDArea* takeArea(const RDReportDefinition& report, TextView& text) {
    if (text.starts_with(u'D')) {
        text.remove_prefix(1);
        return &report.getDetailArea()->headerArea();
    }
    if (text.size() < 2 || (text[1] != u'H' && text[1] != u'F')) return nullptr;
    const char16_t kind = text[0];
    const bool isHeader = text[1] == u'H';
    text.remove_prefix(2);
    RDAreaPair* pair = nullptr;
    if (kind == u'R') pair = report.getReportAreaPair();
    if (kind == u'P') pair = report.getPageAreaPair();
    if (kind == u'G') {
        const LONG number = takeGroupNumber(text).value_or(1);
        if (number >= 1) pair = report.getGroupAreaPair(number - 1);
    }
    return pair ? &pair->area(isHeader) : nullptr;
}

// "a" or an empty text is the first section, "aa" the 27th.
RDSection* findSectionByLetters(const RDArea& area, TextView letters) {
    LONG position = letters.empty() ? 1 : 0;
    for (const char16_t letter : letters) {
        if (letter < u'a' || letter > u'z') return nullptr;
        position = std::min(position * 26 + (letter - u'a' + 1), beyondAllCounts);
    }
    return position <= std::ssize(area.sections()) ? area.sections()[position - 1].get() : nullptr;
}

RDSection* parseSectionShortName(const RDReportDefinition& report, TextView text) {
    const RDArea* const area = takeArea(report, text);
    return area ? findSectionByLetters(*area, text) : nullptr;
}

}  // namespace

RDArea* findAreaByCode(const RDReportDefinition& report, TextView code) {
    if (code.size() > 2 && code.front() == u'G') {
        // Skips blanks and a plus sign before the number, and ignores what comes after it.
        TextView rest = code.substr(std::min(code.find_first_not_of(u" \t\r\n", 2), code.size()));
        if (rest.starts_with(u'+')) rest.remove_prefix(1);
        const LONG number = takeGroupNumber(rest).value_or(0);
        RDAreaPair* const group = number >= 1 ? report.getGroupAreaPair(number - 1) : nullptr;
        return group && (code[1] == u'H' || code[1] == u'F') ? &group->area(code[1] == u'H') : nullptr;
    }
    RDArea* const area = takeArea(report, code);
    return code.empty() ? area : nullptr;
}

RDSection* findSectionByText(const RDReportDefinition& report, TextView text) {
    if (text.empty()) return nullptr;
    for (RDSection* section : report.sections()) {
        if (compareStringLocale(0, section->storedName(), text) == stringsAreEqual) return section;
    }
    return parseSectionShortName(report, text);
}

RDSection* findSectionByText(const RDArea& area, TextView text) {
    if (text.empty()) return nullptr;
    for (const auto& section : area.sections()) {
        if (section->hasName(text)) return section.get();
    }
    if (RDSection* section = findSectionByLetters(area, text)) return section;
    RDSection* const section = parseSectionShortName(*area.getReportDefinition(), text);
    return section && section->area() == &area ? section : nullptr;
}

RDSection& resolveSectionArgument(const RDReportDefinition& report, const Argument& section) {
    if (const auto object = section.find<IUnknown*>())
        return existing(modelObjectOf<RDSection>(*object, report.document()), E_INVALIDARG);
    if (const auto text = section.find<TextView>())
        return existing(findSectionByText(report, *text), DISP_E_BADINDEX);
    return *report.sections()[placeOf(section.as<LONG>(), report.sections().size())];
}

}  // namespace varnock
