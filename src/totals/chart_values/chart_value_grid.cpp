#include "totals/chart_values/chart_value_grid.h"

#include "foundation/dates/day_numbers.h"
#include "foundation/text/number_text.h"
#include "model/analysis/analysis_object.h"
#include "model/report/report_definition.h"
#include "platform/com/variant.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

double plotNumberOf(const void* value, ValueType type, bool withDates) {
    if (isNumericType(type)) return fieldValueToDouble(type, value) / 100;
    const auto word = [value](std::size_t index) {
        return static_cast<LONG>(loadLittle<DWORD>(static_cast<const BYTE*>(value) + index * sizeof(DWORD)));
    };
    if (withDates && type == ValueType::date) return dayNumberToOleDays(word(0));
    if (withDates && type == ValueType::time) return static_cast<double>(word(0)) / secondsPerDay;
    return withDates && type == ValueType::dateTime ? makeOleDateTime(word(0), word(1)) : 0;
}

constexpr std::uint64_t cellKey(DWORD row, DWORD column, WORD series) noexcept {
    return std::uint64_t{row} << 32 | column << 16 | series;
}

}  // namespace

DSGridValueBase::DSGridValueBase() = default;

std::unique_ptr<DSGridValueBase> DSGridValueBase::create(RDAnalysisObject& owner) {
    std::unique_ptr<DSGridValueBase> grid;
    if (owner.isChart()) {
        grid = std::make_unique<DSChartValueGrid>();
    } else {
        grid = std::make_unique<DSMapValueGrid>();
    }
    grid->owner_ = &owner;
    return grid;
}

DSGridValueBase::~DSGridValueBase() {
    notifyDependants(hint::deleted);
}

RDAnalysisObject* DSGridValueBase::getOwner() const noexcept {
    return owner_.get();
}

// --- The table

const DSGridValueBase::GridValue* DSGridValueBase::getCellValue(DWORD row, DWORD column,
                                                                WORD series) const noexcept {
    if (row >= tableSize_.rows || column >= tableSize_.columns) return nullptr;
    const auto found = cells_.find(cellKey(row, column, series));
    return found == cells_.end() || std::holds_alternative<std::monostate>(found->second) ? nullptr
                                                                                          : &found->second;
}

DSGridValueBase::GridValue& DSGridValueBase::cellValue(DWORD row, DWORD column, WORD series) {
    tableSize_.rows = std::max(tableSize_.rows, static_cast<WORD>(row + 1));
    tableSize_.columns = std::max(tableSize_.columns, static_cast<WORD>(column + 1));
    depth_ = std::max(depth_, static_cast<WORD>(series + 1));
    return cells_[cellKey(row, column, series)];
}

double DSGridValueBase::addToCell(DWORD row, DWORD column, WORD series, double value) {
    GridValue& cell = cellValue(row, column, series);
    if (const double* before = std::get_if<double>(&cell)) value += *before;
    cell = value;
    return value;
}

// --- Reading

const double* DSGridValueBase::getValuePtr(DWORD row, DWORD column, WORD series) const noexcept {
    return row < maxLines && column < maxLines
               ? std::get_if<double>(getCellValue(row + 1, column + 1, series))
               : nullptr;
}

double DSGridValueBase::getValueAsDouble(DWORD row, DWORD column, WORD series) const noexcept {
    const double* value = getValuePtr(row, column, series);
    return value ? *value : 0;
}

CString DSGridValueBase::getValueText(std::optional<DWORD> row, std::optional<DWORD> column) const {
    const CString columnLabel = column ? getLabel(GridAxis::columns, *column) : CString();
    if (!row) return columnLabel;
    const double value = column ? getValueAsDouble(*row, *column, 0) : 0;
    return columnLabel + u": " + getLabel(GridAxis::rows, *row) + u" : " + formatShortDecimal(value);
}

DSDataValue* DSGridValueBase::getColumnItem(WORD index) const noexcept {
    return index < columnItems_.size() ? columnItems_[index].get() : nullptr;
}

COLORREF DSGridValueBase::getHighlightColour(GridAxis axis, DWORD index) const {
    const auto found = index <= 0xFFFF ? colours_[axis].find(static_cast<WORD>(index)) : colours_[axis].end();
    return found == colours_[axis].end() ? noColour : found->second;
}

// --- Filling

std::optional<WORD> DSGridValueBase::nextIndex(GridAxis axis) const {
    const WORD count = getCount(isTransposed() ? otherAxis(axis) : axis);
    return count < maxLines ? std::optional(count) : std::nullopt;
}

std::optional<WORD> DSGridValueBase::addColumnItem(DataValuePtr item, const CString& label) {
    const std::optional<WORD> column = nextIndex(GridAxis::columns);
    if (!column) return std::nullopt;
    columnItems_.resize(*column);
    columnItems_.push_back(std::move(item));
    setLabel(GridAxis::columns, *column, label);
    return column;
}

bool DSGridValueBase::RowItem::operator<(const RowItem& other) const {
    // Keeps groups that have only a name apart from groups with a value, because the name of one may equal
    // the value of another.
    const bool hasValue = value->getFieldDefinition() != nullptr;
    if (hasValue != (other.value->getFieldDefinition() != nullptr)) return !hasValue;
    if (value->valueType() != other.value->valueType()) return value->valueType() < other.value->valueType();
    return compareFieldValues(value->get(), other.value->get(), value->valueType(), condition,
                              QVSortDirection::ascending, texts) < 0;
}

std::optional<WORD> DSGridValueBase::findOrAddRowItem(WORD column, const CountedPtr<DSCachedDataValue>& item,
                                                      LONG condition, const CString& label) {
    const RDReportDefinition* report = owner_ ? owner_->getReportDefinition() : nullptr;
    // Ignores the condition of a boolean, such as "change to Yes": it decides only where a group ends, not
    // which groups are equal.
    const RowItem wanted{item, item->valueType() == ValueType::boolean ? 0 : condition,
                         report ? TextOrder(*report) : TextOrder()};
    EqualRows& equal = rowItems_[wanted];
    if (std::exchange(equal.column, column) != column) equal.taken = 0;
    if (equal.taken == equal.rows.size()) {
        const std::optional<WORD> row = nextIndex(GridAxis::rows);
        if (!row) return std::nullopt;
        equal.rows.push_back(*row);
        setLabel(GridAxis::rows, *row, label);
    }
    return equal.rows[equal.taken++];
}

void DSGridValueBase::setValueFromTyped(WORD row, WORD column, WORD series, const void* value,
                                        ValueType type) {
    if (value) addValue(row, column, series, plotNumberOf(value, type, !isTransposed()));
}

void DSGridValueBase::setValueFromVariant(WORD row, WORD column, WORD series, const VARIANT& value) {
    if (value.vt == VT_NULL) return;
    const double number = value.vt == VT_I4   ? value.i4
                          : value.vt == VT_R8 ? value.r8
                          : value.vt == VT_CY
                              ? static_cast<double>(std::bit_cast<std::int64_t>(value.cy)) / 10000
                              : 0;
    addValue(row, column, series, number);
}

// --- Charts

CString DSChartValueGrid::getLabel(GridAxis axis, DWORD index) const {
    if (index >= getCount(axis)) return {};
    const CString* label = std::get_if<CString>(axis == GridAxis::rows ? getCellValue(index + 1, 0, 0)
                                                                       : getCellValue(0, index + 1, 0));
    return label ? *label : CString();
}

std::optional<WORD> DSChartValueGrid::findLabel(GridAxis axis, TextView text) const {
    const auto found = labelIndexes_[axis].find(withoutTrailingBlanks(text));
    return found == labelIndexes_[axis].end() ? std::nullopt : std::optional(found->second);
}

void DSChartValueGrid::setLabel(GridAxis axis, WORD index, const CString& text) {
    if (index >= maxLines) return;
    const CString label = withoutTrailingBlanks(text);
    (axis == GridAxis::rows ? cellValue(index + 1, 0, 0) : cellValue(0, index + 1, 0)) = label;
    labelIndexes_[axis][label] = index;
}

void DSChartValueGrid::addValue(WORD row, WORD column, WORD series, double value) {
    if (row >= maxLines || column >= maxLines || series >= maxLines) return;
    largestValue_ = std::max({largestValue_, value, addToCell(row + 1, column + 1, series, value)});
}

// --- Maps

CString DSMapValueGrid::getLabel(GridAxis axis, DWORD index) const {
    return index < labels_[axis].size() ? labels_[axis][index] : CString();
}

std::optional<WORD> DSMapValueGrid::findLabel(GridAxis axis, TextView text) const {
    const auto found = std::ranges::find(labels_[axis], text, &CString::view);
    return found == labels_[axis].end() ? std::nullopt
                                        : std::optional(static_cast<WORD>(found - labels_[axis].begin()));
}

void DSMapValueGrid::setLabel(GridAxis axis, WORD index, const CString& text) {
    std::vector<CString>& labels = labels_[axis];
    if (nextIndex(axis))
        labels.insert(labels.begin() + std::min<std::ptrdiff_t>(index, std::ssize(labels)), text);
}

void DSMapValueGrid::addValue(WORD row, WORD column, WORD series, double value) {
    if (row < maxLines && column < maxLines && series < maxLines) addToCell(column, row, series, value);
}

bool DSMapValueGrid::hasPlainSpecifiedGroups() const {
    if (!getOwner() || !getOwner()->hasValueGridKind(ValueGridKind::group)) return false;
    const auto& values =
        static_cast<const RDStandardValueGridDefinition&>(*getOwner()->getValueGridDefinition());
    const RDValueRangeList* groups =
        values.getConditionCount() > 0 ? values.getGroupOptions(0).specifiedGroups() : nullptr;
    // Whether the formula is a list, such as {Orders.Region} in ["North", "South"].
    return groups && std::ranges::all_of(groups->ranges, [](const RDValueRange& group) {
               const TextView formula = group.formula;
               const std::size_t fieldEnd = formula.find(u'}');
               const std::size_t test =
                   fieldEnd == formula.npos ? fieldEnd : formula.find_first_not_of(u' ', fieldEnd + 1);
               return test != formula.npos && formula.substr(test).starts_with(u"in");
           });
}

}  // namespace varnock
