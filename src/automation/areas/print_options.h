// The print options of areas and sections, and the formulas that decide them.
#pragma once

#include "automation/formats/options.h"
#include "model/areas/section_options.h"

namespace varnock {

class RDArea;
class RDNamedObjectWithProxy;
class RDSection;

struct PrintCondition {
    ConditionId id;
    SectionOption option;
    // The flag of a page option, such as `newPageBefore`, whose formula hosts read and set in the area, even
    // through a section. Null for other options.
    bool RDSectionOptionsInstance::*pageOption;
};

// Finds an option that a formula can decide, by the number or name that hosts use.
const PrintCondition& printConditionOf(const Argument& name);
// Sets the option's formula. Refuses if the area or section can't have the option.
void writePrintCondition(RDReportDocument& document, RDSectionOptions& options,
                         const PrintCondition& condition, TextView text);
// Sets the area's formula for a page option. If the area has only one section, deletes that section's own
// formula for the option.
void writePageCondition(RDReportDocument& document, RDArea& area, const PrintCondition& condition,
                        TextView text);

// Return the other place where a page option may be set: for an area the options of its only section, for a
// section those of its area. Null if the area has several sections or can't have the option, and in a format
// event.
RDSectionOptions* otherPageOptions(RDArea& area, SectionOption option);
RDSectionOptions* otherPageOptions(RDSection& section, SectionOption option);

// A member for a page option. `Kind` reads and changes the options of an area or section.
template <class Kind>
struct PageOption {
    using Owner = typename Kind::Owner;

    bool operator()(Owner& owner) const {
        const RDSectionOptions* const other = otherPageOptions(owner, option);
        return kind.read(owner).*flag || (other && other->*flag);
    }

    void operator()(Owner& owner, bool value) const {
        kind.admit(owner);
        RDSectionOptions* const other = otherPageOptions(owner, option);
        const bool hasFormula = kind.read(owner).getConditionFormula(condition) ||
                                (other && other->getConditionFormula(condition));
        if ((*this)(owner) == value && !hasFormula) return;
        kind.change(owner, [&](RDSectionOptions& own) {
            own.*flag = value;
            own.setConditionFormula(nullptr, condition);
            if (!other) return;
            other->*flag = false;
            other->setConditionFormula(nullptr, condition);
        });
    }

    bool RDSectionOptionsInstance::*flag;
    SectionOption option;
    ConditionId condition;
    Kind kind{};
};

// The members for options that areas and sections share. `Kind` reads and changes the options of an area or
// section.
template <class Kind>
struct PrintOptionMembers {
    using Id = ConditionId;
    using Options = RDSectionOptionsInstance;

    static constexpr PageOption<Kind> NewPageBefore{&Options::newPageBefore, SectionOption::newPageBefore,
                                                    Id::newPageBefore};
    static constexpr PageOption<Kind> NewPageAfter{&Options::newPageAfter, SectionOption::newPageAfter,
                                                   Id::newPageAfter};
    static constexpr Option KeepTogether{Kind{}, Plain{&Options::keepTogether},
                                         Id::keepAreaOrSectionTogether};
    static constexpr PageOption<Kind> ResetPageNumberAfter{
        &Options::resetPageNumberAfter, SectionOption::resetPageNumberAfter, Id::resetPageNumberAfter};
    static constexpr PageOption<Kind> PrintAtBottomOfPage{
        &Options::printAtBottomOfPage, SectionOption::printAtBottomOfPage, Id::printAtBottomOfPage};
};

void renameAreaOrSection(RDNamedObjectWithProxy& named, TextView name);

}  // namespace varnock
