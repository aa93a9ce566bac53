// Highlighting rules, which change the look of a field object depending on values. Each rule becomes part of
// the formulas for the object's colours and lines.
#include <algorithm>

#include "foundation/errors/error_chain.h"
#include "model/objects/field_object.h"
#include "model/report/report_definition.h"

namespace varnock {

// Visits the fields that highlighting rules test, except the object's own field. Visits each field only once.
template <class Visit>
void RDFieldObject::forEachTestedField(Visit&& visit) {
    std::vector<RDFieldDefinition*> met{nullptr, field_.get()};
    for (const auto& rule : highlighting_) {
        RDFieldDefinition* tested = rule->getTestedField();
        if (std::ranges::find(met, tested) != met.end()) continue;
        met.push_back(tested);
        visit(*tested);
    }
}

void RDFieldObject::attachToRules() {
    forEachTestedField([this](RDFieldDefinition& tested) { tested.addDependant(this); });
}

void RDFieldObject::detachFromRules() {
    forEachTestedField([this](RDFieldDefinition& tested) { tested.removeDependant(this); });
}

void RDFieldObject::rebuildHighlighting() {
    const RDReportDefinition* report = getReportDefinition();
    RDFieldManager* manager = report ? report->getFieldManager() : nullptr;
    if (!manager) return;
    // Ignores errors: a rule whose formula doesn't compile has no effect.
    fontColour_->buildHighlightingFormulas(*manager, highlighting_, field_.get()).ignore();
    ownBorder().buildHighlightingFormulas(*manager, highlighting_, field_.get()).ignore();
}

void RDFieldObject::setHighlightingItems(const HighlightingRules& rules) {
    HighlightingRules copies;
    for (const auto& rule : rules) copies.push_back(rule->clone());
    detachFromRules();
    highlighting_ = std::move(copies);
    attachToRules();
    rebuildHighlighting();
}

void RDFieldObject::addHighlightingItem(std::unique_ptr<HighlightingItem> rule) {
    detachFromRules();
    highlighting_.push_back(std::move(rule));
    attachToRules();
    rebuildHighlighting();
}

bool RDFieldObject::adaptHighlighting(CZObject* sender, DWORD hint) {
    if (highlighting_.empty()) return false;
    detachFromRules();
    bool isChanged = false;
    std::erase_if(highlighting_, [&](const auto& rule) {
        const HighlightingReaction reaction = rule->onFieldChange(sender, hint, field_.get());
        if (reaction != HighlightingReaction::none) isChanged = true;
        return reaction == HighlightingReaction::dropRule;
    });
    attachToRules();
    return isChanged;
}

ErrorNumber RDFieldObject::setField(RDFieldDefinition* field) {
    const bool isOther = !field || field != field_.get();
    detachFromRules();
    field_.set(field);
    attachToRules();
    const ErrorNumber result = field ? compileFormats() : ErrorNumber();
    if (isOther && !highlighting_.empty()) {
        adaptHighlighting(field, hint::valueTypeChanged);
        rebuildHighlighting();
    }
    return result;
}

}  // namespace varnock
