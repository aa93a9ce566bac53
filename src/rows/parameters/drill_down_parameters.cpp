#include "rows/parameters/drill_down_parameters.h"

#include "fields/definitions/field_definition.h"
#include "fields/manager/stored_references.h"
#include "foundation/records/record_fields.h"
#include "rows/values/archived_fields.h"

namespace varnock {

VARNOCK_CLASS_RECORD(DSDrillDownParameters, CZAssociationItem)

namespace {

constexpr RecordKind drillDownRecord{.tag = 50, .version = 0x0702};
constexpr WORD archiveWithPath = 0x0650;
constexpr ErrorNumber drillDownUnreadable{29755};

ValueType typeOfCondition(const RDFieldDefinition* field) {
    return field ? field->valueType() : ValueType::none;
}

}  // namespace

void DSDrillDownParameters::Condition::set(RDFieldDefinition* field, const void* value) {
    value_ = field ? ValueCopy(field->valueType(), value) : ValueCopy();
    field_.set(field);
}

DSDrillDownParameters::DSDrillDownParameters(const DSDrillDownParameters& other) : CZAssociationItem(other) {
    *this = other;
}

DSDrillDownParameters& DSDrillDownParameters::operator=(const DSDrillDownParameters& other) {
    level = other.level;
    firstNumber = other.firstNumber;
    secondNumber = other.secondNumber;
    option = other.option;
    firstCondition.set(other.firstCondition.field(), other.firstCondition.value());
    secondCondition.set(other.secondCondition.field(), other.secondCondition.value());
    groupPath = other.groupPath;
    return *this;
}

bool DSDrillDownParameters::isEqual(const CZObject& other) const {
    const auto* parameters = objectCast<DSDrillDownParameters>(&other);
    return parameters && parameters->groupPath == groupPath;
}

bool DSDrillDownParameters::matchesKey(WordParam key) const {
    const auto* other = reinterpret_cast<const DSDrillDownParameters*>(key);
    return other && level == other->level && firstNumber == other->firstNumber &&
           secondNumber == other->secondNumber && option == other->option && groupPath == other->groupPath;
}

void DSDrillDownParameters::update(CZObject* sender, DWORD hint1, WordParam) {
    if (hint1 != hint::deleted && hint1 != hint::valueTypeChanged) return;
    for (Condition* condition : {&firstCondition, &secondCondition}) {
        if (sender != condition->field()) continue;
        condition->value_ = {};
        if (hint1 == hint::deleted) condition->field_.set(nullptr);
        firstNumber = 0;
        secondNumber = -1;
    }
}

void DSDrillDownParameters::fields(RecordFields& record, const RDFieldManagerBase* manager) {
    record.int16(level);
    record.int32(secondNumber);
    record.int32(firstNumber);
    record.int16(option);
    for (Condition* condition : {&firstCondition, &secondCondition}) {
        StoredFieldReference reference(condition->field());
        reference.fields(record);
        if (record.loading()) {
            RDFieldDefinition* field = nullptr;
            if (!record.error()) record.fail(reference.resolve(*manager, field));
            condition->set(field, nullptr);
        }
        condition->value_.fields(record, typeOfCondition(condition->field()),
                                 record.version() >= drillDownRecord.version);
    }
    groupPath.fields(record);
}

ErrorNumber DSDrillDownParameters::save(TslvStream& stream) const {
    return saveRecord(stream, drillDownRecord, [this](RecordFields& record) {
        const_cast<DSDrillDownParameters*>(this)->fields(record, nullptr);
    });
}

ErrorNumber DSDrillDownParameters::load(TslvStream& stream, const RDFieldManagerBase& manager) {
    return loadRecord(stream, drillDownRecord, [&](RecordFields& record) { fields(record, &manager); });
}

ErrorNumber DSDrillDownParameters::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive);
    const WORD version = fields.version(archiveWithPath);
    if (fields.error() == errors::wrongVersion) return fields.error();
    fields.int16(level);
    fields.int32(secondNumber);
    fields.int32(firstNumber);
    fields.int16(option);
    for (Condition* condition : {&firstCondition, &secondCondition})
        condition->set(readArchivedField(fields), nullptr);
    for (Condition* condition : {&firstCondition, &secondCondition}) {
        fields.custom([&](CArchive& from) {
            return condition->value_.loadArchive(from, typeOfCondition(condition->field()));
        });
    }
    if (version >= archiveWithPath) groupPath.fields(fields);
    return fields.error() ? setError(drillDownUnreadable, fields.error()) : errors::none;
}

ErrorNumber DSDrillDownParameters::readFromArchive(CArchive& archive,
                                                   std::unique_ptr<DSDrillDownParameters>& parameters) {
    return readArchivedObject(archive, parameters);
}

}  // namespace varnock
