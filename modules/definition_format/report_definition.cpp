// Export of a report's design as readable text, without any data.
#include <algorithm>

#include "kit/format_entries.h"
#include "platform/text/code_page.h"

namespace varnock::kit {

namespace {

// Writes the structure of a report as an indented outline: its settings, sort orders, areas,
// sections and objects. `start` hands the report to `writeReport`, which goes down through
// `writeArea` and `writeObject` and is entered again for a subreport, so nested reports appear in
// place. Text reaches the output through `line`, which indents by `depth_`; `Part` objects raise
// and lower that depth as their scopes begin and end. `item` and `option` leave out what is
// absent, so the outline shows only what is set.
CString digits(std::int64_t number) {
    return fromUtf8(std::to_string(number));
}

// The position of a name in the list is its code, so the order of a list must not change. A code
// past the end gives "Unknown" instead of reading beyond the list. The returned view refers to the
// literal, not to the temporary list.
TextView nameAt(std::initializer_list<TextView> names, std::size_t index) {
    return index < names.size() ? names.begin()[index] : u"Unknown";
}

TextView directionName(std::uint16_t direction) {
    return nameAt({u"ascending", u"descending", u"in original order", u"in specified order"}, direction);
}

class DefinitionJob final : public FormatJob {
public:
    explicit DefinitionJob(const ExportReportRecord& report)
        : FormatJob({u"Report definition", u"text/plain", u"txt"}), report_(report) {}

private:
    // A part of the text. Everything written during its lifetime is indented below its heading.
    struct Part {
        // The heading is written before the depth rises, so it stands one level above its
        // contents. A `Part` must be a named variable: a temporary would end at once and indent
        // nothing.
        Part(DefinitionJob& owner, TextView heading) : job(owner) {
            job.line(heading);
            ++job.depth_;
        }
        ~Part() { --job.depth_; }
        DefinitionJob& job;
    };

    void start() override { writeReport(report_); }

    void line(TextView text) {
        const CString indent(4 * depth_, u' ');
        CString lines(text);
        // Line ends are first reduced to a plain \n, or the next replacement would turn \r\n into
        // \r\r\n. Continuation lines are then indented 4 spaces more than the first, so they
        // cannot be taken for separate entries.
        lines.replace(u"\r\n", u"\n");
        lines.replace(u"\n", u"\r\n    " + indent);
        out() << indent << lines << "\r\n";
    }
    void item(TextView name, ExportText value) {
        // Null and empty values write nothing, so callers pass optional texts without checking
        // them.
        if (value && *value) line(CString(name) + u": " + value);
    }
    // The fixed setting and its formula are independent, so an option can give two lines, one line
    // or none: "Can grow" and "Can grow when: ...".
    void option(TextView name, bool isOn, ExportText formula) {
        if (isOn) line(name);
        item(CString(name) + u" when", formula);
    }
    // The kind must be tested before the cast, as it tells what `kindRecord` points to. Null for a
    // missing field or one that is not a formula makes `item` skip the line.
    static ExportText formulaOf(const ExportDescriptorRecord* field) {
        return field && field->kind == exportFormulaField
                   ? static_cast<const ExportFormulaRecord*>(field->kindRecord)->text
                   : nullptr;
    }

    void writeReport(const ExportReportRecord& report) {
        const Part part(*this, u"Report");
        item(u"File", report.path);
        item(u"Title", report.title);
        item(u"Comments", report.comments);
        item(u"Printer", report.printerName);
        // The address tells the outer report from a subreport, since both come through this
        // method.
        if (&report == &report_)  // subreports have the same paper
            line(u"Paper in twips: " + digits(report.paperWidth) + u" by " + digits(report.paperHeight));
        line(u"Margins in twips: top " + digits(report.topMargin) + u", left " + digits(report.leftMargin) +
             u", bottom " + digits(report.bottomMargin) + u", right " + digits(report.rightMargin));
        item(u"Record selection", formulaOf(report.recordSelection));
        item(u"Group selection", formulaOf(report.groupSelection));
        writeSorts(u"Records sorted by ", {report.recordSorts, report.recordSortCount});
        writeSorts(u"Groups sorted by ", {report.groupSorts, report.groupSortCount});

        // Sorts a copy of the pointers, so the report's own array keeps its order.
        std::vector<const ExportAreaRecord*> areas(report.areas, report.areas + report.areaCount);
        std::ranges::stable_sort(areas, {}, [](const ExportAreaRecord* area) {
            // Indexed by area code, in the order of the names in `writeArea`. The report header
            // (code 1) comes before the page header (code 0), and the report footer (6) before the
            // page footers (5 and 7), which share a place and keep their given order.
            constexpr int placeOfCode[] = {1, 0, 2, 3, 4, 6, 5, 6};
            // Group footers close from the inside out: levels 1 and 2 become -1 and -2, so level 2
            // comes first. Other areas count as 0, and the stable sort leaves group headers in
            // their given order.
            const int level = area->code == exportGroupFooter
                                  ? static_cast<const ExportGroupRecord*>(area->kindRecord)->level
                                  : 0;
            return std::pair(placeOfCode[area->code], -level);
        });
        for (const ExportAreaRecord* area : areas) writeArea(*area);
    }

    void writeSorts(const CString& heading, std::span<const ExportSortRecord* const> sorts) {
        for (const ExportSortRecord* sort : sorts)
            line(heading + sort->field->name + u", " + directionName(sort->direction));
    }

    void writeArea(const ExportAreaRecord& area) {
        CString heading = nameAt({u"Page header", u"Report header", u"Group header", u"Details",
                                  u"Group footer", u"Page footer", u"Report footer", u"Page footer"},
                                 area.code);
        // Only for these two codes is `kindRecord` read as a group.
        if (area.code == exportGroupHeader || area.code == exportGroupFooter) {
            const auto& group = *static_cast<const ExportGroupRecord*>(area.kindRecord);
            heading += u" " + digits(group.level) + u": " + group.field->name + u", " +
                       directionName(group.direction);
        }
        const Part part(*this, heading);
        writeOptions(*area.options);
        for (const ExportSectionRecord* section : std::span(area.sections, area.sectionCount)) {
            // Ends with each pass of the loop, so the next section returns to the depth of the
            // area's contents.
            const Part inner(*this, u"Section, " + digits(section->height) + u" high");
            writeOptions(*section->options);
            for (const ExportObjectRecord* object : std::span(section->objects, section->objectCount))
                writeObject(*object);
        }
    }

    void writeOptions(const ExportSectionOptionsRecord& o) {
        // The record says what is shown while the line names the opposite, hence the negation,
        // here and for drill-down.
        option(u"Suppressed", !o.shown, o.shownFormula);
        option(u"Hidden for drill-down", !o.shownWithoutDrillDown, o.shownWithoutDrillDownFormula);
        option(u"New page before", o.newPageBefore, o.newPageBeforeFormula);
        option(u"New page after", o.newPageAfter, o.newPageAfterFormula);
        option(u"Kept together", o.keepTogether, o.keepTogetherFormula);
        option(u"Suppressed if blank", o.suppressIfBlank, o.suppressIfBlankFormula);
        option(u"Resets the page number", o.resetPageNumberAfter, o.resetPageNumberAfterFormula);
        option(u"At the bottom of the page", o.printAtBottomOfPage, o.printAtBottomOfPageFormula);
        option(u"Underlays what follows", o.underlay, o.underlayFormula);
        item(u"Background", o.backColourFormula);
    }

    void writeObject(const ExportObjectRecord& object) {
        const CString kind = nameAt({u"Field", u"Picture field", u"Text", u"Line", u"Box", u"Picture",
                                     u"Subreport", u"Grid", u"Chart", u"Map"},
                                    object.kind);
        const Part part(*this, kind + u" " + object.name + u" at " + digits(object.left) + u", " +
                                   digits(object.top) + u", " + digits(object.width) + u" by " +
                                   digits(object.height));
        option(u"Suppressed", !object.format->shown, object.format->shownFormula);
        option(u"Can grow", object.format->canGrow, object.format->canGrowFormula);
        item(u"Hyperlink", object.format->hyperlink);
        // The object's kind decides the type behind `kindRecord`, so each cast stays under its own
        // test. Kinds without a branch here, such as lines and boxes, end with their place and
        // format.
        if (object.kind == exportFieldObject)
            writeField(*static_cast<const ExportFieldValueRecord*>(object.kindRecord));
        if (object.kind == exportTextObject)
            writeText(*static_cast<const ExportTextRecord*>(object.kindRecord));
        if (object.kind == exportGridObject)
            writeGrid(*static_cast<const ExportGridRecord*>(object.kindRecord));
        if (object.kind != exportSubreportObject) return;
        const auto& subreport = *static_cast<const ExportSubreportRecord*>(object.kindRecord);
        // A subreport without a report record gets a note instead. Otherwise its whole outline is
        // nested below this object, because `part` is still alive.
        if (subreport.report)
            writeReport(*subreport.report);
        else
            line(u"Shown on demand");
    }

    void writeField(const ExportFieldValueRecord& value) {
        item(u"Shows", value.field->name);
        item(u"Formula", formulaOf(value.field));
        // A point is 20 twips, and adding 10 rounds to the nearest: 245 twips give 12 points and
        // 250 give 13.
        line(u"Font: " + CString(value.font->font.faceName) + u", " +
             digits((value.font->sizeInTwips + 10) / 20) + u" points");
        item(u"Colour", value.font->colourFormula);
    }

    void writeText(const ExportTextRecord& text) {
        CString whole;
        for (const ExportParagraphRecord* paragraph : std::span(text.paragraphs, text.paragraphCount)) {
            for (const ExportTextElementRecord* element :
                 std::span(paragraph->elements, paragraph->elementCount)) {
                // `isField` tells which record `element` points to. A field contributes its name,
                // since there is no data to show.
                whole += element->isField
                             ? static_cast<const ExportFieldValueRecord*>(element->element)->field->name
                             : static_cast<const ExportTextRunRecord*>(element->element)->text;
            }
        }
        // The pointer is valid only while `whole` lives, which covers this call. An object without
        // text gives no line.
        item(u"Says", whole.c_str());
    }

    void writeGrid(const ExportGridRecord& grid) {
        // A group without a field passes null, which `item` skips; the column groups below work
        // the same way.
        for (const auto* group : std::span(grid.rowGroups, grid.rowGroupCount))
            item(u"Rows", group->field ? group->field->name : nullptr);
        for (const auto* group : std::span(grid.columnGroups, grid.columnGroupCount))
            item(u"Columns", group->field ? group->field->name : nullptr);
        for (const auto* summary : std::span(grid.summaries, grid.summaryCount))
            item(u"Summary", summary->name);
    }

    // Refers to the caller's record without copying it, so the report must outlive the job.
    const ExportReportRecord& report_;
    std::size_t depth_ = 0;
};

constexpr ExportFormat definition = formatEntry(u"Report definition", 0, exportKindDefinition);
constexpr const ExportFormat* formats[] = {&definition};

}  // namespace

const FormatModule formatModule{
    0x0806, formats,
    [](const ExportReportRecord& report, std::uint32_t, const void*) -> std::unique_ptr<FormatJob> {
        // The other two arguments are unnamed because the outline depends on the report alone. The
        // caller owns the job, and nothing is written until `start`.
        return std::make_unique<DefinitionJob>(report);
    }};

}  // namespace varnock::kit
