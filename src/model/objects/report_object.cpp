/*
 * Gives report objects their place, size, formats, condition formulas and connections to
 * guidelines. Lasting values are in the container, in `size_` and in the two format holders. While
 * the section is in its format event, changes of place and size go into temporary values instead,
 * which the getters prefer until `releaseTemporaryState` drops them. An object may have no
 * container or section, so the lookups here answer with null, false or the origin in that case.
 * Condition formulas aren't kept in the object itself: `findConditionRecord` picks the format
 * record that holds the formula for a given id.
 */
#include "model/objects/report_object.h"

#include <algorithm>

#include "fields/definitions/field_collector.h"
#include "fields/formats/field_format.h"
#include "fields/formats/font_colour_format.h"
#include "foundation/errors/error_chain.h"
#include "model/areas/guideline.h"
#include "model/objects/link_formulas.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDReportObject, RDNamedObjectWithProxy)

RDReportObject::RDReportObject() = default;

// Copies the formats, so later changes to the sources don't reach this object. Null gives a format
// with default values.
RDReportObject::RDReportObject(RDSection* section, const RDReportObjectFormat* format,
                               const RDAdornmentType* border)
    : container_(std::make_unique<RDSectionContainerRef>(section)),
      format_(format ? std::make_unique<RDReportObjectFormat>(*format)
                     : std::make_unique<RDReportObjectFormat>()),
      border_(border ? std::make_unique<RDAdornmentType>(*border) : std::make_unique<RDAdornmentType>()) {}

RDReportObject::~RDReportObject() {
    // Tells dependants while the connections still exist. Parts of derived classes are already
    // gone here, so a virtual call back to the object ends in this class. The loop below ends
    // because `disconnect` takes the connection out of `connections_`.
    notifyDependants(hint::deleted);
    while (!connections_.empty()) connections_.back()->disconnect();
}

const ReportObjectKind& RDReportObject::kind() const {
    // Static, because callers get a reference that must outlive the call.
    static constexpr ReportObjectKind plain{.record = ReportObjectRecord::none,
                                            .nameKind = 0,
                                            .kindCode = 1,
                                            .pageRecordTag = 0,
                                            .namePrefix = u"",
                                            .kindWord = 25220,
                                            .outputName = u"UnknownObject"};
    return plain;
}

bool RDReportObject::getCoclassId(CLSID& out) const {
    const CLSID* hostClass = kind().hostClass;
    // Leaves `out` unchanged if the kind has no host class, so callers must check the result.
    if (hostClass) out = *hostClass;
    return hostClass != nullptr;
}

// --- Where it is

RDReportObject* RDReportObject::getOwningGrid() const {
    // The anchor counts only if it is a grid itself; any other anchor gives null.
    RDReportObject* anchor = isInGrid() && container_ ? container_->getAnchor() : nullptr;
    return anchor && anchor->isGridObject() ? anchor : nullptr;
}

void RDReportObject::setContainerOwner(RDSection* section) {
    if (container_) container_->setOwner(section);
}

RDReportDefinition* RDReportObject::getReportDefinition() const {
    const RDSection* section = getSection();
    return section ? section->getReportDefinition() : nullptr;
}

OwnerDocument* RDReportObject::getDocument() const {
    const RDSection* section = getSection();
    return section ? section->getDocument() : nullptr;
}

bool RDReportObject::isInFormatEvent() const {
    const RDSection* section = getSection();
    return section && section->state() == RDSection::State::formatting;
}

bool RDReportObject::isPageDependent() const {
    const RDSection* section = getSection();
    return section && section->code().kind == AreaPairKind::page;
}

bool RDReportObject::isInRestrictedSection() const {
    const RDSection* section = getSection();
    return section && (section->getOptions().restrictFlag || section->getOptions().areaRestrictFlag);
}

// --- Place and size

POINT RDReportObject::getPosition() const {
    if (temporaryPosition_) return *temporaryPosition_;
    return container_ ? container_->getPosition() : POINT{};
}

void RDReportObject::setPosition(const POINT& position) {
    // Remembers the left edge in effect, whether temporary or lasting, to compare it after the
    // change. The section hears only of horizontal moves: going from (100, 200) to (100, 500)
    // doesn't call `repositionObject`.
    const LONG oldLeft = getPosition().x;
    if (isInFormatEvent()) {
        temporaryPosition_ = position;
    } else if (container_) {
        container_->setPosition(position);
    }
    RDSection* const section = getSection();
    if (section && getPosition().x != oldLeft) section->repositionObject(*this);
}

POINT RDReportObject::positionToChange() const {
    // Outside the format event this skips a temporary position that hasn't been released yet, so
    // that `setLeft` and `setTop` don't make half of it permanent. With (100, 200) in the
    // container and a temporary (500, 200), `setTop(300)` then stores (100, 300), not (500, 300).
    return isInFormatEvent() || !container_ ? getPosition() : container_->getPosition();
}

void RDReportObject::setLeft(LONG x) {
    setPosition({x, positionToChange().y});
}

void RDReportObject::setTop(LONG y) {
    setPosition({positionToChange().x, y});
}

SIZE RDReportObject::getSize() const {
    return temporarySize_ ? *temporarySize_ : size_;
}

void RDReportObject::setSize(const SIZE& size) {
    if (isInFormatEvent()) {
        temporarySize_ = size;
    } else {
        // If a temporary size is still set, `getSize` goes on returning that one until it is
        // released.
        size_ = size;
    }
}

RECT RDReportObject::getRect() const {
    const POINT position = getPosition();
    const SIZE size = getSize();
    return {position.x, position.y, position.x + size.cx, position.y + size.cy};
}

void RDReportObject::setRect(const RECT& rect) {
    setPosition({rect.left, rect.top});
    setSize({rect.width(), rect.height()});
}

RECT RDReportObject::getBorderRect() const {
    return border_->getAdornedRect(getRect());
}

bool RDReportObject::getBaseline(LONG& offset) const {
    offset = 0;
    return false;
}

bool RDReportObject::getNaturalSize(SIZE& size) const {
    size = {};
    return false;
}

// --- Formats

const RDReportObjectFormat& RDReportObject::getObjectFormat() const {
    return format_.inEffect();
}

const RDAdornmentType& RDReportObject::getBorderFormat() const {
    return border_.inEffect();
}

ErrorNumber RDReportObject::setObjectFormat(const RDReportObjectFormat& source) {
    return changeFormat(format_, source);
}

ErrorNumber RDReportObject::setBorderFormat(const RDAdornmentType& source) {
    return changeFormat(border_, source);
}

// `setBorderFormat` alone leaves the rectangle as it is; this also moves the object so that the
// new border fits.
ErrorNumber RDReportObject::applyBorder(const RDAdornmentType& source) {
    if (ErrorNumber error = setBorderFormat(source)) return error;
    makeRoomForBorder();
    return errors::none;
}

RECT RDReportObject::withRoomForBorder(const RECT& rect) const {
    RDAdornmentTypeInstance fullest(getBorderFormat());
    // Expects double lines wherever a formula may draw a line, because its result isn't known yet.
    const auto expectLine = [this](QVLineStyle& style, ConditionId side) {
        const RDFormulaFieldDefinition* formula = getBorderFormat().getConditionFormula(side);
        if (formula && !formula->text().empty()) style = QVLineStyle::twofold;
    };
    // Only the left and top lines matter, because the shift below depends on nothing but the left
    // and top edges of `covered`.
    expectLine(fullest.leftLineStyle, ConditionId::leftLineStyle);
    expectLine(fullest.topLineStyle, ConditionId::topLineStyle);
    const RECT covered = fullest.getAdornedRect(rect);
    const RDSection* section = getSection();
    // An object whose baseline is tied to a guideline isn't moved down while `guidelineSetting` is
    // off, as that would part it from the guideline. It can still move to the right.
    const bool hangsOnGuideline =
        section && !section->getOptions().guidelineSetting && getBaselineGuideline();
    // A negative edge means that the border sticks out beyond the origin, and the object moves by
    // just that much. If the object starts at 10 and its border at -20, it moves 30 to the right
    // and keeps its size.
    const LONG right = std::max<LONG>(-covered.left, 0);
    const LONG down = hangsOnGuideline ? 0 : std::max<LONG>(-covered.top, 0);
    return {rect.left + right, rect.top + down, rect.right + right, rect.bottom + down};
}

void RDReportObject::makeRoomForBorder() {
    const RECT rect = withRoomForBorder(getRect());
    // Skips an unchanged rectangle, because in a format event `setRect` would create a temporary
    // position and size for nothing.
    if (rect != getRect()) setRect(rect);
}

bool RDReportObject::isCurrencyField() const {
    const RDFieldDefinition* field = getFieldDefinition();
    return field && field->valueType() == ValueType::currency;
}

RDFormatOptionsBase* RDReportObject::findConditionRecord(ConditionId id) const {
    // May be null, because not every object has a field format; the cases for field records then
    // return null. The border and object records are those in effect, so during formatting a
    // condition may reach a temporary format.
    RDFieldFormat* field = getFieldFormat();
    switch (describeCondition(id).record) {
        case FormatRecordKind::borderOptions:
            return const_cast<RDAdornmentType*>(&getBorderFormat());
        case FormatRecordKind::reportObject:
            return const_cast<RDReportObjectFormat*>(&getObjectFormat());
        case FormatRecordKind::fontColour:
            return getFontColour();
        case FormatRecordKind::commonField:
            return field ? &field->common() : nullptr;
        case FormatRecordKind::string:
            return field ? &field->string() : nullptr;
        case FormatRecordKind::number:
            // Uses the format that belongs to the field's type, because numbers and amounts of money have
            // separate formats.
            if (!field) return nullptr;
            return isCurrencyField() ? &field->currency() : &field->number();
        case FormatRecordKind::boolean:
            return field ? &field->boolean() : nullptr;
        case FormatRecordKind::date:
            return field ? &field->date() : nullptr;
        case FormatRecordKind::time:
            return field ? &field->time() : nullptr;
        case FormatRecordKind::dateTime:
            return field ? &field->dateTime() : nullptr;
        // Callers take null as "no such condition here": setting a formula does nothing, and
        // getting one returns null.
        default:
            return nullptr;
    }
}

ErrorNumber RDReportObject::setCondition(ConditionId option, const CString& text, QVFormulaSyntax syntax) {
    const RDReportDefinition* report = getReportDefinition();
    // The formula is created by the report's field manager, so an object outside a report can't
    // get one.
    if (!report) return setError(errors::notSupported);
    RDFormulaFieldDefinition* formula = nullptr;
    if (ErrorNumber error = report->getFieldManager()->createConditionFormula(option, text, syntax, formula,
                                                                              getFieldDefinition(), this)) {
        return error;
    }
    // Reached only once the formula has been created, so a faulty text leaves the former condition
    // in place.
    setConditionFormula(formula, static_cast<LONG>(option));
    return errors::none;
}

void RDReportObject::setConditionFormula(RDFormulaFieldDefinition* formula, LONG conditionId) {
    const auto id = static_cast<ConditionId>(conditionId);
    if (RDFormatOptionsBase* record = findConditionRecord(id)) record->setConditionFormula(formula, id);
}

RDFormulaFieldDefinition* RDReportObject::getConditionFormula(LONG conditionId) const {
    const auto id = static_cast<ConditionId>(conditionId);
    const RDFormatOptionsBase* record = findConditionRecord(id);
    return record ? record->getConditionFormula(id) : nullptr;
}

bool RDReportObject::hasHyperlink() const {
    const RDReportObjectFormat& format = getObjectFormat();
    // A formula is enough even if the fixed text is empty, because it may supply the link later.
    return !format.hyperlinkText.empty() || format.getConditionFormula(ConditionId::hyperlinkText);
}

bool RDReportObject::canChangeHeight() const {
    // Grids and subreports can change their height even without `canGrow`, but drawing objects
    // can't even with it.
    return !isDrawingObject() && (getObjectFormat().canGrow || isGridObject() || isSubreportObject());
}

bool RDReportObject::hasActiveConditionFormulas() const {
    const auto isActive = [](const RDFormatOptionsBase& record, ConditionId id) {
        const RDFormulaFieldDefinition* formula = record.getConditionFormula(id);
        // A formula without code doesn't count as active.
        return formula && formula->code();
    };
    const RDReportObjectFormat& format = getObjectFormat();
    if (isActive(format, ConditionId::keepObjectTogether) || isActive(format, ConditionId::expand) ||
        getBorderFormat().hasActiveSizeFormulas()) {
        return true;
    }
    // Text objects are left out here, so their font formulas don't make this return true.
    const RDFontColour* fontColour = isTextObject() ? nullptr : getFontColour();
    return fontColour &&
           (isActive(*fontColour, ConditionId::fontSize) || isActive(*fontColour, ConditionId::fontName));
}

CString RDReportObject::getToolTipText() const {
    return format_->toolTipText;
}

// --- Fields

void RDReportObject::collectFields(FieldCollector& collector) const {
    format_->collectConditionFields(collector);
    border_->collectFields(collector);
    if (linkFormulas_) linkFormulas_->collectFields(collector);
}

bool RDReportObject::usesFields() const {
    // Runs a complete collection just to see whether it is empty, so avoid calling this in tight
    // loops.
    FieldCollector collector(FieldCollector::Choice::printTimeFormulas, true);
    collectFields(collector);
    return !collector.fields().empty();
}

void RDReportObject::recompileLinkFormulas() {
    if (linkFormulas_) linkFormulas_->recompile();
}

void RDReportObject::setLinkFormulas(std::unique_ptr<RDObjectLinkFormulas> formulas) {
    linkFormulas_ = std::move(formulas);
}

// --- While the section is formatted

void RDReportObject::releaseTemporaryState() {
    // Must be noted before the reset, because the section has to hear of the move back only
    // afterwards, when `getPosition` returns the lasting place again.
    const bool wasMoved = temporaryPosition_.has_value();
    temporaryPosition_.reset();
    if (RDSection* section = wasMoved ? getSection() : nullptr) section->repositionObject(*this);
    temporarySize_.reset();
    format_.resume();
    border_.resume();
}

bool RDReportObject::hasTemporaryState() const noexcept {
    return temporaryPosition_ || temporarySize_ || format_.isShadowed() || border_.isShadowed();
}

// --- Guidelines

void RDReportObject::removeConnection(RDConnection& connection) {
    // Removes just the pointer and doesn't destroy the connection. `disconnect` relies on this to
    // shorten the list, and so do the loops that call it.
    std::erase(connections_, &connection);
}

bool RDReportObject::connectToGuidelineIfAligned(RDGuideline& guideline) {
    const RECT rect = getRect();
    const LONG position = guideline.position();
    // Adds in 64 bits, so the sum can't overflow. Half units are dropped: 101 and 200 give 150.
    const auto middle = [](LONG a, LONG b) { return static_cast<LONG>((std::int64_t{a} + b) / 2); };
    // A guideline fixes one direction only; the anchor for the other one keeps this default.
    auto horizontal = HorizontalAnchor::centre;
    auto vertical = VerticalAnchor::middle;
    if (guideline.isHorizontal()) {
        LONG baseline = 0;
        // The baseline is tested first and wins if it coincides with an edge. With top 100, bottom
        // 300 and a baseline offset of 200, a guideline at 300 gets the baseline anchor, not the
        // bottom one.
        if (getBaseline(baseline) && position == rect.top + baseline) {
            vertical = VerticalAnchor::baseline;
        } else if (position == rect.top) {
            vertical = VerticalAnchor::top;
        } else if (position == rect.bottom) {
            // If the guideline runs through the middle, no branch is taken after this one and the
            // default anchor set above holds.
            vertical = VerticalAnchor::bottom;
        } else if (position != middle(rect.top, rect.bottom)) {
            return false;
        }
    } else if (position == rect.left) {
        horizontal = HorizontalAnchor::left;
    } else if (position == rect.right) {
        horizontal = HorizontalAnchor::right;
    } else if (position != middle(rect.left, rect.right)) {
        return false;
    }
    guideline.connect(*this, horizontal, vertical);
    return true;
}

bool RDReportObject::disconnectFrom(RDGuideline& guideline) {
    // Takes the first connection to this guideline. The iterator mustn't be used after
    // `disconnect`, which changes the list.
    const auto found = std::ranges::find(connections_, &guideline, &RDConnection::guideline);
    if (found == connections_.end()) return false;
    (*found)->disconnect();
    return true;
}

RDGuideline* RDReportObject::getBaselineGuideline() const {
    for (const RDConnection* connection : connections_) {
        if (connection->guideline() && connection->verticalAnchor() == VerticalAnchor::baseline) {
            return connection->guideline();
        }
    }
    return nullptr;
}

void RDReportObject::disconnectGuidelines(bool horizontal) {
    // Goes backwards, because `disconnect` removes the entry and moves later ones down. With three
    // connections, removing the one at index 2 leaves 0 and 1 where they were, so none is skipped.
    for (std::size_t left = connections_.size(); left > 0; --left) {
        RDConnection& connection = *connections_[left - 1];
        if (connection.guideline() && connection.guideline()->isHorizontal() == horizontal)
            connection.disconnect();
    }
}

}  // namespace varnock
