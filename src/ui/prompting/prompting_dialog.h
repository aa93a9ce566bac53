// Asks for the values of parameters, one parameter at a time.
#pragma once

#include "ui/prompting/prompted_parameter.h"
#include "ui/prompting/prompting_template.h"

namespace varnock {

class DSReportParameters;
enum class PromptAnswer;

class PromptingDialog final : public CZDialog {
public:
    // The answers of an earlier run are offered again. Only OK changes the values.
    static PromptAnswer collectValues(Handle hostWindow, std::span<DSPromptingVarValue* const> values,
                                      const DSReportParameters* previous);

private:
    // A value, a range or a member of a group, as the user has entered it.
    struct Entry {
        friend bool operator==(const Entry&, const Entry&) = default;

        PromptedValue start;
        PromptedValue end{};
        std::optional<BYTE> rangeFlags{};
        LONG member = ItemBox::none;
    };

    PromptingDialog(Handle hostWindow, std::span<const std::unique_ptr<DSPromptingVarValue>> answers);

    void onInitDialog() override;
    void onOK() override;

    // --- Showing (prompting_dialog.cpp).
    const PromptedParameter& shown() const { return parameters_[shownIndex_]; }
    bool isChecked(DWORD id) const { return item<CheckBox>(id).isChecked(); }
    void setChecked(DWORD id, bool checked) { item<CheckBox>(id).setChecked(checked); }
    void onParameterSelected();
    void showParameter(std::size_t index);
    void showTexts();
    void loadAnswer();
    void startAnew();
    PromptedValue promptedValue(const void* value) const;
    void showRange(const DSPromptingVarValue::Range& range);
    BYTE rangeFlags() const;
    void setRangeFlags(BYTE flags);
    void arrange();
    void updateButtons();
    void focusFirstSlot();
    void onNullClicked();
    void leaveOpen(DWORD box, bool isOpen);
    void onBoundClicked(DWORD clicked);

    // --- Taking what was entered (prompting_entries.cpp). What fails has told the user why.
    Entry discreteEntry() const;
    Entry rangeEntry() const;
    bool addDiscreteEntry();
    bool addRangeEntry();
    // What was entered counts, though nobody has pressed its Add button.
    bool addPendingEntries();
    void onDelete();
    // Adds what the slots show to the value list; an entry that is there is only selected.
    void addToList(const Entry& entry);
    bool makeCanonical(PromptSlot& slot);
    bool readValue(PromptSlot& slot, const PromptedValue& entered, ValueCopy& value);
    bool readRange(const Entry& entry, ValueCopy& lower, ValueCopy& upper);
    // Without a refusal, what is missing is a value of the right kind.
    void explain(const std::optional<PromptValueRules::Refusal>& refusal);
    bool commit();

    const std::vector<PromptedParameter> parameters_;
    std::size_t shownIndex_ = 0;
    std::vector<bool> wasShown_ = std::vector<bool>(parameters_.size());
    PromptValueRules rules_;
    // Calendars can't show the years of an era.
    const bool hasPickers_;
    PromptSlot discrete_{*this, prompt_item::discreteSlot, rules_};
    PromptSlot start_{*this, prompt_item::startSlot, rules_};
    PromptSlot end_{*this, prompt_item::endSlot, rules_};
    ListBox& parameterList_ = item<ListBox>(prompt_item::parameterList);
    ListBox& valueList_ = item<ListBox>(prompt_item::valueList);
    Control& endHeader_ = add(ControlKind::label, dialogId::none, {}, {}, controlStyle::noPrefix);
    // In the order of the value list.
    std::vector<Entry> entries_;
    // As the dialog itself has set the boxes of the range.
    BYTE suggestedFlags_ = 0;
};

namespace prompt_message {
inline constexpr LONG refusalCaption = 17046;
inline constexpr LONG hintCaption = 17157;
}  // namespace prompt_message

}  // namespace varnock
