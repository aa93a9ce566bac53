// The part of the prompting dialog that adds entered values to the value list and stores the parameter's
// answer.
#include "fields/values/value_reader.h"
#include "formula/value.h"
#include "foundation/text/message_texts.h"
#include "foundation/text/text_compare.h"
#include "model/document/report_document.h"
#include "model/report/report_definition.h"
#include "platform/text/characters.h"
#include "rows/values/field_values.h"
#include "ui/prompting/prompting_dialog.h"

namespace varnock {

namespace {

constexpr LONG startBehindEnd = 17240;

}  // namespace

PromptingDialog::Entry PromptingDialog::discreteEntry() const {
    return {.start = discrete_.entered(),
            .member = shown().isGroup() ? discrete_.selection() : ItemBox::none};
}

PromptingDialog::Entry PromptingDialog::rangeEntry() const {
    const BYTE flags = rangeFlags();
    return {flags & rangeFlag::noLower ? PromptedValue() : start_.entered(),
            flags & rangeFlag::noUpper ? PromptedValue() : end_.entered(), flags};
}

bool PromptingDialog::addDiscreteEntry() {
    if (!makeCanonical(discrete_)) return false;
    addToList(discreteEntry());
    discrete_.moveOn();
    discrete_.focus();
    updateButtons();
    return true;
}

bool PromptingDialog::addRangeEntry() {
    const bool hasStart = !isChecked(prompt_item::noLowerBound);
    const bool hasEnd = !isChecked(prompt_item::noUpperBound);
    ValueCopy lower, upper;
    if ((hasStart && !makeCanonical(start_)) || (hasEnd && !makeCanonical(end_)) ||
        !readRange(rangeEntry(), lower, upper))
        return false;
    addToList(rangeEntry());
    // Resets the check boxes, so that the next range has both bounds.
    if (!hasStart) leaveOpen(prompt_item::noLowerBound, false);
    if (!hasEnd) leaveOpen(prompt_item::noUpperBound, false);
    start_.moveOn();
    end_.moveOn();
    suggestedFlags_ = rangeFlags();
    arrange();
    start_.focus();
    return true;
}

bool PromptingDialog::addPendingEntries() {
    const BYTE flags = rangeFlags();
    const bool isRangeByUser = start_.isByUser() || end_.isByUser() || flags != suggestedFlags_;
    const bool hasRange = !start_.text().empty() || !end_.text().empty() ||
                          (flags & (rangeFlag::noLower | rangeFlag::noUpper)) != 0;
    return (!discrete_.isByUser() || discrete_.text().empty() || addDiscreteEntry()) &&
           (!isRangeByUser || !hasRange || addRangeEntry());
}

void PromptingDialog::onDelete() {
    const LONG index = valueList_.selection();
    if (!valueList_.deleteString(index)) return;
    entries_.erase(entries_.begin() + index);
    valueList_.select(std::max(index - 1, 0));
    updateButtons();
}

void PromptingDialog::addToList(const Entry& entry) {
    const auto same = std::ranges::find_if(entries_, [&](const Entry& other) {
        const bool arePlain = !entry.rangeFlags && !other.rangeFlags && entry.member == ItemBox::none;
        return arePlain ? compareTextValues(entry.start.text, other.start.text, false) == 0 : entry == other;
    });
    if (same != entries_.end()) return valueList_.select(static_cast<LONG>(same - entries_.begin()));
    entries_.push_back(entry);
    if (!entry.rangeFlags) return valueList_.select(valueList_.addString(discrete_.shownText()));
    const LONG index = valueList_.addString((*entry.rangeFlags & rangeFlag::lowerIncluded ? u"[" : u"(") +
                                            start_.shownText());
    valueList_.setSecondColumn(
        index, end_.shownText() + (*entry.rangeFlags & rangeFlag::upperIncluded ? u"]" : u")"));
    valueList_.select(index);
}

// Writes the value in its usual form, so that "1.50" and " 1.5" are the same entry.
bool PromptingDialog::makeCanonical(PromptSlot& slot) {
    if (slot.selection() != ItemBox::none) return true;
    ValueCopy value;
    if (!readValue(slot, slot.entered(), value)) return false;
    if (const LONG choice = slot.choice(); choice != ItemBox::none) {
        slot.select(choice);
        return true;
    }
    PromptedValue written = promptedValue(value.get());
    if (rules_.type() == ValueType::string && rules_.mask().empty())
        written = {CString(trimmed(written.text))};
    slot.set(written);
    return true;
}

bool PromptingDialog::readValue(PromptSlot& slot, const PromptedValue& entered, ValueCopy& value) {
    const std::optional<PromptValueRules::Refusal> refusal = rules_.validate(entered.text, entered.value);
    value = entered.value;
    if (!refusal && value) return true;
    slot.set(entered);
    slot.focus(refusal ? refusal->position : std::nullopt);
    explain(refusal);
    return false;
}

void PromptingDialog::explain(const std::optional<PromptValueRules::Refusal>& refusal) {
    complain(refusal ? refusal->message : rules_.typeHint(),
             messageText(refusal ? prompt_message::refusalCaption : prompt_message::hintCaption));
}

// Reads both bounds. A missing one gets the value of the other.
bool PromptingDialog::readRange(const Entry& entry, ValueCopy& lower, ValueCopy& upper) {
    const bool hasStart = !(*entry.rangeFlags & rangeFlag::noLower);
    const bool hasEnd = !(*entry.rangeFlags & rangeFlag::noUpper);
    if ((hasStart && !readValue(start_, entry.start, lower)) ||
        (hasEnd && !readValue(end_, entry.end, upper)))
        return false;
    if (!hasStart) lower = upper;
    if (!hasEnd) upper = lower;
    const TextOrder texts(shown().document().reportDefinition()->getCaseInsensitiveSQLData());
    if (!hasStart || !hasEnd || compareFieldValues(lower.get(), upper.get(), rules_.type(), texts) <= 0)
        return true;
    start_.focus();
    complain(messageText(startBehindEnd), messageText(prompt_message::hintCaption));
    return false;
}

bool PromptingDialog::commit() {
    const PromptedParameter& parameter = shown();
    if (isChecked(prompt_item::setToNull)) {
        parameter.setNull();
        return true;
    }
    if (parameter.hasValueList() && !addPendingEntries()) return false;
    const std::vector<Entry> entries =
        parameter.hasValueList() ? entries_
                                 : std::vector{parameter.takesRanges() ? rangeEntry() : discreteEntry()};
    if (parameter.isGroup()) {
        std::vector<LONG> chosen;
        for (const Entry& entry : entries) chosen.push_back(entry.member);
        parameter.setTrueMembers(std::move(chosen));
        return true;
    }

    DSPromptingVarValue answer(parameter.answer().getParameterField());
    for (const Entry& entry : entries) {
        ValueCopy lower, upper;
        if (entry.rangeFlags) {
            if (!readRange(entry, lower, upper) ||
                answer.addRange(lower.get(), upper.get(), *entry.rangeFlags))
                return false;
        } else if (!readValue(discrete_, entry.start, lower)) {
            return false;
        } else {
            answer.addValue(lower.get());
        }
    }
    answer.setGiven(answer.getValueCount() > 0);
    parameter.answer().copyValuesFrom(answer);
    return true;
}

}  // namespace varnock
