// Decides how far records must be read before one of them can be printed.
#include <algorithm>

#include "fields/definitions/field_collector.h"
#include "fields/definitions/summary_field.h"
#include "formula/function_libraries/manager_module.h"
#include "model/objects/subreport_object.h"
#include "model/report/report_definition.h"
#include "records/analysis/analysis_state.h"

namespace varnock {

namespace {

bool callsPrintTimeLibrary(const RDFormulaFieldDefinition* formula) {
    return std::ranges::any_of(formula->userLibraryFunctions(), [](WORD function) {
        UserFunctionInfo info;
        return getUserFunctionInfo(function, info) && info.needsPrintTime;
    });
}

// Returns the outermost level for which the fields need a total that isn't known yet. The totals from
// `endedLevel` on are known, because these groups have just ended.
WORD outermostOpenLevel(const FieldCollector& used, LONG endedLevel) {
    LONG level = FirstPassAnalysisObject::noLookAhead;
    for (const RDFieldDefinition* field : used.fields()) {
        // Requires all records, because alerts on groups are evaluated after the last record.
        if (const auto* formula = objectCast<RDFormulaFieldDefinition>(field);
            formula && formula->facts().usesAlerts)
            return 0;
        const auto* summary = objectCast<RDSummaryFieldDefinition>(field);
        if (!summary) continue;
        const LONG own = std::max(summary->getGroupLevel(), 0);
        const LONG needed = summary->isPercentage() ? std::min<LONG>(own, summary->percentageOfLevel()) : own;
        if (needed < endedLevel) level = std::min(level, needed);
    }
    return static_cast<WORD>(level);
}

}  // namespace

bool needsTwoPasses(const AnalysisState& state) {
    const DSReportContext& context = *state.context;
    if (!context.groupSortFields().empty() ||
        std::ranges::any_of(context.areaPairs(), &RDAreaPair::isHierarchical))
        return true;
    // Requires two passes, because printing starts with the values that variables have after the last record.
    const RDFormulaFieldDefinition* selection = context.getRecordSelectionFormula();
    if (selection && sharesVariableWith(*selection, EvaluationTime::whilePrinting)) return true;
    return std::ranges::any_of(state.formulasInUse(), [&](const RDFormulaFieldDefinition* formula) {
        const bool feedsPrinting = formula->formulaKind() == FormulaKind::ordinary &&
                                   state.evaluationTimeOf(*formula) != EvaluationTime::whilePrinting &&
                                   sharesVariableWith(*formula, EvaluationTime::whilePrinting);
        return feedsPrinting || callsPrintTimeLibrary(formula);
    });
}

WORD computeLookAheadLevel(const AnalysisState& state) {
    const DSReportContext& context = *state.context;
    if (!context.crossTabs().empty() || context.hasChartOrMap()) return 0;
    if (!std::ranges::all_of(context.subreports(), &RDSubreportObject::isOnDemandSubreport)) return 0;

    constexpr LONG noneEnded = FirstPassAnalysisObject::noLookAhead;
    FieldCollector early(FieldCollector::Choice::all, true);
    for (RDFormulaFieldDefinition* test :
         {context.getGroupSelectionFormula(), context.getViewTimeSelectionFormula(),
          context.getRecordSearchFormula()}) {
        if (test) test->collectFields(early);
    }
    // Adds the fields of all running totals, because their conditions are evaluated for each record.
    for (RDFieldDefinition* total : state.fieldsOf(FieldKind::runningTotal)) total->collectFields(early);
    WORD level = FirstPassAnalysisObject::noLookAhead;
    for (const RDAreaPair* pair : context.areaPairs()) {
        if (const auto* group = objectCast<RDGroupAreaPair>(pair))
            group->groupOptions().collectFields(early, true);
        pair->headerArea().collectFields(early, true);
        FieldCollector footer(FieldCollector::Choice::all, true);
        pair->footerArea().collectFields(footer, true);
        level =
            std::min(level, outermostOpenLevel(footer, pair->getLevel() < 0 ? noneEnded : pair->getLevel()));
    }
    return std::min(level, outermostOpenLevel(early, noneEnded));
}

}  // namespace varnock
