// The record of a band in a report of version 4 or earlier.
#pragma once

#include "document/legacy_reader/legacy_chunks.h"

namespace varnock {
class RDSection;
}

namespace varnock::legacy {

enum class BandKind : WORD {
    reportHeader = 1000,
    pageHeader = 2000,
    groupHeader = 3000,
    details = 4000,
    groupFooter = 5000,
    reportFooter = 6000,
    pageFooter = 7000,
    secondReportFooter = 8000
};

struct SectionRecord {
    // Also reads the record of a cross-tab, which has the options at the same offsets.
    explicit SectionRecord(const Record& record);
    static SectionRecord read(RecordSource& records);

    void giveOptionsToSection(RDSection& section) const;
    void giveOptionsToArea(RDSection& section) const;
    // Sets `keepTogether` in the section, which contains the whole band or a part of it.
    void giveKeepTogether(RDSection& section) const;

    WORD lines;
    BandKind kind;
    bool visible;
    bool newPageBefore;
    bool newPageAfter;
    bool keepTogether;
    // Whether each blank line is suppressed separately, so that each line needs its own section.
    bool suppressesBlankLines;
    bool resetPageNumberAfter;
    bool printAtBottomOfPage;
    WORD graphics;
};

}  // namespace varnock::legacy
