#include "automation/fields/field_uses.h"

#include "automation/frame/explained_refusal.h"
#include "automation/frame/messages.h"
#include "automation/frame/parents.h"
#include "export/request/failed_formula.h"
#include "fields/definitions/field_collector.h"
#include "fields/definitions/formula_field.h"
#include "foundation/text/number_text.h"
#include "model/areas/section.h"
#include "model/groups/sort_field.h"
#include "model/objects/report_object.h"

namespace varnock {

namespace {

// Describes the first place that uses the field and that hosts can see. Returns an empty text if there is
// none.
CString findUse(const RDFieldDefinition& field) {
    const RDReportDefinition& report = reportOf(field);
    const RDFieldManager& fields = *report.getFieldManager();
    const auto isIn = [&](const RDFormulaFieldDefinitionBase& formula) {
        for (std::size_t i = 0; i < formula.getUsedFieldCount(); ++i)
            if (formula.getUsedField(i) == &field) return true;
        return false;
    };
    for (const RDFieldDefinition* user : fields.getFields(FieldKind::formula)) {
        const auto& formula = static_cast<const RDFormulaFieldDefinition&>(*user);
        if (!isIn(formula)) continue;
        if (formula.formulaKind() == FormulaKind::ordinary) return u"formula " + formula.getFormulaForm();
        if (const CString place = describePlaceOfFormula(report, formula); !place.empty()) return place;
    }
    const auto isUsedBy = [&](auto& part) {
        FieldCollector used;
        part.collectFields(used);
        return std::ranges::count(used.fields(), &field) > 0;
    };
    for (const auto& [which, name] : {std::pair(SpecialFormula::recordSelection, u"RecordSelectionFormula"),
                                      std::pair(SpecialFormula::groupSelection, u"GroupSelectionFormula")}) {
        if (isUsedBy(*report.getSpecialFormula(which))) return name;
    }
    double number = 0;
    for (const RDGroupAreaPair* group : report.groups()) {
        FieldCollector used;
        group->groupOptions().collectFields(used, true);
        ++number;
        if (std::ranges::count(used.fields(), &field) > 0)
            return u"condition, order or name of group " + formatShortDecimal(number);
    }
    for (RDFieldDefinition* total : fields.getFields(FieldKind::runningTotal)) {
        if (total != &field && isUsedBy(*total)) return u"running total " + total->getFormulaForm();
    }
    const auto isSortedBy = [&](const auto& keys) {
        return std::ranges::any_of(
            keys.all(), [&](const auto& key) { return key->getField() && isUsedBy(*key->getField()); });
    };
    if (isSortedBy(report.recordSort())) return u"sorting of the records";
    if (isSortedBy(report.groupSort())) return u"sorting of the groups";
    CString shown;
    report.forEachObject([&](RDReportObject& object) {
        if (shown.empty() && isUsedBy(object)) shown = u"object " + object.getName();
    });
    return shown;
}

}  // namespace

void requireUnused(const RDFieldDefinition& field) {
    if (field.useCount() == 0) return;
    const CString use = findUse(field);
    refuse(refusal::fieldInUse, use.empty() ? use : u"The " + use + u" uses this field. Change that first.");
}

}  // namespace varnock
