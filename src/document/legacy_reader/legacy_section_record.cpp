/*
 * Decodes the record of a band and passes its options on to a section or to the area around it.
 * The constructor takes the options from fixed offsets and supplies defaults for those that
 * shorter records lack, while `read` first checks the size of the next record. The two methods
 * that give all options treat the bands of the page and of the report differently from others, and
 * both end by setting `keepTogether` in the section itself.
 */
#include "document/legacy_reader/legacy_section_record.h"

#include "model/areas/section.h"

namespace varnock::legacy {

namespace {

void giveCommonOptions(const SectionRecord& record, RDSectionOptions& options) {
    options.keepTogether = record.keepTogether;
    options.suppressIfBlank = record.suppressesBlankLines;
    options.resetPageNumberAfter = record.resetPageNumberAfter;
    options.printAtBottomOfPage = record.printAtBottomOfPage;
}

}  // namespace

// The fields are initialized in the order of their declaration, so `kind` is already set when it
// supplies the default of `printAtBottomOfPage`.
SectionRecord::SectionRecord(const Record& record)
    : lines(record.word(0)),
      kind(BandKind{record.word(2)}),
      visible(record.flag(4)),
      newPageBefore(record.flag(6)),
      newPageAfter(record.flag(8)),
      keepTogether(record.flag(10)),
      suppressesBlankLines(record.flag(12)),
      resetPageNumberAfter(record.wordOr(14, 0) != 0),
      printAtBottomOfPage(record.wordOr(16, kind == BandKind::pageFooter) != 0),
      graphics(record.wordOr(18, 0)) {
    // Ignores the flag of `keepTogether`, which had another meaning in the earliest records.
    if (record.size() == 14) keepTogether = kind == BandKind::pageHeader || kind == BandKind::pageFooter;
}

SectionRecord SectionRecord::read(RecordSource& records) {
    const Record record = records.read(RecordTag::section);
    require(record.size() == 14 || record.size() == 18 || record.size() >= 20);
    return SectionRecord(record);
}

void SectionRecord::giveKeepTogether(RDSection& section) const {
    section.ownOptions().keepTogether = keepTogether;
    // Turns off the deletion of unused guidelines, because even an empty line of text has a guideline.
    section.ownOptions().guidelineSetting = false;
}

void SectionRecord::giveOptionsToSection(RDSection& section) const {
    const SectionCode& code = section.code();
    const bool isOfPage = code.kind == AreaPairKind::page;
    RDSectionOptions& options = section.ownOptions();
    options.visible = visible;
    // Drops the flag for page bands and for the report header.
    options.newPageBefore =
        newPageBefore && !isOfPage && !(code.kind == AreaPairKind::report && code.isHeader);
    options.newPageAfter = newPageAfter && !isOfPage;
    giveCommonOptions(*this, options);
    giveKeepTogether(section);
}

void SectionRecord::giveOptionsToArea(RDSection& section) const {
    const SectionCode& code = section.code();
    const bool isOfPage = code.kind == AreaPairKind::page;
    const bool isOfReport = code.kind == AreaPairKind::report;
    RDSectionOptions& options = section.area()->options();
    (isOfPage ? options.visible : options.showArea) = visible;
    // Some breaks don't depend on the record: the report header has one before it, and the page
    // footer and the report footer have one after them. The page header has neither.
    options.newPageBefore = !isOfPage && (newPageBefore || (isOfReport && code.isHeader));
    options.newPageAfter = isOfPage ? !code.isHeader : newPageAfter || (isOfReport && !code.isHeader);
    giveCommonOptions(*this, options);
    giveKeepTogether(section);
}

}  // namespace varnock::legacy
