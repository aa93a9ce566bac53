#include "model/analysis/value_grid_definition.h"

#include "fields/definitions/summary_field.h"
#include "foundation/records/record_fields.h"
#include "model/analysis/cross_tab_value_grid.h"
#include "model/analysis/detail_value_grid.h"
#include "model/analysis/group_value_grid.h"
#include "model/olap/olap_value_grid.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDValueGridDefinitionBase, CZObjectWithDependencies)
VARNOCK_CLASS_RECORD(RDStandardValueGridDefinition, RDValueGridDefinitionBase)

namespace {

std::unique_ptr<RDValueGridDefinitionBase> makeValueGridDefinition(WORD tag, RDReportDefinition& report) {
    switch (tag) {
        case RDGroupValueGridDefinition::firstTag:
            return std::make_unique<RDGroupValueGridDefinition>(report);
        case RDCrossTabValueGridDefinition::firstTag:
            return std::make_unique<RDCrossTabValueGridDefinition>(report);
        case RDDetailValueGridDefinition::firstTag:
            return std::make_unique<RDDetailValueGridDefinition>(report);
        case RDOlapValueGridDefinition::firstTag:
            return std::make_unique<RDOlapValueGridDefinition>(report);
        default:
            return nullptr;
    }
}

}  // namespace

ErrorNumber RDValueGridDefinitionBase::createFromStream(
    TslvStream& stream, RDReportDefinition& report, std::unique_ptr<RDValueGridDefinitionBase>& definition) {
    definition.reset();
    WORD tag = 0;
    if (ErrorNumber error = stream.peekNextTag(tag)) return error;
    std::unique_ptr<RDValueGridDefinitionBase> made = makeValueGridDefinition(tag, report);
    if (!made) return setError(errors::notSupported);
    if (ErrorNumber error = loadFields(stream, [&](RecordFields& record) { made->fields(record); }))
        return error;
    definition = std::move(made);
    return errors::none;
}

RDValueGridDefinitionBase::~RDValueGridDefinitionBase() {
    notifyDependants(hint::deleted);
}

void RDValueGridDefinitionBase::attachAreaPair(const RDAreaPair* pair) {
    groupLevel_ = pair ? static_cast<WORD>(std::max<LONG>(pair->getLevel(), 0)) : 0;
}

ErrorNumber RDValueGridDefinitionBase::save(TslvStream& stream) const {
    return saveFields(stream, [this](RecordFields& record) {
        const_cast<RDValueGridDefinitionBase&>(*this).fields(record);
    });
}

// --- Summaries

RDFieldDefinition* RDStandardValueGridDefinition::getSummaryField(WORD index) const noexcept {
    return index < summaries_.size() ? summaries_[index]->get() : nullptr;
}

LONG RDStandardValueGridDefinition::findSummaryField(const RDFieldDefinition& field) const noexcept {
    const auto found = std::ranges::find(summaries_, &field, &FieldReference::get);
    return found == summaries_.end() ? -1 : static_cast<LONG>(found - summaries_.begin());
}

void RDStandardValueGridDefinition::setSummaryField(WORD index, RDFieldDefinition& field) {
    if (index < summaries_.size()) summaries_[index]->set(&field);
}

void RDStandardValueGridDefinition::addSummaryField(RDFieldDefinition* field) {
    summaries_.push_back(std::make_unique<FieldReference>(field, FieldClaim::use, this));
}

void RDStandardValueGridDefinition::removeSummaryField(WORD index) {
    if (index >= summaries_.size()) return;
    // Releases the field only after the list is up to date, because releasing may delete the field and notify
    // its dependants.
    const std::unique_ptr<FieldReference> removed = std::move(summaries_[index]);
    summaries_.erase(summaries_.begin() + index);
}

void RDStandardValueGridDefinition::removeAllSummaryFields() {
    while (!summaries_.empty()) removeSummaryField(getSummaryFieldCount() - 1);
}

// --- Groups

RDFieldDefinition* RDStandardValueGridDefinition::getConditionField(WORD index) const {
    return index < conditions_.size() ? conditions_[index]->conditionField() : nullptr;
}

RDFieldDefinition* RDStandardValueGridDefinition::groupField(LONG index) const {
    return index >= 0 && index < groupCount() ? getConditionField(static_cast<WORD>(index)) : nullptr;
}

void RDStandardValueGridDefinition::removeGroupOptions(WORD index) {
    if (index >= conditions_.size()) return;
    const std::unique_ptr<RDGroupOptions> removed = std::move(conditions_[index]);
    conditions_.erase(conditions_.begin() + index);
    for (const auto& summary : summaries_) {
        if (auto* field = objectCast<RDSummaryFieldDefinition>(summary->get()))
            field->groupRemoved(index + 1);
    }
}

void RDStandardValueGridDefinition::removeAllGroupOptions() {
    while (!conditions_.empty()) removeGroupOptions(getConditionCount() - 1);
}

bool RDStandardValueGridDefinition::isComplete() const {
    if (summaries_.empty()) return false;
    return std::ranges::all_of(conditions_,
                               [](const auto& options) { return options->conditionField() != nullptr; }) &&
           std::ranges::all_of(summaries_, [](const auto& summary) { return summary->get() != nullptr; });
}

void RDStandardValueGridDefinition::collectFields(FieldCollector& collector) const {
    for (const auto& summary : summaries_) {
        if (*summary) summary->get()->collectFields(collector);
    }
    for (const auto& options : conditions_) options->collectFields(collector, true);
}

}  // namespace varnock
