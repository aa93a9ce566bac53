// The steps in which a report takes its style.
#pragma once

#include <vector>

#include "foundation/drawing/font_description.h"
#include "model/report/report_definition.h"
#include "model/styles/report_style.h"

namespace varnock {

struct StylePass {
    explicit StylePass(RDReportDefinition& report)
        : report(report), style(static_cast<QVReportFormatStyle>(report.reportFormatStyle)) {}

    bool isTable() const noexcept {
        return style == QVReportFormatStyle::table || style == QVReportFormatStyle::dropTable;
    }
    template <class... Styles>
    bool isOneOf(Styles... styles) const noexcept {
        return ((style == styles) || ...);
    }

    RDReportDefinition& report;
    const QVReportFormatStyle style;
};

namespace style_colour {
inline constexpr COLORREF red = 0x0000FF;
inline constexpr COLORREF maroon = 0x000080;
inline constexpr COLORREF navy = 0x800000;
inline constexpr COLORREF teal = 0x808000;
inline constexpr COLORREF silver = 0xC0C0C0;
inline constexpr COLORREF grey = 0x808080;
// Nearly black; reports have had it since the first version of their style.
inline constexpr COLORREF darkest = 0x080000;
}  // namespace style_colour

// Bold and not underlined; the rest stays as it is.
FontDescription headingFont();

// Title, print date and page number (style_titles.cpp).
void stylePageTexts(const StylePass& pass);
// The label beside the grand totals, if these leave it a column.
void styleTotalLabel(const StylePass& pass);

// Where the objects of a section stand in the order of the groups.
struct StylePlace {
    bool isOutermost = false;
    bool isGroupHeader = false;
    bool isReportFooter = false;
};
// Group names, and the looks of all objects of a section (style_groups.cpp).
void styleGroups(const StylePass& pass);
void styleSectionObjects(const StylePass& pass, RDSection& section, const StylePlace& place);
// Whether the object names its group, and stands beside the column that shows the same field: over that, it
// would look like a part of an inner group.
bool isNameBesideItsColumn(const RDReportObject& object);

// Pictures, charts, subreports and grids that neither cover anything nor are covered. Those that come to lie
// over or under words move aside (style_pictures.cpp).
using FreePictures = std::vector<ObservedPtr<RDReportObject>>;
FreePictures findFreePictures(const RDReportDefinition& report);
void keepPicturesFree(RDReportDefinition& report, const FreePictures& pictures);
// Pictures above the column headings must not reach into them.
void makeRoomForPictures(const StylePass& pass);

// Frames and column lines of tables, and lines across the page (style_lines.cpp).
void removeLinesAndBoxes(RDReportDefinition& report);
void drawTableLines(const StylePass& pass);
void coverTableLines(const StylePass& pass);
// Room at the ends of the sections, where lines stand or other words follow.
void keepWordsFromEdges(const StylePass& pass);
void addHorizontalRules(const StylePass& pass);

}  // namespace varnock
