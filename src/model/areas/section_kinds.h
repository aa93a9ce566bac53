// The record tags and names of sections, by their place in the report.
#pragma once

#include "model/areas/section.h"

namespace varnock {

struct SectionKind {
    AreaPairKind area;
    bool isHeader;
    WORD recordTag;  // the empty record at the section's end has this tag plus 1
    const char16_t* namePrefix;
    LONG longName;  // both names are stored as numbers of messages
    LONG shortName;
    std::unique_ptr<RDSection> (*make)(RDArea* area, WORD index, WORD groupNumber);
};

template <class Section>
std::unique_ptr<RDSection> makeSection(RDArea* area, WORD index, WORD groupNumber) {
    return std::make_unique<Section>(area, index, groupNumber);
}

inline constexpr SectionKind sectionKinds[] = {
    {AreaPairKind::report, true, 141, u"ReportHeaderSection", 17011, 17019,
     makeSection<RDReportHeaderSection>},
    {AreaPairKind::report, false, 143, u"ReportFooterSection", 17018, 17026,
     makeSection<RDReportFooterSection>},
    {AreaPairKind::page, true, 145, u"PageHeaderSection", 17012, 17020, makeSection<RDPageHeaderSection>},
    {AreaPairKind::page, false, 147, u"PageFooterSection", 17017, 17025, makeSection<RDPageFooterSection>},
    {AreaPairKind::details, true, 149, u"DetailSection", 17014, 17022, makeSection<RDDetailSection>},
    {AreaPairKind::group, true, 151, u"GroupHeaderSection", 17013, 17021, makeSection<RDGroupHeaderSection>},
    {AreaPairKind::group, false, 153, u"GroupFooterSection", 17015, 17023,
     makeSection<RDGroupFooterSection>}};

// None for a code that belongs to no area.
constexpr const SectionKind* findSectionKind(const AreaCode& code) {
    for (const SectionKind& kind : sectionKinds) {
        if (kind.area == code.kind && kind.isHeader == code.isHeader) return &kind;
    }
    return nullptr;
}

}  // namespace varnock
