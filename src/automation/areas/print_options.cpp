#include "automation/areas/print_options.h"

#include "automation/formats/condition_formulas.h"
#include "automation/frame/changes.h"
#include "automation/frame/explained_refusal.h"
#include "automation/frame/messages.h"
#include "model/report/named_object.h"

namespace varnock {

const PrintCondition& printConditionOf(const Argument& name) {
    // In the order of the hosts' numbers.
    static constexpr PrintCondition conditions[] = {
        {ConditionId::sectionVisibility, SectionOption::visible, false},
        {ConditionId::printAtBottomOfPage, SectionOption::printAtBottomOfPage, true},
        {ConditionId::newPageAfter, SectionOption::newPageAfter, true},
        {ConditionId::newPageBefore, SectionOption::newPageBefore, true},
        {ConditionId::keepAreaOrSectionTogether, SectionOption::keepTogether, false},
        {ConditionId::suppressBlankSection, SectionOption::suppressIfBlank, false},
        {ConditionId::resetPageNumberAfter, SectionOption::resetPageNumberAfter, true},
        {ConditionId::underlaySection, SectionOption::underlaySection, false},
        {ConditionId::sectionBackgroundColour, SectionOption::backColor, false},
        {ConditionId::showArea, SectionOption::showArea, false}};
    std::optional<LONG> number = name.find<LONG>();
    if (!number) {
        QVSectionAreaFormatConditionFormulaType named{};
        require(succeeded(parseConditionFormulaType(name.as<TextView>(), named)), E_INVALIDARG,
                sectionConditionTypes);
        number = static_cast<LONG>(named);
    }
    require(*number >= 0 && *number < std::ssize(conditions), refusal::invalidFormulaName,
            sectionConditionTypes);
    return conditions[*number];
}

void writePrintCondition(RDReportDocument& document, RDSectionOptions& options,
                         const PrintCondition& condition, TextView text) {
    require(condition.option != SectionOption::showArea && options.isAvailable(condition.option),
            refusal::invalidFormulaName, sectionConditionTypes);
    writeCondition(document, options, condition.id, text);
}

void renameAreaOrSection(RDNamedObjectWithProxy& named, TextView name) {
    require(!name.empty() && named.setName(name), refusal::invalidName);
    announceNewName(named);
}

}  // namespace varnock
