/*
 * Runs one prompt of a dialog: an edit field or a combo box, with optional date and time pickers
 * beside it. What the user enters is held as a selected choice, a masked text or plain text, and
 * `value_` holds a value only if the program or a picker supplied it with the text. Typing drops
 * that value, and entered() then finds it again from the choices or by parsing. configure() sets
 * up the controls for a new prompt and must come before values are shown. Changes by the user end
 * in noteChange(), which informs the owner.
 */
#include "ui/prompting/prompt_slot.h"

#include "fields/values/value_reader.h"
#include "foundation/dates/day_numbers.h"
#include "foundation/text/text_compare.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

// The pickers count days from this one, so day numbers are converted by subtracting it and back by
// adding it.
LONG firstPickerDay() {
    return makeDayNumber(1970, 1, 1);
}

}  // namespace

PromptSlot::PromptSlot(Dialog& dialog, const Ids& ids, const PromptValueRules& rules)
    : dialog_(dialog),
      rules_(rules),
      edit_(dialog.item(ids.edit)),
      combo_(dialog.item<ComboBox>(ids.combo)),
      datePicker_(dialog.item<DateTimePicker>(ids.datePicker)),
      timePicker_(dialog.item<DateTimePicker>(ids.timePicker)),
      place_(edit_.place()) {
    // The handlers hold `this`, so the slot must stay at its address as long as the controls can
    // call them.
    listenTo(edit_);
    listenTo(combo_);
    combo_.onSelected = [this] {
        select(combo_.selection());
        noteChange();
    };
    datePicker_.onPicked = timePicker_.onPicked = [this] {
        takeFromPickers();
        noteChange();
    };
    arrange(false, false);
}

void PromptSlot::listenTo(Control& field) {
    field.onTextChanged = [this] {
        // The old value no longer belongs to the text. It must go before the pickers are updated,
        // because entered() prefers it to parsing.
        value_ = {};
        updatePickers();
        noteChange();
    };
    field.onKey = [this](wire::Key key, bool withShift, TextView characters) {
        editMasked([&] {
            // The mask uses Escape first to empty the text. Only when it refuses the key does
            // Escape cancel the dialog.
            if (!masked_->press(key, withShift, characters))
                key == wire::Key::escape ? dialog_.onCancel() : dialog_.beep();
        });
    };
    field.onPasted = [this](TextView text) { editMasked([&] { masked_->paste(text); }); };
    field.onTextSelected = [this](Control::TextRange range) { editMasked([&] { masked_->select(range); }); };
    // Restores the selection: the view selects everything in a field that gets the focus.
    field.onFocused = [this] { editMasked([] {}); };
}

void PromptSlot::editMasked(const std::function<void()>& change) {
    if (!masked_) return;
    // Needs a copy, because text() returns a reference to the string that the change alters.
    const CString before = masked_->text();
    change();
    const bool isChanged = masked_->text() != before;
    // Moving the caret keeps the choice and its value. Only a different text gives them up, and it
    // does so before the test below, so that the typed text replaces a description.
    if (isChanged) {
        combo_.select(ItemBox::none);
        value_ = {};
    }
    // Shows the masked text, unless the field shows the description of a choice.
    if (selection() == ItemBox::none || !setup_.showsDescriptionOnly) showMasked();
    if (isChanged) noteChange();
}

void PromptSlot::noteChange() {
    // Set before the call, so that the owner's handler already finds the change marked as the
    // user's.
    isByUser_ = true;
    onChanged();
}

void PromptSlot::showMasked() {
    editor().setText(masked_->text());
    editor().selectText(masked_->selection());
}

void PromptSlot::configure(Setup setup) {
    setup_ = std::move(setup);
    combo_.resetContent();
    edit_.setText({});
    // Items are added in the order of the choices, because a position in the list is used as an
    // index into them.
    for (const CPromptValueData& choice : setup_.choices) combo_.addString(itemTextOf(choice));
    editor().setStyle(usesCombo() ? controlStyle::listOnly : controlStyle::readOnly, setup_.isReadOnly);
    editor().setStyle(controlStyle::password, rules_.isPassword());
    // Must be set before clear(), since showText() creates the masked text only for a field with
    // this style.
    editor().setStyle(controlStyle::keysToModel, !rules_.mask().empty() && !setup_.isReadOnly);
    placePickers();
    clear();
}

// Also used by choice() to recognize typed texts, so the list and the lookup agree. With a mask,
// only the value text is listed.
CString PromptSlot::itemTextOf(const CPromptValueData& choice) const {
    if (setup_.showsDescriptionOnly && !choice.description.empty()) return choice.description;
    return rules_.mask().empty() ? choice.getDisplayText() : choice.valueText;
}

void PromptSlot::arrange(bool visible, bool enabled) {
    edit_.show(visible && !usesCombo());
    combo_.show(visible && usesCombo());
    // A type that is neither date nor time shows both pickers.
    datePicker_.show(visible && setup_.hasPickers && rules_.type() != ValueType::time);
    timePicker_.show(visible && setup_.hasPickers && rules_.type() != ValueType::date);
    for (Control* control : std::initializer_list<Control*>{&edit_, &combo_, &datePicker_, &timePicker_})
        control->enable(enabled);
}

// Places the pickers at the end of the field, and shortens it.
void PromptSlot::placePickers() {
    // Starts from the place that the edit field had at first. Otherwise each configure() would
    // shorten the field further.
    RECT field = place_;
    const auto place = [&](DateTimePicker& picker) {
        RECT button = field;
        // Cuts the button off the right end: a field from 0 to 200 and a width of 20 give a button
        // from 180 to 200 and a field that ends at 180.
        button.left = field.right -= picker.place().width();
        picker.move(button);
    };
    if (setup_.hasPickers) {
        const bool isTime = rules_.type() == ValueType::time;
        datePicker_.setRange(rules_.earliest().day - firstPickerDay(),
                             rules_.latest().day - firstPickerDay());
        // With a date, the limits for the time would hold only on the first and last day, so the
        // whole day is allowed.
        timePicker_.setRange(isTime ? rules_.earliest().seconds : 0,
                             isTime ? rules_.latest().seconds : secondsPerDay - 1);
        // The time picker goes first and so gets the right end, with the date picker to its left.
        if (rules_.type() != ValueType::date) place(timePicker_);
        if (!isTime) place(datePicker_);
    }
    edit_.move(field);
    combo_.move(field);
}

// Sets the pickers to the moment that the slot shows, or else to the current one.
void PromptSlot::updatePickers() {
    if (!setup_.hasPickers) return;
    const ValueCopy value = entered().value;
    const PromptMoment moment = value ? PromptMoment::of(rules_.type(), value.get()) : PromptMoment::now();
    datePicker_.setValue(moment.day - firstPickerDay());
    timePicker_.setValue(moment.seconds);
}

void PromptSlot::takeFromPickers() {
    const PromptMoment picked{datePicker_.value() + firstPickerDay(), timePicker_.value()};
    const ValueCopy value = picked.asValue(rules_.type());
    set({rules_.textOf(value.get()), value});
}

void PromptSlot::focus(std::optional<LONG> position) {
    dialog_.setFocus(editor());
    const LONG length = editor().text().length();
    // Moves the caret of the masked text as well, or the next key would act at the old position.
    // Without a position, a masked text keeps its own selection.
    if (masked_ && position) masked_->select({*position, *position});
    if (!masked_ || position)
        editor().selectText(position ? Control::TextRange{*position, std::min(*position + 1, length)}
                                     : Control::TextRange{0, length});
}

// Returns the value text of a choice even while the field shows its description.
CString PromptSlot::text() const {
    if (selection() != ItemBox::none) return setup_.choices[static_cast<std::size_t>(selection())].valueText;
    return masked_ ? rules_.mask().valueText(masked_->text()) : editor().text();
}

// A choice replaces both the text and the value. Parsing comes last, for typed texts and for
// choices that carry no value.
PromptedValue PromptSlot::entered() const {
    PromptedValue entered{text(), value_};
    if (const LONG index = choice(); index != ItemBox::none) {
        const CPromptValueData& chosen = setup_.choices[static_cast<std::size_t>(index)];
        entered = {chosen.valueText, chosen.value};
    }
    if (!entered.value) entered.value = parseValueForType(rules_.type(), entered.text);
    return entered;
}

LONG PromptSlot::choice() const {
    // Looks up only typed texts, which have no value yet.
    if (selection() != ItemBox::none || value_) return selection();
    const CString typed(trimmed(text()));
    const auto find = [&](auto isTyped) {
        const auto found = std::ranges::find_if(setup_.choices, isTyped);
        return found == setup_.choices.end() ? ItemBox::none
                                             : static_cast<LONG>(found - setup_.choices.begin());
    };
    // Tries what the list shows first, then descriptions in any case, and last the value texts.
    // With the descriptions "Red" and "RED", typing "RED" finds the second, but "red" finds the
    // first.
    LONG index = find([&](const CPromptValueData& one) { return itemTextOf(one) == typed; });
    // Ignores case only if no description matches exactly, because two may differ only in case.
    if (index == ItemBox::none && setup_.showsDescriptionOnly) {
        index = find([&](const CPromptValueData& one) {
            return !one.description.empty() && compareTextValues(one.description, typed, false) == 0;
        });
    }
    return index == ItemBox::none ? findChoice(text()) : index;
}

CString PromptSlot::shownText() const {
    // The length is fixed, so it doesn't tell how long the password is.
    if (rules_.isPassword()) return u"********";
    return selection() != ItemBox::none && setup_.showsDescriptionOnly ? combo_.item(selection()) : text();
}

LONG PromptSlot::findChoice(TextView valueText) const {
    // Several choices may have the same value text. This keeps the selected one, where the search
    // would return the first.
    if (selection() != ItemBox::none && text() == valueText) return selection();
    const auto found = std::ranges::find_if(
        setup_.choices, [&](const CPromptValueData& one) { return one.valueText == valueText; });
    return found == setup_.choices.end() ? ItemBox::none : static_cast<LONG>(found - setup_.choices.begin());
}

// Sets `value_` and the text before updatePickers(), which reads both through entered(). A choice
// passes no value, because entered() takes it from the choice.
void PromptSlot::showText(TextView valueText, const ValueCopy& value) {
    masked_.reset();
    value_ = value;
    if (editor().hasStyle(controlStyle::keysToModel)) {
        masked_.emplace(rules_.mask(), valueText);
        return showMasked();
    }
    editor().setText(valueText);
    updatePickers();
}

void PromptSlot::set(const PromptedValue& shown) {
    if (const LONG index = findChoice(shown.text); index != ItemBox::none) return select(index);
    combo_.select(ItemBox::none);
    showText(shown.text, shown.value);
}

void PromptSlot::offer(const PromptedValue& shown) {
    // Doesn't add a password, because the list would show it.
    if (usesCombo() && !rules_.isPassword() && findChoice(shown.text) == ItemBox::none)
        combo_.addString(
            itemTextOf(setup_.choices.emplace_back(CPromptValueData{shown.text, {}, shown.value})));
    set(shown);
}

void PromptSlot::select(LONG index) {
    combo_.select(index);
    if (selection() == ItemBox::none) return clear();
    // Writes the value text into the field, so a description has to be put back afterwards.
    showText(text());
    if (setup_.showsDescriptionOnly) combo_.setText(combo_.item(index));
}

// Without a list but with pickers, the present moment is suggested. In all other cases it is the
// suggested choice, and if that is none, the slot is cleared.
void PromptSlot::suggest() {
    isByUser_ = false;
    if (usesCombo() || !setup_.hasPickers) return select(setup_.suggestedChoice);
    const ValueCopy now = rules_.presentMoment();
    set({rules_.textOf(now.get()), now});
}

void PromptSlot::clear() {
    isByUser_ = false;
    combo_.select(ItemBox::none);
    showText({});
}

// Stays on the last choice once it is reached: with three choices, index 2 remains 2. If nothing
// is selected, the slot is cleared, even of a typed text.
void PromptSlot::moveOn() {
    isByUser_ = false;
    select(selection() == ItemBox::none ? ItemBox::none : std::min(selection() + 1, combo_.count() - 1));
}

}  // namespace varnock
