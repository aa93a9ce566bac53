// Subreports that are laid out in place. They use the same builder as pages, and have one piece for each page
// of the containing report.
#include <algorithm>

#include "format/generator/page_builder.h"
#include "format/objects/clip_scope.h"
#include "format/records/format_registry.h"
#include "format/subreports/formatted_subreport.h"
#include "foundation/errors/error_chain.h"
#include "foundation/logs/diagnostics_log.h"
#include "model/objects/subreport_object.h"
#include "platform/threads/job_cancel.h"
#include "records/source/data_source_base.h"
#include "records/source/subreport_data.h"

namespace varnock {

namespace {

constexpr ErrorNumber subreportNotRead{29813};

constexpr WORD inPlaceSubreportTag = 66;

class PFFormattedInPlaceSubReportObjectState final : public PFFormattedReportObjectState {
public:
    PFFormattedInPlaceSubReportObjectState(const RDReportObject& object, LONG offset,
                                           DSDataSourceBase& source, std::shared_ptr<PFPageFormatState> piece)
        : PFFormattedReportObjectState(object, offset), source_(&source), piece_(std::move(piece)) {}

    static const PFFormattedInPlaceSubReportObjectState* of(const PFFormattedReportObjectState* state) {
        return dynamic_cast<const PFFormattedInPlaceSubReportObjectState*>(state);
    }
    // Return the page state with which the subreport's next piece begins, and its data source, or null if
    // that is deleted.
    const PFPageFormatState& piece() const noexcept { return *piece_; }
    DSDataSourceBase* source() const noexcept { return source_.get(); }

    bool isBeyond(const PFFormattedReportObjectState& earlier) const override {
        return of(&earlier) && piece_->start.isBeyond(of(&earlier)->piece_->start);
    }
    void finalise(const PFFormattedReportObjectState* following) override {
        const PFPageFormatState* next = of(following) ? of(following)->piece_.get() : nullptr;
        piece_->runPageCount =
            next && next->logicalPageNumber > 1 ? next->runPageCount : piece_->logicalPageNumber;
    }
    void releaseCaches() override { piece_->start.releaseCaches(); }

private:
    ObservedPtr<DSDataSourceBase> source_;
    std::shared_ptr<PFPageFormatState> piece_;
};

using InPlaceState = PFFormattedInPlaceSubReportObjectState;

bool showsAnyObject(const PFFormattedPage& page) {
    return std::ranges::any_of(page.sections(), [](const auto& section) {
        return std::ranges::any_of(section->objects(), [](const auto& object) { return !object->isBlank(); });
    });
}

LONG rightEdgeOfGrids(const PFFormattedPage& page) {
    LONG edge = 0;
    for (const auto& section : page.sections()) {
        for (const auto& object : section->objects()) {
            if (object->isGridObject())
                edge = std::max(edge, section->position().x + object->getBorderRect().right);
        }
    }
    return edge;
}

}  // namespace

PFFormattedInPlaceSubReportObject::PFFormattedInPlaceSubReportObject(RDSubreportObject& object) noexcept
    : PFFormattedSubReportObject(object) {}

PFFormattedInPlaceSubReportObject::~PFFormattedInPlaceSubReportObject() = default;

ErrorNumber PFFormattedInPlaceSubReportObject::formatSubreport(const FormatArguments& arguments) {
    const InPlaceState* const continued = InPlaceState::of(arguments.state);
    // The subreport has ended, and only its frame continues.
    if (arguments.state && !continued) return errors::none;

    DiagnosticsEvent event(u"Generating a subreport object");
    DSDataSourceBase* source = continued ? continued->source() : nullptr;
    if (ErrorNumber error = prepareDataSource(arguments, source)) return setError(subreportNotRead, error);
    const DataSourceUse use(source);
    const SharedVariablesScope sharing(*source, arguments.cursor);
    PFPageFormatState state = continued ? continued->piece() : PFPageFormatState();
    if (!continued) state.runPageCount = countedPages(arguments);
    if (ErrorNumber error = generate(arguments, *source, state)) return error;
    if (state.isLastPage) source->releaseMemory();
    event.logString(u"Result", u"Successfully generated subreport");
    return errors::none;
}

ErrorNumber PFFormattedInPlaceSubReportObject::prepareDataSource(const FormatArguments& arguments,
                                                                 DSDataSourceBase*& source) const {
    const FormatEnvironment& environment = arguments.environment;
    if (!environment.parameters) return setError(errors::notSupported);
    if (ErrorNumber error =
            openSubreportSource(subreportObject(), *environment.parameters, arguments.cursor, source)) {
        return error;
    }
    // Doesn't read the subreport if the containing report is being stopped.
    if (arguments.cursor.dataSource()->isHalted() || isJobCancelled()) return setError(errors::userCancelled);
    if (ErrorNumber error = source->startBackgroundProcessing(environment.statusSink)) return error;
    return isJobCancelled() ? setError(errors::userCancelled) : errors::none;
}

// Returns the number of pages of a subreport that begins on this page.
DWORD PFFormattedInPlaceSubReportObject::countedPages(const FormatArguments& arguments) const {
    const PFPageFormatState* const next = arguments.environment.countedNextPage;
    if (!next || next->start.position.current != arguments.cursor.getPosition().current) return 1;
    const InPlaceState* const state = InPlaceState::of(next->start.findObjectState(reportObject()));
    return state && state->piece().logicalPageNumber > 1 ? state->piece().runPageCount : 1;
}

ErrorNumber PFFormattedInPlaceSubReportObject::generate(const FormatArguments& arguments,
                                                        DSDataSourceBase& source, PFPageFormatState& state) {
    const FormatEnvironment& environment = arguments.environment;
    const bool hidesIfBlank = subreportObject().isSuppressedIfBlank() && !arguments.state;
    const RECT content = getContentRect({});
    const LONG frame = getBounds().height() - content.height();
    const LONG pageRoom = arguments.bottomLimit - getBounds().top - getBottomBorderInset() - frame;
    // If a frame that can't grow ends on this page, drops contents that don't fit into it. If the page ends
    // first, the contents continue on the next page.
    const bool endsHere = !objectFormat().canGrow && content.height() <= std::max<LONG>(pageRoom, 0);
    const LONG room = std::max<LONG>(endsHere ? content.height() : pageRoom, 0);

    const LONG seenWidth = std::min(content.right, arguments.rightLimit) - content.left;
    // Low on the page, a subreport moves to the next page rather than split objects that should be kept
    // together.
    const bool isNearTop = arguments.atColumnTop && getBorderRect().top <= arguments.bottomLimit / 2;
    const PageSetup setup{
        .source = source,
        .parameters = environment.parameters,
        .statusSink = environment.statusSink,
        .contentSize = {std::max<LONG>(seenWidth, 0), room},
        .sheets = {arguments.sheets.width, arguments.sheets.corner + content.left},
        .options = {.rawOutput = arguments.cursor.pageFlags.rawOutput},
        .countingOnly = environment.countingOnly && !hidesIfBlank,
        .pageCount = environment.knowsPageCount ? std::optional(state.runPageCount) : std::nullopt,
        .isSubreport = true,
        .startsAtColumnTop = isNearTop || endsHere,
        .dropsRest = endsHere || environment.dropsRest,
        .outerVariables = arguments.cursor.getVariableSet()};
    PageBuilder builder(setup, state);
    if (ErrorNumber error = builder.build()) return error;
    needsNewPage_ = builder.isStuck() && !endsHere;
    if (builder.isStuck()) return errors::none;

    page_ = builder.takePage();
    std::shared_ptr<PFPageFormatState> next = builder.takeNextState();
    if (hidesIfBlank)
        hasContent_ = page_ && source.getSelectedRecordCount() > 0 && (next || showsAnyObject(*page_));
    if (!page_ || !hasContent_) return errors::none;
    if (const LONG missing = rightEdgeOfGrids(*page_) - content.width(); missing > 0) {
        setSize({getBounds().width() + missing, getBounds().height()});
        isWidened_ = true;
    }
    if (endsHere) return errors::none;
    if (!next) {
        // Cuts off the empty end of the frame at the end of the page.
        const LONG designed = getBounds().height();
        const LONG least = canSplit() ? std::min(designed, room + frame) : designed;
        setHeight(std::max(least, page_->computeBottom() + frame));
        return errors::none;
    }
    setHeight(room + frame);
    const LONG used = std::min(page_->computeBottom(), room);
    const LONG consumed = std::min(consumedHeight() + used, maxLength);
    continueWith(std::make_unique<InPlaceState>(reportObject(), consumed, source, std::move(next)));
    return errors::none;
}

bool PFFormattedInPlaceSubReportObject::isBlank() const {
    return !isVisible() || (!formats().hasBorder && page_ && !page_->showsAnything());
}

bool PFFormattedInPlaceSubReportObject::findText(const TextSearch& search, LONG& position) const {
    LONG number = 0;
    if (!page_) return false;
    for (const auto& section : page_->sections()) {
        for (const PFFormattedReportObject* object : section->objectsInReadingOrder()) {
            if (number >= position && object->showsText(search)) {
                position = number;
                return true;
            }
            ++number;
        }
    }
    return false;
}

void PFFormattedInPlaceSubReportObject::drawContent(CZDrawContext& context, POINT origin) const {
    if (!page_ || !context.device()) return;
    const RECT content = getContentRect(origin);
    const ClipScope clip(context, content);
    page_->drawObjectsInRect(context, {content.left, content.top}, {0, 0, content.width(), content.height()});
}

void PFFormattedInPlaceSubReportObject::recordFormatUse(FormatRegistry& registry) const {
    PFFormattedSubReportObject::recordFormatUse(registry);
    registry.addSubreportObject(*this);
}

ErrorNumber PFFormattedInPlaceSubReportObject::writePageRecord(FormatRegistry& registry) const {
    PageRecord record(registry, inPlaceSubreportTag, LengthWidth::two);
    writeCommonRecordPart(record, registry);
    record.packed15(registry.findFontColourIndex(fontColour())).packed15(registry.findSubreportIndex(*this));
    writeLinkTexts(record);
    saveLinkRecord(record.string(tabText()));
    return record.end();
}

}  // namespace varnock
