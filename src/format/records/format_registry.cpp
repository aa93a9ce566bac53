// Adds formats and objects to the registry's tables, and finds their numbers.
#include "format/records/format_registry.h"

#include "fields/formats/font_colour_format.h"
#include "format/pages/formatted_page.h"
#include "format/pictures/formatted_picture.h"
#include "format/subreports/formatted_subreport.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/memory_files.h"
#include "foundation/text/text_compare.h"
#include "model/areas/section.h"
#include "model/objects/subreport_object.h"
#include "records/source/data_source_base.h"

namespace varnock {

namespace {

// Ignores tool tips and display strings, because the record of a format doesn't have them.
bool isSameObjectFormat(const RDReportObjectFormatInstance& a, const RDReportObjectFormatInstance& b) {
    const auto key = [](const RDReportObjectFormatInstance& format) {
        return std::tie(format.visible, format.horAlignment, format.verAlignment, format.keepTogether,
                        format.openAtPageBreak, format.canGrow, format.rotation, format.cssClass,
                        format.flagA, format.flagB, format.valueC, format.valueD, format.valueE,
                        format.hyperlinkText, format.hyperlinkSetting);
    };
    return key(a) == key(b);
}

bool isSameBorder(const RDAdornmentTypeInstance& a, const RDAdornmentTypeInstance& b) {
    return a.hasSameValues(b);
}

bool isSameSectionOptions(const RDSectionOptionsInstance& a, const RDSectionOptionsInstance& b) {
    return std::ranges::none_of(a.options(),
                                [&](const FormatOption& option) { return option.isDifferent(a, b); });
}

}  // namespace

FormatRegistry::FormatRegistry(PageImages* imageCache)
    : TslvStream(std::make_unique<CZGlobalMemoryFile>(), formatPageVersion),
      imageCache_(imageCache),
      objectFormats_(isSameObjectFormat),
      borders_(isSameBorder),
      sectionOptions_(isSameSectionOptions) {
    setModes({.countedStrings = true});
    options_.setAt(pageOption::values, pageOption::richStrings);
    options_.setAt(pageOption::styles, pageOption::styleNames);
}

FormatRegistry::~FormatRegistry() = default;

bool FormatRegistry::hasOption(DWORD key, DWORD bit) const {
    DWORD word = 0;
    return options_.lookup(key, word) && (word & bit) != 0;
}

ErrorNumber FormatRegistry::takeBytes(GlobalBlockPtr& block) {
    std::unique_ptr<CZFileBase> file;
    if (ErrorNumber error = detachFile(file)) return error;
    block = static_cast<CZGlobalMemoryFile&>(*file).detach();
    if (!block) block = GlobalBlock::allocate(0);  // nothing was written
    return block ? errors::none : setError(errors::memoryFull);
}

PageRecord FormatRegistry::beginValueRecord(WORD tag, LengthWidth width) {
    return {*this, tag, width,
            Modes{.countedStrings = !hasOption(pageOption::values, pageOption::uncountedStrings)}};
}

FormatRegistry::LastField& FormatRegistry::lastFieldOf(const RDReportObject& object) {
    // Tries the field that came next the last time, because each record has its fields in the same order.
    // This avoids most lookups.
    LastField* field = askedField_ ? askedField_->next : nullptr;
    if (!field || field->object != &object) {
        field = &lastFields_[&object];
        field->object = &object;
        if (askedField_) askedField_->next = field;
    }
    askedField_ = field;
    return *field;
}

RecordPattern FormatRegistry::makePattern(DWORD start, const TextPlace& text) {
    const DWORD length = getPosition() - start;
    const BYTE* const record = written(start, length);
    return record ? RecordPattern({record, length}, {text.start - start, text.end - start}) : RecordPattern();
}

bool FormatRegistry::writePattern(const RecordPattern& pattern, TextView text) {
    const DWORD maxBytes = pattern.maxBytes(text);
    BYTE* const destination = maxBytes > 0 ? roomFor(maxBytes) : nullptr;
    if (destination) advance(pattern.write(text, destination));
    return destination != nullptr;
}

// --- First pass

void FormatRegistry::registerObject(RDReportObject& object, const RDReportObjectFormatInstance& format,
                                    const RDAdornmentTypeInstance& border) {
    reports_[object.getReportDefinition()].objects.add(object);
    objectFormats_.add(format);
    borders_.add(border);
    addStyleName(format.cssClass);
}

void FormatRegistry::registerSection(RDSection& section, const RDSectionOptionsInstance& options) {
    reports_[section.getReportDefinition()].sections.add(section);
    sectionOptions_.add(options);
    addStyleName(options.cssClass);
}

void FormatRegistry::addStyleName(const CString& name) {
    if (name.empty() || !hasOption(pageOption::styles, pageOption::styleNames)) return;
    if (findStyleName(name) == RDSectionOptionsInstance::noCssClass) styleNames_.push_back(name);
}

void FormatRegistry::addFontColour(const RDFontColourInstance& fontColour) {
    const FontKey key{fontColour.font.get(), fontColour.colour, fontColour.changes};
    if (fontNumbers_.try_emplace(key, static_cast<LONG>(fontColours_.size())).second) {
        fontColours_.push_back(std::make_unique<RDFontColourInstance>(fontColour));
    }
}

void FormatRegistry::addFontColour(const TextStyle& style) {
    if (findFontColourIndex(style) < 0) addFontColour(RDFontColourInstance(style.font.get(), style.colour));
}

void FormatRegistry::registerGridLine(const GridLine& line) {
    if (findGridLine(line) < 0) gridLines_.push_back(line);
}

void FormatRegistry::addGroupPath(const PFFormattedPageContent& section, DSDataSourceBase& source,
                                  const GroupPath& path, const CString& name) {
    const auto same = std::ranges::find(groupPaths_, path, &GroupEntry::path);
    groupPathNumbers_[&section] = static_cast<LONG>(same - groupPaths_.begin());
    if (same != groupPaths_.end()) return;
    const GroupPath outer = path.outer();
    if (outer != outerPath_) {
        outerPath_ = outer;
        outerPathText_ = source.getGroupPathText(outer);
    }
    groupPaths_.push_back({path, name, outerPathText_ + source.getGroupPathPart(path.count(), name)});
}

void FormatRegistry::registerImageObject(const PFFormattedPictureObject& object) {
    reports_[object.reportObject().getReportDefinition()].images.add(object);
}

void FormatRegistry::addSubreportObject(const PFFormattedInPlaceSubReportObject& object) {
    subreports_.add(object);
    subreportDefinitions_.add(*object.subreportObject().getSubreportDefinition());
    if (!object.subreportPage()) return;
    const bool wasTopLevel = std::exchange(isTopLevel_, false);
    object.subreportPage()->registerFormats(*this);
    isTopLevel_ = wasTopLevel;
}

// --- Second pass

const FormatRegistry::ReportEntry* FormatRegistry::findReport(const RDReportDefinition* report) const {
    const auto found = reports_.find(report);
    return found == reports_.end() ? nullptr : &found->second;
}

LONG FormatRegistry::findReportObjectIndex(const RDReportObject& object) const {
    const ReportEntry* const report = findReport(object.getReportDefinition());
    return report ? report->objects.find(object) : -1;
}

LONG FormatRegistry::findSectionIndex(const RDSection& section) const {
    const ReportEntry* const report = findReport(section.getReportDefinition());
    return report ? report->sections.find(section) : -1;
}

LONG FormatRegistry::findImageObjectIndex(const PFFormattedPictureObject& object) const {
    const ReportEntry* const report = findReport(object.reportObject().getReportDefinition());
    return report ? report->images.find(object) : -1;
}

LONG FormatRegistry::findFontColourIndex(const RDFontColourInstance& fontColour) const {
    const auto found = fontNumbers_.find({fontColour.font.get(), fontColour.colour, fontColour.changes});
    return found == fontNumbers_.end() ? -1 : found->second;
}

LONG FormatRegistry::findFontColourIndex(const TextStyle& style) const {
    const auto found = fontNumbers_.find({style.font.get(), style.colour, 0});
    return found == fontNumbers_.end() ? -1 : found->second;
}

LONG FormatRegistry::findGridLine(const GridLine& line) const {
    const auto found = std::ranges::find(gridLines_, line);
    return found == gridLines_.end() ? -1 : static_cast<LONG>(found - gridLines_.begin());
}

LONG FormatRegistry::findGroupPathIndex(const PFFormattedPageContent& section) const {
    const auto found = groupPathNumbers_.find(&section);
    return found == groupPathNumbers_.end() ? -1 : found->second;
}

WORD FormatRegistry::findStyleName(TextView name) const {
    const auto found = std::ranges::find_if(
        styleNames_, [&](const CString& known) { return compareStringsNoCase(known, name) == 0; });
    return found == styleNames_.end() ? RDSectionOptionsInstance::noCssClass
                                      : static_cast<WORD>(found - styleNames_.begin());
}

}  // namespace varnock
