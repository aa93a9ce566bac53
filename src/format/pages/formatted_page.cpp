/*
 * Holds one page as the generator lays it out, then draws it or writes it out as records. The
 * generator adds sections with addSection, which takes each position from the page flow, and may
 * push the latest ones down or drop them with moveToBottom and cutAt. After that, finish measures
 * the sections, widens them and fills the lines and boxes. Drawing and writing are const and work
 * from the sections, lines and boxes gathered so far, so content added after finish would be
 * missing from the measured extent.
 */
#include "format/pages/formatted_page.h"

#include <algorithm>
#include <unordered_map>

#include "format/pages/lines_and_boxes.h"
#include "format/records/format_registry.h"
#include "foundation/drawing/draw_context.h"
#include "foundation/printing/printer.h"
#include "model/areas/section.h"
#include "model/report/report_definition.h"
#include "records/document/data_document.h"
#include "records/source/data_source_base.h"

namespace varnock {

namespace {

// A scope in which a context measures text as the printer does, because text was laid out for the printer.
class MeasuredOnPrinter {
public:
    MeasuredOnPrinter(CZDrawContext& context, Printer* printer) {
        // A context that already has a parent keeps it, and the last test stops the printer's
        // context from becoming its own parent. In these cases context_ stays null, so the
        // destructor doesn't clear a parent that was set elsewhere.
        if (context.parent() || !printer || !printer->hasDC() || &printer->getDrawContext() == &context)
            return;
        context_ = &context;
        context.setParent(&printer->getDrawContext());
    }
    ~MeasuredOnPrinter() {
        if (context_) context_->setParent(nullptr);
    }
    MeasuredOnPrinter(const MeasuredOnPrinter&) = delete;
    MeasuredOnPrinter& operator=(const MeasuredOnPrinter&) = delete;

private:
    CZDrawContext* context_ = nullptr;
};

// Touching edges count as meeting, so a vertical line with left and right both 100 still meets a
// part that spans 100 to 200.
bool meets(const RECT& a, const RECT& b) {
    return a.left <= b.right && b.left <= a.right && a.top <= b.bottom && b.top <= a.bottom;
}

}  // namespace

SIZE contentSizeOf(const RDReportDefinition& report) {
    RECT margins;
    report.page().getMargins(margins);
    const SIZE paper = report.page().getPrintableSize();
    // Subtracts in 64 bits so that extreme margins can't overflow. A length of 12240 with margins
    // of 1440 on both sides gives 9360; margins larger than the paper give 0.
    const auto inside = [](std::int64_t length, LONG first, LONG second) {
        return static_cast<LONG>(std::clamp<std::int64_t>(length - first - second, 0, maxLength));
    };
    return {inside(paper.cx, margins.left, margins.right), inside(paper.cy, margins.top, margins.bottom)};
}

LONG sheetWidthOf(const RDReportDefinition& report) {
    return contentSizeOf(report).cx / report.page().sheetsAcross();
}

// The source's document must have a report definition, since it is dereferenced here. The flow's
// body ends above the footer, and its setup reads report_, so report_ must stay declared before
// flow_.
PFFormattedPage::PFFormattedPage(DWORD number, DSDataSourceBase& source, SIZE contentSize, LONG footerHeight)
    : number_(number),
      report_(*source.document().reportDefinition()),
      source_(&source),
      contentSize_(contentSize),
      flow_({contentSize.cx, contentSize.cy - footerHeight}, static_cast<WORD>(report_.getGroupCount() + 3),
            report_.reportKind, report_.detailColumnLayout) {}

PFFormattedPage::~PFFormattedPage() = default;

DSDataSourceBase* PFFormattedPage::dataSource() const noexcept {
    // The pointer is stored as the base type, but the constructor accepts only a DSDataSourceBase,
    // which makes the downcast valid.
    return static_cast<DSDataSourceBase*>(source_.get());
}

bool PFFormattedPage::hasPageTimeObjects() const {
    return std::ranges::any_of(sections_, [](const auto& section) {
        return std::ranges::any_of(section->objects(), &PFFormattedReportObject::isShownOnPage);
    });
}

std::optional<DWORD> PFFormattedPage::firstRecordNumber() const noexcept {
    return sections_.empty() ? std::nullopt : std::optional(sections_.front()->recordNumber());
}

std::optional<DWORD> PFFormattedPage::lastRecordNumber() const noexcept {
    return sections_.empty() ? std::nullopt : std::optional(sections_.back()->recordNumber());
}

LONG PFFormattedPage::getTotalWidth() const {
    if (extent_.cx <= contentSize_.cx) return contentSize_.cx;
    const LONG sheet = std::max(sheetWidthOf(report_), 1);
    // Rounds up to whole sheets: with sheets of 5000 and an extent of 12000, the result is 15000.
    // The minimum of 1 above prevents a division by zero when the content has no width.
    return (extent_.cx + sheet - 1) / sheet * sheet;
}

// --- Drawing

void PFFormattedPage::drawObjects(CZDrawContext& context, POINT origin) const {
    constexpr LONG far = 4 * maxLength;
    drawObjectsInRect(context, origin, {-far, -far, far, far});
}

void PFFormattedPage::drawObjectsInRect(CZDrawContext& context, POINT origin, const RECT& part) const {
    if (!context.device()) return;
    // Must live until the end of the function, because its destructor takes the printer away from
    // the context again.
    const MeasuredOnPrinter measured(context, report_.page().printer());
    // Backgrounds of all sections come first, then boxes, lines and objects. Drawing each section
    // completely in turn would let a later background cover earlier objects or lines.
    for (const auto& section : sections_) {
        if (meets(section->getRect(), part)) section->drawBackground(context, origin);
    }
    for (const auto* drawings : {&boxes_, &lines_}) {
        for (const PFPageDrawingObject& drawing : *drawings) {
            if (meets({drawing.start.x, drawing.start.y, drawing.end.x, drawing.end.y}, part)) {
                drawing.draw(context, origin);
            }
        }
    }
    for (const auto& section : sections_) {
        if (meets(section->getRect(), part)) section->drawObjects(context, origin);
    }
}

// --- Page data

void PFFormattedPage::registerFormats(FormatRegistry& registry) const {
    // For each section of the design, the last printed section that has registered the formats of all its
    // objects. Later ones with the same formats needn't register them again, which saves time in long lists.
    std::unordered_map<const RDSection*, const PFFormattedPageContent*> registered;
    for (const auto& section : sections_) {
        section->registerGroupPath(registry);
        // A reference into the map, null for a design section not met before. The assignment below
        // therefore updates the map, and only when registerFormats returns true.
        const PFFormattedPageContent*& last = registered[&section->section()];
        if (last && section->sharesFormats(*last)) continue;
        if (section->registerFormats(registry)) last = section.get();
    }
    for (const auto* drawings : {&lines_, &boxes_}) {
        for (const PFPageDrawingObject& drawing : *drawings) drawing.recordFormatUse(registry);
    }
}

// Stops at the first error and returns it; records written before that are not taken back.
ErrorNumber PFFormattedPage::writeRecords(FormatRegistry& registry) const {
    for (const auto* drawings : {&lines_, &boxes_}) {
        for (const PFPageDrawingObject& drawing : *drawings) {
            if (ErrorNumber error = drawing.writePageRecord(registry)) return error;
        }
    }
    for (const auto& section : sections_) {
        if (ErrorNumber error = section->writeRecords(registry)) return error;
    }
    return errors::none;
}

// --- For the generator

PFFormattedPageContent& PFFormattedPage::addSection(std::unique_ptr<PFFormattedPageContent> section,
                                                    const SectionPlace& place, LONG indent, bool isRepeated) {
    // Limits the height to the room on the page, which a section may exceed by a rounding error.
    if (place.level > 0)
        section->size_.cy = std::min(section->size_.cy, flow_.body().cy - flow_.getPosition(place).y);
    // Adding moves the flow on, so the remaining room had to be read before this call.
    const POINT position = flow_.add(place, section->size_.cy);
    section->page_ = this;
    section->position_ = {position.x + indent, position.y};
    section->columnLeft_ = position.x;
    section->isInColumns_ = place.isInColumns;
    section->isRepeated_ = isRepeated;
    if (place.level > 0) {
        // Levels marked by markHiddenSection wait for the next section with a level above 0, which
        // takes them and clears the set. Hidden levels 2 and 3 arrive as 4 + 8 = 12.
        section->hiddenLevels_ = std::exchange(hiddenLevels_, 0);
        // The size before the insertion below is the index that this section will get.
        if (!firstBodySection_ && !isRepeated) firstBodySection_ = sections_.size();
    }
    return *sections_.emplace_back(std::move(section));
}

bool PFFormattedPage::showsAnything(bool besidesReportHeader) const noexcept {
    return std::ranges::any_of(sections_, [&](const auto& section) {
        const SectionCode& code = section->section().code();
        const bool isReportHeader = code.kind == AreaPairKind::report && code.isHeader;
        return section->showsAnything_ && !section->isRepeated_ && !section->isPageArea() &&
               !(besidesReportHeader && isReportHeader);
    });
}

// Before the first body section every place counts as a top. Afterwards only a column right of the
// first does, at the height where the body began.
bool PFFormattedPage::isColumnTop(const SectionPlace& place) const noexcept {
    if (!firstBodySection_) return true;
    const POINT position = flow_.getPosition(place);
    return position.x > 0 && position.y == sections_[*firstBodySection_]->position_.y;
}

void PFFormattedPage::moveToBottom(std::size_t index) {
    const std::span moved = std::span(sections_).subspan(index);
    LONG lowest = 0;
    for (const auto& section : moved) lowest = std::max(lowest, section->bottom());
    // Shifts all by the same amount, which keeps their distances: with a body of 12000 and a
    // lowest bottom of 9000, each moves down 3000.
    for (const auto& section : moved) section->position_.y += flow_.body().cy - lowest;
    flow_.advance(flow_.body().cy);
}

void PFFormattedPage::cutAt(std::size_t index) {
    if (index >= sections_.size()) return;
    // Read before the resize, which destroys this section and leaves references returned by
    // addSection for the removed ones dangling.
    const LONG top = sections_[index]->position_.y;
    sections_.resize(index);
    // An empty optional compares less than any index, so nothing happens if the page has no body
    // yet.
    if (firstBodySection_ >= index) firstBodySection_.reset();
    LONG lowest = 0;
    for (const auto& section : sections_) lowest = std::max(lowest, section->bottom());
    flow_.goBack(top, lowest);
}

ErrorNumber PFFormattedPage::finish(const PFReportWorkLists& workLists,
                                    const std::vector<PFPageDrawingObject>& begun) {
    for (const auto& section : sections_) {
        const LONG right = section->getRect().right;
        extent_ = {std::max(extent_.cx, right), std::max(extent_.cy, section->bottom())};
        // Stays at 0 unless a frame passes the content's edge: a right edge of 9300 with frame
        // room 80 and content width 9360 gives 20.
        frameRoom_ = std::max(frameRoom_, right + section->frameRoom_ - contentSize_.cx);
    }
    // Extends the sections to the right edge of the widest one, except in columns and in a subreport, whose
    // frame clips its contents.
    for (const auto& section : sections_) {
        // Needs the final extent, hence the separate loop. A section at 300 on a page 9000 wide
        // becomes 8700 wide.
        if (!section->isInColumns_ && !traits.isSubreportPage)
            section->size_.cx = extent_.cx - section->position_.x;
    }
    // Runs last, so that the walker finds the sections at their final widths.
    return LinesAndBoxesWalker(*this, workLists, begun).walk(lines_, boxes_);
}

}  // namespace varnock
