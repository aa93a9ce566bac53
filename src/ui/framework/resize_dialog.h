// Dialogs that the user may make larger, and that come back where they were left.
#pragma once

#include "ui/framework/template_dialog.h"

namespace varnock {

// The placement is kept in the user's profile, under the caption.
class CZResizeDialog : public CZDialog {
public:
    using CZDialog::CZDialog;

protected:
    // The shares of the dialog's growth by which a control grows and moves.
    struct Anchor {
        DWORD id;
        double widthGrowth;
        double heightGrowth;
        double horizontalMove;
        double verticalMove;
    };

    // Does nothing for a control that the dialog lacks.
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
    // Where the user first saw it.
    std::optional<RECT> firstPlace_;
};

}  // namespace varnock
