/*
 * Adds to the base class what ties a formula to alerts, format options and groups: the name that
 * its kind gives it, its claims on alerts, and the end of its life. The compiler hands over alerts
 * and the expert value, and the end of the last use drops both. For some kinds the owner then
 * deletes the formula, so a caller must not touch the object after `releaseUse` or `unhold` unless
 * it has another claim on it.
 */
#include "fields/definitions/formula_field.h"

#include <algorithm>

#include "fields/definitions/field_collector.h"
#include "fields/manager/field_manager.h"
#include "formula/environment/condition_names.h"
#include "formula/experts/custom_function_call.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDFormulaFieldDefinition, RDFormulaFieldDefinitionBase)

namespace {

// Whether formulas of this kind are deleted after their last use, because they belong to the objects that use
// them.
bool endsWithLastUse(FormulaKind kind) {
    return kind == FormulaKind::groupOrder || kind == FormulaKind::condition ||
           kind == FormulaKind::groupName || kind == FormulaKind::alertCondition ||
           kind == FormulaKind::alertMessage;
}

// Alert conditions and messages are left out: the end of their last use can delete them, but the
// end of a hold doesn't.
bool endsWithLastHold(FormulaKind kind) {
    return kind == FormulaKind::groupOrder || kind == FormulaKind::condition ||
           kind == FormulaKind::groupName;
}

// The name that belongs to the kind wins; `given` counts only if there is none.
CString nameOf(const CString& given, FormulaKind kind, LONG conditionId) {
    const TextView usual =
        kind == FormulaKind::condition ? getConditionFormulaName(conditionId) : getFormulaKindName(kind);
    return usual.empty() ? given : CString(usual);
}

}  // namespace

RDFormulaFieldDefinition::RDFormulaFieldDefinition(RDFieldManagerBase* owner)
    : RDFormulaFieldDefinitionBase(owner) {}

RDFormulaFieldDefinition::RDFormulaFieldDefinition(RDFieldManagerBase* owner, const CString& name,
                                                   FormulaKind kind, LONG attributeCode, LONG conditionId,
                                                   RDFieldDefinition* formattedField,
                                                   ReportObject* formattedObject)
    : RDFormulaFieldDefinitionBase(owner, nameOf(name, kind, conditionId), kind, attributeCode) {
    formattedField_.set(formattedField);
    formattedObject_ = formattedObject;
}

// Defined here because `expertValue_` needs a complete type for its deletion, and the headers only
// declare that type.
RDFormulaFieldDefinition::~RDFormulaFieldDefinition() = default;

bool RDFormulaFieldDefinition::isTemplateField() const {
    return text_.find(u"Varnock Report Template Field") >= 0;
}

RDFormulaFieldDefinition* RDFormulaFieldDefinition::cloneFormulaField() const {
    auto* manager = objectCast<RDFieldManager>(owner());
    RDFormulaFieldDefinition* copy = nullptr;
    if (!manager || manager->createFormulaField(storedName(), copy, formulaKind_, attributeCode_, 0,
                                                formattedField_.get(), formattedObject())) {
        return nullptr;
    }
    // Restores the name: `createFormulaField` names a condition formula after its format option, which isn't
    // known here.
    copy->setName(storedName());
    // Takes over neither code nor alerts: the copy gets its own when it is compiled for its first
    // use.
    copy->setFormulaText(text_, syntax_);
    copy->setLinkedField(linkedField_.get());
    return copy;
}

void RDFormulaFieldDefinition::setAlerts(std::vector<CountedPtr<ReportAlert>> alerts) {
    // Claims nothing for an unused formula, because the claims are given back when the last use
    // ends.
    if (useCount() > 0) claimAlerts(std::move(alerts));
}

void RDFormulaFieldDefinition::claimAlerts(std::vector<CountedPtr<ReportAlert>> alerts) {
    // A change from {A, B} to {B, C} registers with B and C, then leaves A and B. After the swap,
    // `alerts` holds the old list, whose references end with this function.
    for (const auto& alert : alerts) alert->addDependant(this);
    alerts_.swap(alerts);
    for (const auto& alert : alerts) alert->removeDependant(this);
}

void RDFormulaFieldDefinition::setExpertValue(std::unique_ptr<FormulaExpertCustomFunctionCall> call) {
    expertValue_ = std::move(call);
}

void RDFormulaFieldDefinition::discardCompiledCode() {
    RDFormulaFieldDefinitionBase::discardCompiledCode();
    expertValue_.reset();
}

void RDFormulaFieldDefinition::releaseUse() {
    // The rest runs only when this call takes the count from 1 to 0, not for a surplus release.
    const bool wasUsed = useCount() > 0;
    RDFormulaFieldDefinitionBase::releaseUse();
    if (!wasUsed || useCount() > 0) return;
    claimAlerts({});
    linkedField_.set(nullptr);
    if (!endsWithLastUse(formulaKind_) || !owner() || owner()->defersCompiling()) return;
    // A held formula must stay in memory, so its dependants are only told to let go of it. Without
    // holds it is deleted, which has to be the last step because `this` may be gone afterwards.
    if (holdCount() > 0) {
        notifyDependants(hint::deleted);
    } else {
        owner()->deleteFormulaField(*this);
    }
}

void RDFormulaFieldDefinition::unhold() {
    RDFormulaFieldDefinitionBase::unhold();
    if (!isClaimed() && endsWithLastHold(formulaKind_) && owner() && !owner()->defersCompiling()) {
        owner()->deleteFormulaField(*this);
    }
}

void RDFormulaFieldDefinition::update(CZObject* sender, DWORD hint1, WordParam hint2) {
    const bool isAlert =
        std::ranges::any_of(alerts_, [sender](const auto& alert) { return alert.get() == sender; });
    // Must be caught here, because the base class ignores senders that aren't fields.
    if (hint1 == hint::alertNameChanged && isAlert) {
        compile().ignore();
    } else {
        RDFormulaFieldDefinitionBase::update(sender, hint1, hint2);
    }
}

void RDFormulaFieldDefinition::collectFields(FieldCollector& collector) {
    RDFormulaFieldDefinitionBase::collectFields(collector);
    // Repeats the check of the base class, whose early return doesn't stop this function from
    // following the alerts.
    if (formulaKind_ == FormulaKind::condition && !collector.withConditions()) return;
    for (const auto& alert : alerts_) {
        if (auto* condition = alert->conditionFormula()) condition->collectFields(collector);
        if (auto* message = alert->messageFormula()) message->collectFields(collector);
    }
}

}  // namespace varnock
