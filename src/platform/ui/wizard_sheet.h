// A dialog of several pages, with Back, Next, Finish and Cancel.
#pragma once

#include "platform/ui/dialog.h"

namespace varnock {

// A page of a wizard and the parent of its controls. While the page is active, its text is the sheet's
// caption, unless the text is empty.
class WizardPage : public Window {
public:
    WizardPage(TextView title, TextView subtitle) : headerTitle(title), headerSubtitle(subtitle) {
        show(false);
    }

    virtual void onSetActive() {}
    // Called when the user leaves the page or finishes on it.
    virtual void onKillActive() {}

    const CString headerTitle;
    const CString headerSubtitle;
};

// A dialog of pages. The user can press Finish on every page, which returns OK.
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

    // `pageSize` is in dialog units. The sheet grows if a page needs more height.
    WizardSheet(SIZE pageSize, const ButtonTexts& texts);

    // Sets the pages that the user can reach, in order. The sheet doesn't own them. If the active page isn't
    // among them, the page with its former index becomes active.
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
    // Set by `onInitDialog`. Until then, pages aren't told that they are active.
    bool isStarted_ = false;
    RECT room_;
    Control* title_;
    Control* subtitle_;
};

}  // namespace varnock
