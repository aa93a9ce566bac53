// What areas and sections have in common: how they are printed, and the formulas that decide it.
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
    // For options that decide about pages. Their formulas are the area's, even for hosts that ask a section.
    bool RDSectionOptionsInstance::*pageOption;
};

// By the hosts' number or name.
const PrintCondition& printConditionOf(const Argument& name);
// Refuses where the area or section can't have the option.
void writePrintCondition(RDReportDocument& document, RDSectionOptions& options,
                         const PrintCondition& condition, TextView text);
// Writes the formula of an option that decides about pages. It stands with the area, and takes the place of
// what the area's only section says.
void writePageCondition(RDReportDocument& document, RDArea& area, const PrintCondition& condition,
                        TextView text);

// The options of the area's only section, or of the section's area, since pages follow both. None with
// several sections, and for an option that the area can't have.
RDSectionOptions* otherPageOptions(RDArea& area, SectionOption option);
RDSectionOptions* otherPageOptions(RDSection& section, SectionOption option);

// The row for an option that decides about pages. `Kind` is as for `Option`.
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

// `Kind` is the record of options of an area or of a section.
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
