#include "model/grids/grid_group.h"

#include "foundation/archives/archive_fields.h"
#include "foundation/text/message_texts.h"
#include "model/grids/grid_field_object.h"
#include "model/grids/grid_text_object.h"
#include "model/report/report_definition.h"
#include "model/settings/new_object_defaults.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDGridGroup, CZObjectWithDependencies)

namespace {

constexpr LONG totalMessage = 16909;
constexpr LONG defaultHeaderWidth = 1440;
constexpr WORD totalHeaderKind = 0;
constexpr WORD headerKind = 1;
constexpr WORD firstLabelKind = 2;

ErrorNumber keepFromGrowing(RDReportObject& object) {
    RDReportObjectFormat format(object.getObjectFormat());
    format.canGrow = false;
    return object.setObjectFormat(format);
}

ErrorNumber makeGridText(RDGridObject& grid, const CString& text, std::unique_ptr<RDTextObject>& object) {
    std::unique_ptr<RDTextObjectInCrossTab> made;
    if (ErrorNumber error = RDTextObjectInCrossTab::create(*grid.getSection(), text, grid, nullptr, made)) {
        return error;
    }
    object = std::move(made);
    return keepFromGrowing(*object);
}

COLORREF storedBackColor(COLORREF stored) {
    return stored == RDGridGroup::noBackColor ? stored : stored & 0xFFFFFF;
}

}  // namespace

RDGridGroup::RDGridGroup(GridAxis axis, RDGridObject* grid) : axis_(axis), grid_(grid) {}

RDGridGroup::~RDGridGroup() {
    notifyDependants(hint::deleted);
}

void RDGridGroup::operator delete(RDGridGroup* group, std::destroying_delete_t) noexcept {
    group->labels_.clear();
    group->totalHeader_.reset();
    group->header_.reset();
    void* const block = dynamic_cast<void*>(group);
    group->~RDGridGroup();
    operator delete(block);
}

RDGridGroup* RDGridGroup::getNextGroup() const {
    return grid_->getEntry(axis_, index_ + 1);
}

void RDGridGroup::setIndex(WORD index) {
    index_ = index;
    attach();
    // Keeps a placeholder field (`isTemplateField`) in the header until it is explicitly replaced.
    const RDFieldDefinition* shown = header_ ? header_->getFieldDefinition() : nullptr;
    if (header_ && getHeaderField() && shown != getHeaderField() && !(shown && shown->isTemplateField())) {
        header_->setField(getHeaderField()).ignore();
    }
}

// --- Objects

RDGridCell* RDGridGroup::findCellOf(const RDGridGroup& crossing) const {
    const auto found = std::ranges::find_if(
        cells_, [&](const RDGridCell* cell) { return &cell->group(otherAxis(axis_)) == &crossing; });
    return found == cells_.end() ? nullptr : *found;
}

std::optional<WORD> RDGridGroup::locateObject(const RDReportObject& object) const {
    for (std::size_t kind = 0; kind < firstLabelKind + labels_.size(); ++kind) {
        if (getObjectAt(static_cast<WORD>(kind)) == &object) return static_cast<WORD>(kind);
    }
    return std::nullopt;
}

RDReportObject* RDGridGroup::getObjectAt(WORD kind) const {
    if (kind == totalHeaderKind) return totalHeader_.get();
    if (kind == headerKind) return header_.get();
    const std::size_t label = kind - firstLabelKind;
    return label < labels_.size() ? labels_[label].get() : nullptr;
}

ErrorNumber RDGridGroup::createHeaderObjects() {
    const auto [look, totalLook] = grid_->style().getLevelFormat(axis_, index_);
    if (RDFieldDefinition* field = getHeaderField()) {
        LogicalFont* font = look.font ? look.font.get() : grid_->getDefaultFont(object_font::field);
        if (!font) return failWithoutFont();
        header_ =
            std::make_unique<RDFieldObjectInCrossTab>(grid_->getSection(), field, font, look.colour, *grid_);
        if (look.alignment) header_->formatToChange().horAlignment = *look.alignment;
        if (ErrorNumber error = keepFromGrowing(*header_)) return error;
    }
    if (ErrorNumber error = makeGridText(*grid_, messageText(totalMessage), totalHeader_)) return error;
    if (totalLook.font) totalHeader_->setFont(totalLook.font.get());
    if (totalLook.alignment) totalHeader_->setHorAlignment(*totalLook.alignment);
    totalHeader_->setTextColour(totalLook.colour);
    resetHeaderSizes();
    extents_ = totalHeader_->getSize();
    return errors::none;
}

void RDGridGroup::resetHeaderSizes() {
    SIZE natural;
    if (header_ && header_->getNaturalSize(natural)) header_->setSize(natural);
    const LogicalFont* font = grid_->getDefaultFont(object_font::fieldHeading);
    if (totalHeader_ && font) totalHeader_->setSize({defaultHeaderWidth, font->height()});
}

ErrorNumber RDGridGroup::createSummaryLabels() {
    labels_.clear();
    const LogicalFont* font = grid_->getDefaultFont(object_font::fieldHeading);
    if (!font) return failWithoutFont();
    std::vector<std::unique_ptr<RDTextObject>> labels;
    for (WORD i = 0; i < grid_->getSummaryFieldCount(); ++i) {
        const RDFieldDefinition* summary = grid_->getSummaryField(i);
        const CString text = summary ? summary->getHeadingName(false) : CString();
        if (ErrorNumber error = makeGridText(*grid_, text, labels.emplace_back())) return error;
        LONG width = keptLength((static_cast<GridLength>(text.view().size()) + 2) * font->averageWidth());
        if (isRow()) {
            width = std::max(width, defaultHeaderWidth);
        } else if (!cells_.empty()) {
            // Makes the label and the values below it equally wide.
            width = std::max(width, cells_[0]->getObjectAt(i)->getWidth());
            for (RDGridCell* cell : cells_) cell->setThickness(axis_, i, width);
        }
        labels.back()->setHorAlignment(isRow() ? QVAlignment::left : QVAlignment::right);
        labels.back()->setSize({width, font->height()});
    }
    labels_ = std::move(labels);
    return errors::none;
}

// --- Measures

const RDGridCell* RDGridGroup::findMeasuringCell() const {
    const RDGridGroup* group = this;
    while (group && group->cells_.empty()) group = group->getNextGroup();
    return group ? group->cells_.front() : nullptr;
}

SIZE RDGridGroup::getCellMargins() const {
    const RDGridCell* cell = findMeasuringCell();
    return cell ? cell->margins() : SIZE{RDGridCell::defaultMargin, RDGridCell::defaultMargin};
}

SIZE RDGridGroup::getCellPaddings() const {
    const RDGridCell* cell = findMeasuringCell();
    return cell ? cell->paddings() : SIZE{};
}

SIZE RDGridGroup::getInsets() const {
    const SIZE margins = getCellMargins();
    const SIZE paddings = getCellPaddings();
    return {keptLength(margins.cx + paddings.cx), keptLength(margins.cy + paddings.cy)};
}

SIZE RDGridGroup::getOuterSize(const RDReportObject* object) const {
    if (!object) return {};
    const SIZE insets = getInsets();
    return {keptLength(object->getWidth() + 2 * GridLength{insets.cx}),
            keptLength(object->getHeight() + 2 * GridLength{insets.cy})};
}

LONG RDGridGroup::getHeaderExtent() const {
    return depthOf(axis_, getOuterSize(header_.get()));
}

LONG RDGridGroup::getTotalHeaderExtent() const {
    return depthOf(axis_, getOuterSize(totalHeader_.get()));
}

LONG RDGridGroup::getLabelExtent(WORD label) const {
    return label < labels_.size() ? depthOf(axis_, getOuterSize(labels_[label].get())) : 0;
}

LONG RDGridGroup::getExtent() const {
    return keptLength(GridLength{depthOf(axis_, extents_)} + 2 * depthOf(axis_, getInsets()));
}

void RDGridGroup::setExtent(GridLength extent) {
    depthOf(axis_, extents_) = keptLength(extent - 2 * depthOf(axis_, getInsets()));
}

LONG RDGridGroup::getLabelSpacing() const {
    return cells_.empty() ? 0 : cells_.front()->objects_.columnGap();
}

// --- Records

void RDGridGroup::groupFields(RecordFields& record, bool& hasHeader, bool& hasTotalHeader) {
    constexpr RecordKind groupRecord{.tag = 203, .width = LengthWidth::one};
    const RecordKind axisRecord{.tag = static_cast<WORD>(isRow() ? 205 : 204), .width = LengthWidth::one};

    hasHeader = header_ != nullptr;
    hasTotalHeader = totalHeader_ != nullptr;
    record.record(axisRecord, [&](RecordFields& outer) {
        outer.record(groupRecord, [&](RecordFields& inner) {
            auto index = static_cast<BYTE>(index_);
            inner.int32(backColor_);
            inner.packedPair(lineSize_.cx, lineSize_.cy);
            inner.packedPair(position_.x, position_.y);
            inner.int32(extents_.cx);
            inner.int32(extents_.cy);
            inner.int16(takesCells_);
            inner.int8(index);
            inner.int16(hasHeader);
            inner.int16(hasTotalHeader);
            inner.whileBytesRemain();
            inner.string(fieldName_);
        });
    });
    if (record.loading()) backColor_ = storedBackColor(backColor_);
}

void RDGridGroup::objectFields(RecordFields& record, bool hasHeader, bool hasTotalHeader, WORD labelCount) {
    const auto moveText = [&](std::unique_ptr<RDTextObject>& text) {
        record.custom(
            [&](TslvStream& stream) {
                std::unique_ptr<RDTextObjectInCrossTab> read;
                const ErrorNumber error = RDTextObjectInCrossTab::createFromRecords(stream, *grid_, read);
                text = std::move(read);
                return error;
            },
            [&](TslvStream& stream) { return text->save(stream); });
    };
    if (hasHeader) {
        record.custom(
            [&](TslvStream& stream) {
                std::unique_ptr<RDFieldObjectInCrossTab> read;
                const ErrorNumber error = RDFieldObjectInCrossTab::create(stream, *grid_, read);
                header_ = std::move(read);
                return error;
            },
            [&](TslvStream& stream) { return header_->save(stream); });
    }
    if (hasTotalHeader) moveText(totalHeader_);
    record.elements(labels_, labelCount, moveText);
}

void RDGridGroup::archiveFields(ArchiveFields& fields, CZObject& condition, bool hasExtents) {
    constexpr WORD sideArchiveWithIndex = 1290;
    CZTypedPtrArray<RDGridCell> cells;
    fields.version();
    fields.int32(backColor_);
    backColor_ = storedBackColor(backColor_);
    fields.pair(lineSize_.cx, lineSize_.cy);
    fields.pair(position_.x, position_.y);
    fields.references(cells);
    cells_.assign(cells.begin(), cells.end());
    fields.object(header_);
    fields.part(condition);
    fields.object(totalHeader_);
    if (hasExtents) {
        fields.pair(extents_.cx, extents_.cy);
        fields.int16(takesCells_);
    }
    fields.reference(grid_);
    fields.side(sideArchiveWithIndex, [this](ArchiveFields& more) { more.int8(index_); });
    for (const WORD kind : {totalHeaderKind, headerKind}) {
        const RDReportObject* object = getObjectAt(kind);
        if (object && object->getOwningGrid() != grid_) fields.fail(errors::invalidRecord);
    }
    if (totalHeader_ && !hasExtents) extents_ = totalHeader_->getSize();
}

}  // namespace varnock
