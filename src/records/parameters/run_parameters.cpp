/*
 * Keeps one parameter set for a report and one for each of its subreports, and gets their values
 * ready for a run. `update` first matches the sets to the documents, then syncs them with the
 * parameter fields, which yields a list of missing values, and hands that list to `promptFor` if
 * values are required. `begin` is the last check before records are read. The serial number
 * counter and the prompter are shared by the runs of the whole process, so both are atomic.
 */
#include "records/parameters/run_parameters.h"

#include <algorithm>
#include <atomic>

#include "database/tables/procedure_values.h"
#include "fields/definitions/parameter_field.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/message_texts.h"
#include "records/document/data_document.h"
#include "rows/parameters/prompting_value.h"

namespace varnock {

namespace {

std::atomic<DWORD> nextSerialNumber = 0;

// Not owned, so a prompter must be unset or replaced before it is destroyed. Null means that
// nobody can be asked.
std::atomic<ParameterPrompter*> currentPrompter{nullptr};

class MissingValueError : public CZErrorInfo {
public:
    using CZErrorInfo::CZErrorInfo;
    CString formatMessage() const override { return detail(); }
};

// Returns the error of a cancelled dialog, but with the cause `nobodyToAsk`, because no user was asked.
ErrorNumber refuseUnanswered(const DSPromptingVarValue& value) {
    return refuseMissingValue(value, errors::userCancelled, ensureCurrentError(errors::nobodyToAsk));
}

}  // namespace

ErrorNumber refuseMissingValue(const DSPromptingVarValue& value, ErrorNumber code, CZErrorInfoPtr cause) {
    constexpr LONG ofSubreportText = 4393;
    const RDPromptingVarFieldDefinition& field = *value.getParameterField();
    // The value must have a field, and the field's document must be a report document, or else the
    // cast throws `std::bad_cast`.
    const auto& owner = dynamic_cast<const RDReportDocument&>(*field.getDocument());
    CString text;
    loadFormattedMessage(text, owner.isSubreport() ? ofSubreportText : errors::parameterWithoutValue.value(),
                         field.getName(), owner.reportName);
    return setCurrentError(CZErrorInfoPtr(new MissingValueError(code, std::move(cause), std::move(text))));
}

// Without a document, the run stays unassigned until a stream or archive supplies one. The number
// keeps the low 16 bits of the counter, so a counter of 65536 yields 0 again.
DSReportParameters::DSReportParameters(DataDocument* document)
    : serialNumber_(static_cast<WORD>(nextSerialNumber++)) {
    if (document) document_ = document->weakSelf();
}

// A copy gets its own serial number and a new object for each set, so replacing the group or path
// in a copy's set, as for a drill-down, doesn't touch the original's.
DSReportParameters::DSReportParameters(const DSReportParameters& other)
    : DSReportParameters(other.document()) {
    option = other.option;
    for (const auto& set : other.sets_) sets_.push_back(std::make_unique<DSDataSourceParameters>(*set));
}

DSReportParameters::~DSReportParameters() {
    notifyDependants(hint::deleted);
}

ErrorNumber DSReportParameters::create(DataDocument& document, ParameterDemands demands,
                                       std::unique_ptr<DSReportParameters>& parameters) {
    parameters = std::make_unique<DSReportParameters>(&document);
    const ErrorNumber error = parameters->update(demands);
    if (error) parameters.reset();
    return error;
}

// Raises the counter past a loaded number: with the counter at 3, loading 7 makes it 8, while a
// counter of 10 stays. A failed exchange puts the counter's current value into `next`, so the
// condition is tested again and a higher value set by another thread isn't lowered.
void DSReportParameters::takeSerialNumber(WORD loaded) {
    serialNumber_ = loaded;
    DWORD next = nextSerialNumber;
    while (next <= loaded && !nextSerialNumber.compare_exchange_weak(next, loaded + 1u)) {
    }
}

DataDocument* DSReportParameters::document() const noexcept {
    const auto document = document_.lock();
    return document ? *document : nullptr;
}

DSDataSourceParameters* DSReportParameters::findParameterSet(const RDReportDocument* document) const {
    const auto found =
        std::ranges::find_if(sets_, [&](const auto& set) { return set->document() == document; });
    // The null check matters because a set whose document is gone also reports null and would
    // match.
    return document && found != sets_.end() ? found->get() : nullptr;
}

DSDataSourceParameters* DSReportParameters::ownSet() const {
    return findParameterSet(document());
}

void DSReportParameters::replaceParameterSet(const DSDataSourceParameters& set) {
    // Assigning keeps the set at its address, so pointers to it stay valid.
    if (DSDataSourceParameters* old = findParameterSet(set.document())) {
        *old = set;
    } else {
        sets_.push_back(std::make_unique<DSDataSourceParameters>(set));
    }
}

void DSReportParameters::copyGivenValues(const DSDataSourceParameters& set) {
    DSDataSourceParameters* own = findParameterSet(set.document());
    if (!own) own = sets_.emplace_back(std::make_unique<DSDataSourceParameters>(set.document())).get();
    for (const auto& value : set.values()) {
        RDPromptingVarFieldDefinition* field = value->getParameterField();
        if (field && value->isGiven()) own->valueOf(*field).copyValuesFrom(*value);
    }
}

bool DSReportParameters::hasAnySelection() const {
    return std::ranges::any_of(sets_, [](const auto& set) { return set->hasSelection(); });
}

std::vector<DataDocument*> DSReportParameters::documents() const {
    DataDocument* own = document();
    if (!own) return {};
    std::vector<DataDocument*> all = own->subreportDocuments();
    // The run's own document comes first, because callers use `front()` to learn whether the run
    // is that of a subreport.
    all.insert(all.begin(), own);
    return all;
}

bool DSReportParameters::isComplete(bool requireValues) const {
    const std::vector<DataDocument*> all = documents();
    // Equal sizes together with a set for each document rule out leftover sets. A main report with
    // two subreports needs exactly three.
    return !all.empty() && sets_.size() == all.size() &&
           std::ranges::all_of(all, [&](const DataDocument* each) {
               const DSDataSourceParameters* set = findParameterSet(each);
               return set && set->isComplete(requireValues, !all.front()->isSubreport());
           });
}

ErrorNumber DSReportParameters::update(ParameterDemands demands) {
    const std::vector<DataDocument*> all = documents();
    if (all.empty()) return setError(errors::notSupported);
    // Drops the sets of closed documents and removed subreports, because leftovers would keep
    // `isComplete` false.
    std::erase_if(sets_,
                  [&](const auto& set) { return std::ranges::find(all, set->document()) == all.end(); });
    for (DataDocument* each : all) {
        if (!findParameterSet(each)) sets_.push_back(std::make_unique<DSDataSourceParameters>(each));
    }
    // Holds pointers to values inside the sets, so the sets must stay in place until `promptFor`
    // is done.
    DSDataSourceParameters::PromptList missing;
    for (const auto& set : sets_) {
        if (ErrorNumber error =
                set->syncWithParameterFields(demands.requireValues, !all.front()->isSubreport(), &missing)) {
            return error;
        }
    }
    return demands.requireValues ? promptFor(missing, demands) : errors::none;
}

ErrorNumber DSReportParameters::begin() const {
    for (const auto& set : sets_) {
        for (const auto& value : set->values()) {
            const RDPromptingVarFieldDefinition* field = value->getParameterField();
            // A withdrawn value stops the run only if its field exists and `findNeededValue` still
            // finds a need for it in the set.
            if (field && value->isWithdrawn() && set->findNeededValue(*field))
                return refuseUnanswered(*value);
            value->noteRun();
        }
    }
    return errors::none;
}

void setParameterPrompter(ParameterPrompter* prompter) noexcept {
    currentPrompter = prompter;
}

bool isPromptedFor(const DSPromptingVarValue& value) {
    return value.getParameterField()->options().madeForLink != 1;
}

ErrorNumber DSReportParameters::promptFor(DSDataSourceParameters::PromptList& missing,
                                          ParameterDemands demands) {
    const auto optionsOf = [](const DSPromptingVarValue* value) -> const ParameterOptions& {
        return value->getParameterField()->options();
    };
    // Worked out from the full list, before the filter below shortens it. If a report parameter
    // that is prompted for and a procedure parameter made for a link are missing, this is true,
    // although with `storedProceduresOnly` just the second remains in the list.
    const bool anyPrompted =
        std::ranges::any_of(missing, [](const DSPromptingVarValue* value) { return isPromptedFor(*value); });
    if (demands.storedProceduresOnly) {
        std::erase_if(missing, [&](const DSPromptingVarValue* value) {
            return optionsOf(value).parameterType != QVParameterFieldType::storedProcedure;
        });
        for (DSPromptingVarValue* value : missing) {
            // A parameter with default values isn't set to null, so that the defaults can still be
            // offered.
            if (optionsOf(value).allowNull && value->getParameterField()->defaultValues().empty()) {
                value->setSingleValue(nullptr);
            }
        }
    }
    // Fails if a subreport runs by itself and lacks a value that its link to the main report would supply.
    const auto unlinked = std::ranges::find_if(missing, [](const DSPromptingVarValue* value) {
        return !value->isGiven() && !isPromptedFor(*value);
    });
    if (document()->isSubreport() && unlinked != missing.end()) return refuseUnanswered(**unlinked);
    if (!anyPrompted || missing.empty()) return errors::none;

    // Read once, so that the check and the call below use the same prompter even if another thread
    // sets a new one.
    ParameterPrompter* const prompter = currentPrompter;
    const auto unanswered = std::ranges::find_if_not(missing, &DSPromptingVarValue::isGiven);
    const bool lacksValue = unanswered != missing.end();
    // The list can hold values that are already given. A prompter that can ask still gets to show
    // them; otherwise the run goes on with them.
    if (!lacksValue && !(prompter && prompter->canAsk())) return errors::none;
    const PromptAnswer answer =
        prompter ? prompter->collectValues(*document(), missing, !document()->isSubreport(), demands.previous)
                 : PromptAnswer::nobodyThere;
    // Leaves the values missing if the user cancelled, so that the next run asks for them again.
    if (answer == PromptAnswer::cancelled) return setError(errors::userCancelled);
    if (answer == PromptAnswer::nobodyThere) {
        return lacksValue ? refuseUnanswered(**unanswered) : errors::none;
    }
    // Reached only after an answer, so a run that was cancelled or had nobody to ask marks nothing
    // as given here.
    for (DSPromptingVarValue* value : missing) value->setGiven(true);
    return errors::none;
}

bool DSReportParameters::isEqual(const CZObject& other) const {
    const auto* parameters = dynamic_cast<const DSReportParameters*>(&other);
    if (!parameters || option != parameters->option || document() != parameters->document() ||
        sets_.size() != parameters->sets_.size()) {
        return false;
    }
    // The order of the sets doesn't matter, because counterparts are found by document. A set
    // whose document is gone finds none, which makes the runs unequal. Serial numbers aren't
    // compared, so a copy can equal its original.
    return std::ranges::all_of(sets_, [&](const auto& set) {
        const DSDataSourceParameters* counterpart = parameters->findParameterSet(set->document());
        return counterpart && set->isEqual(*counterpart);
    });
}

// --- Called by the report

ErrorNumber DSReportParameters::update() {
    return update({.requireValues = true, .storedProceduresOnly = true});
}

ErrorNumber DSReportParameters::syncWithParameterFields() {
    return update(ParameterDemands());
}

ErrorNumber DSReportParameters::collectValues(const RDReportDocument& document,
                                              std::unique_ptr<ReportParameterValues>& values) {
    auto collected = std::make_unique<ProcedureParameterValues>();
    // A document without a set yields an empty collection rather than null or an error.
    if (const DSDataSourceParameters* set = findParameterSet(&document)) {
        DSDataSourceParameters::ValueSets linked;
        set->collectLinkedValues(*this, linked);
        // Adds the linked values first, because only the first value set of each parameter is used.
        for (const auto& value : linked) collected->add(*value);
        for (const auto& value : set->values()) collected->add(*value);
    }
    values = std::move(collected);
    return errors::none;
}

}  // namespace varnock
