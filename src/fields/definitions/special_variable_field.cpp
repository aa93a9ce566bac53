#include "fields/definitions/special_variable_field.h"

#include <algorithm>

#include "fields/definitions/field_records.h"
#include "fields/manager/field_manager_base.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/text/message_texts.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDSpecialVarFieldDefinition, RDFieldDefinition)

namespace {

constexpr RecordKind specialVariableRecord{.tag = 120};
constexpr LONG firstNameMessage = 21472;

struct Variable {
    TextView word;
    ValueType valueType;
    EvaluationTime time;
};

constexpr auto before = EvaluationTime::beforeReading;
constexpr auto printing = EvaluationTime::whilePrinting;

constexpr Variable variables[]{
    {u"PrintDate", ValueType::date, before},         {u"PrintTime", ValueType::time, before},
    {u"ModificationDate", ValueType::date, before},  {u"ModificationTime", ValueType::time, before},
    {u"DataDate", ValueType::date, before},          {u"DataTime", ValueType::time, before},
    {u"RecordNumber", ValueType::int32u, printing},  {u"PageNumber", ValueType::int32u, printing},
    {u"GroupNumber", ValueType::int32u, printing},   {u"TotalPageCount", ValueType::int32u, printing},
    {u"ReportTitle", ValueType::string, before},     {u"ReportComments", ValueType::string, before},
    {u"RecordSelection", ValueType::string, before}, {u"GroupSelection", ValueType::string, before},
    {u"Filename", ValueType::string, before},        {u"FileAuthor", ValueType::string, before},
    {u"FileCreationDate", ValueType::date, before},  {u"PageNofM", ValueType::string, printing}};
static_assert(std::size(variables) == static_cast<std::size_t>(QVSpecialVarType::count));

// Returns null for an invalid type from a damaged file.
const Variable* find(QVSpecialVarType type) {
    const auto index = static_cast<std::size_t>(type);
    return index < std::size(variables) ? &variables[index] : nullptr;
}

bool isEvaluated(QVSpecialVarType type, EvaluationTime time) {
    const Variable* variable = find(type);
    return variable && variable->time == time;
}

}  // namespace

std::optional<QVSpecialVarType> findSpecialVariable(TextView word) {
    const auto found = std::ranges::find(variables, word, &Variable::word);
    if (found == std::end(variables)) return std::nullopt;
    return QVSpecialVarType{static_cast<LONG>(found - variables)};
}

RDSpecialVarFieldDefinition::RDSpecialVarFieldDefinition(RDFieldManagerBase* owner, QVSpecialVarType type)
    : RDFieldDefinition(owner), type_(type) {
    const Variable* variable = find(type);
    if (!variable || variable->valueType == ValueType::string) return;
    storeValueType(variable->valueType);
    storeValueLength(storedLength(variable->valueType));
}

bool RDSpecialVarFieldDefinition::isEvaluatedBeforeReading() const {
    return isEvaluated(type_, before);
}

bool RDSpecialVarFieldDefinition::isEvaluatedWhilePrinting() const {
    return isEvaluated(type_, printing);
}

bool RDSpecialVarFieldDefinition::isEqual(const CZObject& other) const {
    const auto* variable = objectCast<RDSpecialVarFieldDefinition>(&other);
    return variable && variable->type_ == type_;
}

void RDSpecialVarFieldDefinition::claim(FieldReference& reference, QVSpecialVarType needed) {
    if (!owner()) return;
    RDFieldDefinition* field = nullptr;
    if (ErrorNumber error = owner()->getOrCreateSpecialVarField(needed, field)) {
        if (ReportInterface* report = owner()->getReport()) report->setDocumentError(error);
        return;
    }
    reference.set(field);
}

void RDSpecialVarFieldDefinition::addUse() {
    RDFieldDefinition::addUse();
    if (useCount() != 1 || !needsPageFields()) return;
    claim(usedPageNumber_, QVSpecialVarType::pageNumber);
    claim(usedPageCount_, QVSpecialVarType::totalPageCount);
}

void RDSpecialVarFieldDefinition::releaseUse() {
    RDFieldDefinition::releaseUse();
    if (useCount() > 0) return;
    usedPageNumber_.set(nullptr);
    usedPageCount_.set(nullptr);
}

void RDSpecialVarFieldDefinition::hold() {
    RDFieldDefinition::hold();
    if (holdCount() != 1 || !needsPageFields()) return;
    claim(heldPageNumber_, QVSpecialVarType::pageNumber);
    claim(heldPageCount_, QVSpecialVarType::totalPageCount);
}

void RDSpecialVarFieldDefinition::unhold() {
    RDFieldDefinition::unhold();
    if (holdCount() > 0) return;
    heldPageNumber_.set(nullptr);
    heldPageCount_.set(nullptr);
}

CString RDSpecialVarFieldDefinition::computeName() const {
    CString name;
    if (find(type_)) loadMessageText(firstNameMessage + static_cast<LONG>(type_), name);
    return name;
}

CString RDSpecialVarFieldDefinition::getFormulaForm() const {
    const Variable* variable = find(type_);
    return variable ? CString(variable->word) : CString();
}

void RDSpecialVarFieldDefinition::fields(RecordFields& record) {
    rootRecord(record, *this);
    record.packed15(type_);
}

RecordKind RDSpecialVarFieldDefinition::recordKind() const {
    return specialVariableRecord;
}

ErrorNumber RDSpecialVarFieldDefinition::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDFieldDefinition::loadArchive(archive));
    fields.version();
    fields.int16(type_);
    return fields.error();
}

ErrorNumber RDSpecialVarFieldDefinition::writeDescription(TslvStream& stream) const {
    return saveDescription(stream, 605, *this, [this](RecordFields& record) {
        QVSpecialVarType type = type_;
        bool inUse = useCount() > 0;
        record.packed15(type);
        record.int8(inUse);
    });
}

}  // namespace varnock
