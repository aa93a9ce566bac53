/*
 * Keeps the settings of one grouping consistent with each other and with the report fields that
 * depend on them. Setters change a value, correct the settings that no longer fit it, and then
 * bring the order formula or the group's name field up to date. Field slots change through one
 * function, which also registers the options as a dependant of the field, so that `update` hears
 * when a field changes type or is deleted. The owner group is tracked in the same way. Deriving
 * fields needs a report and attached options, so places are set before derived fields can follow.
 */
#include "model/groups/group_options.h"

#include "fields/definitions/field_collector.h"
#include "fields/definitions/formula_field.h"
#include "fields/manager/field_manager.h"
#include "formula/environment/condition_names.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/message_texts.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDGroupOptions, CZObject)

namespace {

constexpr ErrorNumber noSpecifiedGroups{29849};
constexpr LONG othersMessage = 16882;

// Fetches the text at the first call and keeps it for the rest of the run.
const CString& defaultOthersName() {
    static const CString name = messageText(othersMessage);
    return name;
}

CString othersName(const CString& name) {
    return name.empty() ? defaultOthersName() : name;
}

// The cast isn't checked, so it may be used only for slots that hold formulas. An empty slot gives
// null.
RDFormulaFieldDefinition* asFormula(const FieldReference& slot) {
    return static_cast<RDFormulaFieldDefinition*>(slot.get());
}

}  // namespace

// Sets the field in the body, because this registers the object as a dependant. The given
// direction yields to the condition: a Boolean field with condition 1 and `descending` ends up in
// record order.
RDGroupOptions::RDGroupOptions(RDFieldDefinition* conditionField, LONG condition, QVSortDirection direction,
                               FieldClaim claim)
    : claim_(claim),
      condition_(condition),
      sortDirection_(direction),
      specifiedOthersName_(defaultOthersName()),
      topNOthersName_(defaultOthersName()) {
    replaceFieldReference(conditionField_, conditionField);
    if (needsRecordOrder()) sortDirection_ = QVSortDirection::recordOrder;
}

// Delegates first, so that the object counts as constructed. If copying then throws, the
// destructor runs and releases the fields registered so far.
RDGroupOptions::RDGroupOptions(const RDGroupOptions& other, FieldClaim claim)
    : RDGroupOptions(nullptr, 0, QVSortDirection::ascending, claim) {
    copySettings(other);
}

RDGroupOptions& RDGroupOptions::operator=(const RDGroupOptions& other) {
    // Without this test, a self-assignment would delete the specified groups before copying them.
    if (this != &other) copySettings(other);
    return *this;
}

// Leaves `attached_` and `claim_` alone, since they describe this object's own place. Doesn't
// derive fields again either: the text of the order formula follows at the next setter or
// `setAttached` that updates it.
void RDGroupOptions::copySettings(const RDGroupOptions& other) {
    ownerKind_ = other.ownerKind_;
    groupNumber_ = other.groupNumber_;
    replaceFieldReference(conditionField_, other.conditionField());
    condition_ = other.condition_;
    sortDirection_ = other.sortDirection_;
    specifiedGroups_.reset();
    if (other.specifiedGroups_)
        specifiedGroups_ = std::make_unique<RDValueRangeList>(*other.specifiedGroups_);
    specifiedOthersName_ = other.specifiedOthersName_;
    topN_ = other.topN_;
    discardOtherGroups_ = other.discardOtherGroups_;
    topNOthersName_ = other.topNOthersName_;
    topNExtra_ = other.topNExtra_;
    topNValue_ = other.topNValue_;
    // Options that aren't attached take over even an empty slot, and otherwise refer to the same
    // field as `other`.
    if (!attached_ || other.groupNameField_) replaceFieldReference(groupNameField_, other.groupNameField());
    if (!attached_ || other.orderFormula_) replaceFieldReference(orderFormula_, other.orderFormula());
    replaceFieldReference(groupNameFormula_, other.groupNameFormula());
    useGroupNameFormula_ = other.useGroupNameFormula_;
    std::ranges::copy(other.extraSettings_, extraSettings_);
    suppressSubtotal = other.suppressSubtotal;
    suppressLabel = other.suppressLabel;
    report_ = other.report_;
    if (!attached_ || other.ownerGroup_) depend(other.ownerGroup_);
    enableHierarchicalGroupSorting = other.enableHierarchicalGroupSorting;
    replaceFieldReference(parentIdField_, other.parentIdField());
    replaceFieldReference(instanceIdField_, other.instanceIdField());
    sortPairs_ = other.sortPairs_;
}

RDGroupOptions::~RDGroupOptions() {
    // Releases all fields while this object can still be notified of their deletion.
    useGroupNameFormula_ = false;
    // Must run while `attached_` is still set, because only attached options notify the dependants
    // of these fields.
    clearDerivedFields();
    depend(nullptr);
    for (FieldReference* slot : {&conditionField_, &parentIdField_, &instanceIdField_}) {
        replaceFieldReference(*slot, nullptr);
    }
}

// --- References

int RDGroupOptions::countSlots(const RDFieldDefinition& field) const {
    int count = 0;
    // Has to list every field slot of the class. If one were left out, `replaceFieldReference`
    // would unregister from a field that the slot still uses.
    for (const FieldReference* slot : {&conditionField_, &groupNameField_, &orderFormula_, &groupNameFormula_,
                                       &parentIdField_, &instanceIdField_}) {
        if (slot->get() == &field) ++count;
    }
    return count;
}

// Counts the uses before the slot changes, so 0 means that `field` is new here and 1 that `old` is
// about to lose its last slot. If a field is both condition and parent ID, clearing the parent
// finds 2 and keeps the registration; clearing the condition then finds 1 and ends it.
void RDGroupOptions::replaceFieldReference(FieldReference& slot, RDFieldDefinition* field) {
    RDFieldDefinition* old = slot.get();
    if (old == field) return;
    if (field && countSlots(*field) == 0) field->addDependant(this);
    // Unregisters first, because releasing the last use may delete the field.
    if (old && countSlots(*old) == 1) old->removeDependant(this);
    slot.set(field);
}

void RDGroupOptions::clearDerivedFields() {
    for (FieldReference* slot : {&groupNameField_, &orderFormula_, &groupNameFormula_}) {
        // Notifies objects that show the group's name that the group is gone.
        if (slot->get() && attached_) slot->get()->notifyDependants(hint::deleted);
        replaceFieldReference(*slot, nullptr);
    }
}

// Moves the registration from the old group to the new one. The options don't own the group;
// `update` clears the pointer when the group is deleted.
void RDGroupOptions::depend(RDGroupAreaPair* group) {
    if (group == ownerGroup_) return;
    if (ownerGroup_) ownerGroup_->removeDependant(this);
    ownerGroup_ = group;
    if (group) group->addDependant(this);
}

RDFormulaFieldDefinition* RDGroupOptions::orderFormula() const noexcept {
    return asFormula(orderFormula_);
}

RDFormulaFieldDefinition* RDGroupOptions::groupNameFormula() const noexcept {
    return asFormula(groupNameFormula_);
}

// --- Places

void RDGroupOptions::attach(ReportInterface* report, WORD groupNumber, GroupKind ownerKind, bool attached) {
    report_ = report;
    groupNumber_ = groupNumber;
    ownerKind_ = ownerKind;
    setAttached(attached);
}

// Both steps do nothing unless `derivesFields` is true. Detaching therefore only stops the upkeep:
// the slots keep their fields.
void RDGroupOptions::setAttached(bool attached) {
    attached_ = attached;
    deriveGroupNameField();
    updateOrderFormula();
}

void RDGroupOptions::setOwnerGroup(RDGroupAreaPair* group) {
    // Comes first, because `derivesFields` requires an owner group for options of the kind
    // `report`.
    depend(group);
    ownerKind_ = GroupKind::report;
    if (group) {
        report_ = group->reportDefinition();
        groupNumber_ = group->code().groupNumber;
    }
    // Without a group but with a known report, the existing fields stay as they are. They are
    // released only if neither is left.
    if (!group && !report_) {
        clearDerivedFields();
    } else {
        setAttached(attached_);
    }
}

// --- Settings

void RDGroupOptions::setConditionField(RDFieldDefinition* field) {
    if (field != conditionField()) {
        // Reads both types before the replacement, which may delete the old field. Going from or
        // to no field doesn't count as a change of type.
        const bool typeChanges =
            field && conditionField_ && field->valueType() != conditionField_->valueType();
        const ValueType oldType = conditionField_ ? conditionField_->valueType() : ValueType::none;
        replaceFieldReference(conditionField_, field);
        enableHierarchicalGroupSorting = false;
        if (attached_ && groupNameField_) {
            if (typeChanges) {
                groupNameField_->notifyDependants(hint::valueTypeChanged, static_cast<WordParam>(oldType));
            }
            // Tests the slot again, because the first notification runs code of the dependants.
            if (groupNameField_) groupNameField_->notifyDependants(hint::fieldNameOrTypeChanged);
        }
    }
    // The formula's text can contain a null test that names the condition field.
    updateOrderFormula();
}

// Whether the groups must be in the order of the records, because each group ends at a certain truth value,
// such as the next "yes".
bool RDGroupOptions::needsRecordOrder() const {
    return conditionField_ && conditionField_->valueType() == ValueType::boolean && condition_ != 0;
}

// Remembers the old need, so that record order is undone only where the condition had forced it.
// For a Boolean field, going from condition 1 to 0 returns to ascending; record order chosen for a
// date field stays.
void RDGroupOptions::setCondition(LONG condition) {
    const bool neededRecordOrder = needsRecordOrder();
    condition_ = condition;
    // `setSortDirection` also drops the specified groups and updates the formula, so nothing is
    // left to do here.
    if (needsRecordOrder()) return setSortDirection(QVSortDirection::recordOrder);
    if (neededRecordOrder) sortDirection_ = QVSortDirection::ascending;
    updateOrderFormula();
}

void RDGroupOptions::setSortDirection(QVSortDirection direction) {
    sortDirection_ = direction;
    // The reverse of the rule in `setCondition`: another direction wins over a condition that
    // needs record order.
    if (direction != QVSortDirection::recordOrder && needsRecordOrder()) condition_ = 0;
    if (direction == QVSortDirection::specifiedOrder) {
        updateOrderFormula();
    } else {
        setSpecifiedGroups(nullptr);
    }
}

void RDGroupOptions::setSpecifiedGroups(const RDValueRangeList* groups) {
    // Copies before the old list is released, so `groups` may point to the options' own list. An
    // empty list counts as none.
    auto copy = groups && !groups->ranges.empty() ? std::make_unique<RDValueRangeList>(*groups) : nullptr;
    specifiedGroups_ = std::move(copy);
    if (!specifiedGroups_) specifiedOthersName_ = defaultOthersName();
    updateOrderFormula();
}

void RDGroupOptions::setSpecifiedOthersName(const CString& name) {
    specifiedOthersName_ = othersName(name);
}

void RDGroupOptions::setTopNOthersName(const CString& name) {
    topNOthersName_ = othersName(name);
}

void RDGroupOptions::setTopOrBottomN(WORD topN, bool discardOtherGroups, WORD topNExtra) {
    topN_ = topN;
    discardOtherGroups_ = discardOtherGroups;
    topNExtra_ = topNExtra;
    // Erases the percentage, so `setTopNValue` has to be called after this function, not before.
    topNValue_ = 0;
    if (topN == 0) topNOthersName_ = defaultOthersName();
}

// Drops the pairs that sort by the removed summary and closes the gap in the indexes. If 1 is
// removed, summaries 0, 1 and 2 become 0 and 1. The limit goes only if this removal empties the
// list; a list that was empty before keeps it.
void RDGroupOptions::summaryRemoved(LONG index) {
    if (std::erase_if(sortPairs_, [=](const auto& pair) { return pair.second == index; }) > 0 &&
        sortPairs_.empty())
        setTopOrBottomN(0, false, 0);
    // The comparison counts as 1 or 0, so only indexes behind the removed one move.
    for (auto& [direction, summary] : sortPairs_) summary -= summary > index;
}

// A new formula doesn't switch its own use on; that takes `setUseGroupNameFormula` afterwards.
void RDGroupOptions::setGroupNameFormula(RDFormulaFieldDefinition* formula) {
    replaceFieldReference(groupNameFormula_, formula);
    if (!formula) useGroupNameFormula_ = false;
    deriveGroupNameField();
}

void RDGroupOptions::setUseGroupNameFormula(bool use) {
    // Looks at the text only now, so the formula and its text must be set first.
    useGroupNameFormula_ = use && groupNameFormula() && !groupNameFormula()->text().empty();
}

// --- Questions

OthersMode RDGroupOptions::othersMode() const noexcept {
    // Without specified groups the answer is `keepOwnGroups`, so callers that need real groups
    // must test for them too.
    return specifiedGroups_ ? specifiedGroups_->othersMode : OthersMode::keepOwnGroups;
}

bool RDGroupOptions::isSpecifiedOrderDiscardingOthers() const noexcept {
    return sortDirection_ == QVSortDirection::specifiedOrder && specifiedGroups_ &&
           othersMode() == OthersMode::discard;
}

bool RDGroupOptions::isSpecifiedOrderKeepingOwnGroups() const noexcept {
    return sortDirection_ == QVSortDirection::specifiedOrder && specifiedGroups_ &&
           othersMode() == OthersMode::keepOwnGroups;
}

// The order of the tests decides. A specified order that gathers or discards the others gives 3,
// even with a limit or a name formula. A text field in ascending order with `topN_` 5 and no name
// formula gives 4 if the others are kept, but 0 if they are discarded.
LONG RDGroupOptions::getGroupOrderKind() const {
    const bool isSpecified = sortDirection_ == QVSortDirection::specifiedOrder;
    const bool keepsOthers = hasLimit() && !discardOtherGroups_;
    const bool isText = conditionField_ && conditionField_->valueType() == ValueType::string;
    if (isSpecified && othersMode() != OthersMode::keepOwnGroups) return 3;
    if (isSpecified || keepsOthers) return useGroupNameFormula_ ? 5 : 4;
    if (useGroupNameFormula_) return 1;
    return isText ? 0 : 2;
}

bool RDGroupOptions::hasSpecialGroupOrder() const {
    if (orderFormula_ && report_ && report_->anyGridDemandsGroupOrder()) return true;
    // These are the cases in which `getGroupOrderKind` returns 3, 4 or 5.
    return sortDirection_ == QVSortDirection::specifiedOrder || (hasLimit() && !discardOtherGroups_);
}

ErrorNumber RDGroupOptions::checkSpecifiedOrder() const {
    if (sortDirection_ != QVSortDirection::specifiedOrder || specifiedGroups_) return errors::none;
    return setError(noSpecifiedGroups, errors::none,
                    groupNameField_ ? groupNameField_->getName() : CString());
}

void RDGroupOptions::collectFields(FieldCollector& collector, bool withNameFormula) const {
    for (const FieldReference* slot : {&orderFormula_, &groupNameFormula_, &groupNameField_, &conditionField_,
                                       &parentIdField_, &instanceIdField_}) {
        // Compares the address of the slot, not its field, so the same formula in another slot is
        // still collected.
        if (slot == &groupNameFormula_ && !withNameFormula) continue;
        if (*slot) (*slot)->collectFields(collector);
    }
}

void RDGroupOptions::update(CZObject* sender, DWORD hint1, WordParam hint2) {
    if (sender == ownerGroup_) {
        if (hint1 == hint::deleted) {
            // Drops the pointer directly instead of through `depend`, since the group is already
            // being deleted.
            ownerGroup_ = nullptr;
            // Clears the report too, because it may be in the middle of its own deletion.
            report_ = nullptr;
            replaceFieldReference(conditionField_, nullptr);
        } else if ((hint1 == hint::groupOptionsChanged || hint1 == hint::groupNumberChanged) &&
                   groupNameField_) {
            // Notifies formulas that use the group's name: `GroupName` finds the outermost group by a column,
            // which may now be another group.
            groupNameField_->notifyDependants(hint::groupOptionsChanged);
        }
        return;
    }
    if (hint1 == hint::valueTypeChanged && sender == conditionField()) {
        // Keeps the condition if it means the same for the new type, such as "for each month" after dates get
        // times.
        const auto oldType = static_cast<ValueType>(hint2);
        const TextView word = getGroupConditionWord(oldType, condition_);
        // `std::exchange` resets the condition within the test, and only if its meaning has
        // changed. The direction returns to ascending only if a Boolean condition was really in
        // force, because that one had required record order.
        if (getGroupConditionWord(conditionField()->valueType(), condition_) != word &&
            std::exchange(condition_, 0) != 0 && oldType == ValueType::boolean) {
            sortDirection_ = QVSortDirection::ascending;
        }
        if (attached_ && groupNameField_) groupNameField_->notifyDependants(hint1, hint2);
    }
    if (hint1 != hint::deleted) return;
    if (sender == conditionField()) {
        replaceFieldReference(conditionField_, nullptr);
        condition_ = 0;
        // The name formula is released along with the derived fields, so its use has to end too.
        useGroupNameFormula_ = false;
        clearDerivedFields();
    }
    // Runs after the test above rather than instead of it, because one field may fill several
    // slots.
    for (FieldReference* slot : {&parentIdField_, &instanceIdField_}) {
        if (sender == slot->get()) replaceFieldReference(*slot, nullptr);
    }
    // Ignores the notification if the options maintain the fields below themselves: `clearDerivedFields` has
    // sent it.
    if (attached_) return;
    // Reached only by options that aren't attached, such as copies, which must let go of a shared
    // field when it is deleted.
    for (FieldReference* slot : {&groupNameField_, &orderFormula_, &groupNameFormula_}) {
        if (sender == slot->get()) replaceFieldReference(*slot, nullptr);
    }
}

}  // namespace varnock
