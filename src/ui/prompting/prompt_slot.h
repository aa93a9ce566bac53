// The place for one value in the prompting dialog: an edit field or a combo box, and buttons that pick
// days and times.
#pragma once

#include "platform/ui/dialog.h"
#include "platform/ui/item_boxes.h"
#include "ui/prompting/value_rules.h"

namespace varnock {

// One item of the combo box.
struct CPromptValueData {
    // The text, and the description if there is one.
    CString getDisplayText() const {
        return description.empty() ? valueText : valueText + u" - " + description;
    }

    CString valueText;
    CString description{};
    // Of a default value, which is taken as it is and not read back from its text.
    ValueCopy value{};
};

// What stands in a slot. Users tell values by their texts.
struct PromptedValue {
    friend bool operator==(const PromptedValue& a, const PromptedValue& b) { return a.text == b.text; }

    CString text;
    ValueCopy value{};  // none when the text makes none
};

class PromptSlot {
public:
    struct Ids {
        DWORD edit;
        DWORD combo;
        DWORD datePicker;
        DWORD timePicker;
    };
    struct Setup {
        // A combo box is used when there are any.
        std::vector<CPromptValueData> choices{};
        LONG suggestedChoice = 0;
        bool showsDescriptionOnly = false;
        bool isReadOnly = false;
        bool hasPickers = false;
    };

    // The rules are those of whichever parameter is shown.
    PromptSlot(Dialog& dialog, const Ids& ids, const PromptValueRules& rules);
    PromptSlot(const PromptSlot&) = delete;
    PromptSlot& operator=(const PromptSlot&) = delete;

    // For another parameter; the slot is empty then.
    void configure(Setup setup);
    void arrange(bool visible, bool enabled);
    // The character at the position is selected, or the whole text, so that what is typed next replaces it.
    void focus(std::optional<LONG> position = {});

    // The text of the value, also where the user sees a description or a mask.
    CString text() const;
    // Only what the user has typed is read from the text: it may tell less than the value that it shows.
    PromptedValue entered() const;
    // False for what the dialog itself suggests.
    bool isByUser() const noexcept { return isByUser_; }
    // The text that the user sees in the slot.
    CString shownText() const;
    LONG selection() const noexcept { return usesCombo() ? combo_.selection() : ItemBox::none; }
    // The selected choice, or the one that the user has typed as the list shows it.
    LONG choice() const;

    // Selects the choice with this text, if there is one.
    void set(const PromptedValue& shown);
    // Like `set`, but a value that is no choice becomes one.
    void offer(const PromptedValue& shown);
    void select(LONG index);
    // Without choices, pickers offer the present day and time.
    void suggest();
    void clear();
    // After its value went into the list: to the next choice, or empty.
    void moveOn();

    // Called when the user has changed the slot.
    std::function<void()> onChanged;

private:
    bool usesCombo() const noexcept { return !setup_.choices.empty(); }
    Control& editor() const noexcept { return usesCombo() ? combo_ : edit_; }
    LONG findChoice(TextView valueText) const;
    CString itemTextOf(const CPromptValueData& choice) const;
    void showText(TextView valueText, const ValueCopy& value = {});
    void listenTo(Control& field);
    void showMasked();
    void editMasked(const std::function<void()>& change);
    void placePickers();
    void updatePickers();
    void takeFromPickers();
    void noteChange();

    Dialog& dialog_;
    const PromptValueRules& rules_;
    Control& edit_;
    ComboBox& combo_;
    DateTimePicker& datePicker_;
    DateTimePicker& timePicker_;
    const RECT place_;
    Setup setup_;
    std::optional<MaskedText> masked_;
    // Of the text in the edit field; none once the user has typed.
    ValueCopy value_;
    bool isByUser_ = false;
};

}  // namespace varnock
