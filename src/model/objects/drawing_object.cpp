/*
 * Implements lines and boxes, whose start lies in their own section and whose end is a point
 * relative to a second section, the end section. The end section keeps a list of the drawings that
 * end in it, so every change goes through `setEndSection`. Records store the end section as an
 * index, which `finishReading` turns into a pointer once the report's sections exist; archives
 * store a reference instead. `settle` then calls the derived class's `normalise`, which puts the
 * two ends in order.
 */
#include "model/objects/drawing_object.h"

#include <algorithm>

#include "foundation/archives/archive_fields.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/message_texts.h"
#include "model/report/host_ids.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDDrawingObject, RDReportObject)
VARNOCK_STORED_CLASS_RECORD(RDLineObject, RDDrawingObject)
VARNOCK_STORED_CLASS_RECORD(RDBoxObject, RDDrawingObject)

namespace {

constexpr RecordKind drawingRecord{.tag = 169, .width = LengthWidth::one};
constexpr LONG drawingToolTip = 21463;

}  // namespace

// Registers with the end section and puts the line's look into the border format. The derived
// constructors add the line style, because the sides it applies to differ. The end's height is
// relative to the end section, so only the width can be computed by plain subtraction here.
RDDrawingObject::RDDrawingObject(RDSection* section, const DrawingShape& shape, LinePlacement placement,
                                 bool flag)
    : RDReportObject(section),
      extendToBottomOfSection(shape.extendToBottomOfSection),
      flag_(flag),
      end_(shape.end) {
    setEndSection(shape.endSection);
    setPosition(shape.start);
    setSize({shape.end.x - shape.start.x, 0});
    RDAdornmentType& border = borderToChange();
    border.gapToContent = false;
    border.linePlacement = placement;
    border.lineWidth = shape.lineWidth;
    border.borderColor = shape.lineColour;
}

// Takes the drawing off its end section's list, which would otherwise keep a pointer to a
// destroyed object.
RDDrawingObject::~RDDrawingObject() {
    setEndSection(nullptr);
}

// Keeps both directions of the link in step. The early return avoids needless removal and adding
// when the section stays the same; null just ends the link.
void RDDrawingObject::setEndSection(RDSection* section) {
    if (section == endSection_) return;
    if (endSection_) endSection_->removeEndingDrawingObject(*this);
    endSection_ = section;
    if (endSection_) endSection_->addEndingDrawingObject(*this);
}

CString RDDrawingObject::getToolTipText() const {
    const CString own = RDReportObject::getToolTipText();
    return own.empty() ? messageText(drawingToolTip) : own;
}

// --- Common to lines and boxes

void RDDrawingObject::orderSides() {
    // Moves the left edge to the smaller x. A start at 3000 with an end at 1000 becomes a start at
    // 1000 with an end at 3000.
    const POINT start = getPosition();
    if (end_.x >= start.x) return;
    setLeft(end_.x);
    end_.x = start.x;
}

// Heights can be compared only within one section, because each section measures from its own top.
// A start at 500 and an end at 100 in a later section are already in order.
void RDDrawingObject::orderHeights() {
    if (endSection_ == getSection() && end_.y < getPosition().y) exchangeHeights();
}

void RDDrawingObject::exchangeHeights() {
    const LONG top = getPosition().y;
    setTop(end_.y);
    end_.y = top;
}

void RDDrawingObject::exchangeSections() {
    // Both sections must exist. The references are taken now because moving the drawing changes
    // what `getSection` returns. `last` is the section the drawing leaves, and `first` is the one
    // it moves to.
    RDSection& last = *getSection();
    RDSection& first = *endSection_;
    disconnectGuidelines(true);
    // Inserts the drawing before the lines and boxes of its new section, which it would otherwise cover.
    const auto covers = std::ranges::find_if(first.objects(), &RDReportObject::isDrawingObject);
    // Uses the smaller of the old index and the index of the first drawing in the new section.
    // From index 5, with the first drawing at 2, it goes to 2; from index 1 it stays at 1. Without
    // drawings there, the limit is the number of objects.
    const auto place = std::min(last.findObject(*this), static_cast<LONG>(covers - first.objects().begin()));
    first.insertObjectAt(last.removeObject(*this), static_cast<WORD>(place));
    setEndSection(&last);
    // Comes after the move, so that each height ends up with the section it was measured in.
    exchangeHeights();
}

void RDDrawingObject::clampToSections() {
    const RDSection* section = getSection();
    if (!section || !endSection_) return;
    const LONG top = getPosition().y;
    const LONG height = section->getHeight();
    // A drawing that lies wholly below its section is left alone, since shortening would reduce it
    // to nothing. In a section 1000 high, a line from 200 to 1500 is cut to end at 1000, but one
    // from 1200 to 1500 stays as it is.
    if (endSection_ == section && top >= height) return;
    if (top > height) setTop(height);
    end_.y = std::min(end_.y, endSection_->getHeight());
}

ErrorNumber RDDrawingObject::settle() {
    if (!endSection_) setEndSection(getSection());
    normalise();
    return errors::none;
}

ErrorNumber RDDrawingObject::finishReading() {
    const RDReportDefinition* report = getReportDefinition();
    // A drawing from an archive already has its end section, and so does one that has been through
    // here before.
    if (endSection_ || !report) return errors::none;
    // An index of 0, below 0 or past the last section sets nothing, and `settle` then falls back
    // to the drawing's own section.
    if (loadedEndSection_ > 0 && static_cast<std::size_t>(loadedEndSection_) < report->sections().size())
        setEndSection(report->sections()[static_cast<std::size_t>(loadedEndSection_)]);
    settle().ignore();
    // In a box `flag_` has another meaning, so the type is tested too. `settle` has put both ends
    // of a horizontal line at one height, which leaves nothing to shorten.
    const bool isHorizontalLine = isLineObject() && flag_;
    if (!isHorizontalLine) clampToSections();
    return errors::none;
}

// --- Records

void RDDrawingObject::fields(RecordFields& record) {
    // One method describes the record for saving and loading. When loading, the index starts at -1
    // and the pointer isn't set here, because later sections may not have been read yet.
    const RDReportDefinition* report = record.loading() ? nullptr : getReportDefinition();
    auto endSection =
        static_cast<std::int16_t>(report && endSection_ ? report->findSection(*endSection_) : -1);
    record.record(drawingRecord, [&](RecordFields& inner) {
        commonFields(inner);
        inner.int16(endSection);
        inner.packedPair(end_.x, end_.y);
        inner.int16(extendToBottomOfSection);
        if (!inner.loading()) return;
        loadedEndSection_ = endSection;
        end_ = {boundedLength(end_.x), boundedLength(end_.y)};
    });
    record.int16(flag_);
}

// Writes the drawing's record, its formats and a closing mark with the next tag. `loadBody` has to
// read them in the same order. The cast is needed because `fields` also loads; when saving, it
// returns before its assignments.
ErrorNumber RDDrawingObject::save(TslvStream& stream) const {
    const auto tag = static_cast<WORD>(kind().record);
    if (ErrorNumber error = saveRecord(
            stream, {.tag = tag, .width = LengthWidth::one},
            [this](RecordFields& record) { const_cast<RDDrawingObject*>(this)->fields(record); })) {
        return error;
    }
    if (ErrorNumber error = saveFormats(stream)) return error;
    return saveMark(stream, tag + 1);
}

ErrorNumber RDDrawingObject::loadBody(TslvStream& stream, RDSection& section) {
    const auto tag = static_cast<WORD>(kind().record);
    if (ErrorNumber error =
            loadRecord(stream, {.tag = tag}, [this](RecordFields& record) { fields(record); })) {
        return error;
    }
    if (ErrorNumber error = loadFormats(stream, section)) return error;
    return loadMark(stream, tag + 1);
}

ErrorNumber RDDrawingObject::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDReportObject::loadArchive(archive));
    fields.version();
    RDSection* endSection = nullptr;
    fields.reference(endSection);
    fields.pair(end_.x, end_.y);
    end_ = {boundedLength(end_.x), boundedLength(end_.y)};
    fields.int16(extendToBottomOfSection);
    fields.version();
    fields.int16(flag_);
    // Returns before `setEndSection`, so that a drawing that failed to load isn't entered in a
    // section's list.
    if (fields.error()) return fields.error();
    setEndSection(endSection);
    return errors::none;
}

ErrorNumber RDDrawingObject::writeGeometry(TslvStream& stream) const {
    const RecordKind pageRecord{.tag = kind().pageRecordTag, .version = formatPageVersion};
    return saveRecord(stream, pageRecord, [this](RecordFields& record) {
        record.fail(RDReportObject::writeGeometry(record.stream()));
        bool flag = flag_;
        // `getName` gives the object a name if it has none.
        CString name = const_cast<RDDrawingObject*>(this)->getName();
        record.int8(flag);
        record.string(name);
    });
}

// --- Lines

const ReportObjectKind& RDLineObject::kind() const {
    static constexpr ReportObjectKind line{.record = ReportObjectRecord::line,
                                           .nameKind = 3,
                                           .kindCode = 7,
                                           .pageRecordTag = 43,
                                           .namePrefix = u"Line",
                                           .kindWord = 25230,
                                           .outputName = u"UnknownObject",
                                           .hostClass = &host_id::lineObjectClass};
    return line;
}

// A line is horizontal if both ends lie in the same section at the same height. Equal heights in
// different sections make it vertical. The flag must be set before `setLineStyle`, which uses it
// to choose between the top and the left border side.
RDLineObject::RDLineObject(RDSection* section, const DrawingShape& shape)
    : RDDrawingObject(section, shape, LinePlacement::crossed,
                      shape.endSection == section && shape.start.y == shape.end.y) {
    RDLineObject::setLineStyle(shape.lineStyle);
    if (section) getName();
}

QVLineStyle RDLineObject::getLineStyle() const {
    const RDAdornmentType& border = getBorderFormat();
    return isHorizontal() ? border.topLineStyle : border.leftLineStyle;
}

void RDLineObject::setLineStyle(QVLineStyle style) {
    RDAdornmentType& border = borderToChange();
    (isHorizontal() ? border.topLineStyle : border.leftLineStyle) = style;
}

void RDLineObject::normalise() {
    if (isHorizontal()) {
        setEndSection(getSection());
        setEndPoint({endPoint().x, getPosition().y});
        orderSides();
    } else {
        // Makes the line exactly vertical before ordering it. From (500, 900) to (520, 100) in one
        // section, the end first becomes (500, 100), and then the heights are exchanged to give
        // (500, 100) to (500, 900).
        setEndPoint({getPosition().x, endPoint().y});
        orderHeights();
    }
}

// --- Boxes

const ReportObjectKind& RDBoxObject::kind() const {
    static constexpr ReportObjectKind box{.record = ReportObjectRecord::box,
                                          .nameKind = 4,
                                          .kindCode = 6,
                                          .pageRecordTag = 44,
                                          .namePrefix = u"Box",
                                          .kindWord = 25231,
                                          .outputName = u"UnknownObject",
                                          .hostClass = &host_id::boxObjectClass};
    return box;
}

// A new box starts out closed at page breaks. Unlike a line, it uses all four border sides, so the
// style is set on each of them.
RDBoxObject::RDBoxObject(RDSection* section, const DrawingShape& shape, bool dropShadow, COLORREF fillColour)
    : RDDrawingObject(section, shape, LinePlacement::inside, true) {
    RDAdornmentType& border = borderToChange();
    border.setAllLineStyles(shape.lineStyle);
    border.dropShadow = dropShadow;
    border.fillStyle = FillStyle::solid;
    border.backColor = fillColour;
    if (section) getName();
}

void RDBoxObject::normalise() {
    orderSides();
    orderHeights();
}

}  // namespace varnock
