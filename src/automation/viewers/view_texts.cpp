/*
 * Splits the texts of viewer controls at their separators and turns the pieces into group paths,
 * page numbers and points. parseView() fills a PageRequestContext and uses parseBranch() for the
 * parts that consist of numbers with hyphens.
 */
#include "automation/viewers/view_texts.h"

#include <algorithm>

#include "automation/frame/outcome.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

// Keeps empty pieces between separators, but adds none after a trailing one: "1--2-" gives "1", ""
// and "2". The pieces point into `text`, which must outlive them.
std::vector<TextView> piecesOfText(TextView text, char16_t separator) {
    std::vector<TextView> pieces;
    for (std::size_t start = 0; start < text.size();) {
        const std::size_t end = std::min(text.find(separator, start), text.size());
        pieces.push_back(text.substr(start, end - start));
        start = end + 1;
    }
    return pieces;
}

// Stops at the first character that doesn't belong to the number, so "12ab" gives 12 and an empty
// piece gives 0. Numbers beyond the range of LONG become its nearest limit.
LONG leadingNumberOf(TextView text) {
    const long long number = std::strtoll(toUtf8(text).c_str(), nullptr, 10);
    return static_cast<LONG>(
        std::clamp<long long>(number, std::numeric_limits<LONG>::min(), std::numeric_limits<LONG>::max()));
}

}  // namespace

std::vector<LONG> parseBranch(TextView branch) {
    std::vector<LONG> path;
    for (const TextView piece : piecesOfText(branch, u'-')) path.push_back(leadingNumberOf(piece));
    return path;
}

PageRequestContext parseView(TextView branch, TextView subreportContext, TextView selection) {
    PageRequestContext view;
    view.selection = selection;
    view.groupPath = parseBranch(branch);
    if (subreportContext.empty()) return view;

    const std::vector<TextView> fields = piecesOfText(subreportContext, u':');
    require(fields.size() >= 4);
    view.reportName = fields[1];
    // In "x:name:1-2:3:40-50", the page is field 3; without the group, in "x:name:3:40-50", it is
    // field 2. The point is the field after it.
    const std::size_t page = fields.size() > 4 ? 3 : 2;
    if (page == 3) view.containingGroupPath = parseBranch(fields[2]);
    view.drillPageNumber = static_cast<DWORD>(leadingNumberOf(fields[page]));
    std::vector<LONG> point = parseBranch(fields[page + 1]);
    // A missing coordinate becomes 0, and surplus ones are dropped.
    point.resize(2);
    view.drillPoint = {point[0], point[1]};
    return view;
}

}  // namespace varnock
