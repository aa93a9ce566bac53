/*
 * Turns the group of a record into the text shown for it. `getGroupNameText` reads the order
 * formula's result from the record, `groupCodeOf` reduces it to a code, and `formatGroupNameText`
 * picks the text for that code. Only a record grouped by its own value needs a further read, of
 * the condition field or of the name formula. An empty text without an error means that there is
 * no name to show.
 */
#include "rows/buffers/group_names.h"

#include "fields/definitions/formula_field.h"
#include "fields/formats/default_formats.h"
#include "fields/values/stored_parts.h"
#include "fields/values/value_formatter.h"
#include "fields/values/value_periods.h"
#include "model/groups/group_options.h"
#include "rows/buffers/record_value_buffer.h"

namespace varnock {

namespace {

ErrorNumber formatWithFormat(ValueType type, const void* value, const RDFieldFormat& format, CString& text) {
    ValueFormatter formatter;
    DataValueView view(type, value);
    if (ErrorNumber error = formatter.formatSimple(type, view, format)) return error;
    text = formatter.getFormattedText();
    return errors::none;
}

ErrorNumber formatGroupValue(const void* value, const RDGroupOptions& options, const RDFieldFormat* format,
                             CString& text) {
    // Callers have cleared `text`, so a null value gives an empty name, not an error.
    if (!value || !options.conditionField()) return errors::none;
    const ValueType type = options.conditionField()->valueType();
    if (isStringOrMemoValueType(type)) {
        text = textOfValue(value);
        return errors::none;
    }
    const bool isDefault = !format || format->common().useSystemDefaults;
    if (!format) format = getDefaultFieldFormats().getFormat(type);
    if (!format) return errors::none;
    if (type != ValueType::date && type != ValueType::time && type != ValueType::dateTime) {
        return formatWithFormat(type, value, *format, text);
    }
    // Shows the period of the group, such as a month. The default format then leaves out smaller units, such
    // as the day; other formats are used unchanged.
    RDFieldFormat periodFormat(*format);
    LONG start[2];
    // `start` receives the beginning of the period and must outlive the formatting below. Passing
    // `periodFormat` lets the call adapt the copy, never the caller's format.
    const bool isGrouped = groupValueByPeriod(value, type, options.condition(), false, start,
                                              isDefault ? &periodFormat : nullptr);
    return formatWithFormat(type, isGrouped ? start : value, periodFormat, text);
}

}  // namespace

LONG groupCodeOf(const void* orderValue) noexcept {
    if (!orderValue) return groupCode::ownGroup;
    // The stored number is 100 times the code: -200 gives -2. The range check keeps the cast to
    // LONG defined, and since comparisons with NaN are false, NaN becomes `ownGroup` too.
    const double code = readStored<double>(orderValue) / 100;
    return code > -0x40000000 && code < 0x40000000 ? static_cast<LONG>(code) : groupCode::ownGroup;
}

ErrorNumber formatGroupNameText(LONG code, const void* value, TextView nameText,
                                const RDGroupOptions& options, CString& text, const RDFieldFormat* format) {
    text.clear();
    if (code == groupCode::topNOthers) {
        text = options.topNOthersName();
    } else if (code == groupCode::specifiedOthers) {
        text = options.specifiedOthersName();
    } else if (code == groupCode::ownGroup) {
        if (!options.useGroupNameFormula()) return formatGroupValue(value, options, format, text);
        text = nameText;
    } else if (const RDValueRangeList* groups = options.specifiedGroups(); groups && code < 0) {
        // With three ranges, code -4 gives index 0 and code -2 gives index 2. Code -1 was handled
        // above, so the index can't exceed the last range; a code below -4 gives a negative index
        // and leaves the text empty.
        const std::ptrdiff_t index = std::ssize(groups->ranges) + 1 + code;
        if (index >= 0) text = groups->ranges[static_cast<std::size_t>(index)].name;
    }
    return errors::none;
}

ErrorNumber getGroupNameText(DSRecordValueBuffer& record, const RDGroupOptions& options, CString& text,
                             DSRecordCursor* cursor, const RDFieldFormat* format) {
    text.clear();
    const auto read = [&](const RDFieldDefinition* field, const void*& value) {
        return field ? record.getValue(*field, value, cursor) : errors::none;
    };
    // Reads the order formula's result, a `groupCode`. Records may lack it unless the report's author has
    // defined the groups.
    const RDFieldDefinition* orderFormula = options.orderFormula();
    const void* order = nullptr;
    // For a specified order the formula is read even without a slot, so that the buffer can
    // evaluate it or report an error. Otherwise a missing slot leaves `order` null, which means
    // `ownGroup`.
    if (orderFormula && options.hasSpecialGroupOrder() &&
        (options.sortDirection() == QVSortDirection::specifiedOrder || record.layout().find(*orderFormula))) {
        if (ErrorNumber error = read(orderFormula, order)) return error;
    }
    const LONG code = groupCodeOf(order);
    if (code != groupCode::ownGroup) return formatGroupNameText(code, nullptr, {}, options, text, format);

    const void* value = nullptr;
    if (!options.useGroupNameFormula()) {
        if (ErrorNumber error = read(options.conditionField(), value)) return error;
        return formatGroupNameText(code, value, {}, options, text, format);
    }
    const RDFieldDefinition* nameFormula = options.groupNameFormula();
    if (ErrorNumber error = read(nameFormula, value)) return error;
    // If there is no name formula, `value` is still null, which protects the access to
    // `nameFormula`. Results other than strings give an empty name.
    if (value && nameFormula->valueType() == ValueType::string) text = textOfValue(value);
    return errors::none;
}

}  // namespace varnock
