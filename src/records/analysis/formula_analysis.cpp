// The analysis of formulas: when each is evaluated, in which order, and which have changed.
#include <algorithm>

#include "fields/definitions/field_collector.h"
#include "fields/definitions/running_total_field.h"
#include "fields/definitions/summary_field.h"
#include "formula/variables/variable.h"
#include "model/document/report_document.h"
#include "model/groups/sort_field.h"
#include "model/report/bursting_field.h"
#include "model/report/report_alert.h"
#include "model/report/report_definition.h"
#include "records/analysis/analysis_state.h"

namespace varnock {

namespace {

constexpr EvaluationTime allEvaluationTimes[] = {EvaluationTime::beforeReading, EvaluationTime::whileReading,
                                                 EvaluationTime::whilePrinting};

DataChange changeOfFormulasAt(EvaluationTime time) {
    return time == EvaluationTime::beforeReading  ? DataChange::constantFormulas
           : time == EvaluationTime::whileReading ? DataChange::recurringFormulas
                                                  : DataChange::printTimeFormulas;
}

// Whether the formula can wait until printing: its value depends only on the record, and its evaluation has
// no side effects.
bool canBeDeferred(const RDFormulaFieldDefinition& formula) {
    const FormulaKind kind = formula.formulaKind();
    const bool isKindToDefer = kind == FormulaKind::ordinary || kind == FormulaKind::groupName ||
                               kind == FormulaKind::runningTotalCondition;
    return isKindToDefer && formula.isEvaluatedWhileReading() && formula.isConstantFormula();
}

// Collects the fields that are needed for selecting, grouping, sorting and totalling.
FieldCollector collectFirstPassFields(const AnalysisState& state) {
    const DSReportContext& context = *state.context;
    FieldCollector needed;
    const auto add = [&](RDFieldDefinition* field) {
        if (field) field->collectFields(needed);
    };
    for (const RDGroupAreaPair* group : context.groups()) group->groupOptions().collectFields(needed, true);
    for (const RDSortField* sort : context.recordSortFields()) add(sort->keyField());
    for (RDSummaryFieldDefinition* summary : context.collectSummaries(true)) add(summary);
    for (const RDSection* section : context.sections()) {
        for (const auto& object : section->objects()) {
            if (object->isGridObject() || object->isAnalysisObject()) object->collectFields(needed);
        }
    }
    add(context.getRecordSelectionFormula());
    add(context.getViewTimeSelectionFormula());
    for (const auto& bursting : state.report().burstingFields().all()) add(bursting->getField());
    for (const auto& alert : state.report().alerts().all()) {
        if (alert->isEnabled()) alert->collectFields(needed);
    }
    return needed;
}

// A list of formulas in which each one follows those that it uses.
class DependencyOrder {
public:
    void add(RDFieldDefinition& field) {
        if (field.getKind() != FieldKind::formula || !met_.insert(&field).second) return;
        auto& formula = static_cast<RDFormulaFieldDefinition&>(field);
        for (std::size_t i = 0; i < formula.getUsedFieldCount(); ++i) {
            if (RDFieldDefinition* used = formula.getUsedField(i)) add(*used);
        }
        formulas_.push_back(&formula);
    }
    const std::vector<RDFormulaFieldDefinition*>& formulas() const noexcept { return formulas_; }

private:
    std::unordered_set<const RDFieldDefinition*> met_;
    std::vector<RDFormulaFieldDefinition*> formulas_;
};

class FormulaCheck {
public:
    FormulaCheck(AnalysisState& state, bool textOrderChanged, ChangedFields& changed)
        : state_(state),
          seen_(state.seen),
          changes_(state.changes),
          changed_(changed),
          textOrderChanged_(textOrderChanged) {
        formulas_ = state.formulasInUse();
        std::erase_if(formulas_, [&](const RDFormulaFieldDefinition* formula) {
            return !hasValueSlot(*formula) || timeOf(*formula) == EvaluationTime::unknown;
        });
    }

    void run() {
        checkCustomFunctions();
        findChangedFormulas();
        for (const EvaluationTime time : allEvaluationTimes) dropIdleItems(time);
        spreadChanges();

        const auto groupsInRecordOrder = static_cast<WORD>(state_.context->groupsInRecordOrder().size());
        if (std::exchange(seen_.sizes.groupsInRecordOrder, groupsInRecordOrder) != groupsInRecordOrder) {
            changes_.set(DataChange::recurringFormulas);
        }
        for (const EvaluationTime time : allEvaluationTimes) renewItems(time);
        checkPrintTimeOrder();
        state_.readsMemoFieldsFirst = usesMemosWhileReading();
    }

private:
    EvaluationTime timeOf(const RDFieldDefinition& formula) const { return state_.evaluationTimeOf(formula); }
    bool comparesOtherwise(const RDFieldDefinition& field) const {
        return textOrderChanged_ && field.dependsOnStringComparison();
    }

    // Whether the formula was loaded from a file and uses the current date or time, which has changed since
    // the file was saved.
    static bool hasOtherPresent(const AnalysisFormulaFieldItem& item) {
        return !item.hasCode() && item.formula()->facts().usesCurrentDateTime;
    }

    void checkCustomFunctions() {
        FormulaItems items;
        for (RDFieldDefinition* field : state_.fieldsOf(FieldKind::customFunction)) {
            const AnalysisFormulaFieldItem* item = findItem(seen_.customFunctionItems, *field);
            if (!item || item->isChanged() || comparesOtherwise(*field)) changed_.push_back(field);
            if (item && item->isChanged()) withOtherValues_.push_back(field);
            items.emplace_back(static_cast<RDFormulaFieldDefinitionBase*>(field));
        }
        seen_.customFunctionItems.swap(items);
    }

    // Removes formulas that are no longer evaluated at `time`. If one of them had side effects, the remaining
    // formulas run again. Otherwise they don't, and the slots of the removed formulas stay unused.
    void dropIdleItems(EvaluationTime time) {
        const std::unordered_set<const RDFieldDefinition*> wanted(formulas_.begin(), formulas_.end());
        std::erase_if(seen_.formulasAt(time), [&](const AnalysisFormulaFieldItem& item) {
            if (wanted.contains(item.field.get()) && timeOf(*item.field.get()) == time) return false;
            if (item.hadSideEffects()) noteSideEffects(time);
            return true;
        });
    }

    void noteSideEffects(EvaluationTime time) {
        changes_.set(changeOfFormulasAt(time));
        firstWithOtherVariables_ = std::min(firstWithOtherVariables_.value_or(time), time);
    }

    void findChangedFormulas() {
        for (RDFormulaFieldDefinition* formula : formulas_) {
            const EvaluationTime time = timeOf(*formula);
            const auto isSame = [&](const AnalysisFormulaFieldItem& item) {
                return !item.isChanged() && !comparesOtherwise(*formula) && !hasOtherPresent(item);
            };
            AnalysisFormulaFieldItem* item = findItem(seen_.formulasAt(time), *formula);
            if (item && isSame(*item)) {
                item->refresh();
                continue;
            }
            changed_.push_back(formula);
            for (const EvaluationTime any : allEvaluationTimes) {
                const AnalysisFormulaFieldItem* former = findItem(seen_.formulasAt(any), *formula);
                if (former && !isSame(*former)) withOtherValues_.push_back(formula);
            }
            if (item && item->hadSideEffects()) noteSideEffects(time);
        }
    }

    // Sets the changes for formulas that use a changed one, and for those that may read the variables of such
    // a formula.
    void spreadChanges() {
        for (RDFormulaFieldDefinition* formula : formulas_) {
            if (formula->reachesVariables() && dependsOnChanges(formula, changed_))
                noteSideEffects(timeOf(*formula));
        }
        for (RDFormulaFieldDefinition* formula : formulas_) {
            const bool readsOtherVariables =
                firstWithOtherVariables_ && timeOf(*formula) >= *firstWithOtherVariables_;
            if (readsOtherVariables && formula->reachesVariables()) changed_.push_back(formula);
        }
        for (const RDFormulaFieldDefinition* formula : formulas_) {
            if (dependsOnChanges(formula, changed_)) changes_.set(changeOfFormulasAt(timeOf(*formula)));
            if (dependsOnChanges(formula, withOtherValues_)) changes_.set(DataChange::formulaValues);
        }
        // Constant formulas reset all variables. If they run again, so must the formulas of records that use
        // variables, because printing needs the values after the last record.
        if (changes_.has(DataChange::constantFormulas) &&
            std::ranges::any_of(formulas_, [&](const RDFormulaFieldDefinition* formula) {
                return timeOf(*formula) == EvaluationTime::whileReading && formula->reachesVariables();
            })) {
            changes_.set(DataChange::recurringFormulas);
        }
    }

    void renewItems(EvaluationTime time) {
        if (!changes_.has(changeOfFormulasAt(time))) return;
        DependencyOrder order;
        for (RDFormulaFieldDefinition* formula : formulas_) {
            if (timeOf(*formula) == time) order.add(*formula);
        }
        FormulaItems& items = seen_.formulasAt(time);
        items.clear();
        for (RDFormulaFieldDefinition* formula : order.formulas()) {
            if (timeOf(*formula) == time && hasValueSlot(*formula)) items.emplace_back(formula, time);
        }
        layOutFormulas(state_, time);
    }

    // Whether the formula is evaluated when a section is printed. The values of all others are always
    // available.
    static bool runsWithSections(const RDFormulaFieldDefinition& formula) {
        return hasValueSlot(formula) && formula.isEvaluatedWhilePrinting() && !formula.isConstantFormula();
    }

    void findWatchedFormulas() {
        DependencyOrder order;
        for (const RDFieldDefinition* total : state_.fieldsOf(FieldKind::runningTotal)) {
            if (total->useCount() == 0) continue;
            const auto& running = static_cast<const RDRunningTotalFieldDefinition&>(*total);
            for (const auto* condition : {running.resetCondition(), running.evaluateCondition()})
                if (condition && condition->field()) order.add(*condition->field());
        }
        seen_.watchedFormulas.clear();
        const auto& watched = order.formulas();
        // Whether formulas other than the watched ones use the variable. A formula in a header, for example,
        // may then change it before the watched ones run.
        const auto isUsedElsewhere = [&](const FLFormulaVariable* variable) {
            return std::ranges::any_of(formulas_, [&](const RDFormulaFieldDefinition* other) {
                return runsWithSections(*other) && std::ranges::find(watched, other) == watched.end() &&
                       std::ranges::find(other->variables(), variable) != other->variables().end();
            });
        };
        const auto sharesVariables = [&](const RDFormulaFieldDefinition* formula) {
            return runsWithSections(*formula) && std::ranges::any_of(formula->variables(), isUsedElsewhere);
        };
        seen_.watchedShareVariables = std::ranges::any_of(watched, sharesVariables);
        for (RDFormulaFieldDefinition* formula : watched) {
            if (runsWithSections(*formula)) seen_.watchedFormulas.emplace_back(formula, FieldClaim::observe);
        }
    }

    // Whether sections skip the formula, because running totals have already evaluated it for the record. A
    // formula that assigns variables must run only once.
    bool hasRunForTotals(const RDFormulaFieldDefinition& formula) const {
        return formula.formulaKind() == FormulaKind::runningTotalCondition ||
               (formula.facts().usesNonLocalVariables && !seen_.watchedShareVariables &&
                std::ranges::find(seen_.watchedFormulas, &formula, &FieldReference::get) !=
                    seen_.watchedFormulas.end());
    }

    SectionFormulas formulasOfSection(const RDSection& section) const {
        FieldCollector used(FieldCollector::Choice::all, true);
        const RDArea* area = section.area();
        if (area && area->sections().front().get() == &section) {
            const auto* group = objectCast<RDGroupAreaPair>(area->areaPair());
            if (group && area->code().isHeader) group->groupOptions().collectFields(used, true);
            area->collectFields(used, false);
        }
        section.collectFields(used);

        DependencyOrder order;
        for (RDFieldDefinition* field : used.fields()) order.add(*field);
        SectionFormulas found;
        for (RDFormulaFieldDefinition* formula : order.formulas()) {
            if (!runsWithSections(*formula) || hasRunForTotals(*formula)) continue;
            found.formulas.emplace_back(formula, FieldClaim::observe);
            if (formula->facts().usesPreviousOrNext) found.usesPreviousOrNext = true;
        }
        return found;
    }

    void checkPrintTimeOrder() {
        findWatchedFormulas();
        std::unordered_map<const RDSection*, SectionFormulas> order;
        for (const RDSection* section : state_.context->sections()) {
            SectionFormulas found = formulasOfSection(*section);
            if (!found.formulas.empty()) order.emplace(section, std::move(found));
        }
        const auto isAsBefore = [&](const auto& entry) {
            const auto before = seen_.printTimeOrder.find(entry.first);
            return before != seen_.printTimeOrder.end() &&
                   std::ranges::equal(entry.second.formulas, before->second.formulas, {},
                                      &FieldReference::get, &FieldReference::get);
        };
        if (order.size() != seen_.printTimeOrder.size() || !std::ranges::all_of(order, isAsBefore)) {
            changes_.set(DataChange::printTimeFormulaOrder);
        }
        seen_.printTimeOrder = std::move(order);
    }

    bool usesMemosWhileReading() const {
        const auto usesMemos = [](const RDFormulaFieldDefinitionBase* formula) {
            return formula && formula->facts().usesMemoFields;
        };
        return usesMemos(state_.context->getRecordSelectionFormula()) ||
               usesMemos(state_.context->getViewTimeSelectionFormula()) ||
               std::ranges::any_of(seen_.formulasAt(EvaluationTime::whileReading), usesMemos,
                                   &AnalysisFormulaFieldItem::formula);
    }

    AnalysisState& state_;
    SeenReport& seen_;
    ReportChangeSet& changes_;
    ChangedFields& changed_;
    ChangedFields withOtherValues_;
    const bool textOrderChanged_;
    // The formulas that have a value in records.
    std::vector<RDFormulaFieldDefinition*> formulas_;
    // The earliest evaluation time at which variables may have other values than before.
    std::optional<EvaluationTime> firstWithOtherVariables_;
};

}  // namespace

bool hasValueSlot(const RDFormulaFieldDefinitionBase& formula) {
    const FormulaKind kind = formula.formulaKind();
    return kind == FormulaKind::ordinary || kind == FormulaKind::groupOrder ||
           kind == FormulaKind::runningTotalCondition || kind == FormulaKind::groupName;
}

bool sharesVariableWith(const RDFormulaFieldDefinitionBase& formula, EvaluationTime time) {
    const auto use = static_cast<FLFormulaVariable::UseClass>(time);
    return std::ranges::any_of(formula.variables(), [use](const FLFormulaVariable* variable) {
        return variable->scope() != FLScope::local && variable->useCount(use) > 0;
    });
}

void findDeferredFormulas(AnalysisState& state) {
    const std::vector<RDFormulaFieldDefinition*> formulas = state.formulasInUse();
    const FieldCollector firstPass = collectFirstPassFields(state);
    FieldCollector needed(FieldCollector::Choice::all, true);
    for (RDFieldDefinition* field : firstPass.fields()) {
        // Leaves out group names and conditions of running totals if they can wait until printing, because
        // they are computed on demand.
        const auto* formula = objectCast<RDFormulaFieldDefinition>(field);
        if (!formula || formula->formulaKind() == FormulaKind::ordinary || !canBeDeferred(*formula))
            needed.add(*field);
    }
    for (RDFormulaFieldDefinition* formula : formulas) {
        // Adds the fields of formulas that are evaluated while reading, and of those that read the previous
        // or next record, because that record must contain the values.
        const bool staysWhileReading =
            formula->isEvaluatedWhileReading() && hasValueSlot(*formula) && !canBeDeferred(*formula);
        if (!staysWhileReading && !formula->facts().usesPreviousOrNext) continue;
        FieldCollector used(FieldCollector::Choice::all, true);
        formula->collectFields(used);
        for (RDFieldDefinition* field : used.fields()) needed.add(*field);
    }

    state.deferredFormulas.clear();
    for (const RDFormulaFieldDefinition* formula : formulas) {
        if (canBeDeferred(*formula)) state.deferredFormulas.insert(formula);
    }
    for (const RDFieldDefinition* field : needed.fields()) state.deferredFormulas.erase(field);
}

void checkFormulas(AnalysisState& state, bool textOrderChanged, ChangedFields& changed) {
    FormulaCheck(state, textOrderChanged, changed).run();
}

}  // namespace varnock
