/*
 * Implements what the kinds of fields have in common: names, value type and length, claims, and
 * the stored forms of these. `FieldReference` objects drive the claims; the first use and the end
 * of the last one are announced to the report, and a class may choose to have its fields deleted
 * once nothing claims them. Names are computed from the stored name on request and cached only
 * while the owner allows it. Both loading paths pass the length through `soundLength` before they
 * finish.
 */
#include "fields/definitions/field_definition.h"

#include "fields/definitions/field_records.h"
#include "fields/definitions/field_use_change.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/document/document.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDFieldDefinition, CZObjectWithProxy)

namespace {

// Limits a length that was read from a file, because it decides the size of buffers.
DWORD soundLength(ValueType type, DWORD length) {
    // A type with a fixed size ignores the length from the file.
    if (const DWORD fixed = storedLength(type)) return fixed;
    return type == ValueType::string ? std::min(length, maxStringLength) : length;
}

}  // namespace

RDFieldDefinition::RDFieldDefinition(RDFieldManagerBase* owner) : owner_(owner) {}

// While this destructor runs, `endsWithLastClaim` resolves to the version of this class, which
// returns false, so a dependant that releases its claim when notified can't delete the field a
// second time.
RDFieldDefinition::~RDFieldDefinition() {
    // Clears the counts, so that references released below don't notify the document of an object that is
    // being destroyed.
    useCount_ = 0;
    holdCount_ = 0;
    notifyDependants(hint::deleted);
    // Empties the remaining references without giving back their claims. A reference that kept its
    // pointer would later unlink itself from a field that no longer exists.
    for (FieldReference* reference = references_; reference;) {
        reference->field_ = nullptr;
        reference->previous_ = nullptr;
        reference = std::exchange(reference->next_, nullptr);
    }
}

OwnerDocument* RDFieldDefinition::getDocument() const {
    ReportInterface* report = owner_ ? owner_->getReport() : nullptr;
    return report ? report->getDocument() : nullptr;
}

EvaluationTime RDFieldDefinition::getEvaluationTime() const {
    // The earliest time wins if a class reports several.
    if (isEvaluatedBeforeReading()) return EvaluationTime::beforeReading;
    if (isEvaluatedWhileReading()) return EvaluationTime::whileReading;
    return isEvaluatedWhilePrinting() ? EvaluationTime::whilePrinting : EvaluationTime::unknown;
}

bool RDFieldDefinition::canBeGroupField() const {
    // A database field that is known before reading can't be a group field, because it then
    // returns false for `isEvaluatedWhileReading`.
    return isEvaluatedWhileReading() && !isMemoType(valueType_) && !isBlobOrGraphicType(valueType_);
}

ReportInterface* RDFieldDefinition::listenerToUses() const {
    return owner_ && owner_->isLive() && announcesUseChanges() ? owner_->getReport() : nullptr;
}

void RDFieldDefinition::addUse() {
    // Counts before notifying, so that a listener already sees a count of 1. Further uses, such as
    // from 1 to 2, are silent.
    if (++useCount_ > 1) return;
    if (ReportInterface* report = listenerToUses()) {
        FieldUseStartedChange change(*this);
        report->announceChange(hint::fieldUseStarted, &change);
    }
}

void RDFieldDefinition::releaseUse() {
    // The test for zero keeps the unsigned count from wrapping around when a claim is released
    // after the destructor has cleared the counts.
    if (useCount_ > 0 && --useCount_ == 0) {
        // Doesn't notify a closing report, because closing must work even if there is no memory left for a
        // notification.
        if (ReportInterface* report = listenerToUses()) {
            // Holds the field while the document is notified, because a listener that holds and releases it
            // would otherwise delete it.
            ++holdCount_;
            // Ignores exceptions, because destructors call this function, even after memory has run out.
            guarded([&] {
                FieldUseEndedChange change(*this);
                report->announceChange(hint::fieldUseEnded, &change);
            }).ignore();
            // Lowers the count directly, because `unhold` could delete the field here, before the
            // final check below.
            --holdCount_;
        }
    }
    // Must stay the last step, because the object may no longer exist afterwards.
    endIfUnclaimed();
}

void RDFieldDefinition::hold() {
    ++holdCount_;
}

void RDFieldDefinition::unhold() {
    if (holdCount_ > 0) --holdCount_;
    endIfUnclaimed();
}

void RDFieldDefinition::endIfUnclaimed() {
    // A field without an owner is never deleted here, even when unclaimed.
    if (endsWithLastClaim() && !isClaimed() && owner_) owner_->deleteField(*this);
}

void RDFieldDefinition::setName(const CString& name) {
    const bool isNew = name != name_;
    name_ = name;
    // Clears the cache before the notification, so that dependants that ask for the name get the
    // new one.
    cachedName_.clear();
    if (isNew && namePrefixOf(getKind())) notifyDependants(hint::fieldNameOrTypeChanged);
}

CString RDFieldDefinition::computeName() const {
    const char16_t prefix = namePrefixOf(getKind());
    return prefix ? CString(1, prefix) + name_ : name_;
}

CString RDFieldDefinition::getName() const {
    // An empty name counts as not cached and is computed again on each call. Whatever changes the
    // result of `computeName` must clear the cache, or the old name stays visible.
    if (!cachedName_.empty()) return cachedName_;
    CString name = computeName();
    if (owner_ && owner_->allowsNameCaching()) cachedName_ = name;
    return name;
}

CString RDFieldDefinition::getFormulaForm() const {
    const CString name = getName();
    return name.empty() ? name : u"{" + name + u"}";
}

// Leaves out prefixes such as "@", which have a meaning only in formulas.
CString RDFieldDefinition::getHeadingName(bool) const {
    return namePrefixOf(getKind()) ? name_ : getBraceName();
}

CString RDFieldDefinition::getShortName() const {
    const CString braceName = getBraceName();
    // A stored short name that merely repeats the brace name is passed over: for a field stored as
    // "Region" with the prefix "?", a short name of "?Region" still yields "Region".
    if (!shortName_.empty() && shortName_ != braceName) return shortName_;
    return namePrefixOf(getKind()) ? name_ : braceName;
}

void RDFieldDefinition::setShortName(const CString& name) {
    CString usual = getDatabaseDisplayName(false);
    if (usual.empty()) usual = name_;
    // Stores nothing for the usual name, so that the short name keeps following the field when it
    // is renamed.
    shortName_ = name == usual ? CString() : name;
}

CString RDFieldDefinition::getDatabaseDisplayName(bool) const {
    return {};
}

bool RDFieldDefinition::dependsOnAnyOf(const std::vector<RDFieldDefinition*>& fields) const {
    // The search begins with this field itself. Fields match by `isEqual`, not by address, and
    // null entries are skipped.
    return anyFieldBehind(*this, [&](const RDFieldDefinition& used) {
        return std::ranges::any_of(
            fields, [&](const RDFieldDefinition* field) { return field && used.isEqual(*field); });
    });
}

void RDFieldDefinition::collectFields(FieldCollector& collector) {
    collector.add(*this);
}

// Reads and writes with the same calls, so their order is the layout of the record and must not
// change.
void RDFieldDefinition::fields(RecordFields& record) {
    record.string(name_);
    record.packed15(valueType_);
    // Stores the length twice: here as in older files, which allow at most 255 and count the characters of
    // strings, and in full at the end of the record.
    const DWORD unit = valueType_ == ValueType::string ? sizeof(char16_t) : 1;
    // A string of 600 bytes has 300 characters and is stored here as 255, which loads as 510 bytes
    // until the full length replaces it.
    auto shortLength = static_cast<WORD>(std::min<DWORD>(valueLength_ / unit, 255));
    record.int16(shortLength);
    record.string(shortName_);
    if (record.loading()) {
        valueLength_ = shortLength * unit;
        if (shortName_ == name_) shortName_.clear();
        cachedName_.clear();
    }
    record.whileBytesRemain();
    record.int32(valueLength_);
    // Runs after both lengths, so whichever one was kept is limited.
    if (record.loading()) valueLength_ = soundLength(valueType_, valueLength_);
}

RecordKind RDFieldDefinition::recordKind() const {
    return rootRecordKind;
}

ErrorNumber RDFieldDefinition::save(TslvStream& stream) const {
    return saveRecord(stream, recordKind(), *this);
}

ErrorNumber RDFieldDefinition::load(TslvStream& stream) {
    return loadRecord(stream, recordKind(), *this);
}

ErrorNumber RDFieldDefinition::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, CZObject::loadArchive(archive));
    fields.version();
    fields.string(name_);
    LONG type = 0;
    fields.int16(type);
    WORD length = 0;
    fields.int16(length);
    fields.reference(owner_);
    fields.string(shortName_);
    // Converts type and length only after this check, so a failed read leaves both as they were,
    // although names and owner may have changed by then.
    if (fields.error()) return fields.error();
    valueType_ = static_cast<ValueType>(type);
    // The archive counts characters of strings, so 100 becomes 200 bytes before the limit applies.
    valueLength_ = soundLength(valueType_, valueType_ == ValueType::string ? length * 2u : length);
    if (shortName_ == name_) shortName_.clear();
    return errors::none;
}

ErrorNumber RDFieldDefinition::resolveFieldReferences(const PendingFieldReferences&) {
    return errors::none;
}

ErrorNumber RDFieldDefinition::writeDescription(TslvStream& stream) const {
    return saveFields(stream, [this](RecordFields& record) {
        // Writes copies, because the record's functions take variables that they could also load
        // into, and this function is const. The names are the computed ones, not the stored ones.
        CString name = getName();
        CString braceName = getBraceName();
        CString shortName = getShortName();
        ValueType type = valueType_;
        DWORD length = valueLength_;
        record.string(name);
        record.string(braceName);
        record.packed15(type);
        record.packed15(length);
        record.string(shortName);
    });
}

}  // namespace varnock
