// Determines the position of the next section on a page: below the previous section, on top of it if that is
// an underlay, or in the next column or label.
#pragma once

#include <vector>

#include "model/report/detail_columns.h"

namespace varnock {

enum class ReportKind : LONG;

// The properties of a section that determine its position.
struct SectionPlace {
    // 0 for page areas, 1 for report areas, then the groups and the details.
    WORD level = 0;
    // Whether this is the first section that its area places.
    bool opensArea = true;
    bool underlays = false;
    bool isInColumns = false;
    bool isPageFooter = false;
};

// The current position on a page to which sections are added. Lengths are twips from the corner of the page's
// content.
class PageFlow {
public:
    // The body is the content without the page footer.
    PageFlow(SIZE body, WORD levelCount, ReportKind kind, const DetailColumnLayout& columns);

    SIZE body() const noexcept { return body_; }
    bool isLabels() const noexcept { return isLabels_; }
    // False if the next column wouldn't be further to the right, or labels have no height.
    bool hasSoundColumns() const noexcept;

    POINT getPosition(const SectionPlace& place) const noexcept;
    // Returns half a pixel. Less room than this counts as none, and a section that lacks less than this still
    // fits.
    LONG leastRoom() const noexcept { return leastRoom_; }
    // Returns the room down to the end of the body or label. The height is 0 if less than `leastRoom` is
    // left.
    SIZE getRoom(const SectionPlace& place) const noexcept;
    // Adds a section and returns its position.
    POINT add(const SectionPlace& place, LONG height) noexcept;
    // Records that an area of this level shows nothing. The next area then begins below all earlier sections
    // of this level, instead of on top of an underlay.
    void noteHiddenArea(WORD level) noexcept;
    // Moves down by `height`, but not beyond the body.
    void advance(LONG height) noexcept;
    // Goes back to `top`, because the sections from there on have been removed. The others extend down to
    // `lowest`.
    void goBack(LONG top, LONG lowest) noexcept;

    bool canStartColumn() const noexcept;
    void startNextColumn() noexcept;
    // Ends a label, or an area in a column, and moves to the place of the next one, which may be in another
    // column or row.
    void placeCell() noexcept;

private:
    bool fitsAnotherColumn() const noexcept;
    void startNextRow() noexcept;
    void forgetUnderlays() noexcept;

    SIZE body_;
    bool hasColumns_;
    bool isLabels_;
    bool goesAcross_;
    SIZE cell_;
    SIZE gap_;
    LONG leastRoom_;
    std::size_t firstColumnLevel_;

    POINT position_;
    // The top and bottom of the columns that are currently side by side.
    LONG rowTop_ = 0;
    LONG rowBottom_ = 0;
    LONG labelTop_ = 0;
    // For each level, the bottom of its lowest section, including those of deeper levels.
    std::vector<LONG> levelBottoms_;
    WORD outermostHidden_ = 0xFFFF;
    bool lastUnderlays_ = false;
};

}  // namespace varnock
