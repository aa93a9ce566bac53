#include "format/sections/formatted_section.h"

#include <algorithm>
#include <ranges>

#include "format/objects/clip_scope.h"
#include "format/pages/formatted_page.h"
#include "format/records/format_registry.h"
#include "foundation/errors/error_chain.h"
#include "model/areas/section.h"
#include "records/cursor/record_cursor.h"
#include "records/source/data_source.h"

namespace varnock {

namespace {

constexpr ErrorNumber sectionCursorNotOpened{29765};

constexpr WORD sectionRecordTag = 46;
constexpr WORD sectionEndTag = 47;

BYTE sectionKindFlag(const AreaCode& code) {
    const BYTE side = code.isHeader ? 1 : 2;
    switch (code.kind) {
        case AreaPairKind::group:
            return side;
        case AreaPairKind::report:
            return static_cast<BYTE>(side << 2);
        case AreaPairKind::page:
            return static_cast<BYTE>(side << 4);
        default:
            return 64;
    }
}

bool isWritten(const PFFormattedReportObject& object, const FormatRegistry& registry, bool markedOnly) {
    if (object.getBounds().width() <= 0 || object.getBounds().height() <= 0) return false;
    if (markedOnly && !object.isSelectedForOutput()) return false;
    return object.isInPageData(registry);
}

bool isLeftForLater(const PFFormattedReportObject& object, const FormatRegistry& registry) {
    return registry.hasPageTimeObjects() && object.isShownOnPage();
}

}  // namespace

PFFormattedPageContent::PFFormattedPageContent(RDSection& section, const RecordCursor& cursor,
                                               CountedPtr<const RDSectionOptionsInstance> options)
    : section_(section),
      options_(std::move(options)),
      hasRecord_(!cursor.isAtEnd()),
      readPosition_(cursor.getPosition()),
      runningTotals_(cursor.runningTotals()) {}

PFFormattedPageContent::~PFFormattedPageContent() = default;

bool PFFormattedPageContent::isPageArea() const noexcept {
    return section_.code().kind == AreaPairKind::page;
}

RECT PFFormattedPageContent::getRect() const noexcept {
    return {position_.x, position_.y, position_.x + size_.cx, bottom()};
}

// --- The record

DWORD PFFormattedPageContent::recordNumber() const noexcept {
    return static_cast<DWORD>(std::max<LONG>(readPosition_.current.record, 0));
}

ErrorNumber PFFormattedPageContent::makeRecordCursor(RecordCursor*& cursor) const {
    cursor = nullptr;
    DSDataSourceBase* const source = page_ ? page_->dataSource() : nullptr;
    if (!source) return setError(errors::notSupported);
    // Replaces a cursor whose record has the layout from before a viewer's search with other fields.
    const DSRecordValueCache* const record = cursor_ ? cursor_->currentRecord() : nullptr;
    if (!record || &record->layout() != &source->recordHolder().layout()) {
        CountedPtr<RecordCursor> made = RecordCursor::create(*source);
        if (ErrorNumber error = made->seek(readPosition_)) return setError(sectionCursorNotOpened, error);
        made->setRunningTotals(runningTotals_);
        made->pageFlags.rawOutput = page_->traits.rawOutput;
        cursor_ = std::move(made);
    }
    cursor = cursor_.get();
    return errors::none;
}

bool PFFormattedPageContent::getGroupPath(WORD level, GroupPath& path, CString* name) const {
    DSDataSourceBase* const source = page_ ? page_->dataSource() : nullptr;
    return source && hasRecord_ && source->getGroupPath(level, recordNumber(), path, name);
}

// --- The objects

std::vector<const PFFormattedReportObject*> PFFormattedPageContent::objectsInReadingOrder() const {
    std::vector<const PFFormattedReportObject*> ordered;
    for (const auto& object : objects_) ordered.push_back(object.get());
    std::ranges::stable_sort(ordered, {}, [](const PFFormattedReportObject* object) {
        return std::pair(object->getBounds().top, object->getBounds().left);
    });
    return ordered;
}

const PFFormattedReportObject* PFFormattedPageContent::hitTest(POINT point) const {
    for (const auto& object : objects_ | std::views::reverse) {
        if (object->objectFormat().visible && object->containsPoint(point)) return object.get();
    }
    return nullptr;
}

void PFFormattedPageContent::drawBackground(CZDrawContext& context, POINT origin) const {
    if (options_->backColor == RDSectionOptionsInstance::noBackColor) return;
    const RECT rect = getRect();
    context.fillRect(
        {origin.x + rect.left, origin.y + rect.top, origin.x + rect.right, origin.y + rect.bottom},
        Brush::solid(static_cast<COLORREF>(options_->backColor)));
}

void PFFormattedPageContent::drawObjects(CZDrawContext& context, POINT origin) const {
    const POINT corner{origin.x + position_.x, origin.y + position_.y};
    std::optional<ClipScope> clip;
    if (needsClip_) {
        const LONG top = isCutAtTop_ ? corner.y : corner.y - size_.cy;
        clip.emplace(context, RECT{corner.x, top, corner.x + size_.cx + frameRoom_, corner.y + size_.cy});
    }
    for (const auto& object : objects_) {
        if (object->getBounds().left < size_.cx) object->drawAt(context, corner);
    }
}

// --- Page data

bool PFFormattedPageContent::registerFormats(FormatRegistry& registry) const {
    const bool markedOnly = registry.hasOption(pageOption::values, pageOption::markedObjectsOnly);
    bool isWhole = true;
    for (const auto& object : objects_) {
        if (isWritten(*object, registry, markedOnly) && !isLeftForLater(*object, registry)) {
            object->recordFormatUse(registry);
        } else {
            isWhole = false;
        }
    }
    registry.registerSection(section_, *options_);
    return isWhole;
}

void PFFormattedPageContent::registerGroupPath(FormatRegistry& registry) const {
    if (section_.code().kind != AreaPairKind::group || !registry.isTopLevel() ||
        registry.hasOption(pageOption::values, pageOption::textsOnly)) {
        return;
    }
    GroupPath path;
    CString name;
    if (getGroupPath(static_cast<WORD>(section_.getLevel()), path, &name))
        registry.addGroupPath(*this, *page_->dataSource(), path, name);
}

ErrorNumber PFFormattedPageContent::writeRecords(FormatRegistry& registry) const {
    const AreaCode& code = section_.code();
    PageRecord record(registry, sectionRecordTag, LengthWidth::two);
    record.point(position_).size(size_).int32(options_->backColor);
    record.int8((registry.isTopLevel() ? sectionKindFlag(code) : 64) | (isUnderlay() ? 128 : 0));
    if (registry.isTopLevel() && code.kind == AreaPairKind::group)
        record.packed15(registry.findGroupPathIndex(*this));
    record.packed15(registry.findSectionIndex(section_))
        .packed15(registry.findSectionOptionsIndex(*options_));
    if (ErrorNumber error = record.packed15(section_.getLevel()).end()) return error;

    const bool markedOnly = registry.hasOption(pageOption::values, pageOption::markedObjectsOnly);
    for (const auto& object : objects_) {
        if (!isWritten(*object, registry, markedOnly)) continue;
        if (ErrorNumber error = isLeftForLater(*object, registry) ? object->writePositionRecord(registry)
                                                                  : object->writePageRecord(registry)) {
            return error;
        }
    }
    return registry.writeMark(sectionEndTag);
}

}  // namespace varnock
