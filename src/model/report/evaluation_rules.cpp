// Decides whether a formula may use a field together with other fields: the field's value must not change
// while the values of the others stay the same.
#include <set>

#include "fields/definitions/group_name_field.h"
#include "fields/definitions/summary_field.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

bool belongsToGroup(const RDFieldDefinition& field) {
    return field.getKind() == FieldKind::summary || field.getKind() == FieldKind::groupName;
}

// Custom functions are treated like fields with a value before reading, so they can be combined
// with whatever else a formula uses.
bool isKnownBefore(const RDFieldDefinition& field) {
    return field.isEvaluatedBeforeReading() || field.getKind() == FieldKind::customFunction;
}

using FieldList = std::vector<RDFieldDefinition*>;

// The search behind one call of `isEvaluableWith`. Examines each field only once: if it has failed before,
// the whole result is false anyway.
class EvaluationQuestion {
public:
    explicit EvaluationQuestion(const RDReportDefinition& report) : report_(report) {}

    // Whether `field` can be evaluated together with `others`. `user` is the formula that uses `others`, or
    // null.
    bool holds(const RDFieldDefinition& field, const FieldList& others, const void* user) {
        // The user is part of the key because the same field may have to be checked against the
        // fields of another formula. Passing a repeated question also ends the search when
        // formulas refer to each other in a circle.
        if (!asked_.emplace(&field, user).second || isKnownBefore(field)) return true;
        if (field.getKind() == FieldKind::specialVariable) return false;
        // Must come before the test for reading below, because a formula can be evaluated while
        // reading as well and needs its own rules.
        if (field.isFormulaBased()) {
            return holdsForFormula(static_cast<const RDFormulaFieldDefinitionBase&>(field), others, user);
        }
        // A field of the current record goes with other fields of that record. It also goes with a
        // group value if it is the field of that group or of one around it: in a group by country,
        // the country stays the same beside the group's total.
        if (field.isEvaluatedWhileReading()) {
            return std::ranges::all_of(others, [&](const RDFieldDefinition* other) {
                return other->isEvaluatedWhileReading() || report_.isAtGroupLevel(*other, field);
            });
        }
        // A summary or group name goes with other group values and with the fields that form its
        // groups. A formula evaluated while reading is judged by the fields that it uses.
        return belongsToGroup(field) && std::ranges::all_of(others, [&](const RDFieldDefinition* other) {
                   if (belongsToGroup(*other) || report_.isAtGroupLevel(field, *other)) return true;
                   if (!other->isFormulaBased() || !other->isEvaluatedWhileReading()) return false;
                   const auto& formula = static_cast<const RDFormulaFieldDefinitionBase&>(*other);
                   // The formula is passed as the user to make a new key. With the caller's
                   // `user`, this field would count as already asked and pass unchecked.
                   return holds(field, formula.usedFields(), &formula);
               });
    }

private:
    bool holdsForFormula(const RDFormulaFieldDefinitionBase& formula, const FieldList& others,
                         const void* user) {
        if (!formula.isEvaluatedWhileReading() || !formula.isConstantFormula()) return false;
        // Looks at the others that aren't evaluated while reading. If there are some and this
        // formula is a group field for all of them, it passes at once. If there are none,
        // `allPass` is still true, so `anyLater` is needed to send the question on to the used
        // fields.
        bool anyLater = false;
        bool allPass = true;
        for (const RDFieldDefinition* other : others) {
            if (other->isEvaluatedWhileReading()) continue;
            anyLater = true;
            allPass = allPass && report_.isAtGroupLevel(*other, formula);
        }
        if (anyLater && allPass) return true;
        // A formula that uses no fields passes here.
        return std::ranges::all_of(formula.usedFields(),
                                   [&](const RDFieldDefinition* used) { return holds(*used, others, user); });
    }

    const RDReportDefinition& report_;
    std::set<std::pair<const void*, const void*>> asked_;
};

}  // namespace

bool RDReportDefinition::isAtGroupLevel(const RDFieldDefinition& a, const RDFieldDefinition& b) const {
    if (isKnownBefore(a) || b.isEvaluatedBeforeReading()) return true;
    if (!belongsToGroup(a) || !b.isEvaluatedWhileReading()) return false;
    // Levels start at 1 but group numbers at 0, so the name of group 1 has level 2. The loop then
    // compares `b` with the group fields of levels 2 and 1, since the fields of outer groups don't
    // change within an inner group either. A level below 1 matches nothing.
    LONG level = a.getKind() == FieldKind::summary
                     ? static_cast<const RDSummaryFieldDefinition&>(a).getGroupLevel()
                     : static_cast<const RDGroupNameFieldDefinition&>(a).getGroupNumber() + 1;
    for (level = std::min(level, getGroupCount()); level >= 1; --level) {
        if (getAreaPairForLevel(level)->groupField() == &b) return true;
    }
    return false;
}

bool RDReportDefinition::isEvaluableWith(const RDFieldDefinition& field, const FieldList& used) const {
    return EvaluationQuestion(*this).holds(field, used, nullptr);
}

bool RDReportDefinition::isEvaluableWithLinked(const RDFieldDefinition& field,
                                               const RDFormulaFieldDefinition& formula) const {
    const RDFieldDefinition* linked = formula.getLinkedField();
    if (!linked) return true;
    // With an empty list there is nothing to conflict with, but a special variable still fails.
    if (!linked->isFormulaBased()) return isEvaluableWith(field, {});
    return isEvaluableWith(field, linked->usedFields());
}

bool RDReportDefinition::checkFieldUse(const RDFieldDefinition& field,
                                       const RDFieldDefinition& formula) const {
    // Only formulas restrict which fields may be used together.
    return !formula.isFormulaBased() || isEvaluableWith(field, formula.usedFields());
}

}  // namespace varnock
