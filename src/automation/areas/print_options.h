// What areas and sections have in common: how they are printed, and the formulas that decide it.
#pragma once

#include "automation/formats/options.h"
#include "model/areas/section_options.h"

namespace varnock {

class RDNamedObjectWithProxy;

// `Kind` is the record of options of an area or of a section.
template <class Kind>
struct PrintOptionMembers {
    using Id = ConditionId;
    using Options = RDSectionOptionsInstance;

    static constexpr Option NewPageBefore{Kind{}, Plain{&Options::newPageBefore}, Id::newPageBefore};
    static constexpr Option NewPageAfter{Kind{}, Plain{&Options::newPageAfter}, Id::newPageAfter};
    static constexpr Option KeepTogether{Kind{}, Plain{&Options::keepTogether},
                                         Id::keepAreaOrSectionTogether};
    static constexpr Option ResetPageNumberAfter{Kind{}, Plain{&Options::resetPageNumberAfter},
                                                 Id::resetPageNumberAfter};
    static constexpr Option PrintAtBottomOfPage{Kind{}, Plain{&Options::printAtBottomOfPage},
                                                Id::printAtBottomOfPage};
};

struct PrintCondition {
    ConditionId id;
    SectionOption option;
    // For options that hosts read and set in the area even when they ask a section.
    bool RDSectionOptionsInstance::*areaOption;
};

// By the hosts' number or name.
const PrintCondition& printConditionOf(const Argument& name);
// Refuses where the area or section can't have the option.
void writePrintCondition(RDReportDocument& document, RDSectionOptions& options,
                         const PrintCondition& condition, TextView text);

void renameAreaOrSection(RDNamedObjectWithProxy& named, TextView name);

}  // namespace varnock
