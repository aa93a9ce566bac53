// Converts the bands of reports of version 4 and earlier to sections. A band is divided into several sections
// if some of its lines can grow or be suppressed.
#include "document/legacy_reader/legacy_report_reader.h"
#include "document/legacy_reader/legacy_section_record.h"
#include "model/objects/drawing_object.h"

namespace varnock::legacy {

namespace {

// Far more sections than any report has. Limits damaged files, because adding a section visits all others.
constexpr std::size_t maxReportSections = 4096;

// Relies on the area having at least one section, because `front` of an empty list is undefined.
RDSection& firstSectionOf(RDAreaPair& pair, bool isHeader) {
    return *pair.area(isHeader).sections().front();
}

// Replaces the height by the larger of `height` and what the objects require. The old height
// doesn't count, so a caller that wants to keep it as the minimum must pass it.
void raiseSectionHeight(RDSection& section, LONG height) {
    section.setHeight(std::max(section.getRequiredHeight(false), height));
}

void hideSections(RDArea& area) {
    for (const auto& section : area.sections()) section->ownOptions().visible = false;
}

// Moves a drawing up, or cuts its end, where it would extend below a section. The end is measured
// in the section where the drawing ends, which may be another one.
void fitDrawing(RDDrawingObject& drawing, const RDSection& section) {
    const LONG height = section.getHeight();
    const LONG top = drawing.getPosition().y;
    constexpr LONG thinnest = 20;
    // Leaves room for the line's width, but at least for 20. In a section of height 100, a line of
    // width 5 can start at 80 at the lowest; in one of height 10, at 0.
    const LONG lowestTop = std::max<LONG>(height - std::max(drawing.getLineWidth(), thinnest), 0);
    const POINT end = drawing.endPoint();
    if (drawing.isLineObject() && static_cast<RDLineObject&>(drawing).isHorizontal()) {
        drawing.setTop(std::min(top, lowestTop));
        // Reads the position again after `setTop`, so that both ends get the same height and the
        // line stays horizontal.
        return drawing.setEndPoint({end.x, drawing.getPosition().y});
    }
    // If the drawing ends in its own section, its top stays and only the end is limited. Otherwise
    // a line may start at the very bottom of the section, but a box must start higher.
    if (drawing.endSection() != &section)
        drawing.setTop(std::min(top, drawing.isLineObject() ? height : lowestTop));
    drawing.setEndPoint({end.x, std::min(end.y, drawing.endSection()->getHeight())});
}

}  // namespace

// Finds the section for an area number. The areas are numbered from the top of the page down, with the second
// report footer at the end.
RDSection* LegacyReportReader::mapSectionIndex(WORD number) const {
    const bool hasHeader = hasReportHeaderRecord();
    // Without a record of the report header, the numbers in the file start at the page header.
    // Adding 1 makes both numberings agree from there on.
    const LONG index = hasHeader ? number : number + 1;
    const LONG details = header_.groups + 2;
    const LONG reportFooter = details + header_.groups + 1;
    // For two groups and 6 sections in version 4, the details are 4, the report footer is 7, the
    // page footer is 6 + 4 - 2 = 8, and the second report footer is 9.
    const LONG pageFooter = header_.sections + 2 * header_.groups - (hasHeader ? 2 : 0);
    const auto first = [this](AreaPairKind kind, bool isHeader, LONG group = 0) {
        return report().getSection(kind, 0, static_cast<WORD>(group), isHeader);
    };
    if (index == 0) return first(AreaPairKind::report, true);
    if (index == 1) return first(AreaPairKind::page, true);
    if (index < details) return first(AreaPairKind::group, true, index - 2);
    if (index == details) return first(AreaPairKind::details, true);
    // The footers come in the reverse order of the headers. With two groups, the headers 2 and 3
    // belong to groups 0 and 1, but the footers 5 and 6 to groups 1 and 0.
    if (index < reportFooter) return first(AreaPairKind::group, false, reportFooter - 1 - index);
    // Must be tested before the report footer, because the two numbers coincide if the file has
    // one section less. With two groups and 5 sections in version 4, both are 7, and 7 means the
    // page footer.
    if (index == pageFooter) return first(AreaPairKind::page, false);
    if (index == reportFooter) return first(AreaPairKind::report, false);
    if (hasHeader && index == pageFooter + 1)
        return report().getSection(AreaPairKind::report, secondReportFooter_, 0, false);
    return nullptr;
}

RDSection& LegacyReportReader::addSibling(const RDSection& section, std::size_t index) {
    require(report().sections().size() < maxReportSections);
    std::unique_ptr<RDSection> sibling = section.createSibling(static_cast<WORD>(index));
    // Takes the reference before the move, after which `sibling` no longer owns the section.
    RDSection& added = *sibling;
    report().addSection(std::move(sibling));
    return added;
}

// --- Reading

void LegacyReportReader::readSection() {
    if (records_.isNext(RecordTag::crossTab)) return readCrossTab();
    SectionRecord record = SectionRecord::read(records_);
    RDAreaPair& ofReport = *report().getReportAreaPair();
    RDAreaPair& ofPage = *report().getPageAreaPair();
    // Gives the options to the section instead of its area, because the area of the report footer
    // may contain two bands with different options. Bands with suppressed blank lines are the
    // exception: their options go to the area.
    const auto readWithOwnOptions = [&](RDSection& section, bool maySplit) {
        if (record.suppressesBlankLines) return readSectionLineByLine(record, section);
        record.giveOptionsToSection(section);
        readSectionBody(record, section, maySplit);
    };
    switch (record.kind) {
        case BandKind::reportHeader:
            return readArea(record, firstSectionOf(ofReport, true));
        case BandKind::pageHeader:
            return readArea(record, firstSectionOf(ofPage, true));
        case BandKind::pageFooter:
            return readArea(record, firstSectionOf(ofPage, false));
        case BandKind::details: {
            RDSection& details = firstSectionOf(*report().getDetailArea(), true);
            // After a cross-tab, the details must stay in one section. Clearing the flag avoids a
            // section for each line, and `false` keeps lines that can grow from starting new
            // sections.
            if (!crossTabSection_) return readArea(record, details);
            record.suppressesBlankLines = false;
            return readWithOwnOptions(details, false);
        }
        case BandKind::reportFooter:
            hasFirstReportFooter_ = true;
            return readWithOwnOptions(firstSectionOf(ofReport, false), true);
        case BandKind::secondReportFooter: {
            RDSection& first = firstSectionOf(ofReport, false);
            // The first report footer may have been split, so the second one starts after all of
            // its sections: at index 3 if there are three. `mapSectionIndex` later finds the band
            // by this index.
            secondReportFooter_ =
                hasFirstReportFooter_ ? static_cast<WORD>(first.area()->sections().size()) : 0;
            if (!hasFirstReportFooter_) return readArea(record, first);
            RDSection& added = addSibling(first, secondReportFooter_);
            return header_.sections % 2 ? readArea(record, added) : readWithOwnOptions(added, true);
        }
        default:
            fail(errors::invalidRecord);
    }
}

void LegacyReportReader::readGroupSections(RDGroupAreaPair& group) {
    // The position of a record decides whether it is the header or the footer, not its `kind`. The
    // lines of the header must be read before the record of the footer can be.
    for (const bool isHeader : {true, false})
        readArea(SectionRecord::read(records_), firstSectionOf(group, isHeader));
}

void LegacyReportReader::readArea(const SectionRecord& record, RDSection& first) {
    if (record.suppressesBlankLines) return readSectionLineByLine(record, first);
    record.giveOptionsToArea(first);
    readSectionBody(record, first, true);
}

void LegacyReportReader::readSectionBody(const SectionRecord& record, RDSection& section, bool maySplit) {
    RDSection* ofGraphics = &section;
    // If the lines fill several sections, puts the graphics into a section of their own, over which the
    // others are printed, because graphics may extend over all lines.
    if (readLines(record.lines, section, maySplit) && record.graphics > 0) {
        // Uses the index of the first section with lines, so that the graphics come before all
        // lines. The entry in `lineTables_` still belongs to `section`, not to the added one.
        ofGraphics = &addSibling(section, section.code().sectionIndex);
        record.giveKeepTogether(*ofGraphics);
        ofGraphics->ownOptions().underlaySection = true;
    }
    readGraphics(record.graphics, *ofGraphics);
    // Passes the current height to keep it as the minimum, so that the graphics can raise it but
    // not lower it.
    raiseSectionHeight(*ofGraphics, ofGraphics->getHeight());
}

// Places the lines one below the other and starts a new section after each line that can grow. If
// the second of three lines with the heights 200, 300 and 250 can grow, the sections get the
// heights 500 and 250, unless their objects require more, and the table contains 0, 200, 0 and
// 250.
bool LegacyReportReader::readLines(WORD count, RDSection& first, bool maySplit) {
    std::vector<LONG> tops;
    RDSection* section = &first;
    LONG top = 0;
    for (WORD left = count; left > 0; --left) {
        tops.push_back(top);
        const Line line = readLine(*section, top);
        top = boundedLength(top + line.height);
        // The lines below one that can grow need another section in order to move down with it.
        // The last line has none below it, so it doesn't cause a split.
        if (!maySplit || !line.canGrow || left == 1) continue;

        raiseSectionHeight(*section, std::exchange(top, 0));
        RDSection& next = addSibling(*section, section->code().sectionIndex + 1u);
        next.ownOptions() = section->getOptions();
        section = &next;
    }
    tops.push_back(top);
    lineTables_[&first] = std::move(tops);
    raiseSectionHeight(*section, top);
    return section != &first;
}

void LegacyReportReader::readSectionLineByLine(const SectionRecord& record, RDSection& first) {
    record.giveOptionsToArea(first);
    // Moves the option from the area to the sections. This must follow `giveOptionsToArea`, which
    // has just set it for the area.
    first.area()->options().suppressIfBlank = false;
    first.ownOptions().suppressIfBlank = true;

    std::vector<LONG> tops;
    LONG top = 0;
    RDSection* section = &first;
    for (WORD index = 0; index < record.lines; ++index) {
        // If the band has graphics, the first section is reserved for them and even the first line
        // gets a sibling. Three lines thus need three sections without graphics, and four with
        // them.
        const bool isInFirst = index == 0 && record.graphics == 0;
        if (!isInFirst) {
            const auto kind = static_cast<WORD>(record.kind);
            // `kind` comes straight from the file and can have any value, such as 2500. The bands
            // of groups arrive here without having passed the `switch` in `readSection`.
            require(record.kind >= BandKind::reportHeader && record.kind <= BandKind::secondReportFooter &&
                    kind % 1000 == 0);
            section = &addSibling(*section, section->code().sectionIndex + 1u);
            section->ownOptions().suppressIfBlank = true;
            record.giveKeepTogether(*section);
        }
        tops.push_back(top);
        // Each line is at the top of its own section, but the table continues through the band:
        // heights of 200 and 300 give the tops 0 and 200, and the bottom 500.
        const LONG height = readLine(*section, 0).height;
        raiseSectionHeight(*section, height);
        top = boundedLength(top + (isInFirst ? section->getHeight() : height));
    }
    tops.push_back(top);
    lineTables_[&first] = std::move(tops);
    if (record.graphics == 0) return;

    readGraphics(record.graphics, first);
    first.ownOptions().underlaySection = true;
    LONG bottom = 0;
    // Replaces the height by the bottom of the lowest graphic, or by 0 if no object was created.
    for (const auto& object : first.objects()) bottom = std::max(bottom, object->getRect().bottom);
    first.setHeight(bottom);
}

// --- After all sections are read

void LegacyReportReader::fitObjectsToSections() {
    for (const RDSection* section : report().sections()) {
        for (const auto& object : section->objects()) {
            // Drawings are fitted by their ends, which may be in two sections, so the heights of
            // all sections must be final. Other objects lose the excess: one that ends at 550 in a
            // section of height 500 becomes 50 shorter.
            if (object->isDrawingObject()) {
                fitDrawing(static_cast<RDDrawingObject&>(*object), *section);
            } else if (const LONG excess = object->getBorderRect().bottom - section->getHeight();
                       excess > 0) {
                object->setHeight(boundedLength(object->getHeight() - excess));
            }
        }
    }
}

// Hides the report header, which earlier files don't have, and the report footer if it has no grand totals.
void LegacyReportReader::fixOlderSectionOptions() {
    if (hasReportHeaderRecord()) return;
    RDAreaPair& pair = *report().getReportAreaPair();
    hideSections(pair.headerArea());
    // Any object in the first section, not just a total, keeps the footer visible.
    if (firstSectionOf(pair, false).objects().empty()) hideSections(pair.footerArea());
}

// Hides the sections of a hidden page area instead of the area, because page areas can't be hidden.
void LegacyReportReader::fixPageAreaSuppression() {
    for (const bool isHeader : {true, false}) {
        RDArea& area = report().getPageAreaPair()->area(isHeader);
        // `giveOptionsToArea` has stored the flag of the band here. The exchange makes the area
        // visible again and tells whether it was hidden.
        if (!std::exchange(area.options().visible, true)) hideSections(area);
    }
}

}  // namespace varnock::legacy
