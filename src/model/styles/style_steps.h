// The steps in which a style is applied to a report.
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
// Nearly black, as in all earlier reports with this style.
inline constexpr COLORREF darkest = 0x080000;
}  // namespace style_colour

// Returns a description that sets fonts to bold and not underlined, and keeps their other properties.
FontDescription headingFont();

// Places the title, the print date and the page number, and sets their look (style_titles.cpp).
void stylePageTexts(const StylePass& pass);
// Adds the label beside the grand totals. Removes it if the style has none, if there are no totals, or if the
// author has placed words beside them.
void styleTotalLabel(const StylePass& pass);

// The place of a section among the groups, on which the look of its objects depends.
struct StylePlace {
    bool isOutermost = false;
    bool isGroupHeader = false;
    bool isReportFooter = false;
};
// Set the look of the groups with their names, and of all objects in a section (style_groups.cpp).
void styleGroups(const StylePass& pass);
void styleSectionObjects(const StylePass& pass, RDSection& section, const StylePlace& place);
// Whether the object is a group's name that isn't above the column with the same field. Above that column, it
// would look like a part of an inner group.
bool isNameBesideItsColumn(const RDReportObject& object);

// Pictures, charts, subreports and grids that don't overlap other objects. If words move over or under them,
// they are moved aside (style_pictures.cpp).
using FreePictures = std::vector<ObservedPtr<RDReportObject>>;
FreePictures findFreePictures(const RDReportDefinition& report);
void keepPicturesFree(RDReportDefinition& report, const FreePictures& pictures);
// Makes room between the column headings and pictures above them.
void makeRoomForPictures(const StylePass& pass);

// Remove all lines and boxes except those of subreports, draw the lines of tables, and hide these behind the
// objects that they cross (style_lines.cpp).
void removeLinesAndBoxes(RDReportDefinition& report);
void drawTableLines(const StylePass& pass);
void coverTableLines(const StylePass& pass);
// Makes room at the top and the bottom of sections, for lines or as a distance to the next words.
void keepWordsFromEdges(const StylePass& pass);
void addHorizontalRules(const StylePass& pass);

}  // namespace varnock
