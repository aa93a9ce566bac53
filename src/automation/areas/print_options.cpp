#include "automation/areas/print_options.h"

#include "automation/formats/condition_formulas.h"
#include "automation/frame/changes.h"
#include "automation/frame/explained_refusal.h"
#include "automation/frame/messages.h"
#include "model/areas/section.h"

namespace varnock {

const PrintCondition& printConditionOf(const Argument& name) {
    // Hosts identify a condition by its index in `conditions`.
    using Options = RDSectionOptionsInstance;
    static constexpr PrintCondition conditions[] = {
        {ConditionId::sectionVisibility, SectionOption::visible, nullptr},
        {ConditionId::printAtBottomOfPage, SectionOption::printAtBottomOfPage, &Options::printAtBottomOfPage},
        {ConditionId::newPageAfter, SectionOption::newPageAfter, &Options::newPageAfter},
        {ConditionId::newPageBefore, SectionOption::newPageBefore, &Options::newPageBefore},
        {ConditionId::keepAreaOrSectionTogether, SectionOption::keepTogether, nullptr},
        {ConditionId::suppressBlankSection, SectionOption::suppressIfBlank, nullptr},
        {ConditionId::resetPageNumberAfter, SectionOption::resetPageNumberAfter,
         &Options::resetPageNumberAfter},
        {ConditionId::underlaySection, SectionOption::underlaySection, nullptr},
        {ConditionId::sectionBackgroundColour, SectionOption::backColor, nullptr},
        {ConditionId::showArea, SectionOption::showArea, nullptr}};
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

void writePageCondition(RDReportDocument& document, RDArea& area, const PrintCondition& condition,
                        TextView text) {
    writePrintCondition(document, area.options(), condition, text);
    RDSectionOptions* const own = otherPageOptions(area, condition.option);
    if (!own) return;
    own->setConditionFormula(nullptr, condition.id);
    if (!text.empty() && std::exchange(own->*condition.pageOption, false))
        area.options().*condition.pageOption = true;
}

RDSectionOptions* otherPageOptions(RDArea& area, SectionOption option) {
    if (area.sections().size() != 1 || !area.options().isAvailable(option)) return nullptr;
    RDSection& section = *area.sections().front();
    // Returns null in a format event, so that a host changes only the section and not its area.
    return isInFormatEvent(section) ? nullptr : &section.ownOptions();
}

RDSectionOptions* otherPageOptions(RDSection& section, SectionOption option) {
    RDArea& area = *section.area();
    return otherPageOptions(area, option) ? &area.options() : nullptr;
}

void renameAreaOrSection(RDNamedObjectWithProxy& named, TextView name) {
    require(!name.empty() && named.setName(name), refusal::invalidName, rulesForNames);
    announceNewName(named);
}

}  // namespace varnock
