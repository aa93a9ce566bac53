// Dialogs that the user can enlarge, and that reappear with their last size and position.
#pragma once

#include "ui/framework/template_dialog.h"

namespace varnock {

// Stores its size and position in the user's profile, under the caption.
class CZResizeDialog : public CZDialog {
public:
    using CZDialog::CZDialog;

protected:
    // How much a control grows and moves when the dialog grows, as fractions of the dialog's growth.
    struct Anchor {
        DWORD id;
        double widthGrowth;
        double heightGrowth;
        double horizontalMove;
        double verticalMove;
    };

    // Does nothing if the dialog has no such control.
    void addAnchor(const Anchor& anchor);

    void onInitDialog() override;
    void onWindowEvent(const wire::Event& event) override;
    void onClosed() override;

private:
    struct AnchoredControl {
        Anchor anchor;
        RECT base;
    };

    void restorePlacement();

    std::vector<AnchoredControl> anchored_;
    SIZE initialSize_;
    // The place where the dialog first appeared.
    std::optional<RECT> firstPlace_;
};

}  // namespace varnock
