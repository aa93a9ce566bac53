// A dialog of several pages, with Back, Next, Finish and Cancel.
#pragma once

#include "platform/ui/dialog.h"

namespace varnock {

// The parent of its controls. While the page is active, its text is the sheet's caption, unless the text is
// empty.
class WizardPage : public Window {
public:
    WizardPage(TextView title, TextView subtitle) : headerTitle(title), headerSubtitle(subtitle) {
        show(false);
    }

    virtual void onSetActive() {}
    // Also called when the user finishes on this page.
    virtual void onKillActive() {}

    const CString headerTitle;
    const CString headerSubtitle;
};

// Finish can be pressed on every page, and answers OK.
class WizardSheet : public Dialog {
public:
    static constexpr DWORD backId = 0x3023;
    static constexpr DWORD nextId = 0x3024;
    static constexpr DWORD finishId = 0x3025;

    struct ButtonTexts {
        CString back;
        CString next;
        CString finish;
        CString cancel;
    };

    // The room for a page is in dialog units; the sheet grows for a page that needs more height.
    WizardSheet(SIZE pageSize, const ButtonTexts& texts);

    // The pages that the user can reach, in their order; they outlive their use. If the active one isn't
    // among them, the one that now has its place becomes active.
    void setPages(std::vector<WizardPage*> pages);
    WizardPage* activePage() const noexcept { return active_; }
    void setActivePage(WizardPage& page);

    void onOK() override;

protected:
    void onInitDialog() override;

private:
    void turnPage(std::ptrdiff_t by);
    void activate(WizardPage* page);
    void updateWizardButtons();
    void makeRoomFor(const WizardPage& page);

    std::vector<WizardPage*> pages_;
    WizardPage* active_ = nullptr;
    // Before `onInitDialog`, pages aren't told that they are active.
    bool isStarted_ = false;
    RECT room_;
    Control* title_;
    Control* subtitle_;
};

}  // namespace varnock
