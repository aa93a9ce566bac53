#include "ui/prompting/prompting_dialog.h"

#include "formula/value.h"
#include "foundation/text/locale_text.h"
#include "foundation/text/message_texts.h"
#include "model/document/report_document.h"
#include "records/parameters/run_parameters.h"

namespace varnock {

namespace {

constexpr DWORD emperorEraCalendar = 3;

constexpr LONG exclusiveGroupPrompt = 17284;
constexpr LONG groupPrompt = 17285;
constexpr LONG discreteLabelText = 18071;
constexpr LONG groupLabelText = 18072;
constexpr LONG groupHeaderText = 18074;
constexpr LONG discreteHeaderText = 18084;
constexpr LONG rangeHeaderText = 18085;
constexpr LONG mixedHeaderText = 18086;

const DSPromptingVarValue* findEarlierAnswer(const DSReportParameters* previous,
                                             const RDPromptingVarFieldDefinition& field) {
    const auto* document = dynamic_cast<const RDReportDocument*>(field.getDocument());
    const DSDataSourceParameters* set = previous ? previous->findParameterSet(document) : nullptr;
    return set ? set->findValue(field.parameterNumber()) : nullptr;
}

}  // namespace

PromptAnswer PromptingDialog::collectValues(Handle hostWindow, std::span<DSPromptingVarValue* const> values,
                                            const DSReportParameters* previous) {
    std::vector<DSPromptingVarValue*> asked;
    std::vector<std::unique_ptr<DSPromptingVarValue>> answers;
    for (DSPromptingVarValue* value : values) {
        if (!isPromptedFor(*value)) continue;
        const DSPromptingVarValue* earlier = findEarlierAnswer(previous, *value->getParameterField());
        asked.push_back(value);
        answers.push_back(std::make_unique<DSPromptingVarValue>(earlier ? *earlier : *value));
    }
    if (asked.empty()) return PromptAnswer::given;
    PromptingDialog dialog(hostWindow, answers);
    if (dialog.doModal() != dialogId::ok)
        return dialog.lackedUser() ? PromptAnswer::nobodyThere : PromptAnswer::cancelled;
    for (std::size_t i = 0; i < asked.size(); ++i) asked[i]->copyValuesFrom(*answers[i]);
    return PromptAnswer::given;
}

PromptingDialog::PromptingDialog(Handle hostWindow,
                                 std::span<const std::unique_ptr<DSPromptingVarValue>> answers)
    : CZDialog(prompt_item::layout(), hostWindow),
      parameters_(PromptedParameter::gather(answers)),
      hasPickers_(!isCalendarAvailable(emperorEraCalendar)) {}

void PromptingDialog::onInitDialog() {
    using namespace prompt_item;
    parameterList_.onSelected = [this] { onParameterSelected(); };
    valueList_.onSelected = [this] { updateButtons(); };
    discrete_.onChanged = start_.onChanged = end_.onChanged = [this] { updateButtons(); };
    item(addDiscrete).onClicked = [this] { addDiscreteEntry(); };
    item(addRange).onClicked = [this] { addRangeEntry(); };
    item(deleteEntry).onClicked = [this] { onDelete(); };
    item(setToNull).onClicked = [this] { onNullClicked(); };
    for (const DWORD id : {noLowerBound, noUpperBound})
        item(id).onClicked = [this, id] { onBoundClicked(id); };
    for (const PromptedParameter& parameter : parameters_) parameterList_.addString(parameter.listText());
    showParameter(0);
    focusFirstSlot();
}

void PromptingDialog::onOK() {
    if (!commit()) return;
    // Values for the parameters that the user hasn't answered. They are stored only when the dialog ends,
    // because the user may still enter others.
    std::vector<std::pair<DSPromptingVarValue*, ValueCopy>> fallbackValues;
    for (std::size_t index = 0; index < parameters_.size(); ++index) {
        const PromptedParameter& parameter = parameters_[index];
        if (parameter.isAnswered()) continue;
        // Without a default value, takes the slot's suggestion only if the user has seen it.
        const bool mayUseFallback = wasShown_[index] || parameter.hasDefault();
        std::optional<PromptValueRules::Refusal> refusal;
        if (const ValueCopy value =
                mayUseFallback ? parameter.fallbackValue(hasPickers_, refusal) : ValueCopy()) {
            fallbackValues.emplace_back(&parameter.answer(), value);
            continue;
        }
        showParameter(index);
        focusFirstSlot();
        if (mayUseFallback) explain(refusal);
        return;
    }
    for (const auto& [answer, value] : fallbackValues) answer->setSingleValue(value.get());
    CZDialog::onOK();
}

void PromptingDialog::onParameterSelected() {
    const auto wanted = static_cast<std::size_t>(parameterList_.selection());
    if (wanted == shownIndex_) return;
    parameterList_.select(static_cast<LONG>(shownIndex_));
    if (!commit()) return;
    showParameter(wanted);
    focusFirstSlot();
}

void PromptingDialog::showParameter(std::size_t index) {
    shownIndex_ = index;
    wasShown_[index] = true;
    parameterList_.select(static_cast<LONG>(index));
    rules_ = PromptValueRules(shown().field().valueType(), shown().options());
    PromptSlot::Setup setup = shown().slotSetup(rules_);
    setup.hasPickers = hasPickers_ && isMomentType(rules_.type()) && !setup.isReadOnly;
    discrete_.configure(shown().takesDiscreteValues() ? setup : PromptSlot::Setup());
    for (PromptSlot* bound : {&start_, &end_})
        bound->configure(shown().takesRanges() ? setup : PromptSlot::Setup());
    setChecked(prompt_item::setToNull, shown().isNull());
    showTexts();
    loadAnswer();
    arrange();
}

void PromptingDialog::showTexts() {
    const PromptedParameter& parameter = shown();
    const bool isGroup = parameter.isGroup();
    item(prompt_item::promptText)
        .setText(!isGroup
                     ? parameter.options().promptText
                     : messageText(parameter.options().exclusiveGroup ? exclusiveGroupPrompt : groupPrompt));
    item(prompt_item::discreteLabel).setText(messageText(isGroup ? groupLabelText : discreteLabelText));

    // Splits the list's header at its tabs, and places the last part above the second column.
    const CString header = messageText(isGroup                           ? groupHeaderText
                                       : !parameter.takesRanges()        ? discreteHeaderText
                                       : parameter.takesDiscreteValues() ? mixedHeaderText
                                                                         : rangeHeaderText);
    const LONG tab = header.find(u'\t');
    Control& startHeader = item(prompt_item::listHeader);
    startHeader.setText(tab < 0 ? header : header.left(tab));
    endHeader_.setText(tab < 0 ? CString() : header.mid(header.findLast(u'\t') + 1));
    const LONG secondColumn = valueList_.place().width() * 6 / 10;
    valueList_.setSecondColumnAt(parameter.takesRanges() ? secondColumn : 0);
    RECT rect = startHeader.place();
    rect.left += secondColumn;
    endHeader_.move(rect);
}

void PromptingDialog::loadAnswer() {
    const PromptedParameter& parameter = shown();
    const DSPromptingVarValue& answer = parameter.answer();
    startAnew();
    if (parameter.isNull()) return;
    for (PromptSlot* slot : {&discrete_, &start_, &end_}) slot->suggest();

    if (parameter.isGroup()) {
        for (const LONG member : parameter.trueMembers()) {
            discrete_.select(member);
            if (!parameter.hasValueList()) break;
            addToList(discreteEntry());
        }
    } else if (parameter.takesRanges()) {
        for (std::size_t index = 0; index < answer.getRangeCount(); ++index) {
            showRange(answer.getRangeAt(index));
            if (parameter.hasValueList()) addToList(rangeEntry());
        }
        if (parameter.hasValueList()) setRangeFlags(rangeFlag::closed);
    } else {
        for (std::size_t index = 0; index < answer.getValueCount(); ++index) {
            discrete_.offer(promptedValue(answer.getValueDataAt(index)));
            if (parameter.hasValueList()) addToList(discreteEntry());
        }
    }
}

void PromptingDialog::startAnew() {
    entries_.clear();
    valueList_.resetContent();
    setRangeFlags(rangeFlag::closed);
}

PromptedValue PromptingDialog::promptedValue(const void* value) const {
    return {rules_.textOf(value), {rules_.type(), value}};
}

void PromptingDialog::showRange(const DSPromptingVarValue::Range& range) {
    if (range.flags & rangeFlag::noLower)
        start_.clear();
    else
        start_.offer(promptedValue(range.lower));
    if (range.flags & rangeFlag::noUpper)
        end_.clear();
    else
        end_.offer(promptedValue(range.upper));
    setRangeFlags(range.flags);
}

BYTE PromptingDialog::rangeFlags() const {
    using namespace prompt_item;
    const auto flag = [this](DWORD box, BYTE bit) { return isChecked(box) ? bit : 0; };
    return static_cast<BYTE>(flag(includeStart, rangeFlag::lowerIncluded) |
                             flag(includeEnd, rangeFlag::upperIncluded) |
                             flag(noLowerBound, rangeFlag::noLower) | flag(noUpperBound, rangeFlag::noUpper));
}

void PromptingDialog::setRangeFlags(BYTE flags) {
    using namespace prompt_item;
    setChecked(noLowerBound, flags & rangeFlag::noLower);
    setChecked(noUpperBound, flags & rangeFlag::noUpper);
    setChecked(includeStart, (flags & rangeFlag::lowerIncluded) && !isChecked(noLowerBound));
    setChecked(includeEnd, (flags & rangeFlag::upperIncluded) && !isChecked(noUpperBound));
    suggestedFlags_ = rangeFlags();
}

// Shows and enables controls, depending on the parameter and the check boxes.
void PromptingDialog::arrange() {
    using namespace prompt_item;
    const PromptedParameter& parameter = shown();
    const bool hasDiscrete = parameter.takesDiscreteValues();
    const bool hasRanges = parameter.takesRanges();
    const bool hasList = parameter.hasValueList();
    const bool isInUse = !isChecked(setToNull);
    const bool hasStart = isInUse && !isChecked(noLowerBound);
    const bool hasEnd = isInUse && !isChecked(noUpperBound);
    const auto offer = [this](std::initializer_list<DWORD> ids, bool visible, bool enabled) {
        for (const DWORD id : ids) {
            item(id).show(visible);
            item(id).enable(enabled);
        }
    };
    offer({setToNull}, parameter.allowsNull(), true);
    offer({discreteLabel}, hasDiscrete, isInUse);
    offer({addDiscrete}, hasDiscrete && hasList, isInUse);
    offer({rangeSeparator}, hasDiscrete && hasRanges, true);
    offer({startLabel, includeStart}, hasRanges, hasStart);
    offer({endLabel, includeEnd}, hasRanges, hasEnd);
    offer({noLowerBound, noUpperBound}, hasRanges, isInUse);
    offer({addRange}, hasRanges && hasList, isInUse);
    offer({listSeparator, listHeader, valueList, deleteEntry}, hasList, isInUse);
    endHeader_.show(hasList);
    endHeader_.enable(isInUse);

    discrete_.arrange(hasDiscrete, isInUse);
    start_.arrange(hasRanges, hasStart);
    end_.arrange(hasRanges, hasEnd);
    updateButtons();
}

void PromptingDialog::updateButtons() {
    using namespace prompt_item;
    if (isChecked(setToNull)) return;
    item(addDiscrete).enable(!discrete_.text().empty());
    item(addRange).enable((isChecked(noLowerBound) || !start_.text().empty()) &&
                          (isChecked(noUpperBound) || !end_.text().empty()));
    item(deleteEntry).enable(valueList_.selection() != ItemBox::none);
}

void PromptingDialog::focusFirstSlot() {
    if (isChecked(prompt_item::setToNull)) return setFocus(item(prompt_item::setToNull));
    (shown().takesDiscreteValues()          ? discrete_
     : isChecked(prompt_item::noLowerBound) ? end_
                                            : start_)
        .focus();
}

void PromptingDialog::onNullClicked() {
    const bool isNull = isChecked(prompt_item::setToNull);
    for (PromptSlot* slot : {&discrete_, &start_, &end_}) {
        if (isNull)
            slot->clear();
        else
            slot->suggest();
    }
    startAnew();
    arrange();
    focusFirstSlot();
}

void PromptingDialog::leaveOpen(DWORD box, bool isOpen) {
    using namespace prompt_item;
    const bool isLower = box == noLowerBound;
    setChecked(box, isOpen);
    setChecked(isLower ? includeStart : includeEnd, !isOpen);
    PromptSlot& slot = isLower ? start_ : end_;
    if (isOpen)
        slot.clear();
    else
        slot.suggest();
    if (!isOpen) suggestedFlags_ |= isLower ? rangeFlag::lowerIncluded : rangeFlag::upperIncluded;
}

// Updates the range after a click on "no lower bound" or "no upper bound". Unchecks the other of these two
// boxes, because a range needs at least one bound.
void PromptingDialog::onBoundClicked(DWORD clicked) {
    using namespace prompt_item;
    const DWORD other = clicked == noLowerBound ? noUpperBound : noLowerBound;
    leaveOpen(clicked, isChecked(clicked));
    if (isChecked(clicked) && isChecked(other)) leaveOpen(other, false);
    arrange();
}

}  // namespace varnock
