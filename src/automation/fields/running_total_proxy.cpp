// Running totals, as hosts see them.
#include "automation/fields/summary_fields_faces.h"
#include "automation/fields/summary_members.h"
#include "automation/fields/summary_request.h"
#include "automation/formats/condition_formulas.h"
#include "fields/definitions/formula_field.h"
#include "fields/definitions/running_total_field.h"

namespace varnock {

namespace {

using RunningTotal = RDRunningTotalFieldDefinition;

// The condition for adding a record to the total, or for starting the total again. Members for both
// conditions derive from this.
struct TotalsCondition {
    QVRunningTotalCondition kindIn(const RunningTotal& total) const {
        const RDRunningTotalCondition* const condition = (total.*get)();
        return condition ? condition->kind() : QVRunningTotalCondition::none;
    }
    const RDRunningTotalCondition& ofKind(const RunningTotal& total, QVRunningTotalCondition kind) const {
        constexpr Outcome otherCondition = Outcome::message(31430);
        require(kindIn(total) == kind, otherCondition);
        return *(total.*get)();
    }
    // Replaces the whole condition, because other totals may share the old one.
    template <class Fill>
    void replace(RunningTotal& total, QVRunningTotalCondition kind, Fill&& fill) const {
        RDReportDefinition& report = changeableReportOf(total);
        RDReportDocument& document = *report.document();
        const FieldReference living(&total, FieldClaim::observe);
        const CountedPtr<RDRunningTotalCondition> condition(new RDRunningTotalCondition);
        condition->setKind(kind);
        fill(*condition);
        require(living.get() != nullptr, E_POINTER);
        const FieldReference oldFormula((total.*get)() ? (total.*get)()->formula() : nullptr,
                                        FieldClaim::observe);
        dropPages(document);
        (total.*set)(condition);
        if (oldFormula && !oldFormula->isClaimed()) oldFormula->owner()->deleteField(*oldFormula.get());
        announce(document, ReportChange::runningTotal);
    }

    RDRunningTotalCondition* (RunningTotal::*get)() const noexcept;
    void (RunningTotal::*set)(CountedPtr<RDRunningTotalCondition>);
};
constexpr TotalsCondition whenEvaluated{&RunningTotal::evaluateCondition,
                                        &RunningTotal::setEvaluateCondition};
constexpr TotalsCondition whenReset{&RunningTotal::resetCondition, &RunningTotal::setResetCondition};

struct ConditionKindRow : TotalsCondition {
    QVRunningTotalCondition operator()(RunningTotal& total) const { return kindIn(total); }
};

struct NoConditionRow : TotalsCondition {
    void operator()(RunningTotal& total) const {
        replace(total, QVRunningTotalCondition::none, [](RDRunningTotalCondition&) {});
    }
};

struct ConditionGroupRow : TotalsCondition {
    LONG operator()(RunningTotal& total) const {
        return existing(ofKind(total, QVRunningTotalCondition::changeOfGroup).group(), DISP_E_PARAMNOTFOUND)
            .groupLevel();
    }
    void operator()(RunningTotal& total, std::int16_t number) const {
        replace(total, QVRunningTotalCondition::changeOfGroup, [&](RDRunningTotalCondition& condition) {
            const std::vector<RDGroupAreaPair*> groups = reportOf(total).groups();
            condition.setGroup(groups[placeOf(number, groups.size(), E_INVALIDARG)]);
        });
    }
};

struct ConditionFieldRow : TotalsCondition {
    RDFieldDefinition* operator()(RunningTotal& total) const {
        return ofKind(total, QVRunningTotalCondition::changeOfField).field();
    }
    void operator()(RunningTotal& total, Argument field) const {
        replace(total, QVRunningTotalCondition::changeOfField, [&](RDRunningTotalCondition& condition) {
            condition.setField(operandFor(total, field).get());
        });
    }
};

struct ConditionFormulaRow : TotalsCondition {
    CString operator()(RunningTotal& total) const {
        return handOutFormulaText(
            &existing(ofKind(total, QVRunningTotalCondition::formula).formula(), DISP_E_PARAMNOTFOUND));
    }
    void operator()(RunningTotal& total, TextView text) const {
        replace(total, QVRunningTotalCondition::formula, [&](RDRunningTotalCondition& condition) {
            RDFormulaFieldDefinition* formula = nullptr;
            check(reportOf(total).getFieldManager()->createFormulaField({}, formula,
                                                                        FormulaKind::runningTotalCondition));
            formula->setFormulaText(text, documentOf(total).getFormulaSyntax());
            condition.setFormula(formula);
        });
    }
};

struct RunningTotalMembers : SummaryBaseMembers<ReportChange::runningTotal> {
    static constexpr StoredFieldName RunningTotalFieldName{};

    static constexpr ConditionKindRow EvaluateCondition{whenEvaluated}, ResetCondition{whenReset};
    static constexpr NoConditionRow SetNoEvaluateCondition{whenEvaluated}, SetNoResetCondition{whenReset};
    static constexpr ConditionGroupRow EvaluateGroupNumber{whenEvaluated}, ResetGroupNumber{whenReset};
    static constexpr ConditionFieldRow EvaluateConditionField{whenEvaluated}, ResetConditionField{whenReset};
    static constexpr ConditionFieldRow SetEvaluateConditionField{whenEvaluated},
        SetResetConditionField{whenReset};
    static constexpr ConditionFormulaRow EvaluateConditionFormula{whenEvaluated},
        ResetConditionFormula{whenReset};

    static RDFieldDefinition* SummarizedField(RunningTotal& total) { return total.getSummarizedField(); }
    static void SetSummarizedField(RunningTotal& total, Argument field) {
        changeSummary(total, &SummarySettings::field, operand(total, field).get(),
                      ReportChange::runningTotal);
    }

    static RDFieldDefinition* SecondarySummarizedField(RunningTotal& total) {
        return total.getSecondaryField();
    }
    static void SetSecondarySummarizedField(RunningTotal& total, Argument field) {
        const FieldReference second = operand(total, field);
        requireNumbersInSecondField(*second.get());
        changeSummary(total, &SummarySettings::secondField, second.get(), ReportChange::runningTotal);
    }

    static QVSummaryType SummaryType(RunningTotal& total) { return total.operation(); }
    static void SummaryType(RunningTotal& total, host::QVSummaryType type) {
        changeableReportOf(total);
        requireMember(type, refusal::invalidSummaryType);
        require(type != host::qvSTDPercentage, unsuitableSummaryType);
        require(suitsSummarizedField(type, total.getSummarizedField()), unsuitableSummaryType);
        if (static_cast<QVSummaryType>(type) == total.operation()) return total.keepOperation();
        changeSummary(total, &SummarySettings::operation, static_cast<QVSummaryType>(type),
                      ReportChange::runningTotal);
    }

private:
    static FieldReference operand(RunningTotal& total, const Argument& given) {
        FieldReference field = operandFor(total, given);
        const auto* const other = objectCast<RDSummaryFieldDefinitionBase>(field.get());
        require(!other || (other->getKind() == FieldKind::runningTotal && !other->isPercentage()));
        return field;
    }
};

using RDRunningTotalFieldDefinitionProxy =
    Proxy<RunningTotal, IRunningTotalFieldDefinitionFace, RunningTotalMembers, RDFieldDefinitionProxy>;
const ProxyRegistration<RunningTotal, RDRunningTotalFieldDefinitionProxy> runningTotalRegistration;

}  // namespace

}  // namespace varnock
