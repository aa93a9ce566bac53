// Where the next section of a page comes to stand: below the last one, over one that underlays, or in the
// next column or label.
#pragma once

#include <vector>

#include "model/report/detail_columns.h"

namespace varnock {

enum class ReportKind : LONG;

// What decides the place of a section.
struct SectionPlace {
    // The page is 0, the report 1, then come the groups and the details.
    WORD level = 0;
    // No section of its area has been placed since the area began.
    bool opensArea = true;
    bool underlays = false;
    bool isInColumns = false;
    bool isPageFooter = false;
};

// Lengths are twips from the corner of the page's content.
class PageFlow {
public:
    // The body is the content without the page footer.
    PageFlow(SIZE body, WORD levelCount, ReportKind kind, const DetailColumnLayout& columns);

    SIZE body() const noexcept { return body_; }
    bool isLabels() const noexcept { return isLabels_; }
    // False when the columns would not move on to the right.
    bool hasSoundColumns() const noexcept;

    POINT getPosition(const SectionPlace& place) const noexcept;
    // Half a pixel. Less than that is no room, and what lacks less has room.
    LONG leastRoom() const noexcept { return leastRoom_; }
    // Down to the end of the body or label; no height when less than the least is left.
    SIZE getRoom(const SectionPlace& place) const noexcept;
    // Answers where the section stands.
    POINT add(const SectionPlace& place, LONG height) noexcept;
    // An area of the level showed nothing. The next area still begins below all sections of that level, even
    // those that underlay.
    void noteHiddenArea(WORD level) noexcept;
    // Not beyond the body.
    void advance(LONG height) noexcept;
    // The sections from that top on are gone; the others reach down to `lowest`.
    void goBack(LONG top, LONG lowest) noexcept;

    bool canStartColumn() const noexcept;
    void startNextColumn() noexcept;
    // After an area that stands in columns.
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
    // Of the columns that stand side by side now.
    LONG rowTop_ = 0;
    LONG rowBottom_ = 0;
    LONG labelTop_ = 0;
    // How far the sections of each level, with those of the deeper ones, reach down.
    std::vector<LONG> levelBottoms_;
    WORD outermostHidden_ = 0xFFFF;
    bool lastUnderlays_ = false;
};

}  // namespace varnock
