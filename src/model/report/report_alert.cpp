/*
 * Works out at which group level an alert is checked, tells its list about changes that matter,
 * and stores the alert as a record. The level isn't kept as state: `level` derives it on each call
 * from the fields that the condition and message formulas collect, and from the report's number of
 * groups. Changes of formulas and groups arrive in `update`, which filters them and passes them on
 * to the list. The report is reached through the list pointer, so an alert without a list can't be
 * saved.
 */
#include "model/report/report_alert.h"

#include "fields/definitions/field_collector.h"
#include "fields/definitions/group_name_field.h"
#include "fields/definitions/summary_field.h"
#include "foundation/errors/error_chain.h"
#include "foundation/records/record_fields.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDReportAlert, CZObjectWithProxy)

namespace {

constexpr RecordKind alertRecord{.tag = 336, .version = 0x0701, .stopTag = 2};

constexpr LONG noGroup = -1;

// Returns the level of the innermost group whose totals or name the formula uses; 0 for totals of the whole
// report, `noGroup` if it uses neither.
LONG groupLevelOf(RDFormulaFieldDefinition* formula) {
    LONG level = noGroup;
    if (!formula) return level;
    FieldCollector used;
    formula->collectFields(used);
    for (const RDFieldDefinition* field : used.fields()) {
        if (field->getKind() == FieldKind::summary) {
            // Lifts the level to at least 0, so that a total of the whole report differs from
            // `noGroup`. A grand total used together with a total of level 2 gives 2.
            level = std::max(
                {level, LONG{0}, static_cast<const RDSummaryFieldDefinition*>(field)->getGroupLevel()});
        } else if (field->getKind() == FieldKind::groupName) {
            // Group numbers count from 0 but levels from 1, so the name of group 1 gives level 2.
            level = std::max<LONG>(
                level, static_cast<const RDGroupNameFieldDefinition*>(field)->getGroupNumber() + 1);
        }
    }
    return level;
}

}  // namespace

OwnerDocument* RDReportAlert::getDocument() const {
    return list_ ? list_->report().getDocument() : nullptr;
}

void RDReportAlert::setName(const CString& name) {
    if (name_ == name) return;
    name_ = name;
    notifyDependants(hint::alertNameChanged);
}

bool RDReportAlert::isDetailLevel() const {
    return list_ && level() == list_->report().getGroupCount() + 1;
}

WORD RDReportAlert::level() const {
    LONG level = std::max(groupLevelOf(conditionFormula()), groupLevelOf(messageFormula()));
    // A condition that uses neither totals nor group names is checked for every record: with 3
    // groups the level is 4. Without a condition or a list it becomes 0, so -1 never reaches the
    // cast to WORD.
    if (level == noGroup) level = conditionFormula() && list_ ? list_->report().getGroupCount() + 1 : 0;
    return static_cast<WORD>(level);
}

void RDReportAlert::collectFields(FieldCollector& collector) const {
    for (RDFormulaFieldDefinition* formula : {conditionFormula(), messageFormula()}) {
        if (formula) formula->collectFields(collector);
    }
}

void RDReportAlert::update(CZObject* sender, DWORD hint1, WordParam) {
    if (hint1 == hint::groupNumberChanged || hint1 == hint::groupOptionsChanged) {
        if (auto* formula = objectCast<RDFormulaFieldDefinition>(sender)) formula->discardCompiledCode();
    } else if (hint1 == hint::usedFormulaChanged) {
        // Sorts the alerts again if the sender is a formula of this alert, because its new text may use
        // totals of another group.
        if (sender != condition_.get() && sender != message_.get()) return;
    } else if (sender != condition_.get() ||
               (hint1 != hint::textChanged && hint1 != hint::parameterOptionsChanged)) {
        // A `textChanged` from the message formula ends here; only the condition's counts.
        return;
    }
    if (list_) list_->alertChanged();
}

void RDReportAlert::formulaIndex(RecordFields& record, FieldReference& formula, bool present) {
    if (!present) return;
    const RDFieldManager& fields = *list_->report().getFieldManager();
    // While loading, this index is only a start value, which the next line replaces with the
    // stored one. The list must not be null here.
    WORD index = formula ? fields.getFieldIndex(*formula.get()) : StoredFieldReference::noIndex;
    record.int16(index);
    if (record.loading()) formula.set(fields.getFieldByKindAndIndex(FieldKind::formula, index));
}

void RDReportAlert::fields(RecordFields& record) {
    record.string(name_);
    record.string(defaultMessage_);
    record.string(alertMessage_);
    record.int16(isEnabled_);
    record.spare16();
    // The flags precede both indexes, because on loading they decide whether an index follows.
    bool hasCondition = static_cast<bool>(condition_);
    bool hasMessage = static_cast<bool>(message_);
    record.int16(hasCondition);
    record.int16(hasMessage);
    formulaIndex(record, condition_, hasCondition);
    formulaIndex(record, message_, hasMessage);
    record.whileBytesRemain();
    // The stored level is ignored, because `level` computes it.
    WORD presentLevel = record.loading() ? 0 : level();
    record.int16(presentLevel);
    record.spare32();
    record.spare32();
}

ErrorNumber RDReportAlert::save(TslvStream& stream) const {
    return list_ ? saveRecord(stream, alertRecord, *this) : setError(errors::notSupported);
}

ErrorNumber RDReportAlert::createFromStream(TslvStream& stream, CountedPtr<RDReportAlert>& alert,
                                            AlertList& list) {
    alert.reset();
    return guarded([&]() -> ErrorNumber {
        // Gets its list at once, because `formulaIndex` looks up the formulas through it. After an
        // error `alert` stays null.
        CountedPtr<RDReportAlert> made(new RDReportAlert(&list));
        if (ErrorNumber error = loadRecord(stream, alertRecord, *made)) return error;
        alert = std::move(made);
        return errors::none;
    });
}

}  // namespace varnock
