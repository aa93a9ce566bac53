/*
 * Keeps lists of borrowed pointers to fields of the report's manager. `known_` holds the
 * registered fields, and the lists by kind hold those that callers can see; `enter` and `leave`
 * also make this object a dependant of the field or end that, so that `update` can drop a deleted
 * field. `addField` lets `placeOf` decide how a field is registered, and special variables and
 * parameters get listed later by `copySpecialVarsAndParameters`. Indexes of database columns refer
 * to the report's manager and not to the lists here.
 */
#include "fields/manager/saved_data_fields.h"

#include <algorithm>

#include "fields/definitions/field_collector.h"
#include "fields/definitions/formula_field.h"
#include "fields/definitions/summary_field.h"
#include "fields/manager/field_manager.h"

namespace varnock {

VARNOCK_CLASS_RECORD(DSFieldManagerInterface, RDFieldManagerInterface)

namespace {

// `known` puts a field only into `known_`, and `listed` also into the list of its kind.
enum class Place { none, known, listed };

// Returns how a new field is registered. `none` means not at all, as for the summaries of charts and maps,
// and for selections and alerts, which are stored elsewhere. With `whenRemoved`, `none` means that the field
// can't be removed.
Place placeOf(const RDFieldDefinition& field, bool whenRemoved) {
    switch (field.getKind()) {
        case FieldKind::formula:
            switch (static_cast<const RDFormulaFieldDefinition&>(field).formulaKind()) {
                case FormulaKind::ordinary:
                case FormulaKind::groupOrder:
                case FormulaKind::condition:
                case FormulaKind::runningTotalCondition:
                case FormulaKind::groupName:
                    return Place::listed;
                case FormulaKind::alertCondition:
                case FormulaKind::alertMessage:
                    return whenRemoved ? Place::listed : Place::none;
                default:
                    return Place::none;
            }
        case FieldKind::summary:
            // A summary with a value grid is left out; others are listed.
            return static_cast<const RDSummaryFieldDefinition&>(field).valueGrid() ? Place::none
                                                                                   : Place::listed;
        case FieldKind::database:
        case FieldKind::groupName:
        case FieldKind::runningTotal:
        case FieldKind::customFunction:
        case FieldKind::sqlExpression:
            return Place::listed;
        case FieldKind::specialVariable:
        case FieldKind::parameter:
            // Registers new special variables and parameters without listing them, because
            // `copySpecialVarsAndParameters` lists all of them at once.
            return whenRemoved ? Place::listed : Place::known;
        default:
            return Place::known;
    }
}

std::vector<RDFieldDefinition*> withUsedFieldsOf(RDFieldDefinition& field, bool includeOperands) {
    // The result can contain the field itself, so callers compare each entry with it.
    FieldCollector collector(FieldCollector::Choice::all, true, includeOperands);
    field.collectFields(collector);
    return collector.fields();
}

}  // namespace

// Returns null without a report, so callers must check the result.
const RDFieldManagerInterface* DSFieldManagerInterface::reportFields() const {
    return getReport() ? getReport()->getFieldManager() : nullptr;
}

bool DSFieldManagerInterface::contains(FieldKind kind, const RDFieldDefinition& field) const {
    // Searches the visible list and not `known_`, so a field that is registered without being
    // listed isn't found.
    return std::ranges::find(getFields(kind), &field) != getFields(kind).end();
}

void DSFieldManagerInterface::enter(RDFieldDefinition& field, bool isListed) {
    // Registers a field once, so that the single `removeDependant` in `leave` matches. For a known
    // field, `isListed` has no effect: a second call doesn't list a field that was entered
    // unlisted.
    if (!known_.insert(&field).second) return;
    field.addDependant(this);
    if (isListed) list(field.getKind()).push_back(&field);
}

void DSFieldManagerInterface::leave(RDFieldDefinition& field) {
    if (known_.erase(&field) == 0) return;
    field.removeDependant(this);
    takeOut(field);
}

void DSFieldManagerInterface::update(CZObject* sender, DWORD hint1, WordParam) {
    // The sender is being deleted, so only its address is used, and `removeDependant` isn't called
    // as in `leave`.
    if (hint1 != hint::deleted || known_.erase(static_cast<RDFieldDefinition*>(sender)) == 0) return;
    // Searches the lists of all kinds, because a field that is being deleted no longer knows its kind.
    for (std::size_t kind = 0; kind < kindCount; ++kind)
        std::erase(list(static_cast<FieldKind>(kind)), sender);
}

void DSFieldManagerInterface::addField(RDFieldDefinition* field, bool withUsedFields, bool includeOperands) {
    // A field that is already known ends the call here, before its used fields are considered,
    // even if `withUsedFields` is true.
    if (!field || field->useCount() == 0 || known_.contains(field)) return;
    const Place place = placeOf(*field, false);
    // A field with `Place::none` isn't registered itself, but the fields that it uses are still
    // added below. That is how the fields of a selection formula get into the lists.
    if (place != Place::none) enter(*field, place == Place::listed);
    if (!withUsedFields) return;
    for (RDFieldDefinition* used : withUsedFieldsOf(*field, includeOperands)) {
        // Passes false, because the collector has already gathered the used fields. Those with a
        // use count of 0 are skipped by the check above.
        if (used != field) addField(used, false);
    }
}

void DSFieldManagerInterface::removeField(RDFieldDefinition* field, bool withUsedFields,
                                          bool includeOperands) {
    if (!field || !known_.contains(field)) return;
    const std::vector<RDFieldDefinition*> used =
        withUsedFields ? withUsedFieldsOf(*field, includeOperands) : std::vector<RDFieldDefinition*>();
    // A field that can't be removed stays, but its used fields are still removed below. This goes
    // by the collected fields alone and doesn't look at which other fields use them.
    if (placeOf(*field, true) != Place::none) leave(*field);
    for (RDFieldDefinition* other : used) {
        if (other != field) removeField(other, false);
    }
}

void DSFieldManagerInterface::copySpecialVarsAndParameters() {
    const RDFieldManagerInterface* all = reportFields();
    if (!all) return;
    for (const FieldKind kind : {FieldKind::specialVariable, FieldKind::parameter}) {
        for (RDFieldDefinition* field : all->getFields(kind)) {
            // Enters the field unlisted and then lists it separately, because `addField` may
            // already have made it known without listing it. The check for `contains` makes
            // repeated calls harmless.
            enter(*field, false);
            if (!contains(kind, *field)) list(kind).push_back(field);
        }
    }
}

bool DSFieldManagerInterface::removeFieldsOfReportObjects(
    const std::vector<RDFieldDefinition*>& shownFields) {
    if (getReport() && getReport()->anyGridDemandsGroupOrder()) return false;
    // Passes false, so the fields that a shown field uses stay registered.
    for (RDFieldDefinition* field : shownFields) removeField(field, false);
    return true;
}

void DSFieldManagerInterface::resortLikeReport() {
    const RDFieldManagerInterface* all = reportFields();
    if (!all) return;
    for (std::size_t i = 0; i < kindCount; ++i) {
        const auto kind = static_cast<FieldKind>(i);
        // Remembers the members of the list before it is replaced. If the report's manager has A,
        // B, C and this list has C, A, the result is A, C. A field that the manager doesn't list
        // would drop out.
        const std::unordered_set<const RDFieldDefinition*> own(getFields(kind).begin(),
                                                               getFields(kind).end());
        FieldList sorted;
        std::ranges::copy_if(all->getFields(kind), std::back_inserter(sorted),
                             [&](const RDFieldDefinition* field) { return own.contains(field); });
        list(kind) = std::move(sorted);
    }
}

void DSFieldManagerInterface::clear() {
    // Empties `known_` before the loop, so that an `update` during `removeDependant` finds nothing
    // to erase. The extra fields aren't affected; `releaseExtraFields` ends their use.
    for (RDFieldDefinition* field : std::exchange(known_, {})) field->removeDependant(this);
    for (std::size_t kind = 0; kind < kindCount; ++kind) list(static_cast<FieldKind>(kind)).clear();
}

LONG DSFieldManagerInterface::getSummaryCountWithExtras(bool ownOnly) const {
    const std::size_t count = getFields(FieldKind::summary).size();
    return static_cast<LONG>(ownOnly ? count : count + extraFields_.size());
}

RDFieldDefinition* DSFieldManagerInterface::getSummaryOrExtra(LONG index, bool ownOnly) const {
    if (index < 0 || index >= getSummaryCountWithExtras(ownOnly)) return nullptr;
    const FieldList& summaries = getFields(FieldKind::summary);
    const auto place = static_cast<std::size_t>(index);
    // Extra fields follow the summaries: with 3 summaries and 2 extra fields, index 4 gives extra
    // field 1. With `ownOnly`, indexes from 3 have already given null. The result is also null for
    // an extra field that was deleted.
    return place < summaries.size() ? summaries[place] : extraFields_.getAt(place - summaries.size());
}

LONG DSFieldManagerInterface::getDatabaseFieldPosition(const RDFieldDefinition& field) const {
    const RDFieldManagerInterface* all = reportFields();
    // The position in this object's own list can differ, because that list may lack some columns.
    // Returns -1 if there is no report manager.
    return all ? all->getDatabaseFieldPosition(field) : -1;
}

RDFieldDefinition* DSFieldManagerInterface::getDatabaseFieldByIndex(LONG index) const {
    const RDFieldManagerInterface* all = reportFields();
    const bool isThere =
        all && index >= 0 && static_cast<std::size_t>(index) < all->getFields(FieldKind::database).size();
    return isThere ? all->getFields(FieldKind::database)[static_cast<std::size_t>(index)] : nullptr;
}

RDFieldDefinition* DSFieldManagerInterface::getUsedMemoOrBlobField(LONG n) const {
    const RDFieldManagerInterface* all = reportFields();
    if (!all) return nullptr;
    for (RDFieldDefinition* field : all->getFields(FieldKind::database)) {
        const bool isLong = isMemoType(field->valueType()) || isBlobType(field->valueType());
        // The order of the conditions matters: `n` is reduced only for claimed memo or blob
        // columns. With `n` at 1, the first such column brings it to 0 and the second is returned.
        // A negative `n` finds nothing.
        if (isLong && field->isClaimed() && n-- == 0) return field;
    }
    return nullptr;
}

}  // namespace varnock
