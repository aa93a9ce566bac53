// Describes areas to the oldest modules, as lines of text with fields in columns.
#include "export/records/format_records.h"
#include "export/records/record_builder.h"
#include "model/report/report_definition.h"
#include "model/settings/new_object_defaults.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

// Breaks an area down into lines, of one height within each section, and puts its fields and texts
// on them, while pictures are listed apart with their positions. For each section that can be
// shown, a line height is derived from the objects, the objects are tied to rows, and the rows are
// handed out to lines from top to bottom. The options of area and sections are merged into one
// record. The builder remembers whether a page footer has come up, so the order in which areas are
// described matters.
constexpr LONG defaultLineHeight = 240;

bool isInLine(const RDReportObject& object) {
    return object.isFieldObject() || object.isTextObject();
}

// An empty result means that the object is no picture; unless it is a field or text, it then
// appears in neither list.
std::optional<WORD> pictureKindOf(const RDReportObject& object) {
    if (object.isBlobFieldObject()) return exportBlobPicture;
    if (object.isOleObject()) return exportOlePicture;
    if (!object.isAnalysisObject()) return {};
    return object.kind().record == ReportObjectRecord::map ? exportMapPicture : exportChartPicture;
}

struct LineSpacing {
    LONG height;
    LONG count;
};

// The smallest field or text sets the line height, and the section's height divided by it gives
// the count. An empty section uses the default height and gets at least one line: a height of 600
// gives 2 lines, 100 gives 1.
LineSpacing lineSpacingOf(const RDSection& section) {
    if (section.objects().empty())
        return {defaultLineHeight, std::max(1, section.getHeight() / defaultLineHeight)};
    LONG height = 99999;
    std::size_t pictures = 0;
    for (const auto& object : section.objects()) {
        // Skipping objects without height also keeps zero from becoming the divisor below.
        if (isInLine(*object) && object->getHeight() > 0) height = std::min(height, object->getHeight());
        pictures += pictureKindOf(*object).has_value();
    }
    // With pictures alone, no object has lowered the start value, so the default applies. A
    // section 600 high then gets 600 / 240 = 2 lines, plus one for having pictures.
    if (pictures == section.objects().size()) height = defaultLineHeight;
    const LONG lines = section.getHeight() / height;
    return {height, pictures > 0 ? lines + 1 : lines};
}

// A field or text, and the top of the row of objects to which it belongs.
struct RowMember {
    RDReportObject* object;
    // Stays -1 if no leader overlaps the object, which puts it in the section's first line.
    LONG rowTop;
};

// Assigns the objects to rows. An object that overlaps no leader vertically becomes the leader of a new row.
// Each object gets the top of the highest leader that it overlaps.
std::vector<RowMember> anchorRows(const RDSection& section) {
    // The comparisons are strict, so objects that only touch, such as 0 to 200 and 200 to 400,
    // form separate rows.
    const auto overlap = [](const RECT& a, const RECT& b) { return a.top < b.bottom && b.top < a.bottom; };
    std::vector<RowMember> members;
    std::vector<RECT> leaders;
    for (const auto& object : section.objects()) {
        if (!isInLine(*object)) continue;
        members.push_back({object.get(), -1});
        const RECT rect = object->getRect();
        if (std::ranges::none_of(leaders, [&](const RECT& leader) { return overlap(leader, rect); }))
            leaders.push_back(rect);
    }
    // The search below takes the first match, so the leaders must be sorted by top. With leaders
    // at 300 to 500 and 0 to 200, an object at 150 to 350 overlaps both and gets 0.
    std::ranges::stable_sort(leaders, {}, &RECT::top);
    for (RowMember& member : members) {
        const auto leader = std::ranges::find_if(
            leaders, [&](const RECT& rect) { return overlap(rect, member.object->getRect()); });
        if (leader != leaders.end()) member.rowTop = leader->top;
    }
    return members;
}

}  // namespace

const ExportLineAreaRecord& ExportRecordBuilder::emptyLineArea(WORD code) {
    auto& record = arena_.make<ExportLineAreaRecord>();
    record.code = code;
    record.options = &arena_.make<ExportSectionOptionsRecord>();
    return record;
}

const ExportLineAreaRecord& ExportRecordBuilder::describeLines(RDArea& area) {
    auto& record = arena_.make<ExportLineAreaRecord>({.area = &area});
    record.code = areaCodeOf(area);
    // The flag is touched only for page footers: the first one described gets the special code,
    // later ones keep the ordinary code.
    if (record.code == exportPageFooter && !std::exchange(hasMetPageFooter_, true))
        record.code = exportFirstPageFooter;
    record.kindRecord = describeAreaKind(area);
    record.options = &combineOptions(area);
    const ExportSectionOptionsRecord& own = describeOptions(area, nullptr);
    // An area that is hidden with no formula that could show it returns without lines or pictures,
    // but with its code, kind and options.
    if ((!own.shown && !own.shownFormula) ||
        (!own.shownWithoutDrillDown && !own.shownWithoutDrillDownFormula))
        return record;

    std::vector<const ExportLineRecord*> lines;
    std::vector<const ExportObjectPositionRecord*> pictures;
    LONG top = 0;
    for (const auto& section : area.sections()) {
        const ExportSectionOptionsRecord& options = describeOptions(area, section.get());
        // A skipped section adds nothing to `top`, so the sections after it move up.
        if (!options.shown && !options.shownFormula) continue;
        addLinesOf(*section, lines);
        for (const auto& object : section->objects()) {
            const std::optional<WORD> kind = pictureKindOf(*object);
            if (!kind) continue;
            auto& picture = arena_.make<ExportObjectPositionRecord>({.object = object.get()});
            // Positions count from the top of the area: after a section 500 high, a picture at 100
            // in the next one gets 600.
            picture.top = static_cast<WORD>(top + object->getPosition().y);
            picture.left = static_cast<WORD>(object->getPosition().x);
            picture.width = static_cast<WORD>(object->getWidth());
            picture.height = static_cast<WORD>(object->getHeight());
            picture.kind = *kind;
            picture.kindRecord = &arena_.make<ExportEmptyRecord>({.object = object.get()});
            pictures.push_back(&picture);
        }
        // Capped because the area's height is stored as a WORD.
        top = std::min<LONG>(top + section->getHeight(), 0xFFFF);
    }
    if (settings_.columnOrder) std::ranges::stable_sort(pictures, {}, &ExportObjectPositionRecord::left);
    record.height = static_cast<WORD>(top);
    arena_.makeList(record.lineCount, record.lines, lines, std::identity());
    arena_.makeList(record.pictureCount, record.pictures, pictures, std::identity());
    return record;
}

const ExportSectionOptionsRecord& ExportRecordBuilder::combineOptions(RDArea& area) {
    const auto& sections = area.sections();
    if (sections.empty()) return arena_.make<ExportSectionOptionsRecord>({.area = &area});
    const RDSectionOptions& own = area.options();
    auto& record = arena_.make<ExportSectionOptionsRecord>({.section = sections.back().get(), .area = &area});
    // Starts from the last section's options, so this must come before the lines that override or
    // extend them.
    fillRecord(record, sections.back()->getOptions(), &arena_);
    // A details area with a leading grid counts as shown even if all its sections are hidden.
    const bool servesGrid =
        area.code().kind == AreaPairKind::details && findLeadingGrid(*area.getReportDefinition());
    record.shown = servesGrid || std::ranges::any_of(sections, [](const auto& section) {
                       return section->getOptions().visible;
                   });
    // A break before the area depends on its first section, whereas the record was filled from the
    // last.
    record.newPageBefore = sections.front()->getOptions().newPageBefore || own.newPageBefore;
    record.newPageAfter |= own.newPageAfter;
    record.keepTogether |= own.keepTogether;
    record.suppressIfBlank |= own.suppressIfBlank;
    record.resetPageNumberAfter |= own.resetPageNumberAfter;
    record.printAtBottomOfPage |= own.printAtBottomOfPage;
    record.shownWithoutDrillDown = own.showArea;
    return record;
}

void ExportRecordBuilder::addLinesOf(RDSection& section, std::vector<const ExportLineRecord*>& lines) {
    const LineSpacing spacing = lineSpacingOf(section);
    std::vector<RowMember> waiting = anchorRows(section);
    for (LONG i = 1; i <= spacing.count; ++i) {
        std::vector<const ExportFieldDescriptor*> fields;
        const auto takeRowsAbove = [&](LONG limit) {
            // Taking a member out of `waiting` as it is described keeps an object from appearing
            // in two lines.
            std::erase_if(waiting, [&](const RowMember& member) {
                if (member.rowTop < limit) fields.push_back(&describeLineObject(*member.object));
                return member.rowTop < limit;
            });
        };
        // Puts all remaining fields into the last line, because the number of lines was rounded.
        takeRowsAbove(i == spacing.count ? std::numeric_limits<LONG>::max() : spacing.height * i);
        if (fields.empty()) takeRowsAbove(spacing.height * i + spacing.height / 2 + 1);
        if (settings_.columnOrder) std::ranges::stable_sort(fields, {}, &ExportFieldDescriptor::left);
        // A line without fields is kept too, so that vertical gaps survive.
        auto& line = arena_.make<ExportLineRecord>({.section = &section, .area = section.area()});
        line.height = line.pitch = static_cast<WORD>(spacing.height);
        arena_.makeList(line.fieldCount, line.fields, fields, std::identity());
        lines.push_back(&line);
    }
}

// Accepts only fields and texts, because whatever is not a field is cast to a text; `anchorRows`
// sees to that.
const ExportFieldDescriptor& ExportRecordBuilder::describeLineObject(RDReportObject& object) {
    const RecordOrigin origin{.object = &object};
    auto& record = arena_.make<ExportFieldDescriptor>(origin);
    record.shortLeft = static_cast<WORD>(record.left = object.getPosition().x);
    record.width = static_cast<WORD>(object.getWidth());
    ExportText formula = formulaTextOf(object.getObjectFormat(), ConditionId::objectVisibility, arena_);
    // Must run before the next line, which tests the formula as this call leaves it.
    allowForListener(formula, object.getSection());
    // A hidden object with a formula is not marked as suppressed, since the formula may still show
    // it.
    record.suppressed = !object.getObjectFormat().visible && !formula;
    record.valueFormat = makeValueRecord(arena_, object);
    record.border = &describeBorder(object);
    if (object.isFieldObject()) {
        record.font = &describeFont(*object.getFontColour(), origin);
        record.suppressIfDuplicated = object.getFieldFormat()->common().suppressIfDuplicated;
        record.useSystemDefaults = object.getFieldFormat()->common().useSystemDefaults;
        record.field = describeField(object.getFieldDefinition());
        return record;
    }
    const auto& text = static_cast<const RDTextObject&>(object);
    RDParagraphElement* first = text.content().firstElement();
    // The first element's font stands for the whole text. A text without elements gets the default
    // font for text objects.
    if (first) {
        record.font = &describeFont(first->fontColour(), {.object = &object, .element = first});
    } else {
        LogicalFont* font =
            getDefaultObjectFont(*object.getReportDefinition()->getFontCache(), object_font::text);
        record.font = &describeFont(RDFontColourInstance(font, white), origin);
    }
    record.suppressIfDuplicated = text.getSuppressIfDuplicated();
    record.field = &describeTextPiece(&text);
    return record;
}

}  // namespace varnock
