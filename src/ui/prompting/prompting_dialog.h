// The dialog that asks for the values of parameters, one parameter at a time.
#pragma once

#include "ui/prompting/prompted_parameter.h"
#include "ui/prompting/prompting_template.h"

namespace varnock {

class DSReportParameters;
enum class PromptAnswer;

class PromptingDialog final : public CZDialog {
public:
    // Offers the answers of an earlier run, if there are any. Changes the values only if the user presses OK.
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

    // --- Showing a parameter (defined in prompting_dialog.cpp).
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

    // --- Reading the input (defined in prompting_entries.cpp). Functions that fail have told the user why.
    Entry discreteEntry() const;
    Entry rangeEntry() const;
    bool addDiscreteEntry();
    bool addRangeEntry();
    // Adds what the user has entered without pressing the Add button.
    bool addPendingEntries();
    void onDelete();
    // Adds the content of the slots to the value list. If the list already has the entry, only selects it.
    void addToList(const Entry& entry);
    bool makeCanonical(PromptSlot& slot);
    bool readValue(PromptSlot& slot, const PromptedValue& entered, ValueCopy& value);
    bool readRange(const Entry& entry, ValueCopy& lower, ValueCopy& upper);
    // Tells the user why a value was refused. Without a refusal, tells which type of value is expected.
    void explain(const std::optional<PromptValueRules::Refusal>& refusal);
    bool commit();

    const std::vector<PromptedParameter> parameters_;
    std::size_t shownIndex_ = 0;
    std::vector<bool> wasShown_ = std::vector<bool>(parameters_.size());
    PromptValueRules rules_;
    // Whether slots have buttons that pick days and times. False if the user's locale has the Japanese
    // calendar, because the buttons can't show the years of an era.
    const bool hasPickers_;
    PromptSlot discrete_{*this, prompt_item::discreteSlot, rules_};
    PromptSlot start_{*this, prompt_item::startSlot, rules_};
    PromptSlot end_{*this, prompt_item::endSlot, rules_};
    ListBox& parameterList_ = item<ListBox>(prompt_item::parameterList);
    ListBox& valueList_ = item<ListBox>(prompt_item::valueList);
    Control& endHeader_ = add(ControlKind::label, dialogId::none, {}, {}, controlStyle::noPrefix);
    // In the order of the value list.
    std::vector<Entry> entries_;
    // The check boxes of the range as the dialog itself has set them: any difference is the user's.
    BYTE suggestedFlags_ = 0;
};

namespace prompt_message {
inline constexpr LONG refusalCaption = 17046;
inline constexpr LONG hintCaption = 17157;
}  // namespace prompt_message

}  // namespace varnock
