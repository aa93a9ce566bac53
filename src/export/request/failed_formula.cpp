#include "export/request/failed_formula.h"

#include "fields/definitions/formula_field.h"
#include "fields/formats/field_format.h"
#include "fields/formats/font_colour_format.h"
#include "fields/manager/field_manager.h"
#include "formula/errors/formula_error.h"
#include "model/areas/area.h"
#include "model/areas/section.h"
#include "model/objects/report_object.h"
#include "model/report/report_alert.h"
#include "model/report/report_definition.h"
#include "platform/text/characters.h"
#include "records/document/data_document.h"

namespace varnock {

namespace {

// The formulas around it have failed only because it has.
const FLFormulaErrorInfo* innermostFormulaError(const CZErrorInfo& error) {
    const FLFormulaErrorInfo* innermost = nullptr;
    for (const CZErrorInfo* record = &error; record; record = record->cause().get()) {
        const auto* ofFormula = dynamic_cast<const FLFormulaErrorInfo*>(record);
        if (ofFormula && !ofFormula->formulaName().empty()) innermost = ofFormula;
    }
    return innermost;
}

bool holdsCondition(const RDFormatOptionsBase& options, const RDFormulaFieldDefinitionBase* formula) {
    for (LONG id = 0; id <= static_cast<LONG>(ConditionId::displayString); ++id) {
        if (options.getConditionFormula(ConditionId{id}) == formula) return true;
    }
    return false;
}

bool holdsCondition(const RDReportObject& object, const RDFormulaFieldDefinitionBase* formula) {
    const auto anyHolds = [&](const auto&... options) { return (holdsCondition(options, formula) || ...); };
    if (anyHolds(object.getObjectFormat(), object.getBorderFormat())) return true;
    if (const RDFontColour* font = object.getFontColour(); font && anyHolds(*font)) return true;
    const RDFieldFormat* format = object.getFieldFormat();
    return format && anyHolds(format->common(), format->number(), format->currency(), format->boolean(),
                              format->date(), format->time(), format->dateTime(), format->string());
}

// Where a condition belongs: its name tells its option at most. Empty for other formulas.
CString holderOfCondition(const RDReportDefinition& report, const RDFormulaFieldDefinitionBase* formula) {
    for (const RDSection* section : report.sections()) {
        if (holdsCondition(section->getOptions(), formula))
            return u" of section " + CString(trimmed(section->getPlainLongName()));
        if (holdsCondition(section->area()->options(), formula))
            return u" of area " + CString(trimmed(section->area()->getDisplayName()));
        for (const auto& object : section->objects()) {
            if (holdsCondition(*object, formula)) return u" of object " + object->getName();
        }
    }
    for (const auto& alert : report.alerts().all()) {
        if (alert->conditionFormula() == formula || alert->messageFormula() == formula)
            return u" of alert " + alert->alertName();
    }
    return {};
}

}  // namespace

CString describeFailedFormula(const CZErrorInfo& error, DataDocument& mainReport) {
    const FLFormulaErrorInfo* failure = innermostFormulaError(error);
    if (!failure) return {};
    // The formulas of alerts have no name.
    CString text =
        failure->formulaName() == u"@" ? CString(u"formula") : u"formula " + failure->formulaName();
    std::vector<DataDocument*> documents = mainReport.subreportDocuments();
    documents.push_back(&mainReport);
    for (const DataDocument* document : documents) {
        const RDReportDefinition* report = document->reportDefinition();
        if (!report || report->getFieldManager() != failure->formulaOwner()) continue;
        text += holderOfCondition(*report, failure->formula());
        if (document->isSubreport()) text += u" in subreport " + document->reportName;
    }
    return text;
}

}  // namespace varnock
