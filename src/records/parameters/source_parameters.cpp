/*
 * Manages the values, drill-down, shared variables and selected alerts of one document, and
 * decides whether records read for one set can be used for another. Values are matched with the
 * document's parameter fields by parameter number. `syncWithParameterFields` creates missing value
 * sets and lists those to ask for, `isComplete` checks the same fields without changing anything,
 * and `serves` compares two sets. The document is held weakly, so `document()` has to be checked
 * for null unless something else proves that it exists.
 */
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

// A stored procedure's parameter is needed even at a use count of 0. A link removes the need in
// both cases, but only if `links` is passed: with null, linked parameters count as needed.
bool isNeeded(const RDPromptingVarFieldDefinition& field, const RDPromptingVarLinkObject* links) {
    return (field.useCount() > 0 || isOfStoredProcedure(field)) &&
           !(links && links->findLink(field.parameterNumber()));
}

// Returns the parameters that a run needs values for, without those whose values come from `links`.
std::vector<RDPromptingVarFieldDefinition*> neededParameterFields(const DataDocument* document,
                                                                  const RDPromptingVarLinkObject* links) {
    std::vector<RDPromptingVarFieldDefinition*> needed;
    // Without a document or definition nothing is needed, so `isComplete` returns true for such a
    // set.
    if (!document || !document->reportDefinition()) return needed;
    for (RDFieldDefinition* field :
         document->reportDefinition()->getFieldManager()->getFields(FieldKind::parameter)) {
        // The cast relies on the manager returning only parameter fields for this kind.
        auto* parameter = static_cast<RDPromptingVarFieldDefinition*>(field);
        if (isNeeded(*parameter, links)) needed.push_back(parameter);
    }
    return needed;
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

// Leaves the copying to the assignment, so that a new member has to be added in one place only.
DSDataSourceParameters::DSDataSourceParameters(const DSDataSourceParameters& other) : CZObject(other) {
    *this = other;
}

// Value sets and the drill-down are duplicated, so later changes to one set don't reach the other.
// The alerts are counted pointers, and both sets share them.
DSDataSourceParameters& DSDataSourceParameters::operator=(const DSDataSourceParameters& other) {
    if (this == &other) return *this;
    document_ = other.document_;
    values_ = copyOf(other.values_);
    drillDown_ = other.drillDown_ ? std::make_unique<DSDrillDownParameters>(*other.drillDown_) : nullptr;
    groupPath_ = other.groupPath_;
    // Makes a separate copy of the shared variables, which doesn't follow later changes in
    // `other`.
    setFormulaVariables(other.variables_.get());
    ignoreVariables_ = other.ignoreVariables_;
    selectedAlerts_ = other.selectedAlerts_;
    filtersByAlerts_ = other.filtersByAlerts_;
    return *this;
}

DSDataSourceParameters::~DSDataSourceParameters() = default;

DataDocument* DSDataSourceParameters::document() const noexcept {
    const auto document = document_.lock();
    // The weak pointer leads to a pointer to the document, hence the dereference.
    return document ? *document : nullptr;
}

// --- Values

DSPromptingVarValue* DSDataSourceParameters::findValue(WORD parameterNumber) const {
    const LONG index = findByKey(values_, parameterNumber);
    return index < 0 ? nullptr : values_[index].get();
}

DSPromptingVarValue* DSDataSourceParameters::findNeededValue(
    const RDPromptingVarFieldDefinition& field) const {
    return isNeeded(field, subreportLinks()) ? findValue(field.parameterNumber()) : nullptr;
}

// The reference stays valid when more value sets are added, because the vector holds pointers. It
// ends when `setValue` replaces the value set or when a cleanup erases it.
DSPromptingVarValue& DSDataSourceParameters::valueOf(RDPromptingVarFieldDefinition& field) {
    DSPromptingVarValue* const value = findValue(field.parameterNumber());
    return value ? *value : *values_.emplace_back(std::make_unique<DSPromptingVarValue>(&field));
}

DSPromptingVarValue& DSDataSourceParameters::setValue(std::unique_ptr<DSPromptingVarValue> value) {
    const RDPromptingVarFieldDefinition* field = value->getParameterField();
    // A value set without a field has no number to search for, so it is appended.
    const LONG index = field ? findByKey(values_, field->parameterNumber()) : -1;
    // A replacement keeps its place in the vector, but deletes the old value set, so pointers to
    // that one must not be used afterwards.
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
    // The links belong to the main report's definition, so the search starts from the root report.
    // If that has no definition, the result is null, as for a main report.
    const RDReportDefinition* main = own->rootReport().reportDefinition();
    return main ? main->subreports().findLinks(own) : nullptr;
}

bool DSDataSourceParameters::isComplete(bool requireValues, bool checkLinks) const {
    // Value sets of parameters that aren't needed have no influence on the result.
    return std::ranges::all_of(neededParameterFields(document(), checkLinks ? subreportLinks() : nullptr),
                               [&](const auto* field) {
                                   const DSPromptingVarValue* value = findValue(field->parameterNumber());
                                   return value && value->isCurrent(requireValues);
                               });
}

// Copies the values with which the parameter's stored procedure was added to the report, unless the user or
// host has given others. Returns whether this has created the parameter's value set.
bool DSDataSourceParameters::takeProcedureValues(RDPromptingVarFieldDefinition& field) {
    // Needs a document with a report definition. The caller ensures this, because it passes fields
    // that it got from that definition.
    const DBDatabaseDefinition* database = DBDatabaseDefinition::of(*document()->reportDefinition());
    const DSPromptingVarValue* stored =
        database ? database->parameterSets.find(field.parameterNumber()) : nullptr;
    if (!stored) return false;
    if (DSPromptingVarValue* value = findValue(field.parameterNumber())) {
        // The result is false even if values were copied, so the caller still checks whether the
        // user must be asked.
        if (!value->isGiven()) value->copyValuesFrom(*stored);
        return false;
    }
    // After true, the caller skips the field, so a value set created here isn't prompted for, even
    // with `requireValues`.
    values_.push_back(std::make_unique<DSPromptingVarValue>(*stored));
    return true;
}

ErrorNumber DSDataSourceParameters::syncWithParameterFields(bool requireValues, bool checkLinks,
                                                            PromptList* toPrompt) {
    const std::vector<RDPromptingVarFieldDefinition*> fields =
        neededParameterFields(document(), checkLinks ? subreportLinks() : nullptr);
    // Drops value sets that have lost their field before the fields are matched with the rest.
    std::erase_if(values_, [](const auto& value) { return !value->getParameterField(); });

    // Must be complete before the second loop, because one open parameter affects the others of
    // its group, including those that come earlier. If A and B of group 2 are answered and C
    // isn't, 2 is inserted here, and the loop below lists A, B and C.
    std::set<WORD> unansweredGroups;
    for (const RDPromptingVarFieldDefinition* field : fields) {
        if (!isGroupedBoolean(*field)) continue;
        const DSPromptingVarValue* value = findValue(field->parameterNumber());
        if (!value || !value->isCurrent(requireValues)) unansweredGroups.insert(field->options().groupNumber);
    }

    const auto prompt = [&](DSPromptingVarValue& value) {
        // Without a list, missing value sets are still created, but nobody is asked.
        if (toPrompt) toPrompt->push_back(&value);
    };
    for (RDPromptingVarFieldDefinition* field : fields) {
        if (isOfStoredProcedure(*field) && takeProcedureValues(*field)) continue;
        DSPromptingVarValue* value = findValue(field->parameterNumber());
        if (!value) {
            // A new value set is listed even without `requireValues`. An existing one that was
            // given by the user or host isn't listed again, unless its group has an open
            // parameter.
            prompt(*values_.emplace_back(std::make_unique<DSPromptingVarValue>(field)));
        } else if ((!value->isCurrent(requireValues) && !value->isGiven()) ||
                   // Asks for all parameters of a group, because they are answered together.
                   (isGroupedBoolean(*field) && unansweredGroups.contains(field->options().groupNumber))) {
            prompt(*value);
        }
    }
    return errors::none;
}

bool DSDataSourceParameters::copyMissingValues(const DSDataSourceParameters& run) {
    bool isGiven = false;
    for (const auto& value : run.values_) {
        // Parameters that already have a value set keep it, because the records were read with
        // those values. The field is used only after `isCurrent` has accepted the value.
        if (!value->isCurrent(false) || findValue(value->getParameterField()->parameterNumber())) continue;
        // `|=` doesn't short-circuit, so the copying goes on after the first given value.
        isGiven |= values_.emplace_back(std::make_unique<DSPromptingVarValue>(*value))->isGiven();
    }
    return isGiven;
}

void DSDataSourceParameters::dropUnusedValues() {
    std::erase_if(values_, [](const auto& value) { return !value->isCurrent(false); });
}

void DSDataSourceParameters::collectLinkedValues(const DSReportParameters& parameters,
                                                 ValueSets& linked) const {
    const RDPromptingVarLinkObject* links = subreportLinks();
    const DSDataSourceParameters* mainSet =
        links ? parameters.findParameterSet(&document()->rootReport()) : nullptr;
    // Nothing is collected for a main report, or if `parameters` has no set for the main report.
    if (!mainSet) return;
    for (const auto& link : links->links()) {
        RDPromptingVarFieldDefinition* field = link->parameterField();
        const RDFieldDefinition* mainField = link->mainField();
        // Passes on only main report parameters. Links from other kinds of fields, or to
        // parameters that aren't of a stored procedure, are skipped.
        if (!field || !isOfStoredProcedure(*field) || !mainField ||
            mainField->getKind() != FieldKind::parameter)
            continue;
        const auto& mainParameter = static_cast<const RDPromptingVarFieldDefinition&>(*mainField);
        if (const DSPromptingVarValue* value = mainSet->findValue(mainParameter.parameterNumber())) {
            linked.push_back(std::make_unique<DSPromptingVarValue>(*value));
            // The copy now belongs to the subreport's field. If main parameter 3 is linked to
            // procedure parameter 7, the result holds the values of 3 under number 7, and the main
            // set stays unchanged.
            linked.back()->setParameterField(field);
        }
    }
}

// --- Drill-down, variables and alerts

void DSDataSourceParameters::setDrillDown(std::unique_ptr<DSDrillDownParameters> drillDown) {
    drillDown_ = std::move(drillDown);
    // The path is a copy, so `setGroupPath` can change it later without changing the drill-down.
    groupPath_ = drillDown_ ? drillDown_->groupPath : GroupPath();
}

WORD DSDataSourceParameters::getDrillDownLevel() const noexcept {
    // The group path takes precedence: a path of 2 groups gives 2, whatever level the drill-down
    // has. With an empty path, the drill-down's level counts, and 0 is returned if there is none.
    if (groupPath_.count() > 0) return groupPath_.count();
    return drillDown_ && drillDown_->level != DSDrillDownParameters::noLevel ? drillDown_->level : 0;
}

void DSDataSourceParameters::setFormulaVariables(const FLFormulaVariableSet* variables) {
    CountedPtr<FLFormulaVariableSet> copy;
    if (variables) {
        copy = FLFormulaVariableSet::create(*variables, FLFormulaVariableSet::Mode::sharedOnly);
        // Detaches the copy from the main report's variables, so that it keeps their current values.
        copy->setParentSource({});
    }
    // The old variables are released only now, so `variables` may point to the current ones. Null
    // clears them.
    variables_ = std::move(copy);
}

// Alerts are matched by name without regard to case, so "Late" also finds "LATE".
RDReportAlert* DSDataSourceParameters::findSelectedAlert(TextView name) const {
    const auto found = std::ranges::find_if(selectedAlerts_, [&](const auto& alert) {
        return compareStringsNoCase(alert->alertName(), name) == 0;
    });
    return found == selectedAlerts_.end() ? nullptr : found->get();
}

void DSDataSourceParameters::addSelectedAlert(RDReportAlert& alert) {
    // Keeps the names unique, which `hasSameSelection` relies on when it compares counts.
    if (findSelectedAlert(alert.alertName())) return;
    selectedAlerts_.emplace_back(&alert);
    filtersByAlerts_ = true;
}

void DSDataSourceParameters::clearSelections() noexcept {
    // Both must be reset, because `hasSelection` is true if either of them is set.
    selectedAlerts_.clear();
    filtersByAlerts_ = false;
}

// --- Comparing

bool DSDataSourceParameters::hasSameDrillDown(const DSDataSourceParameters& other) const {
    // If at least one set has no drill-down, they agree only if both have none.
    if (!drillDown_ || !other.drillDown_) return !drillDown_ && !other.drillDown_;
    // Without a group path, only the record numbers, which `matchesKey` compares, tell which part is shown.
    return drillDown_->isEqual(*other.drillDown_) &&
           (groupPath_.count() > 0 ||
            drillDown_->matchesKey(reinterpret_cast<WordParam>(other.drillDown_.get())));
}

// With equal counts and unique names, one direction is enough, and the order doesn't matter. {A,
// B} equals {B, A}, but for {A, B} and {A, C} the search for C fails.
bool DSDataSourceParameters::hasSameSelection(const DSDataSourceParameters& other) const {
    return filtersByAlerts_ == other.filtersByAlerts_ &&
           selectedAlerts_.size() == other.selectedAlerts_.size() &&
           std::ranges::all_of(other.selectedAlerts_, [&](const auto& alert) {
               return findSelectedAlert(alert->alertName()) != nullptr;
           });
}

// Goes through the values of this set only, so a parameter that only `run` has isn't noticed.
bool DSDataSourceParameters::hasValuesOf(const DSDataSourceParameters& run,
                                         const std::function<bool(WORD)>& mayDiffer) const {
    return std::ranges::all_of(values_, [&](const auto& value) {
        const RDPromptingVarFieldDefinition* field = value->getParameterField();
        // Ignores parameters that the report doesn't use, except in a subreport, where a link may have
        // selected the records by their values.
        if (!value->isCurrent(false) && document() && !document()->isSubreport()) return true;
        if (!field) return false;
        if (mayDiffer && mayDiffer(field->parameterNumber())) return true;
        const DSPromptingVarValue* counterpart = run.findValue(field->parameterNumber());
        // A parameter for which `run` has no value set counts as a difference.
        return counterpart && value->hasEqualValues(*counterpart);
    });
}

bool DSDataSourceParameters::serves(const DSDataSourceParameters& run, bool wholeReport) const {
    if (this == &run) return true;
    if (document() != run.document()) return false;
    // With `wholeReport`, the drill-down of `run` is ignored, but this set must have none. A set
    // without a drill-down thus serves a run that shows one group, which it doesn't without
    // `wholeReport`.
    if (wholeReport ? drillDown_ != nullptr : !hasSameDrillDown(run)) return false;
    if (!hasValuesOf(run)) return false;
    // Variables matter only if neither set ignores them. They agree if both sets share one object
    // or have none, or if their contents are equal.
    if (!ignoreVariables_ && !run.ignoreVariables_ && variables_ != run.variables_ &&
        !(variables_ && run.variables_ && variables_->isEqual(*run.variables_))) {
        return false;
    }
    return hasSameSelection(run);
}

bool DSDataSourceParameters::isEqual(const CZObject& other) const {
    const auto* set = dynamic_cast<const DSDataSourceParameters*>(&other);
    // Checks both directions, because `serves` overlooks values that only the other set has. If
    // this set has parameter 1 and the other has 1 and 2, both in use, the first check can
    // succeed, but the second fails at 2.
    return set && serves(*set) && set->serves(*this);
}

}  // namespace varnock
