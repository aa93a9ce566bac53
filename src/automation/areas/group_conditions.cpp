#include "automation/areas/group_conditions.h"

#include <algorithm>
#include <optional>

#include "automation/frame/arguments.h"
#include "automation/frame/explained_refusal.h"
#include "automation/frame/messages.h"
#include "automation/frame/results.h"
#include "fields/definitions/field_definition.h"
#include "model/groups/group_options.h"
#include "model/groups/value_ranges.h"
#include "platform/com/safe_array.h"

namespace varnock {

namespace {

// Returns the conditions for values of the type. The index of each is the engine's code.
std::span<const host::QVGroupCondition> groupConditionsOf(ValueType type) noexcept {
    using namespace host;
    static constexpr QVGroupCondition ofFlags[] = {qvGCAnyValue, qvGCToYes,     qvGCToNo,    qvGCEveryYes,
                                                   qvGCEveryNo,  qvGCNextIsYes, qvGCNextIsNo};
    static constexpr QVGroupCondition ofMoments[] = {
        qvGCDaily,        qvGCWeekly,   qvGCBiweekly, qvGCSemimonthly, qvGCMonthly, qvGCQuarterly,
        qvGCSemiAnnually, qvGCAnnually, qvGCBySecond, qvGCByMinute,    qvGCByHour,  qvGCByAMPM};
    constexpr std::size_t ofDates = 8;
    switch (type) {
        case ValueType::boolean:
            return ofFlags;
        case ValueType::date:
            return std::span(ofMoments).first(ofDates);
        case ValueType::time:
            return std::span(ofMoments).subspan(ofDates);
        case ValueType::dateTime:
            return ofMoments;
        default:
            return std::span(ofFlags).first(1);
    }
}

std::optional<LONG> codeOfCondition(ValueType type, host::QVGroupCondition condition) noexcept {
    const auto conditions = groupConditionsOf(type);
    const auto found = std::ranges::find(conditions, condition);
    if (found == conditions.end()) return std::nullopt;
    return static_cast<LONG>(found - conditions.begin());
}

std::optional<host::QVGroupCondition> conditionOfCode(ValueType type, LONG code) noexcept {
    const auto conditions = groupConditionsOf(type);
    if (code < 0 || code >= std::ssize(conditions)) return std::nullopt;
    return conditions[static_cast<std::size_t>(code)];
}

// Returns the type of the group's field, or `none` without a field.
ValueType groupedType(const RDGroupOptions& options) noexcept {
    return options.conditionField() ? options.conditionField()->valueType() : ValueType::none;
}

void requireSpecifiedOrder(const RDGroupOptions& options) {
    constexpr Outcome notSpecified = Outcome::message(31441);
    require(options.sortDirection() == QVSortDirection::specifiedOrder, notSpecified,
            u"Set SortDirection to qvSpecifiedOrder first.");
}

CString textInArray(SAFEARRAY& array, std::size_t index) {
    if (array.type == VT_BSTR) return bstrView(SafeArrayAccess<BSTR>(array).elements()[index]);
    const Argument element(SafeArrayAccess<VARIANT>(array).elements()[index]);
    return element.value().vt == VT_EMPTY ? TextView() : element.as<TextView>(E_INVALIDARG);
}

}  // namespace

LONG groupConditionFor(const RDFieldDefinition& field, host::QVGroupCondition condition) {
    const ValueType type = field.valueType();
    require(!isMemoType(type) && !isBlobOrGraphicType(type));
    const std::optional<LONG> code = codeOfCondition(type, condition);
    require(code.has_value(), refusal::invalidGroupCondition,
            u"Use qvGCAnyValue for texts and numbers, periods such as qvGCDaily for dates, periods such as "
            u"qvGCByHour for times, and either kind of period for dates with times.");
    return *code;
}

host::QVGroupCondition groupConditionOf(const RDGroupOptions& options) noexcept {
    return conditionOfCode(groupedType(options), options.condition()).value_or(host::qvGCAnyValue);
}

bool isGroupedByValue(const RDGroupOptions& options) noexcept {
    return groupConditionsOf(groupedType(options)).size() <= 1;
}

void setGroupField(RDGroupOptions& options, RDFieldDefinition& field) {
    const auto condition = conditionOfCode(groupedType(options), options.condition());
    // Resets the condition while the group still has its old field. This also resets a sort order that only
    // the old condition needed.
    options.setCondition(0);
    options.setConditionField(&field);
    options.setCondition(condition ? codeOfCondition(field.valueType(), *condition).value_or(0) : 0);
}

Variant specifiedGroupsToVariant(const RDGroupOptions& options) {
    requireSpecifiedOrder(options);
    const RDValueRangeList* const groups = options.specifiedGroups();
    const std::size_t count = groups ? groups->ranges.size() : 0;
    const SAFEARRAYBOUND bounds[] = {{2, 0}, {static_cast<ULONG>(count), 0}};
    Variant result = arrayToVariant(safeArrayCreate(VT_BSTR, bounds));
    const SafeArrayAccess<BSTR> texts(*result.array);
    for (std::size_t i = 0; i < count; ++i) {
        texts.elements()[2 * i] = Bstr(groups->ranges[i].name).detach();
        texts.elements()[2 * i + 1] = Bstr(groups->ranges[i].formula).detach();
    }
    return result;
}

RDValueRangeList specifiedGroupsFromVariant(const RDGroupOptions& options, const VARIANT& groups) {
    requireSpecifiedOrder(options);
    SAFEARRAY& array = existing(Argument(groups).array(), E_INVALIDARG);
    require((array.type == VT_BSTR || array.type == VT_VARIANT) && array.dimensions >= 2 &&
            array.elementCount() > 0);
    const std::size_t rows = array.allBounds()[0].cElements;
    require(rows >= 2);
    RDValueRangeList list;
    if (options.specifiedGroups()) list.othersMode = options.specifiedGroups()->othersMode;
    for (std::size_t column = 0; column < array.allBounds()[1].cElements; ++column) {
        RDValueRange group(textInArray(array, column * rows), textInArray(array, column * rows + 1));
        if (!group.formula.empty()) list.ranges.push_back(std::move(group));
    }
    return list;
}

void setSpecifiedGroupsFromVariant(RDGroupOptions& options, const VARIANT& groups) {
    const RDValueRangeList list = specifiedGroupsFromVariant(options, groups);
    options.setSpecifiedGroups(&list);
}

}  // namespace varnock
