/*
 * Builds text, lines, boxes, pictures, cross-tabs, charts and subreports for a report section, and
 * deletes objects from one. Each adding member passes requireDesign, creates the object for its
 * section and hands it to placeObject, which inserts it, fits the section and returns the proxy.
 * Lines and boxes take a detour through shapeFrom and placeDrawing because they may end in another
 * section, and both ways of adding a subreport meet in placeSubreport. Inserting and deleting can
 * notify hosts that delete things in turn, so what is needed afterwards is held in an ObservedPtr
 * and tested before use.
 */
#include "automation/areas/adding_objects.h"

#include <algorithm>

#include "automation/areas/section_references.h"
#include "automation/frame/changes.h"
#include "automation/frame/explained_refusal.h"
#include "automation/frame/object_font.h"
#include "automation/frame/parents.h"
#include "automation/objects/report_objects.h"
#include "automation/objects/subreport_object.h"
#include "automation/objects/text_size.h"
#include "charts/model/chart_object.h"
#include "document/report_document/running_document.h"
#include "foundation/document/summary_info.h"
#include "foundation/errors/error_description.h"
#include "foundation/files/disk_file.h"
#include "foundation/files/path_text.h"
#include "model/analysis/cross_tab_value_grid.h"
#include "model/analysis/detail_value_grid.h"
#include "model/analysis/group_value_grid.h"
#include "model/areas/shown_width.h"
#include "model/grids/cross_tab_object.h"
#include "model/objects/drawing_object.h"
#include "model/objects/ole_object.h"
#include "model/objects/subreport_object.h"
#include "model/settings/new_object_defaults.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

// Moves the position into the section, because report files can't store one to the left of it or above it.
POINT placeInSection(LONG left, LONG top) {
    // Passes the raw numbers to soundLength before raising negative ones to 0: a position of (-50,
    // 300) becomes (0, 300).
    return {std::max<LONG>(soundLength(left), 0), std::max<LONG>(soundLength(top), 0)};
}

// Collects what a line or box needs. Each end is moved into its section by itself, and without an
// end section the drawing ends where it starts. The vertical position of the end is measured in
// the end section, which matters as soon as the two sections differ.
DrawingShape shapeFrom(RDSection& section, const RECT& given, const Argument& endSection) {
    requireDesign(section);
    const RDReportDefinition& report = reportOf(section);
    return {.start = placeInSection(given.left, given.top),
            .endSection = endSection.isGiven() ? &resolveSectionArgument(report, endSection) : &section,
            .end = placeInSection(given.right, given.bottom)};
}

// Puts the upper section first, inserts the drawing there and then fits the section at its other
// end. The shape is a copy, so swapping its ends doesn't touch the caller's.
template <class Drawing>
AddedObject placeDrawing(RDSection& given, DrawingShape shape) {
    const RDReportDefinition& report = reportOf(given);
    RDSection* section = &given;
    // Swaps the sections if the host named the lower one first.
    if (report.findSection(*shape.endSection) < report.findSection(*section)) {
        // Each y belongs to its section, so both must change places together. A drawing from y 100
        // in the sixth section to y 40 in the fourth then starts at 40 in the fourth and ends at
        // 100 in the sixth. The x values stay, as they don't depend on the section.
        std::swap(section, shape.endSection);
        std::swap(shape.start.y, shape.end.y);
    }
    // Observed before the insertion, because the end section may be gone when placeObject returns.
    const ObservedPtr<RDSection> last(shape.endSection);
    const SIZE size{std::abs(shape.end.x - shape.start.x), std::abs(shape.end.y - shape.start.y)};
    AddedObject added = placeObject(std::make_unique<Drawing>(section, shape), shape.start, size);
    // placeObject fits only the section in which the drawing starts.
    if (last) fitSection(*last.get());
    return added;
}

// Creates the value grid that feeds a new chart. The argument is read only for a chart of a
// cross-tab; the other two types ignore it.
std::unique_ptr<RDValueGridDefinitionBase> newChartValues(RDReportDefinition& report,
                                                          host::QVGraphDataType type, const Argument& given) {
    if (type == host::qvGroupGraph) return std::make_unique<RDGroupValueGridDefinition>(report);
    if (type == host::qvDetailGraph) return std::make_unique<RDDetailValueGridDefinition>(report);
    // Refuses numbers from the host that are none of the three types.
    require(type == host::qvCrossTabGraph);
    const auto object = given.find<IUnknown*>();
    // A missing argument and an object that isn't a cross-tab of this document both end as null,
    // so one refusal below serves both.
    auto* const crossTab = object ? modelObjectOf<RDCrossTabObject>(*object, report.document()) : nullptr;
    require(crossTab != nullptr, E_INVALIDARG,
            u"A chart of a cross-tab needs a cross-tab of this report as the last argument.");
    return std::make_unique<RDCrossTabValueGridDefinition>(report, crossTab, 0, ValueGridLayout::none);
}

// Returns the main document, which creates subreports. Refuses if the section itself belongs to a subreport.
RunningDocument& mainDocumentFor(RDSection& section, POINT position) {
    // All checks run before the caller creates or imports a document, so a refused call leaves no
    // subreport without an object. The results of soundLength are dropped here, because
    // placeObject works out the position again.
    requireDesign(section);
    soundLength(position.x);
    soundLength(position.y);
    RDReportDocument& document = documentOf(section);
    require(!document.isSubreport(), refusal::notSupported, u"A subreport can't contain another subreport.");
    return existing(objectCast<RunningDocument>(&document), refusal::notSupported);
}

// Deletes the subreport's document again if its object can't be created.
AddedObject placeSubreport(RDSection& section, RDReportDocument& subreport, POINT position) {
    // Measured in twips: 8640 by 720 is 6 inches by half an inch, and 1440 is one inch.
    constexpr SIZE defaultSize{8640, 720};
    constexpr LONG minWidth = 1440;
    RDReportDefinition& report = reportOf(section);
    std::unique_ptr<RDSubreportObject> object;
    // The document exists already, but nothing in the section refers to it yet. The error is
    // thrown on, so that the host still learns the cause.
    try {
        LogicalFont& font = defaultFont(report, object_font::field);
        object = std::make_unique<RDSubreportObject>(&section, &font, 0, subreport.subdocumentNumber());
    } catch (...) {
        report.document()->deleteSubdocument(&subreport);
        throw;
    }
    object->ensureLinks();
    object->borderToChange().setAllLineStyles(QVLineStyle::single);
    LONG width = 0;
    // Finds the right edge of the object that reaches furthest right in the subreport. The width
    // stays 0 for a subreport without objects, such as a new one.
    for (const RDSection* inner : subreport.reportDefinition()->sections())
        width = std::max(width, inner->getObjectsRight());
    // Moves the object in from the section's edge, where its frame would be cut off.
    object->setRect({position.x, position.y, position.x, position.y});
    object->makeRoomForBorder();
    // Reads the shifted position back, so that the room below and the final rectangle both start
    // from it.
    position = object->getPosition();
    if (width <= 0) {
        // Ends the object at the page margin, so that its right border shows, unless there is hardly any
        // room.
        const LONG room = shownWidthOf(section) - position.x;
        // With 11000 twips shown, an object at 4000 has 7000 left and gets that width, one at 1000
        // gets the default of 8640, and one at 10000 has only 1000 left, so it gets 8640 and runs
        // past the margin.
        width = room < minWidth ? defaultSize.cx : std::min(defaultSize.cx, room);
    }
    return placeObject(std::move(object), position, {width, defaultSize.cy});
}

// Returns the imported report's title or, if it has none or another subreport has the same, the name of its
// file, with a number if that is taken, too.
CString nameForImport(const RDReportDocument& main, const RDReportDocument& imported, TextView path) {
    constexpr int maxOfOneFile = 99;
    // A file without summary information counts as one without a title.
    const CZSummaryInfo* const summary = imported.summaryInfo();
    const CString title = summary ? summary->getStringProperty(CZSummaryInfo::Id::title) : CString();
    if (!title.empty() && !findSubreportByName(main, title)) return title;
    const PathParts parts = splitPath(path);
    const CString file = CString(parts.name) + parts.extension;
    CString name = file;
    // Tests each candidate before building the next, so a free file name stays without a number.
    // The number is added to the file name and not to the previous candidate, so suffixes don't
    // pile up.
    for (int number = 1; number <= maxOfOneFile && findSubreportByName(main, name); ++number)
        name = file + u" - " + twoDigits(number);
    return name;
}

// Accepts a position in the section, a name or the object itself, tried in this order. An argument
// that is none of these is refused with E_INVALIDARG.
RDReportObject& objectToDelete(RDSection& section, const Argument& given) {
    if (const auto position = given.find<LONG>())
        return *section.objects()[placeOf(*position, section.objects().size())];
    const auto name = given.find<TextView>();
    auto* const object =
        name ? findObjectByName(section, *name)
             : modelObjectOf<RDReportObject>(given.as<IUnknown*>(E_INVALIDARG), section.getDocument());
    // A host can pass an object from another section of the same document, so finding the object
    // isn't enough: it must be in this section.
    require(object && section.findObject(*object) >= 0, E_INVALIDARG, u"The section has no such object.");
    return *object;
}

// Returns the text in the page header that is the heading of this object. Null if there is none, or if
// another field shares it.
RDReportObject* findFieldHeading(const RDSection& section, const RDReportObject& object) {
    // Only fields in the details have headings. A text counts as one if it says exactly the short
    // name of the field and overlaps it horizontally, so a heading that was reworded is left
    // alone.
    const RDFieldDefinition* const field = object.getFieldDefinition();
    const RDSection* const pageHeader = reportOf(section).getSection(AreaPairKind::page, 0, 0, true);
    if (!field || !pageHeader || section.code().kind != AreaPairKind::details) return nullptr;
    const CString name = field->getShortName();
    const auto isHeadingOf = [&](const RDReportObject& text, const RDReportObject& other) {
        const RECT above = text.getRect(), below = other.getRect();
        const RDFieldDefinition* const shown = other.getFieldDefinition();
        // Edges that only touch don't overlap: a text from 1000 to 2000 isn't the heading of a
        // field that starts at 2000, but it is for one that starts at 1999.
        return above.left < below.right && below.left < above.right && shown && shown->getShortName() == name;
    };
    for (const auto& text : pageHeader->objects()) {
        if (!text->isTextObject() || static_cast<const RDTextObject&>(*text).getText() != name ||
            !isHeadingOf(*text, object))
            continue;
        // Looks through all sections of the details, because the same field may stand in another
        // one below the same text. A shared text is skipped, and the search goes on with the next.
        const bool isShared = std::ranges::any_of(section.area()->sections(), [&](const auto& details) {
            return std::ranges::any_of(details->objects(), [&](const auto& other) {
                return other.get() != &object && isHeadingOf(*text, *other);
            });
        });
        if (!isShared) return text.get();
    }
    return nullptr;
}

}  // namespace

// The last step for new objects here. Takes ownership, so callers must measure the object before
// they pass it on.
AddedObject placeObject(std::unique_ptr<RDReportObject> object, POINT position, SIZE size) {
    // Asks the object for its section now, since the pointer is empty after the move below.
    // Observed because the insertion may cost the section its life.
    const ObservedPtr<RDSection> section(object->getSection());
    // Keeps the number of objects in a section within 16 signed bits: the last one allowed is
    // number 32767.
    require(section->objects().size() < INT16_MAX, E_OUTOFMEMORY);
    position = placeInSection(position.x, position.y);
    // A position of (100, 200) and a size of 300 by 50 give the rectangle 100, 200, 400, 250.
    const RECT rect{position.x, position.y, position.x + soundLength(size.cx),
                    position.y + soundLength(size.cy)};
    // Must come before the move, which empties the pointer. The proxy is returned even if the
    // section is gone afterwards.
    const AddedObject added = heldProxyOf(*object);
    reportOf(*section.get()).insertObject(std::move(object), *section.get(), rect);
    if (section) fitSection(*section.get());
    return added;
}

AddedObject AddingMembers::AddTextObject(RDSection& section, TextView text, LONG left, LONG top,
                                         Argument formatText) {
    requireDesign(section);
    // Only refuses an argument of the wrong kind. The value has no effect on the text.
    formatText.valueOr(false, E_INVALIDARG);
    LogicalFont& font = defaultFont(reportOf(section), object_font::text);
    auto object = std::make_unique<RDTextObject>(&section, text, &font, 0);
    const POINT position = placeInSection(left, top);
    object->setPosition(position);
    // The host gives no size, so the object takes that of its words in the default font.
    const SIZE size = sizeOfWords(*object, true);
    object->setSizeFromWords(size);
    return placeObject(std::move(object), position, size);
}

AddedObject AddingMembers::AddLineObject(RDSection& section, LONG left, LONG top, LONG right, LONG bottom,
                                         Argument endSection) {
    // Treats a line that rises no more than this as horizontal, because hosts round its ends.
    constexpr LONG maxRounding = 20;
    DrawingShape shape = shapeFrom(section, {left, top, right, bottom}, endSection);
    const LONG width = std::abs(shape.end.x - shape.start.x), height = std::abs(shape.end.y - shape.start.y);
    // A line into another section is always vertical. From (100, 100) to (2000, 115) the height of
    // 15 is within the limit and below the width, so the line is horizontal; to (110, 115) it is
    // vertical, because 15 isn't less than 10.
    const bool isHorizontal =
        shape.endSection == &section && (height == 0 || (height <= maxRounding && height < width));
    if (isHorizontal) {
        shape.end.y = shape.start.y;
    } else {
        // Whatever isn't horizontal becomes vertical at the x of its start, even if it is wider
        // than high: (0, 0) to (3000, 500) becomes a line of height 500 at x 0.
        shape.end.x = shape.start.x;
    }
    return placeDrawing<RDLineObject>(section, shape);
}

AddedObject AddingMembers::AddBoxObject(RDSection& section, LONG left, LONG top, LONG right, LONG bottom,
                                        Argument endSection) {
    // A box keeps both corners as given; only lines are straightened.
    return placeDrawing<RDBoxObject>(section, shapeFrom(section, {left, top, right, bottom}, endSection));
}

AddedObject AddingMembers::AddPictureObject(RDSection& section, TextView path, LONG left, LONG top) {
    constexpr SIZE defaultSize{360, 360};
    requireDesign(section);
    auto item = std::make_unique<RDOleItem>(&documentOf(section));
    // Fails before anything is inserted, so a file that can't be read leaves the section as it
    // was.
    check(item->createFromPictureFile(path));
    SIZE size;
    // Pictures that don't tell their size get a quarter of an inch each way.
    if (!item->getExtentInTwips(size)) size = defaultSize;
    return placeObject(std::make_unique<RDOleObject>(&section, std::move(item)), {left, top}, size);
}

AddedObject AddingMembers::AddCrossTabObject(RDSection& section, LONG left, LONG top) {
    requireDesign(section);
    const AreaPairKind kind = section.code().kind;
    require(kind == AreaPairKind::report || kind == AreaPairKind::group, refusal::invalidSection,
            whereTotalsGo);
    // The message spells out the limit, so change it together with maxInReport.
    require(reportOf(section).grids().crossTabs().size() < RDCrossTabObject::maxInReport, E_OUTOFMEMORY,
            u"A report has 255 cross-tabs at most.");
    auto crossTab = RDCrossTabObject::create(section);
    // The width and height read below come from this layout, so it must be computed first.
    existing(crossTab.get(), E_OUTOFMEMORY).computeLayout();
    const SIZE size{crossTab->getWidth(), crossTab->getHeight()};
    return placeObject(std::move(crossTab), {left, top}, size);
}

AddedObject AddingMembers::AddGraphObject(RDSection& section, host::QVGraphDataType type, LONG left, LONG top,
                                          Argument crossTab) {
    constexpr SIZE defaultSize{5760, 2880};
    requireDesign(section);
    const AreaPairKind kind = section.code().kind;
    require(kind == AreaPairKind::report || kind == AreaPairKind::group, E_INVALIDARG, whereTotalsGo);
    // Checks the position before a value grid and a chart are created for it.
    const POINT position{soundLength(left), soundLength(top)};
    return placeObject(RDChartObject::create(section, newChartValues(reportOf(section), type, crossTab)),
                       position, defaultSize);
}

AddedObject AddingMembers::AddSubreportObject(RDSection& section, TextView name, LONG left, LONG top) {
    RunningDocument& document = mainDocumentFor(section, {left, top});
    // Comes before createSubdocument, so that an empty name leaves no document behind.
    require(!name.empty(), E_INVALIDARG, u"Give the subreport a name.");
    auto& subreport = static_cast<RDReportDocument&>(existing(document.createSubdocument(), E_OUTOFMEMORY));
    subreport.reportName = name;
    return placeSubreport(section, subreport, {left, top});
}

AddedObject AddingMembers::ImportSubreport(RDSection& section, TextView path, LONG left, LONG top) {
    RunningDocument* subreport = nullptr;
    RunningDocument& document = mainDocumentFor(section, {left, top});
    // Opens the file only to learn whether it can be read, which gives an error that names the
    // path. The temporary file object is gone before the import starts.
    ErrorNumber error = setFileError(CFile().open(path, CFile::modeRead | CFile::shareDenyNone), path);
    if (!error) error = document.importSubreport(path, subreport);
    if (error) refuse(E_INVALIDARG, describeError(*ensureCurrentError(error)));
    // A name that the import has already set is kept.
    if (subreport->reportName.empty()) subreport->reportName = nameForImport(document, *subreport, path);
    return placeSubreport(section, *subreport, {left, top});
}

void AddingMembers::DeleteObject(RDSection& section, Argument given) {
    requireDesign(section);
    // Lives no longer than the section's document, which is why the loop at the end tests the
    // section before each step.
    RDReportDefinition& report = reportOf(section);
    // Observes the section and the object, because a host that is notified of the deletion may delete the
    // whole subreport.
    const ObservedPtr<RDSection> living(&section);
    const ObservedPtr<RDReportObject> object(&objectToDelete(section, given));
    // The heading must be found while the object still exists, because its field and place
    // identify the heading. Deleting the heading may take the object along, so that is tested
    // again below.
    if (RDReportObject* heading = findFieldHeading(section, *object.get()))
        report.deleteObject(*heading, false);
    if (object) report.deleteObject(*object.get(), false);
    // Adjusts the heights of all sections, because other sections may have lost something, too: the heading
    // of a field, the lower end of a box, or the chart that showed a cross-tab.
    for (std::size_t i = 0; living && i < report.sections().size(); ++i) fitSection(*report.sections()[i], 0);
}

}  // namespace varnock
