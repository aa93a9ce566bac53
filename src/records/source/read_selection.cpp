#include "records/source/read_selection.h"

#include <algorithm>

#include "fields/definitions/field_collector.h"
#include "fields/definitions/formula_field.h"
#include "formula/lexer/conjunction.h"
#include "foundation/records/record_fields.h"
#include "model/report/report_definition.h"
#include "records/document/data_document.h"
#include "rows/values/text_order.h"

namespace varnock {

ReadSelection::ReadSelection(const DataDocument& document) {
    const RDReportDefinition& report = *document.reportDefinition();
    RDFormulaFieldDefinition* const selection = report.ownRecordSelection();
    if (!selection || selection->text().empty()) return;
    formulas_.take(selection, TextOrder(report).ignoresCase());
    if (selection->syntax() == QVFormulaSyntax::varnock) {
        addConditionsOf(*document.getFormulaInterface(), selection->text());
    } else {
        conditions_.push_back(selection->text());
    }

    FieldCollector used;
    selection->collectFields(used);
    const RDReportDocument& root = document.rootReport();
    const std::pair now(root.getPrintDate(), root.getPrintTime());
    std::vector<SpecialValue> values = specialValuesOf(document);
    values.push_back({.type = QVSpecialVarType::printDate, .moment = now.first});
    values.push_back({.type = QVSpecialVarType::printTime, .moment = now.second});
    for (const RDFieldDefinition* field : used.fields()) {
        if (field->isFormulaBased()) {
            const auto& formula = static_cast<const RDFormulaFieldDefinitionBase&>(*field);
            if (formula.facts().usesCurrentDateTime) moment_ = now;
            if (field != selection) conditions_.push_back(field->getFormulaForm() + u"\n" + formula.text());
        }
        std::ranges::copy_if(values, std::back_inserter(values_), [&](const SpecialValue& value) {
            return field->getKind() == FieldKind::specialVariable && field->getSpecialVarType() == value.type;
        });
    }
    std::ranges::sort(conditions_);
}

void ReadSelection::addConditionsOf(FLFormulaInterface& environment, const CString& text) {
    const auto conjuncts = splitConjunction(environment, text);
    if (!conjuncts) return conditions_.push_back(text);
    for (const Conjunct& each : *conjuncts) {
        if (each.bare == each.text) {
            conditions_.push_back(each.text);
        } else {
            addConditionsOf(environment, each.bare);
        }
    }
}

bool ReadSelection::serves(const DataDocument& document) const {
    if (empty()) return true;
    const ReadSelection now(document);
    const auto isSame = [&](const SpecialValue& value) {
        return std::ranges::find(now.values_, value) != now.values_.end();
    };
    if (!std::ranges::all_of(values_, isSame)) return false;
    const RDReportDefinition& report = *document.reportDefinition();
    AnalysisSelectionItem former = formulas_;
    const bool isUnchanged =
        !former.empty() && !former.compare(report.ownRecordSelection(), TextOrder(report).ignoresCase());
    return isUnchanged ||
           ((!moment_ || moment_ == now.moment_) && std::ranges::includes(now.conditions_, conditions_));
}

void ReadSelection::fields(RecordFields& record) {
    // Files don't store `moment_` and `values_`. If one of them is set, adds an empty condition, which no
    // selection has, so that the records are read again after loading.
    if (!record.loading() && (moment_ || !values_.empty()))
        conditions_.insert(conditions_.begin(), CString());
    record.list16(conditions_, [&](CString& condition) { record.string(condition); });
    if (record.loading()) std::ranges::sort(conditions_);
}

}  // namespace varnock
