// Thirty orders in memory: what a data source gives a report. The rows come in the order in which they were
// taken.
#pragma once

#include <optional>

#include "fields/definitions/database_field.h"
#include "fields/definitions/formula_field.h"
#include "fields/definitions/parameter_field.h"
#include "fields/values/data_value.h"
#include "formula/environment/record_source.h"
#include "formula/evaluator/stored_values.h"
#include "formula/variables/variable_set.h"
#include "foundation/dates/day_numbers.h"
#include "foundation/text/text_compare.h"
#include "model/report/report_database.h"

namespace sales {

using namespace varnock;

struct Order {
    const char16_t* region;
    const char16_t* customer;
    LONG month;
    LONG day;
    std::optional<double> amount;
};

inline constexpr Order orders[] = {
    {u"North", u"Berg & Sons", 1, 8, 1250.00}, {u"South", u"Casa Verde", 1, 9, 320.50},
    {u"East", u"東京書店", 1, 12, 9870.00},    {u"North", u"Ahlgren AB", 1, 15, 415.25},
    {u"South", u"Luna Café", 1, 19, 78.90},    {u"North", u"Berg & Sons", 1, 22, 2210.75},
    {u"East", u"Orient Tea", 1, 23, 640.00},   {u"South", u"Casa Verde", 1, 29, {}},
    {u"North", u"Ahlgren AB", 2, 2, 1999.99},  {u"East", u"東京書店", 2, 3, 1130.40},
    {u"South", u"Luna Café", 2, 5, 150.00},    {u"North", u"Berg & Sons", 2, 9, 84.10},
    {u"East", u"Orient Tea", 2, 12, 2750.00},  {u"South", u"Casa Verde", 2, 16, 1475.30},
    {u"North", u"Ahlgren AB", 2, 17, 560.00},  {u"East", u"東京書店", 2, 20, 415.00},
    {u"South", u"Luna Café", 2, 24, 92.75},    {u"North", u"Berg & Sons", 2, 27, 3120.00},
    {u"East", u"Orient Tea", 3, 1, 118.60},    {u"South", u"Casa Verde", 3, 4, 2080.00},
    {u"North", u"Ahlgren AB", 3, 6, 745.80},   {u"East", u"東京書店", 3, 9, 5300.25},
    {u"South", u"Luna Café", 3, 11, 64.40},    {u"North", u"Berg & Sons", 3, 13, 990.00},
    {u"East", u"Orient Tea", 3, 17, 1310.10},  {u"South", u"Casa Verde", 3, 20, 505.55},
    {u"North", u"Ahlgren AB", 3, 23, 2645.00}, {u"East", u"東京書店", 3, 25, 780.00},
    {u"South", u"Luna Café", 3, 27, 210.00},   {u"North", u"Berg & Sons", 3, 30, 1875.45},
};

enum class Column : DWORD { region, customer, date, amount };

class OrdersColumn final : public DatabaseColumn {
public:
    explicit OrdersColumn(Column which) : which(which) {}

    void addRef() override { ++uses_; }
    void release() override {
        if (--uses_ == 0) delete this;
    }
    CString tableName() const override { return u"Orders"; }
    CString columnName() const override { return shapes[static_cast<DWORD>(which)].name; }
    CString qualifiedName() const override { return tableName() + u"." + columnName(); }
    CString description() const override { return {}; }
    ValueType valueType() const override { return shapes[static_cast<DWORD>(which)].type; }
    DWORD valueLength() const override {
        return valueType() == ValueType::string ? 64 : storedLength(valueType());
    }
    bool isKnownBeforeReading() const override { return false; }
    bool isSameColumn(const DatabaseColumn& other) const override {
        return qualifiedName() == other.qualifiedName();
    }

    const Column which;

private:
    struct Shape {
        const char16_t* name;
        ValueType type;
    };
    static constexpr Shape shapes[] = {{u"Region", ValueType::string},
                                       {u"Customer", ValueType::string},
                                       {u"Date", ValueType::date},
                                       {u"Amount", ValueType::currency}};
    int uses_ = 0;
};

// The report stores nothing of it: the rows belong to this program.
class OrdersDatabase final : public ReportDatabase {
public:
    ErrorNumber findColumn(const CString& qualifiedName, DatabaseColumnPtr& column) override {
        for (const DatabaseColumnPtr& one : columns_) {
            if (compareStringsNoCase(one->qualifiedName(), qualifiedName) != 0) continue;
            column = one;
            return errors::none;
        }
        return ErrorNumber(columnNotFound);
    }
    ErrorNumber findColumn(const CString& table, const CString& name, DatabaseColumnPtr& column) override {
        return findColumn(table + u"." + name, column);
    }
    ErrorNumber getColumns(std::vector<DatabaseColumnPtr>& columns) override {
        columns.assign(std::begin(columns_), std::end(columns_));
        return errors::none;
    }
    ColumnDisplay getColumnDisplay() const override { return ColumnDisplay::name; }
    bool usesColumnNumbers() const override { return true; }
    ErrorNumber getColumnNumber(const DatabaseColumn& column, DWORD& number) const override {
        number = static_cast<DWORD>(static_cast<const OrdersColumn&>(column).which);
        return errors::none;
    }
    ErrorNumber getColumnByNumber(DWORD number, DatabaseColumnPtr& column) override {
        if (number >= std::size(columns_)) return ErrorNumber(columnNotFound);
        column = columns_[number];
        return errors::none;
    }
    ErrorNumber loadColumn(TslvStream&, ValueType, DWORD, DatabaseColumnPtr&) override {
        return errors::notSupported;
    }
    ErrorNumber loadColumn(CArchive&, ValueType, DWORD, DatabaseColumnPtr&) override {
        return errors::notSupported;
    }
    ErrorNumber checkSQLExpression(const CString&, const std::vector<RDFieldDefinition*>&, ValueType&,
                                   DWORD&) override {
        return errors::notSupported;
    }
    ErrorNumber getParameters(std::vector<std::unique_ptr<DatabaseParameter>>&) override {
        return errors::none;
    }
    std::vector<std::unique_ptr<RDPromptingVarFieldDefinition>> takeParameterFields() override { return {}; }

    ErrorNumber save(TslvStream&) const override { return errors::none; }
    ErrorNumber load(TslvStream&) override { return errors::none; }
    WORD getTableCount() const override { return 0; }
    ReportTable* getTable(WORD) const override { return nullptr; }
    ErrorNumber setTableLocation(ReportTable&, const CString&, const CString&, const CString&) override {
        return errors::notSupported;
    }
    std::unique_ptr<BlobReader> openBlob(DSFieldDataValue&) override { return nullptr; }
    void discardConnectionState() override {}
    ErrorNumber verify(bool, const ReportParameterValues*, bool, bool& changed) override {
        changed = false;
        return errors::none;
    }

private:
    DatabaseColumnPtr columns_[4] = {new OrdersColumn(Column::region), new OrdersColumn(Column::customer),
                                     new OrdersColumn(Column::date), new OrdersColumn(Column::amount)};
};

// A value apart from its order, for formats that depend on it.
class OrderValue final : public DSFieldDataValue {
public:
    OrderValue(ValueType type, const void* value) : type_(type), value_(value) {}
    ValueType valueType() const override { return type_; }
    ErrorNumber getValue(const void*& value) override {
        value = value_;
        return errors::none;
    }
    void addRef() override {}
    void release() override {}

private:
    ValueType type_;
    const void* value_;
};

// Gives formulas and formats the values of one order after another.
class OrdersCursor final : public DSRecordCursor {
public:
    explicit OrdersCursor(std::vector<const Order*> rows)
        : rows_(std::move(rows)), variables_(new FLFormulaVariableSet) {}

    const Order& order(std::size_t row) const { return *rows_[row]; }
    std::size_t size() const { return rows_.size(); }
    void moveTo(std::size_t row) { current_ = row; }

    void addRef() override {}
    void release() override {}
    ErrorNumber getValue(RecordPlace place, const RDFieldDefinition& field, const void*& value) override;
    ErrorNumber getValues(RecordPlace, const RDFieldDefinition&, std::vector<const void*>&,
                          std::vector<BYTE>&) override {
        return errors::notSupported;
    }
    bool hasPreviousRecord() const override { return current_ > 0; }
    bool hasNextRecord() const override { return current_ + 1 < rows_.size(); }
    bool isInRepeatedGroupHeader() const override { return false; }
    WORD getDrillDownGroupLevel() const override { return 0; }
    DWORD getDataSourceHandle() const override { return 1; }
    FLFormulaVariableSet* getVariableSet() const override { return variables_.get(); }

private:
    std::vector<const Order*> rows_;
    std::size_t current_ = 0;
    std::vector<BYTE> result_;
    LONG day_ = noDay;
    double amount_ = 0;
    CountedPtr<FLFormulaVariableSet> variables_;
};

inline ErrorNumber OrdersCursor::getValue(RecordPlace place, const RDFieldDefinition& field,
                                          const void*& value) {
    value = nullptr;
    if (field.isFormulaBased()) {
        auto& formula = const_cast<RDFormulaFieldDefinitionBase&>(
            static_cast<const RDFormulaFieldDefinitionBase&>(field));
        if (ErrorNumber error = formula.evaluate(this)) return error;
        if (formula.result().isNone()) return errors::none;
        const ErrorNumber error = storeValue(formula.valueType(), formula.result(), result_);
        value = result_.data();
        return error;
    }
    if (field.getKind() == FieldKind::parameter) {
        // The user pressed Enter: every parameter has its default value.
        const auto& values = static_cast<const RDPromptingVarFieldDefinition&>(field).defaultValues();
        if (!values.empty()) value = values.front().value.get();
        return errors::none;
    }
    const std::size_t row = current_ + static_cast<std::size_t>(place) - 1;
    if (field.getKind() != FieldKind::database || row >= rows_.size()) return errors::none;
    const Order& order = *rows_[row];
    const auto& column = *static_cast<const RDDatabaseFieldDefinition&>(field).getColumn();
    switch (static_cast<const OrdersColumn&>(column).which) {
        case Column::region:
            value = order.region;
            break;
        case Column::customer:
            value = order.customer;
            break;
        case Column::date:
            day_ = makeDayNumber(2026, order.month, order.day);
            value = &day_;
            break;
        case Column::amount:
            amount_ = order.amount.value_or(0) * 100;
            if (order.amount) value = &amount_;
            break;
    }
    return errors::none;
}

}  // namespace sales
