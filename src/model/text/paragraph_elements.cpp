/*
 * Implements how runs of text and fields merge, copy themselves and keep their looks. A field
 * element holds its stored looks and, after `shadowLooks`, a second set that the accessors prefer
 * until `resumeLooks` drops it. When the field is replaced or its value type changes, the stored
 * format is adapted to the new type and its conditions are compiled again for the field.
 */
#include "model/text/paragraph_elements.h"

#include "fields/definitions/field_collector.h"
#include "fields/formats/default_formats.h"
#include "model/objects/section_summary.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDParagraphElement, CZObject)
VARNOCK_STORED_CLASS_RECORD(RDTextElement, RDParagraphElement)
VARNOCK_STORED_CLASS_RECORD(RDFieldElement, RDParagraphElement)
VARNOCK_STORED_CLASS_RECORD(RDTabStop, CZObject)

void RDParagraphElement::collectFields(FieldCollector& collector) const {
    fontColour_.collectFields(collector);
}

bool RDTextElement::merge(const RDParagraphElement& next) {
    if (!next.isText()) return false;
    const CString& added = next.getText();
    if (added.empty()) return true;
    // An empty text has no characters to show in its own look, so it takes over the look of the
    // added text, whatever the two fonts are.
    if (text_.empty()) {
        fontColour() = next.fontColour();
        characterSpacing = next.characterSpacing;
        text_ = added;
        return true;
    }
    const bool looksAlike =
        font() == next.font() && colour() == next.colour() && characterSpacing == next.characterSpacing;
    if (looksAlike) text_ += added;
    return looksAlike;
}

RDFieldElement::RDFieldElement(RDFieldDefinition* field, const RDFontColour& fontColour,
                               const RDFieldFormat& format, LONG characterSpacing)
    : RDParagraphElement(fontColour, characterSpacing), format_(format) {
    field_.set(field);
}

RDFieldElement::RDFieldElement(RDFieldDefinition* field, LogicalFont* font, COLORREF colour)
    : RDParagraphElement(RDFontColour(font, colour), 0) {
    field_.set(field);
    if (field) getDefaultFieldFormats().applyDefaults(format_, field->valueType());
}

// Copies what the accessors return, so looks set for the current record become the stored looks of
// the copy, which starts without a shadow.
RDFieldElement::RDFieldElement(const RDFieldElement& other)
    : RDParagraphElement(other), format_(other.fieldFormat()) {
    field_.set(other.field_.get());
}

void RDFieldElement::setFieldDefinition(RDFieldDefinition* field) {
    // Drops the shadow first, so that `fontColour()` below gives the stored formulas.
    resumeLooks();
    // Adapts the format before `set`, while `field_` can still tell the old type.
    if (field && field_ && field->valueType() != field_->valueType())
        getDefaultFieldFormats().adaptToType(format_, field_->valueType(), field->valueType());
    field_.set(field);
    // Ignores errors: formulas that don't fit the new field have no effect, and the check of the report finds
    // them.
    fontColour().compileConditions(field).ignore();
    format_.compileConditions(field).ignore();
}

void RDFieldElement::shadowLooks() {
    // A second call keeps the shadow, with the changes already made to it.
    if (formatOfRecord_) return;
    ofRecord_ = makeCounted<RDFontColour>(fontColour());
    formatOfRecord_ = makeCounted<RDFieldFormat>(format_);
}

void RDFieldElement::resumeLooks() noexcept {
    ofRecord_.reset();
    formatOfRecord_.reset();
}

void RDFieldElement::settle() {
    if (field_) getDefaultFieldFormats().settle(format_, field_->valueType());
}

const CString& RDFieldElement::getText() const {
    static const CString place = u"[]";
    return place;
}

bool RDFieldElement::merge(const RDParagraphElement& next) {
    // Reports an empty text as merged without storing it, so `addElement` puts no empty run after
    // a field.
    return next.isText() && next.getText().empty();
}

ErrorNumber RDFieldElement::setSection(const RDSection& section) {
    RDFieldDefinition* found = nullptr;
    if (ErrorNumber error = findSummaryForSection(field_.get(), section, found)) return error;
    if (found != field_.get()) setFieldDefinition(found);
    return errors::none;
}

void RDFieldElement::collectFields(FieldCollector& collector) const {
    RDParagraphElement::collectFields(collector);
    format_.collectFields(collector);
    if (field_) field_->collectFields(collector);
}

void RDFieldElement::update(CZObject* sender, DWORD hint1, WordParam hint2) {
    if (hint1 == hint::valueTypeChanged && field_ && sender == field_.get()) {
        // `hint2` brings the old type, because the field itself already has the new one.
        getDefaultFieldFormats().adaptToType(format_, static_cast<ValueType>(hint2), field_->valueType());
        settle();
        format_.compileConditions(field_.get()).ignore();
    }
    notifyDependants(hint1, hint2);
}

}  // namespace varnock
