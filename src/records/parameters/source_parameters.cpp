#include "records/parameters/source_parameters.h"

#include <algorithm>
#include <set>

#include "database/definition/database_definition.h"
#include "fields/definitions/parameter_field.h"
#include "fields/manager/field_manager.h"
#include "foundation/text/text_compare.h"
#include "model/objects/subreport_links.h"
#include "model/report/report_definition.h"
#include "records/document/data_document.h"
#include "records/parameters/run_parameters.h"
#include "rows/parameters/drill_down_parameters.h"
#include "rows/parameters/prompting_value.h"

namespace varnock {

namespace {

bool isOfStoredProcedure(const RDPromptingVarFieldDefinition& field) {
    return field.options().parameterType == QVParameterFieldType::storedProcedure;
}

bool isGroupedBoolean(const RDPromptingVarFieldDefinition& field) {
    return field.valueType() == ValueType::boolean && field.options().placeInGroup;
}

// Those that a run needs values for.
std::vector<RDPromptingVarFieldDefinition*> neededParameterFields(const DataDocument* document) {
    std::vector<RDPromptingVarFieldDefinition*> needed;
    if (!document || !document->reportDefinition()) return needed;
    for (RDFieldDefinition* field :
         document->reportDefinition()->getFieldManager()->getFields(FieldKind::parameter)) {
        auto* parameter = static_cast<RDPromptingVarFieldDefinition*>(field);
        if (parameter->useCount() > 0 || isOfStoredProcedure(*parameter)) needed.push_back(parameter);
    }
    return needed;
}

bool isLinkedParameter(const RDPromptingVarLinkObject* links, const RDPromptingVarFieldDefinition& field) {
    return links && links->findLink(field.parameterNumber());
}

DSDataSourceParameters::ValueSets copyOf(const DSDataSourceParameters::ValueSets& values) {
    DSDataSourceParameters::ValueSets copies;
    for (const auto& value : values) copies.push_back(std::make_unique<DSPromptingVarValue>(*value));
    return copies;
}

}  // namespace

DSDataSourceParameters::DSDataSourceParameters(DataDocument* document) {
    if (document) document_ = document->weakSelf();
}

DSDataSourceParameters::DSDataSourceParameters(const DSDataSourceParameters& other) : CZObject(other) {
    *this = other;
}

DSDataSourceParameters& DSDataSourceParameters::operator=(const DSDataSourceParameters& other) {
    if (this == &other) return *this;
    document_ = other.document_;
    values_ = copyOf(other.values_);
    valuesForLater_ = copyOf(other.valuesForLater_);
    drillDown_ = other.drillDown_ ? std::make_unique<DSDrillDownParameters>(*other.drillDown_) : nullptr;
    groupPath_ = other.groupPath_;
    setFormulaVariables(other.variables_.get());
    ignoreVariables_ = other.ignoreVariables_;
    selectedAlerts_ = other.selectedAlerts_;
    filtersByAlerts_ = other.filtersByAlerts_;
    return *this;
}

DSDataSourceParameters::~DSDataSourceParameters() = default;

DataDocument* DSDataSourceParameters::document() const noexcept {
    const auto document = document_.lock();
    return document ? *document : nullptr;
}

// --- Values

DSPromptingVarValue* DSDataSourceParameters::findValue(WORD parameterNumber) const {
    const LONG index = findByKey(values_, parameterNumber);
    return index < 0 ? nullptr : values_[index].get();
}

DSPromptingVarValue& DSDataSourceParameters::setValue(std::unique_ptr<DSPromptingVarValue> value) {
    const RDPromptingVarFieldDefinition* field = value->getParameterField();
    const LONG index = field ? findByKey(values_, field->parameterNumber()) : -1;
    return index < 0 ? *values_.emplace_back(std::move(value)) : *(values_[index] = std::move(value));
}

ErrorNumber DSDataSourceParameters::setDefaultValues() {
    for (const auto& value : values_) {
        const RDPromptingVarFieldDefinition* field = value->getParameterField();
        if (!field) continue;
        value->setSingleValue(field->defaultValues().empty() ? nullptr
                                                             : field->defaultValues().front().value.get());
    }
    return errors::none;
}

const RDPromptingVarLinkObject* DSDataSourceParameters::subreportLinks() const {
    const DataDocument* own = document();
    if (!own || !own->isSubreport()) return nullptr;
    const RDReportDefinition* main = own->rootReport().reportDefinition();
    return main ? main->subreports().findLinks(own) : nullptr;
}

bool DSDataSourceParameters::isComplete(bool requireValues, bool checkLinks) const {
    const RDPromptingVarLinkObject* links = checkLinks ? subreportLinks() : nullptr;
    const auto expected = std::ranges::count_if(neededParameterFields(document()), [&](const auto* field) {
        return !isLinkedParameter(links, *field);
    });
    return std::ssize(values_) == expected &&
           std::ranges::all_of(values_, [&](const auto& value) { return value->isCurrent(requireValues); });
}

// The values with which a procedure was added count until others are given. True when the field got a new set
// that way.
bool DSDataSourceParameters::takeProcedureValues(RDPromptingVarFieldDefinition& field) {
    const DBDatabaseDefinition* database = DBDatabaseDefinition::of(*document()->reportDefinition());
    const DSPromptingVarValue* stored =
        database ? database->parameterSets.find(field.parameterNumber()) : nullptr;
    if (!stored) return false;
    if (DSPromptingVarValue* value = findValue(field.parameterNumber())) {
        if (!value->isGiven()) value->copyValuesFrom(*stored);
        return false;
    }
    values_.push_back(std::make_unique<DSPromptingVarValue>(*stored));
    return true;
}

DSPromptingVarValue& DSDataSourceParameters::valuesForLater(RDPromptingVarFieldDefinition& field) {
    const LONG index = findByKey(valuesForLater_, field.parameterNumber());
    return index < 0 ? *valuesForLater_.emplace_back(std::make_unique<DSPromptingVarValue>(&field))
                     : *valuesForLater_[index];
}

void DSDataSourceParameters::forgetValuesForLater(const RDPromptingVarFieldDefinition& field) {
    std::erase_if(valuesForLater_, [&](const auto& value) { return value->getParameterField() == &field; });
}

// Keeps the values of parameters that are out of use, perhaps only while a formula is changed or a link is
// made.
void DSDataSourceParameters::exchangeWithThoseForLater(
    const std::vector<RDPromptingVarFieldDefinition*>& needed) {
    const auto isNeeded = [&](const auto& value) {
        return value->isCurrent(false) &&
               std::ranges::find(needed, value->getParameterField()) != needed.end();
    };
    ValueSets former = std::exchange(values_, {});
    for (auto& value : former) {
        if (isNeeded(value)) {
            values_.push_back(std::move(value));
        } else if (value->getParameterField() && value->isGiven()) {
            valuesForLater(*value->getParameterField()).copyValuesFrom(*value);
        }
    }
    for (auto& value : std::exchange(valuesForLater_, {})) {
        if (!isNeeded(value)) {
            if (value->getParameterField()) valuesForLater_.push_back(std::move(value));
        } else if (!findValue(value->getParameterField()->parameterNumber())) {
            values_.push_back(std::move(value));
        }
    }
}

ErrorNumber DSDataSourceParameters::syncWithParameterFields(bool requireValues, bool checkLinks,
                                                            PromptList* toPrompt) {
    const RDPromptingVarLinkObject* links = checkLinks ? subreportLinks() : nullptr;
    std::vector<RDPromptingVarFieldDefinition*> fields = neededParameterFields(document());
    std::erase_if(fields, [&](const auto* field) { return isLinkedParameter(links, *field); });
    exchangeWithThoseForLater(fields);

    std::set<WORD> unansweredGroups;
    for (const RDPromptingVarFieldDefinition* field : fields) {
        if (!isGroupedBoolean(*field)) continue;
        const DSPromptingVarValue* value = findValue(field->parameterNumber());
        if (!value || !value->isCurrent(requireValues)) unansweredGroups.insert(field->options().groupNumber);
    }

    const auto prompt = [&](DSPromptingVarValue& value) {
        if (toPrompt) toPrompt->push_back(&value);
    };
    for (RDPromptingVarFieldDefinition* field : fields) {
        if (isOfStoredProcedure(*field) && takeProcedureValues(*field)) continue;
        DSPromptingVarValue* value = findValue(field->parameterNumber());
        if (!value) {
            prompt(*values_.emplace_back(std::make_unique<DSPromptingVarValue>(field)));
        } else if ((!value->isCurrent(requireValues) && !value->isGiven()) ||
                   // The members of a group are answered together.
                   (isGroupedBoolean(*field) && unansweredGroups.contains(field->options().groupNumber))) {
            prompt(*value);
        }
    }
    return errors::none;
}

bool DSDataSourceParameters::followParameterFields(const DSReportParameters* run) {
    std::erase_if(values_, [](const auto& value) { return !value->isCurrent(false); });
    const DSDataSourceParameters* offers = run ? run->findParameterSet(document()) : nullptr;
    bool filled = false;
    for (RDPromptingVarFieldDefinition* field : neededParameterFields(document())) {
        const DSPromptingVarValue* offered = offers ? offers->findValue(field->parameterNumber()) : nullptr;
        DSPromptingVarValue* value = findValue(field->parameterNumber());
        if (!value) value = values_.emplace_back(std::make_unique<DSPromptingVarValue>(field)).get();
        if (value->isGiven() || !offered || !offered->isGiven()) continue;
        value->copyValuesFrom(*offered);
        filled = true;
    }
    return filled;
}

void DSDataSourceParameters::collectLinkedValues(const DSReportParameters& parameters,
                                                 ValueSets& linked) const {
    const RDPromptingVarLinkObject* links = subreportLinks();
    const DSDataSourceParameters* mainSet =
        links ? parameters.findParameterSet(&document()->rootReport()) : nullptr;
    if (!mainSet) return;
    for (const auto& link : links->links()) {
        RDPromptingVarFieldDefinition* field = link->parameterField();
        const RDFieldDefinition* mainField = link->mainField();
        if (!field || !isOfStoredProcedure(*field) || !mainField ||
            mainField->getKind() != FieldKind::parameter)
            continue;
        const auto& mainParameter = static_cast<const RDPromptingVarFieldDefinition&>(*mainField);
        if (const DSPromptingVarValue* value = mainSet->findValue(mainParameter.parameterNumber())) {
            linked.push_back(std::make_unique<DSPromptingVarValue>(*value));
            linked.back()->setParameterField(field);
        }
    }
}

// --- Drill-down, variables and alerts

void DSDataSourceParameters::setDrillDown(std::unique_ptr<DSDrillDownParameters> drillDown) {
    drillDown_ = std::move(drillDown);
    groupPath_ = drillDown_ ? drillDown_->groupPath : GroupPath();
}

WORD DSDataSourceParameters::getDrillDownLevel() const noexcept {
    if (groupPath_.count() > 0) return groupPath_.count();
    return drillDown_ && drillDown_->level != DSDrillDownParameters::noLevel ? drillDown_->level : 0;
}

void DSDataSourceParameters::setFormulaVariables(const FLFormulaVariableSet* variables) {
    CountedPtr<FLFormulaVariableSet> copy;
    if (variables) {
        copy = FLFormulaVariableSet::create(*variables, FLFormulaVariableSet::Mode::sharedOnly);
        // These are the values of one moment, not a view of the main report's.
        copy->setParentSource({});
    }
    variables_ = std::move(copy);
}

RDReportAlert* DSDataSourceParameters::findSelectedAlert(TextView name) const {
    const auto found = std::ranges::find_if(selectedAlerts_, [&](const auto& alert) {
        return compareStringsNoCase(alert->alertName(), name) == 0;
    });
    return found == selectedAlerts_.end() ? nullptr : found->get();
}

void DSDataSourceParameters::addSelectedAlert(RDReportAlert& alert) {
    if (findSelectedAlert(alert.alertName())) return;
    selectedAlerts_.emplace_back(&alert);
    filtersByAlerts_ = true;
}

void DSDataSourceParameters::clearSelections() noexcept {
    selectedAlerts_.clear();
    filtersByAlerts_ = false;
}

// --- Comparing

bool DSDataSourceParameters::hasSameDrillDown(const DSDataSourceParameters& other) const {
    if (!drillDown_ || !other.drillDown_) return !drillDown_ && !other.drillDown_;
    // Without a path, only the records tell which part is meant.
    return drillDown_->isEqual(*other.drillDown_) &&
           (groupPath_.count() > 0 ||
            drillDown_->matchesKey(reinterpret_cast<WordParam>(other.drillDown_.get())));
}

bool DSDataSourceParameters::hasSameSelection(const DSDataSourceParameters& other) const {
    return filtersByAlerts_ == other.filtersByAlerts_ &&
           selectedAlerts_.size() == other.selectedAlerts_.size() &&
           std::ranges::all_of(other.selectedAlerts_, [&](const auto& alert) {
               return findSelectedAlert(alert->alertName()) != nullptr;
           });
}

bool DSDataSourceParameters::isEqual(const DSDataSourceParameters& other, bool ignoreDrillDown,
                                     bool ignoreAlerts) const {
    if (this == &other) return true;
    if (document() != other.document() || values_.size() != other.values_.size()) return false;
    if (ignoreDrillDown ? other.drillDown_ != nullptr : !hasSameDrillDown(other)) return false;
    for (const auto& value : values_) {
        const RDPromptingVarFieldDefinition* field = value->getParameterField();
        const DSPromptingVarValue* counterpart = field ? other.findValue(field->parameterNumber()) : nullptr;
        if (!counterpart || !value->hasEqualValues(*counterpart)) return false;
    }
    if (!ignoreVariables_ && !other.ignoreVariables_ && variables_ != other.variables_ &&
        !(variables_ && other.variables_ && variables_->isEqual(*other.variables_))) {
        return false;
    }
    return ignoreAlerts ? other.selectedAlerts_.empty() : hasSameSelection(other);
}

bool DSDataSourceParameters::isEqual(const CZObject& other) const {
    const auto* set = dynamic_cast<const DSDataSourceParameters*>(&other);
    return set && isEqual(*set, false, false);
}

}  // namespace varnock
