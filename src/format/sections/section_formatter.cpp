#include "format/sections/section_formatter.h"

#include <algorithm>
#include <cassert>
#include <utility>

#include "format/objects/object_factory.h"
#include "foundation/errors/error_chain.h"
#include "model/areas/section.h"
#include "records/cursor/record_cursor.h"

namespace varnock {

namespace {

constexpr ErrorNumber sectionNotFormatted{29784};
constexpr ErrorNumber objectNotFormatted{29785};

// An object this near to the top of a page is split, because it would gain nothing on the next one.
constexpr LONG splitAllowance = 360;

}  // namespace

PFSectionFormatter::PFSectionFormatter(RecordCursor& cursor, FormatEnvironment& environment,
                                       const SectionRequest& request)
    : cursor_(cursor),
      environment_(environment),
      request_(request),
      section_(std::make_unique<PFFormattedPageContent>(*request.entry.section, cursor, request.options)),
      carried_(request.continuation ? request.continuation->carriedHeight : 0),
      remaining_(std::max<LONG>(request.entry.section->getHeight() - carried_, 0)),
      limit_(request.room.cy) {}

ErrorNumber PFSectionFormatter::formatSection(SectionResult& result) {
    const ErrorNumber error = formatSlice(result);
    return error ? setError(sectionNotFormatted, error) : errors::none;
}

bool PFSectionFormatter::isSuppressedIfBlank() const noexcept {
    return request_.options->suppressIfBlank && carried_ == 0 && !request_.entry.objects.empty();
}

ErrorNumber PFSectionFormatter::formatSlice(SectionResult& result) {
    assert(section_);
    const RDSectionOptionsInstance& options = *request_.options;
    const bool fitsAsDesigned = remaining_ <= limit_;
    const bool staysWhole = (options.keepTogether || options.underlaySection) && request_.mayContinue &&
                            !request_.atColumnTop && carried_ == 0;
    section_->sliceOffset_ = carried_;

    if (environment_.countingOnly && fitsAsDesigned && carried_ == 0 && !request_.mustFormat &&
        !request_.entry.mustFormatWhenCounting && !isSuppressedIfBlank()) {
        section_->size_ = {request_.width, remaining_};
        section_->sliceHeight_ = remaining_;
        result.isBlank = remaining_ == 0;
        if (result.isBlank) return errors::none;
        if (request_.mustFindContents) {
            if (ErrorNumber error = findContents(result.showsAnything)) return error;
        }
        section_->showsAnything_ = result.showsAnything;
        result.section = std::move(section_);
        return errors::none;
    }

    if (ErrorNumber error = keepVariables()) return error;
    const auto hasNoRoom = [&] { return staysWhole || limit_ <= 0; };
    if (!fitsAsDesigned && carried_ == 0 && (hasNoRoom() || isSuppressedIfBlank())) {
        if (ErrorNumber error = findContents(result.showsAnything)) return error;
        result.isBlank = isSuppressedIfBlank() && !result.showsAnything;
        if (result.isBlank) return errors::none;
    }
    if (!fitsAsDesigned && hasNoRoom()) return errors::none;
    if (ErrorNumber error = fillSlice()) return error;

    const auto& objects = section_->objects_;
    // The section isn't cut if only its empty end doesn't fit on the page.
    result.isCut = request_.entry.drawingsBottom > carried_ + limit_ || leftObjectsOut_ ||
                   std::ranges::any_of(objects, [](const auto& object) { return object->isSplitAtBottom(); });
    if (result.isCut && hasNoRoom()) return errors::none;
    const bool showsObjects =
        std::ranges::any_of(objects, [&](const auto& object) { return isSeen(*object); });
    result.isBlank = !result.isCut && isSuppressedIfBlank() && !showsObjects;
    if (result.isBlank) return errors::none;
    result.showsAnything = section_->showsAnything_ = showsObjects || hasOwnLook();
    section_->isBlank_ = !showsObjects && request_.entry.mustFormatWhenCounting;
    return finish(result);
}

// Whether the section is visible without its objects. White doesn't count as a background, because it looks
// like paper.
bool PFSectionFormatter::hasOwnLook() const noexcept {
    constexpr LONG white = 0xFFFFFF;
    const LONG colour = request_.options->backColor;
    return request_.isEmptyPage || request_.entry.hasDrawings ||
           (colour != RDSectionOptionsInstance::noBackColor && colour != white);
}

// Whether the object is visible. The border of an empty text doesn't keep its section from being suppressed
// as blank.
bool PFSectionFormatter::isSeen(const PFFormattedReportObject& object) const {
    return object.isSeen(cursor_) && !(isSuppressedIfBlank() && object.isBlank());
}

ErrorNumber PFSectionFormatter::findContents(bool& showsAnything) {
    showsAnything = !isSuppressedIfBlank() && hasOwnLook();
    if (showsAnything) return errors::none;
    if (ErrorNumber error = keepVariables()) return error;
    for (RDReportObject* object : request_.entry.objects) {
        if (ErrorNumber error = findIfSeen(*object, showsAnything)) return error;
        if (showsAnything) return restoreVariables();
    }
    return errors::none;
}

// Finds out whether the object is visible. For subreports, grids and charts, only evaluates their formats,
// unless the section may be suppressed as blank.
ErrorNumber PFSectionFormatter::findIfSeen(RDReportObject& object, bool& isSeen) {
    FormatArguments arguments = argumentsFor(nullptr);
    arguments.bottomLimit = std::max(remaining_, limit_);
    arguments.atColumnTop = true;
    arguments.isWithoutPage = object.isCompoundObject() && !isSuppressedIfBlank();
    std::unique_ptr<PFFormattedReportObject> formatted;
    if (ErrorNumber error = makeObject(object, arguments, formatted)) return error;
    isSeen = formatted && this->isSeen(*formatted);
    return errors::none;
}

ErrorNumber PFSectionFormatter::fillSlice() {
    for (;;) {
        if (ErrorNumber error = formatObjects()) return error;
        const LONG lower = cutAtSliceBottom();
        if (lower == limit_) return errors::none;
        if (lower > 0) {
            limit_ = lower;
        } else if (request_.atColumnTop && !splitsAll_) {
            splitsAll_ = true;
            limit_ = request_.room.cy;
        } else {
            limit_ = 0;
            leftObjectsOut_ = true;
            return errors::none;
        }
        if (ErrorNumber error = restoreVariables()) return error;
    }
}

FormatArguments PFSectionFormatter::argumentsFor(const PFFormattedReportObjectState* state) const {
    return {.cursor = cursor_,
            .environment = environment_,
            .sheets = request_.sheets,
            .bottomLimit = request_.room.cy,
            .rightLimit = request_.entry.section->isInColumnLayout() ? maxLength : request_.width,
            .sliceOffset = carried_,
            .state = state,
            .atColumnTop = !request_.mayContinue || request_.atColumnTop,
            .mayChangeVariables = request_.entry.usesVariables};
}

LONG PFSectionFormatter::designedTop(const RDReportObject& object) const {
    return std::max<LONG>(object.getBorderRect().top, 0) - carried_;
}

ErrorNumber PFSectionFormatter::formatObjects() {
    section_->objects_.clear();
    section_->objects_.reserve(request_.entry.objects.size());
    leftObjectsOut_ = false;
    std::size_t designedCount = 0;
    std::vector<RDReportObject*> below;
    FormatArguments arguments = argumentsFor(nullptr);
    for (std::size_t index = 0; index < request_.entry.objects.size(); ++index) {
        RDReportObject* const object = request_.entry.objects[index];
        arguments.plan = request_.plans.empty() ? nullptr : &request_.plans[index];
        arguments.state = request_.continuation ? request_.continuation->findObjectState(*object) : nullptr;
        const bool isPlanned = arguments.plan && arguments.plan->isFound;
        const LONG designed = isPlanned ? arguments.plan->bounds.top : object->getPosition().y;
        if (!arguments.state && (carried_ > 0 || designed >= limit_)) {
            const LONG top = designedTop(*object);
            // The object has ended on an earlier page.
            if (top < 0) continue;
            if (top >= limit_ && (top + object->getHeight() > limit_ || remaining_ > limit_)) {
                below.push_back(object);
                continue;
            }
        }
        if (arguments.plan) arguments.plan->hasSmallerFont = false;
        if (ErrorNumber error = formatAndAdd(*object, arguments)) return error;
        if (isPlanned && !arguments.plan->hasSmallerFont && !arguments.plan->needsLines) ++designedCount;
    }
    section_->hasDesignedFormats_ = designedCount == request_.entry.objects.size();
    return findLeftOut(below);
}

ErrorNumber PFSectionFormatter::findLeftOut(const std::vector<RDReportObject*>& below) {
    if (below.empty() || leftObjectsOut_) return errors::none;
    const auto atStart = std::exchange(variables_, {});
    if (ErrorNumber error = keepVariables()) return error;
    for (auto object = below.begin(); object != below.end() && !leftObjectsOut_; ++object) {
        if (ErrorNumber error = findIfSeen(**object, leftObjectsOut_)) return error;
    }
    if (ErrorNumber error = restoreVariables()) return error;
    variables_ = atStart;
    return errors::none;
}

ErrorNumber PFSectionFormatter::formatAndAdd(RDReportObject& object, const FormatArguments& arguments) {
    std::unique_ptr<PFFormattedReportObject> formatted;
    if (ErrorNumber error = makeObject(object, arguments, formatted)) return error;
    if (!formatted) return errors::none;

    auto& objects = section_->objects_;
    if (request_.options->followsPreviousObject && !objects.empty()) {
        const PFFormattedReportObject& previous = *objects.back();
        const LONG shift = previous.getBounds().right - previous.reportObject().getRect().right;
        formatted->setPosition({formatted->getPosition().x + shift, formatted->getPosition().y});
    }
    if (!environment_.countingOnly) formatted->updateForPage(environment_);
    while (formatted) {
        objects.push_back(std::move(formatted));
        formatted = objects.back()->takeNextPiece();
        if (formatted) formatted->setPageContent(section_.get());
    }
    return errors::none;
}

ErrorNumber PFSectionFormatter::makeObject(RDReportObject& object, const FormatArguments& arguments,
                                           std::unique_ptr<PFFormattedReportObject>& formatted) {
    const bool goesOnAsBegun = arguments.state && !object.hasTemporaryState();
    const FieldPlan* const found = goesOnAsBegun ? arguments.state->formats.get() : nullptr;
    if (ErrorNumber error =
            createFormattedObject(object, cursor_, formatted, found ? found : arguments.plan)) {
        return setError(objectNotFormatted, error);
    }
    if (!formatted) return errors::none;
    if (found) formatted->takeFormats(*found);
    formatted->setPageContent(section_.get());
    const ErrorNumber error = formatted->format(arguments);
    return error ? setError(objectNotFormatted, error) : errors::none;
}

// Whether a visible part of the object extends beyond the page, so that the object must be split or moved to
// the next page. Objects may extend beyond `limit_`, the top of the highest object that moves: otherwise,
// they would move as well, and might in turn move objects further up.
bool PFSectionFormatter::passesPage(const PFFormattedReportObject& object) const {
    return object.isSplitAtBottom() || object.needsNewPage() ||
           (object.getBorderRect().bottom > request_.room.cy && object.isSeen(cursor_));
}

LONG PFSectionFormatter::cutAtSliceBottom() {
    const auto& objects = section_->objects_;
    if (std::ranges::none_of(objects, [&](const auto& object) { return passesPage(*object); })) return limit_;

    const auto topOf = [&](const PFFormattedReportObject& object) {
        return object.isSplitAtTop() ? 0 : designedTop(object.reportObject());
    };
    // If an object at the top must be split anyway, objects beside it may be split as well instead of waiting
    // for the next page.
    const bool isSplitAnyway = std::ranges::any_of(objects, [&](const auto& object) {
        return !object->canSplit() && topOf(*object) <= splitAllowance && passesPage(*object);
    });
    const LONG allowance = isSplitAnyway ? std::max(splitAllowance, request_.room.cy / 2) : splitAllowance;

    LONG lower = limit_;
    for (const auto& object : objects) {
        if (!passesPage(*object)) continue;
        const LONG top = topOf(*object);
        const bool mayBeSplit = object->canSplit() || object->isSplitAtTop() || splitsAll_ ||
                                !request_.mayContinue || (request_.atColumnTop && top <= allowance);
        const auto* state =
            request_.continuation ? request_.continuation->findObjectState(object->reportObject()) : nullptr;
        const bool stays = mayBeSplit && !object->needsNewPage() &&
                           (object->isSplitAtBottom() || object->splitAt(argumentsFor(state)));
        if (stays || !request_.mayContinue) continue;
        leftObjectsOut_ = true;
        lower = std::min(lower, top);
    }
    return lower;
}

ErrorNumber PFSectionFormatter::finish(SectionResult& result) {
    computeSize(result.isCut);
    if (section_->size_.cy == 0) {
        result.isBlank = true;
        return errors::none;
    }
    for (const auto& object : section_->objects_) {
        if (!object->isSplitAtBottom()) continue;
        std::unique_ptr<PFFormattedReportObjectState> state = object->takeContinuation();
        if (!state) continue;
        // Keeps the formats for the next page, unless a host has set them in an event, which only applies to
        // this page.
        if (!object->reportObject().hasTemporaryState()) {
            const auto formats = std::make_shared<FieldPlan>();
            object->keepFormats(*formats);
            state->formats = formats;
        }
        result.objectStates.push_back(std::move(state));
    }
    std::span<const PFPageDrawingObject> begun;
    if (request_.continuation) begun = request_.continuation->drawings;
    for (RDDrawingObject* drawing : request_.entry.drawings) {
        if (ErrorNumber error =
                PFPageDrawingObject::create(*drawing, &cursor_, begun, section_->drawings_.emplace_back()))
            return error;
    }
    // Limits the height, because objects may grow to any length. The limit is far beyond the section's
    // designed height.
    result.carriedHeight = std::min(carried_ + limit_, 2 * maxLength);
    section_->isContinued_ = result.isCut && request_.mayContinue;
    result.section = std::move(section_);
    return errors::none;
}

void PFSectionFormatter::computeSize(bool isCut) {
    SIZE size{request_.width, remaining_};
    RECT covered;
    for (const auto& object : section_->objects_) {
        const RECT rect = object->getBorderRect();
        covered = {std::min(covered.left, rect.left), std::min(covered.top, rect.top),
                   std::max(covered.right, rect.right), std::max(covered.bottom, rect.bottom)};
        if (object->mayLeaveSheet()) size.cx = std::max(size.cx, rect.right);
        const LONG outside = rect.right - request_.width;
        if (outside > 0 && outside <= rect.width() - object->getBounds().width())
            section_->frameRoom_ = std::max(section_->frameRoom_, outside);
    }
    size.cy = isCut ? std::clamp(covered.bottom, limit_, request_.room.cy)
                    : std::min(std::max(size.cy, covered.bottom), limit_);
    section_->size_ = size;
    section_->sliceHeight_ = isCut ? limit_ : size.cy;
    section_->isCutAtTop_ = covered.top < 0;
    section_->needsClip_ = isCut || section_->isCutAtTop_ || covered.left < 0 || covered.right > size.cx ||
                           covered.bottom > size.cy;
}

ErrorNumber PFSectionFormatter::keepVariables() {
    if (!request_.entry.hasCountingFormats && !request_.entry.hasSubreports) return errors::none;
    return cursor_.snapshotFormulaVariables(FLFormulaVariableSet::Mode::whilePrinting, variables_);
}

ErrorNumber PFSectionFormatter::restoreVariables() {
    return variables_ ? cursor_.restoreFormulaVariables(variables_.get()) : errors::none;
}

}  // namespace varnock
