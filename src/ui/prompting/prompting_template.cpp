#include "ui/prompting/prompting_template.h"

namespace varnock::prompt_item {

const DialogTemplate& layout() {
    using enum ControlKind;
    static constexpr DialogItem items[] = {
        dialogItem(label, dialogId::none, u"Parameter Fields:", 7, 6, 138, 8),
        dialogItem(list, parameterList, u"", 7, 15, 293, 44),
        dialogItem(label, promptText, u"", 7, 62, 283, 32, controlStyle::noPrefix),
        dialogItem(frame, dialogId::none, u"", 7, 104, 293, 1),
        dialogItem(check, setToNull, u"Set to &NULL value", 209, 94, 89, 10),
        dialogItem(label, discreteLabel, u"Discrete va&lues", 7, 110, 82, 8),
        dialogItem(edit, discreteSlot.edit, u"", 91, 108, 128, 12),
        dialogItem(combo, discreteSlot.combo, u"", 91, 108, 128, 12),
        dialogItem(datePicker, discreteSlot.datePicker, u"Pick a day", 193, 108, 13, 12),
        dialogItem(timePicker, discreteSlot.timePicker, u"Pick a time", 206, 108, 13, 12),
        dialogItem(button, addDiscrete, u"&Add", 255, 108, 45, 14),
        dialogItem(frame, rangeSeparator, u"", 7, 124, 293, 1),
        dialogItem(label, startLabel, u"&Start of range", 7, 132, 82, 8),
        dialogItem(edit, startSlot.edit, u"", 91, 130, 128, 12),
        dialogItem(combo, startSlot.combo, u"", 91, 130, 128, 12),
        dialogItem(datePicker, startSlot.datePicker, u"Pick a day", 193, 130, 13, 12),
        dialogItem(timePicker, startSlot.timePicker, u"Pick a time", 206, 130, 13, 12),
        dialogItem(check, includeStart, u"&Include value", 225, 131, 72, 10),
        dialogItem(label, endLabel, u"&End of range", 7, 147, 82, 8),
        dialogItem(edit, endSlot.edit, u"", 91, 145, 128, 12),
        dialogItem(combo, endSlot.combo, u"", 91, 145, 128, 12),
        dialogItem(datePicker, endSlot.datePicker, u"Pick a day", 193, 145, 13, 12),
        dialogItem(timePicker, endSlot.timePicker, u"Pick a time", 206, 145, 13, 12),
        dialogItem(check, includeEnd, u"In&clude value", 225, 146, 72, 10),
        dialogItem(check, noLowerBound, u"No l&ower Bound", 67, 161, 87, 10),
        dialogItem(check, noUpperBound, u"No &upper Bound", 159, 161, 88, 10),
        dialogItem(button, addRange, u"A&dd", 255, 159, 45, 14),
        dialogItem(frame, listSeparator, u"", 7, 175, 293, 1),
        dialogItem(label, listHeader, u"Value/Start\t\t\tEnd", 7, 177, 239, 8),
        dialogItem(list, valueList, u"", 7, 186, 244, 34),
        dialogItem(button, deleteEntry, u"Dele&te", 254, 186, 46, 14),
        dialogItem(frame, dialogId::none, u"", 7, 223, 293, 1),
        dialogItem(button, dialogId::ok, u"OK", 143, 233, 50, 14, controlStyle::isDefault),
        dialogItem(button, dialogId::cancel, u"Cancel", 197, 233, 50, 14),
        dialogItem(button, dialogId::help, u"Help", 251, 233, 50, 14),
    };
    static constexpr DialogTemplate whole = dialogTemplate(22744, u"Enter Parameter Values", 308, 254, items);
    return whole;
}

}  // namespace varnock::prompt_item
