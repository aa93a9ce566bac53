// Formula fields in report files.
#include "fields/definitions/field_records.h"
#include "fields/definitions/formula_field.h"
#include "foundation/archives/archive_fields.h"

namespace varnock {

namespace {

constexpr RecordKind formulaRecord{.tag = 119, .width = LengthWidth::four};

// Accepts kinds up to alertMessage, the highest one known here. Both fields() and loadArchive()
// apply this bound, so a kind added after it is refused until the bound moves.
constexpr bool isFormulaKind(FormulaKind kind) {
    return kind <= FormulaKind::alertMessage;
}

}  // namespace

// The same calls serve loading and saving, so their order and widths are the layout of the record.
// Moving one makes existing files unreadable.
void RDFormulaFieldDefinitionBase::fields(RecordFields& record) {
    rootRecord(record, *this);
    PendingFieldReferences references;
    // Only saving fills the list from the used fields. Loading starts with an empty list, which
    // the record then fills.
    if (!record.loading()) {
        for (const FieldReference& used : usedFields_) references.add(StoredFieldReference(used.get()));
    }
    references.fields(record);
    record.string(text_);
    record.packed15(formulaKind_);
    record.check(isFormulaKind(formulaKind_));
    record.packed15(attributeCode_);
    record.int16(facts_.usesRecordData);
    record.int16(facts_.usesSummaries);
    record.int16(facts_.needsPrintTime);
    record.int16(facts_.usesCurrentDateTime);
    record.int16(facts_.usesStringComparison);
    record.int16(facts_.usesNonLocalVariables);
    record.int16(facts_.usesRunningTotals);
    // Set before the optional end of the record, so that a record that stops after the facts still
    // leaves a defined syntax.
    if (record.loading()) syntax_ = QVFormulaSyntax::varnock;
    record.whileBytesRemain();
    record.packed15(syntax_);
    syntax_ = knownSyntax(syntax_);
    handOverReferences(record, *this, std::move(references));
}

void RDFormulaFieldDefinitionBase::baseFields(RecordFields& record) {
    // Puts the shared part into a nested record of its own. The call inside is qualified because a
    // plain fields() is virtual and would lead back through the derived class to this method
    // without end.
    record.record({.tag = 118, .width = LengthWidth::four},
                  [this](RecordFields& inner) { RDFormulaFieldDefinitionBase::fields(inner); });
}

ErrorNumber RDFormulaFieldDefinitionBase::resolveFieldReferences(const PendingFieldReferences& references) {
    std::vector<RDFieldDefinition*> used;
    for (const StoredFieldReference& reference : references) {
        RDFieldDefinition* field = nullptr;
        // An error leaves before setUsedFields(), so the previous list stays whole. A reference
        // that yields null without an error is just left out.
        if (ErrorNumber error = reference.resolve(*owner(), field)) return error;
        if (field) used.push_back(field);
    }
    setUsedFields(used);
    return errors::none;
}

ErrorNumber RDFormulaFieldDefinitionBase::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDFieldDefinition::loadArchive(archive));
    fields.version();
    fields.string(text_);
    LONG kind = 0;
    fields.int16(kind);
    fields.int16(attributeCode_);
    // Archives hold fewer facts than records: usesStringComparison and usesRunningTotals aren't
    // read here and keep their values.
    fields.int16(facts_.usesRecordData);
    fields.int16(facts_.usesSummaries);
    fields.int16(facts_.needsPrintTime);
    fields.int16(facts_.usesCurrentDateTime);
    fields.int16(facts_.usesNonLocalVariables);
    CZTypedPtrArray<RDFieldDefinition> used;
    fields.references(used);
    // Checked before the kind and the used fields are taken over. The text and the facts have
    // already been read into the members by then.
    if (fields.error()) return fields.error();
    formulaKind_ = static_cast<FormulaKind>(kind);
    if (!isFormulaKind(formulaKind_)) return errors::invalidRecord;
    syntax_ = QVFormulaSyntax::varnock;
    setUsedFields({used.begin(), used.end()});
    return errors::none;
}

void RDFormulaFieldDefinition::fields(RecordFields& record) {
    baseFields(record);
    record.whileBytesRemain();
    record.int16(facts_.usesAlerts);
    record.int16(facts_.usesSharedVariables);
}

RecordKind RDFormulaFieldDefinition::recordKind() const {
    return formulaRecord;
}

ErrorNumber RDFormulaFieldDefinition::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDFormulaFieldDefinitionBase::loadArchive(archive));
    fields.version();
    return fields.error();
}

ErrorNumber RDFormulaFieldDefinition::writeDescription(TslvStream& stream) const {
    return saveDescription(stream, 603, *this, [this](RecordFields& record) {
        FormulaKind kind = formulaKind_;
        LONG attributeCode = attributeCode_;
        // Each answer has its own bit: a formula that is in use and evaluated while printing gives
        // 1 | 4 = 5.
        auto flags =
            static_cast<BYTE>((useCount() > 0 ? 1 : 0) | (isEvaluatedWhileReading() ? 2 : 0) |
                              (isEvaluatedWhilePrinting() ? 4 : 0) | (isEvaluatedBeforeReading() ? 8 : 0));
        record.packed15(kind);
        record.packed15(attributeCode);
        record.int8(flags);
    });
}

}  // namespace varnock
