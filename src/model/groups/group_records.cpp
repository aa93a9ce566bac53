#include "fields/definitions/formula_field.h"
#include "fields/manager/field_manager.h"
#include "fields/manager/stored_references.h"
#include "formula/environment/condition_names.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/records/record_fields.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

constexpr RecordKind optionsRecord{.tag = 229};
constexpr WORD endOfOptions = 230;
// Stored where older programs stored the index of the summary that sorts the groups. Now, `sortPairs_`
// contains it.
constexpr std::int16_t noSortValue = -1;
constexpr WORD sideArchiveWithWord = 1292;
constexpr WORD sideArchiveWithSettings = 1282;

}  // namespace

void RDGroupOptions::setStoredField(FieldReference& slot, RDFieldDefinition* field) {
    const bool isFormula = &slot == &orderFormula_ || &slot == &groupNameFormula_;
    const bool fits = isFormula                   ? objectCast<RDFormulaFieldDefinition>(field) != nullptr
                      : &slot == &groupNameField_ ? objectCast<RDGroupNameFieldDefinition>(field) != nullptr
                                                  : true;
    replaceFieldReference(slot, fits ? field : nullptr);
}

void RDGroupOptions::dropUnsoundOrder() {
    if (sortDirection_ < QVSortDirection::ascending || sortDirection_ > QVSortDirection::specifiedOrder) {
        sortDirection_ = QVSortDirection::ascending;
    }
    const ValueType type = conditionField_ ? conditionField_->valueType() : ValueType::none;
    if (getGroupConditionWord(type, condition_).empty() ||
        (needsRecordOrder() && sortDirection_ != QVSortDirection::recordOrder)) {
        condition_ = 0;
    }
}

ErrorNumber RDGroupOptions::saveRecord(TslvStream& stream) const {
    return saveFields(stream, [this](RecordFields& record) {
        bool hasGroups = specifiedGroups_ != nullptr;
        record.record(optionsRecord, [&](RecordFields& inner) {
            const_cast<RDGroupOptions*>(this)->fields(inner, nullptr, nullptr, hasGroups);
        });
        if (hasGroups) record.object(*specifiedGroups_);
        record.mark(endOfOptions);
    });
}

ErrorNumber RDGroupOptions::load(TslvStream& stream, ReportInterface& report, RDGroupAreaPair* owner) {
    report_ = &report;
    return loadFields(stream, [&](RecordFields& record) {
        bool hasGroups = false;
        record.record(optionsRecord, [&](RecordFields& inner) {
            fields(inner, report.getFieldManager(), owner, hasGroups);
        });
        if (hasGroups) {
            auto groups = std::make_unique<RDValueRangeList>();
            record.object(*groups);
            if (!groups->ranges.empty()) specifiedGroups_ = std::move(groups);
        }
        record.mark(endOfOptions);
    });
}

void RDGroupOptions::fields(RecordFields& record, const RDFieldManagerBase* manager, RDGroupAreaPair* owner,
                            bool& hasGroups) {
    const auto reference = [&](FieldReference& slot) {
        if (!record.more()) return;
        StoredFieldReference stored(slot.get());
        stored.fields(record);
        if (!record.loading() || record.error()) return;
        RDFieldDefinition* field = nullptr;
        if (ErrorNumber error = stored.resolve(*manager, field)) return record.fail(error);
        setStoredField(slot, field);
    };

    reference(conditionField_);
    record.packed15(condition_);
    record.packed15(sortDirection_);
    QVSortDirection again = sortDirection_;
    record.packed15(again);
    if (record.loading()) dropUnsoundOrder();
    CString others = specifiedOthersName_;
    record.string(others);
    if (record.loading()) setSpecifiedOthersName(others);
    record.int16(topN_);
    record.int16(discardOtherGroups_);
    record.string(topNOthersName_);
    reference(groupNameField_);
    reference(orderFormula_);
    std::int16_t sortValue = noSortValue;
    record.int16(sortValue);
    record.int16(extraSettings_[0]);
    record.int16(extraSettings_[1]);
    record.int16(hasGroups);
    if (record.loading() && owner && !record.error()) setOwnerGroup(owner);

    record.whileBytesRemain();
    record.int16(suppressSubtotal);
    record.int16(suppressLabel);
    reference(groupNameFormula_);
    record.int16(enableHierarchicalGroupSorting);
    reference(parentIdField_);
    reference(instanceIdField_);
    record.packed15(useGroupNameFormula_);
    record.float64(topNValue_);
    record.list16(sortPairs_, [&record](std::pair<LONG, LONG>& pair) {
        record.int32(pair.first);
        record.int32(pair.second);
    });
    record.int16(topNExtra_);
    if (!record.loading()) return;

    if (!instanceIdField_ || !parentIdField_ || parentIdField() == instanceIdField()) {
        enableHierarchicalGroupSorting = false;
    }
    setUseGroupNameFormula(useGroupNameFormula_);
    const bool isLimited = static_cast<std::int16_t>(topN_) > 0 || topNValue_ > 0;
    if (sortPairs_.empty() && isLimited && sortValue >= 0) {
        sortPairs_.emplace_back(static_cast<LONG>(sortDirection_), sortValue);
    }
}

ErrorNumber RDGroupOptions::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, CZObject::loadArchive(archive));
    const auto reference = [&](FieldReference& slot) {
        RDFieldDefinition* field = nullptr;
        fields.reference(field);
        if (!fields.error()) setStoredField(slot, field);
    };

    fields.version();
    reference(conditionField_);
    fields.int16(condition_);
    fields.int16(sortDirection_);
    fields.skip16();
    dropUnsoundOrder();
    RDGroupAreaPair* owner = nullptr;
    fields.reference(owner);
    fields.object(specifiedGroups_);
    if (specifiedGroups_ && specifiedGroups_->ranges.empty()) specifiedGroups_.reset();
    CString others;
    fields.string(others);
    setSpecifiedOthersName(others);
    fields.int16(topN_);
    fields.int16(discardOtherGroups_);
    fields.string(topNOthersName_);
    reference(groupNameField_);
    reference(orderFormula_);
    fields.side(sideArchiveWithWord, [](ArchiveFields& more) { more.skip16(); });
    fields.side(sideArchiveWithSettings, [this](ArchiveFields& more) {
        more.int16(extraSettings_[0]);
        more.int16(extraSettings_[1]);
    });
    if (!fields.error()) setOwnerGroup(owner);
    return fields.error();
}

}  // namespace varnock
