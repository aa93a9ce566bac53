#include "model/groups/sort_field.h"

#include "fields/definitions/formula_field.h"
#include "fields/manager/field_manager.h"
#include "fields/manager/stored_references.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/records/record_fields.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDSortField, CZObjectWithProxy)

namespace {

constexpr RecordKind sortFieldRecord{.tag = 41, .version = 0x0701, .width = LengthWidth::one, .stopTag = 2};

// Returns a formula for the beginning of a memo; null for other fields. Makes it a `groupOrder` formula,
// because these are deleted after their last use.
RDFieldDefinition* beginningOfMemo(RDFieldDefinition* field) {
    auto* manager =
        field && isMemoType(field->valueType()) ? objectCast<RDFieldManager>(field->owner()) : nullptr;
    // No formula can name a field that has a brace in its name.
    const CString name = manager ? field->getFormulaForm() : CString();
    if (name.empty() || name.find(u'}') + 1 != name.length()) return nullptr;
    const CString text = u"Left (" + name + u", 255)";
    for (RDFieldDefinition* known : manager->getFields(FieldKind::formula)) {
        const auto& formula = static_cast<const RDFormulaFieldDefinition&>(*known);
        if (formula.formulaKind() == FormulaKind::groupOrder && formula.text() == text) return known;
    }
    RDFormulaFieldDefinition* made = nullptr;
    if (manager->createFormulaField(u"Record Order", made, FormulaKind::groupOrder)) return nullptr;
    made->setFormulaText(text, QVFormulaSyntax::varnock);
    return made;
}

}  // namespace

void RDSortField::setField(RDFieldDefinition* field) {
    used_.set(field);
    held_.set(nullptr);
    beginning_.set(beginningOfMemo(field));
}

void RDSortField::setHeldField(RDFieldDefinition* field) {
    held_.set(field);
    used_.set(nullptr);
    beginning_.set(nullptr);
}

bool RDSortField::isEqual(const CZObject& other) const {
    const auto* sortField = objectCast<RDSortField>(&other);
    return sortField && sortField->getField() == getField() && sortField->sortDirection_ == sortDirection_;
}

OwnerDocument* RDSortField::getDocument() const {
    return getField() ? getField()->getDocument() : nullptr;
}

void RDSortField::update(CZObject* sender, DWORD hint1, WordParam) {
    if (hint1 == hint::valueTypeChanged && sender == used_.get())
        beginning_.set(beginningOfMemo(used_.get()));
    if (hint1 != hint::deleted || sender != getField()) return;
    setField(nullptr);
    notifyDependants(hint::deleted);
}

ErrorNumber RDSortField::create(TslvStream& stream, const RDFieldManagerBase& manager,
                                std::unique_ptr<RDSortField>& sortField) {
    sortField.reset();
    auto read = std::make_unique<RDSortField>();
    if (ErrorNumber error = read->load(stream, manager)) return error;
    sortField = std::move(read);
    return errors::none;
}

void RDSortField::fields(RecordFields& record, const RDFieldManagerBase* manager) {
    StoredFieldReference reference(getField());
    reference.fields(record);
    record.packed15(sortDirection_);
    if (!record.loading() || record.error()) return;
    record.check(sortDirection_ <= QVSortDirection::specifiedOrder);
    RDFieldDefinition* field = nullptr;
    record.fail(reference.resolve(*manager, field));
    setField(field);
}

ErrorNumber RDSortField::save(TslvStream& stream) const {
    return saveRecord(stream, sortFieldRecord, [this](RecordFields& record) {
        const_cast<RDSortField*>(this)->fields(record, nullptr);
    });
}

ErrorNumber RDSortField::load(TslvStream& stream, const RDFieldManagerBase& manager) {
    return loadRecord(stream, sortFieldRecord, [&](RecordFields& record) { fields(record, &manager); });
}

ErrorNumber RDSortField::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, CZObjectWithProxy::loadArchive(archive));
    fields.version();  // version of the base class
    fields.version();
    RDFieldDefinition* field = nullptr;
    fields.reference(field);
    fields.int16(sortDirection_);
    if (!fields.error()) setField(field);
    return fields.error();
}

}  // namespace varnock
