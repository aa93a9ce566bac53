// What a report of version 4 or earlier says of one of its bands.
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
    // The record of a cross-tab has the options in the same places.
    explicit SectionRecord(const Record& record);
    static SectionRecord read(RecordSource& records);

    void giveOptionsToSection(RDSection& section) const;
    void giveOptionsToArea(RDSection& section) const;
    // Also for the sections that are added to hold some of the lines.
    void giveKeepTogether(RDSection& section) const;

    WORD lines;
    BandKind kind;
    bool visible;
    bool newPageBefore;
    bool newPageAfter;
    bool keepTogether;
    // Each line by itself, so each needs a section of its own.
    bool suppressesBlankLines;
    bool resetPageNumberAfter;
    bool printAtBottomOfPage;
    WORD graphics;
};

}  // namespace varnock::legacy
