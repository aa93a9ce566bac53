#include "export/request/failed_formula.h"

#include "fields/definitions/field_collector.h"
#include "fields/definitions/formula_field.h"
#include "fields/formats/condition_ids.h"
#include "fields/manager/field_manager.h"
#include "formula/errors/formula_error.h"
#include "foundation/text/message_texts.h"
#include "model/areas/area.h"
#include "model/areas/section.h"
#include "model/objects/report_object.h"
#include "model/report/report_alert.h"
#include "model/report/report_definition.h"
#include "platform/text/characters.h"
#include "records/document/data_document.h"

namespace varnock {

namespace {

// Finds the innermost formula, because the formulas around it have only failed because of its error.
const FLFormulaErrorInfo* innermostFormulaError(const CZErrorInfo& error) {
    const FLFormulaErrorInfo* innermost = nullptr;
    for (const CZErrorInfo* record = &error; record; record = record->cause().get()) {
        const auto* ofFormula = dynamic_cast<const FLFormulaErrorInfo*>(record);
        if (ofFormula && !ofFormula->formulaName().empty()) innermost = ofFormula;
    }
    return innermost;
}

// Returns the name that users see for the option that the condition sets.
CString optionOf(const RDFormulaFieldDefinitionBase& condition) {
    auto id = static_cast<LONG>(ConditionId::displayString);
    while (id > 0 && describeCondition(ConditionId{id}).name != condition.storedName()) --id;
    return messageText(describeCondition(ConditionId{id}).displayName);
}

}  // namespace

CString describePlaceOfFormula(const RDReportDefinition& report, const RDFormulaFieldDefinitionBase& owned) {
    const RDFieldManager& fields = *report.getFieldManager();
    const auto& formulas = fields.getFields(FieldKind::formula);
    const auto found = std::ranges::find(formulas, &owned);
    const auto* formula = found == formulas.end() ? nullptr : static_cast<RDFormulaFieldDefinition*>(*found);
    const FormulaKind kind = formula ? formula->formulaKind() : FormulaKind::ordinary;
    const auto isUsedBy = [&](auto& part, auto... how) {
        FieldCollector used(FieldCollector::Choice::all, true);
        part.collectFields(used, how...);
        return std::ranges::count(used.fields(), formula) > 0;
    };
    if (kind == FormulaKind::runningTotalCondition) {
        for (RDFieldDefinition* total : fields.getFields(FieldKind::runningTotal)) {
            if (isUsedBy(*total)) return u"condition of running total " + total->getName();
        }
    }
    for (const auto& alert : report.alerts().all()) {
        if (alert->conditionFormula() == &owned || alert->messageFormula() == &owned)
            return u"formula of alert " + alert->alertName();
    }
    if (kind != FormulaKind::condition) return {};
    const CString condition = u"condition " + optionOf(*formula);
    for (const RDSection* section : report.sections()) {
        if (isUsedBy(*section->area(), false))
            return condition + u" of area " + trimmed(section->area()->getDisplayName());
        for (const auto& object : section->objects()) {
            if (isUsedBy(*object)) return condition + u" of object " + object->getName();
        }
        if (isUsedBy(*section)) return condition + u" of section " + trimmed(section->getPlainLongName());
    }
    return condition;
}

CString describeFailedFormula(const CZErrorInfo& error, DataDocument& mainReport) {
    const FLFormulaErrorInfo* failure = innermostFormulaError(error);
    if (!failure) return {};
    CString text =
        failure->formulaName() == u"@" ? CString(u"formula") : u"formula " + failure->formulaName();
    std::vector<DataDocument*> documents = mainReport.subreportDocuments();
    documents.push_back(&mainReport);
    for (const DataDocument* document : documents) {
        const RDReportDefinition* report = document->reportDefinition();
        if (!report || report->getFieldManager() != failure->formulaOwner()) continue;
        const CString place =
            failure->formula() ? describePlaceOfFormula(*report, *failure->formula()) : CString();
        if (!place.empty()) text = place;
        if (document->isSubreport()) text += u" in subreport " + document->reportName;
    }
    return text;
}

}  // namespace varnock
