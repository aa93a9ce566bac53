// The input field for one value in the prompting dialog: an edit field or a combo box, with buttons that pick
// days and times.
#pragma once

#include "platform/ui/dialog.h"
#include "platform/ui/item_boxes.h"
#include "ui/prompting/value_rules.h"

namespace varnock {

// An item of the combo box.
struct CPromptValueData {
    // Returns the text, followed by the description if there is one.
    CString getDisplayText() const {
        return description.empty() ? valueText : valueText + u" - " + description;
    }

    CString valueText;
    CString description{};
    // Set for default values and earlier answers: these are used as they are, and not parsed from their text.
    ValueCopy value{};
};

// The content of a slot. Two values are equal if their texts are, because users see nothing else.
struct PromptedValue {
    friend bool operator==(const PromptedValue& a, const PromptedValue& b) { return a.text == b.text; }

    CString text;
    ValueCopy value{};  // none if the text isn't a valid value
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
        // If there are any, the slot uses a combo box.
        std::vector<CPromptValueData> choices{};
        LONG suggestedChoice = 0;
        bool showsDescriptionOnly = false;
        bool isReadOnly = false;
        bool hasPickers = false;
    };

    // `rules` always has the rules of the parameter that is shown.
    PromptSlot(Dialog& dialog, const Ids& ids, const PromptValueRules& rules);
    PromptSlot(const PromptSlot&) = delete;
    PromptSlot& operator=(const PromptSlot&) = delete;

    // Prepares the slot for another parameter, and empties it.
    void configure(Setup setup);
    void arrange(bool visible, bool enabled);
    // Sets the focus, and selects the character at the position or the whole text, so that typing replaces
    // it.
    void focus(std::optional<LONG> position = {});

    // Returns the text of the value, even if the user sees a description or a mask.
    CString text() const;
    // Returns the value. Parses the text only if the user has typed it, because it may be less exact than the
    // value that it shows.
    PromptedValue entered() const;
    // Whether the user has entered the value, and not the dialog.
    bool isByUser() const noexcept { return isByUser_; }
    // Returns the text that the user sees in the slot.
    CString shownText() const;
    LONG selection() const noexcept { return usesCombo() ? combo_.selection() : ItemBox::none; }
    // Returns the selected choice or, if the user has typed the text of one, that choice.
    LONG choice() const;

    // Shows the value, and selects the choice with its text if there is one.
    void set(const PromptedValue& shown);
    // Like `set`, but adds the value to the choices if it is missing there.
    void offer(const PromptedValue& shown);
    void select(LONG index);
    // Shows the suggested choice. Without choices, a slot with pickers shows the current day and time.
    void suggest();
    void clear();
    // Prepares the slot for another value, after its value was added to the value list: selects the next
    // choice, or empties the slot.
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
    // The value of the text in the edit field. None after the user has typed.
    ValueCopy value_;
    bool isByUser_ = false;
};

}  // namespace varnock
