#include "ui/framework/resize_dialog.h"

#include <algorithm>

#include "foundation/settings/app_settings.h"
#include "foundation/text/number_text.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

constexpr TextView placementSection = u"ResizableDialogs";

}  // namespace

void CZResizeDialog::addAnchor(const Anchor& anchor) {
    if (const Control* control = findItem(anchor.id)) anchored_.push_back({anchor, control->place()});
}

void CZResizeDialog::onInitDialog() {
    initialSize_ = {place().width(), place().height()};
    setLeastSize(initialSize_);
    restorePlacement();
}

void CZResizeDialog::restorePlacement() {
    const CString stored = getAppProfileString(placementSection, text(), {});
    RECT placement;
    TextView rest = stored;
    for (LONG* edge : {&placement.left, &placement.top, &placement.right, &placement.bottom}) {
        constexpr LONG farthest = 32767;
        *edge = std::clamp(parseInteger(rest), -farthest, farthest);
        rest.remove_prefix(std::min(rest.find(u','), rest.size() - 1) + 1);
    }
    if (placement == RECT()) return;
    setSize({std::max(placement.width(), initialSize_.cx), std::max(placement.height(), initialSize_.cy)},
            POINT{placement.left, placement.top});
}

void CZResizeDialog::onWindowEvent(const wire::Event& event) {
    if (event.kind != wire::EventKind::placed) return;
    if (!firstPlace_) firstPlace_ = place();
    const auto across = [&](double share) {
        return static_cast<LONG>((place().width() - initialSize_.cx) * share);
    };
    const auto down = [&](double share) {
        return static_cast<LONG>((place().height() - initialSize_.cy) * share);
    };
    for (const auto& [anchor, base] : anchored_) {
        item(anchor.id).move({base.left + across(anchor.horizontalMove), base.top + down(anchor.verticalMove),
                              base.right + across(anchor.widthGrowth + anchor.horizontalMove),
                              base.bottom + down(anchor.heightGrowth + anchor.verticalMove)});
    }
}

void CZResizeDialog::onClosed() {
    const RECT& last = place();
    if (!firstPlace_ || last == *firstPlace_ || last.left < 0 || last.top < 0) return;
    std::string placement = std::to_string(last.left);
    for (const LONG edge : {last.top, last.right, last.bottom}) placement += "," + std::to_string(edge);
    writeAppProfileString(placementSection, text().view(), fromUtf8(placement).view());
}

}  // namespace varnock
