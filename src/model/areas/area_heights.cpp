// Finds out whether an area can be printed at all, and how much room the page formatter keeps for it.
#include <algorithm>
#include <limits>

#include "model/areas/area.h"
#include "model/areas/section.h"

namespace varnock {

namespace {

// Adds up the heights of sections. Successive sections that underlay are printed in one place, behind the
// ordinary sections after them. This place is as high as the highest of the former or all of the latter,
// whichever is more.
class StackedHeight {
public:
    void add(LONG height, bool underlays) {
        if (!underlays) {
            run_ += height;
            return;
        }
        if (run_ != 0) {
            total_ += std::max(block_, run_);
            block_ = run_ = 0;
        }
        block_ = std::max<std::int64_t>(block_, height);
    }
    LONG total() const {
        const std::int64_t all = total_ + std::max(block_, run_);
        return static_cast<LONG>(std::min<std::int64_t>(all, std::numeric_limits<LONG>::max()));
    }

private:
    std::int64_t total_ = 0;
    std::int64_t run_ = 0;
    std::int64_t block_ = 0;
};

}  // namespace

bool RDArea::hasVisibleSection() const {
    return std::ranges::any_of(sections_,
                               [](const auto& section) { return section->getOptions().mayBeVisible(); });
}

bool RDArea::isHiddenOrSuppressed() const {
    const bool isHidden = !options_->showArea && !options_->isConditionActive(ConditionId::showArea);
    return isHidden || !options_->mayBeVisible() || !hasVisibleSection();
}

bool RDArea::isNeverHidden() const {
    return options_->showArea && !options_->isConditionActive(ConditionId::showArea);
}

bool RDArea::isHiddenWithDrillDown() const {
    const bool isHidden = !options_->showArea && !options_->isConditionActive(ConditionId::showArea);
    return isHidden && options_->mayBeVisible() && hasVisibleSection();
}

LONG RDArea::highestSection() const {
    LONG highest = 0;
    for (const auto& section : sections_) {
        if (section->getOptions().mayBeVisible()) highest = std::max(highest, section->getHeight());
    }
    return highest;
}

LONG RDArea::getMaxHeight() const {
    if (!options_->mayBeVisible()) return 0;
    if (isAsHighAsHighestSection()) return highestSection();
    StackedHeight height;
    for (const auto& section : sections_) {
        const RDSectionOptions& options = section->getOptions();
        if (!options.mayBeVisible()) continue;
        height.add(section->getHeight(),
                   options.underlaySection && !options.isConditionActive(ConditionId::underlaySection));
    }
    return height.total();
}

LONG RDArea::getMinHeight() const {
    if (!options_->visible || options_->isConditionActive(ConditionId::sectionVisibility)) return 0;
    if (isAsHighAsHighestSection()) return highestSection();
    StackedHeight height;
    for (const auto& section : sections_) {
        const RDSectionOptions& options = section->getOptions();
        if (!options.visible || options.getConditionFormula(ConditionId::sectionVisibility)) continue;
        height.add(section->getHeight(),
                   options.underlaySection || options.getConditionFormula(ConditionId::underlaySection));
    }
    return height.total();
}

}  // namespace varnock
