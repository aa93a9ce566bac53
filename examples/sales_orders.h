// Thirty orders in memory, and what makes them a database that a report can be built on.
#pragma once

#include <optional>

#include "fields/definitions/database_field.h"
#include "fields/definitions/formula_field_base.h"
#include "fields/definitions/parameter_field.h"
#include "formula/environment/record_source.h"
#include "formula/evaluator/stored_values.h"
#include "formula/variables/variable_set.h"
#include "foundation/dates/day_numbers.h"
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
    {u"East", u"Orient Tea", 1, 23, 640.00},   {u"East", u"Orient Tea", 2, 12, 2750.00},
    {u"East", u"Orient Tea", 3, 1, 118.60},    {u"East", u"Orient Tea", 3, 17, 1310.10},
    {u"East", u"東京書店", 1, 12, 9870.00},    {u"East", u"東京書店", 2, 3, 1130.40},
    {u"East", u"東京書店", 2, 20, 415.00},     {u"East", u"東京書店", 3, 9, 5300.25},
    {u"East", u"東京書店", 3, 25, 780.00},     {u"North", u"Ahlgren AB", 1, 15, 415.25},
    {u"North", u"Ahlgren AB", 2, 2, 1999.99},  {u"North", u"Ahlgren AB", 2, 17, 560.00},
    {u"North", u"Ahlgren AB", 3, 6, 745.80},   {u"North", u"Ahlgren AB", 3, 23, 2645.00},
    {u"North", u"Berg & Sons", 1, 8, 1250.00}, {u"North", u"Berg & Sons", 1, 22, 2210.75},
    {u"North", u"Berg & Sons", 2, 9, 84.10},   {u"North", u"Berg & Sons", 2, 27, 3120.00},
    {u"North", u"Berg & Sons", 3, 13, 990.00}, {u"North", u"Berg & Sons", 3, 30, 1875.45},
    {u"South", u"Casa Verde", 1, 9, 320.50},   {u"South", u"Casa Verde", 1, 29, {}},
    {u"South", u"Casa Verde", 2, 16, 1475.30}, {u"South", u"Casa Verde", 3, 4, 2080.00},
    {u"South", u"Casa Verde", 3, 20, 505.55},  {u"South", u"Luna Café", 1, 19, 78.90},
    {u"South", u"Luna Café", 2, 5, 150.00},    {u"South", u"Luna Café", 2, 24, 92.75},
    {u"South", u"Luna Café", 3, 11, 64.40},    {u"South", u"Luna Café", 3, 27, 210.00},
};

class OrdersColumn final : public DatabaseColumn {
public:
    enum class Name { region, customer, date, amount };
    explicit OrdersColumn(Name column) : name(column) {}

    CString tableName() const override { return u"Orders"; }
    CString columnName() const override {
        constexpr const char16_t* names[] = {u"Region", u"Customer", u"Date", u"Amount"};
        return names[static_cast<int>(name)];
    }
    ValueType valueType() const override {
        return name == Name::date     ? ValueType::date
               : name == Name::amount ? ValueType::currency
                                      : ValueType::string;
    }
    DWORD valueLength() const override {
        return valueType() == ValueType::string ? 64 : storedLength(valueType());
    }
    void addRef() override { ++uses_; }
    void release() override {
        if (--uses_ == 0) delete this;
    }

    const Name name;

private:
    int uses_ = 0;
};

// The report stores nothing of it: the rows belong to this program.
class OrdersDatabase final : public ReportDatabase {
public:
    ErrorNumber getColumns(std::vector<DatabaseColumnPtr>& columns) override {
        using enum OrdersColumn::Name;
        columns.clear();
        for (const auto name : {region, customer, date, amount}) columns.push_back(new OrdersColumn(name));
        return errors::none;
    }
    ErrorNumber save(TslvStream&) const override { return errors::none; }
    ErrorNumber load(TslvStream&) override { return errors::none; }
};

// Gives formulas and formats the values of one order after another.
class OrdersCursor final : public DSRecordCursor {
public:
    void moveTo(std::size_t row) { current_ = row; }

    ErrorNumber getValue(RecordPlace place, const RDFieldDefinition& field, const void*& value) override {
        value = nullptr;
        if (field.isFormulaBased()) return calculate(field, value);
        if (field.getKind() == FieldKind::parameter) {
            // Nobody is asked: every parameter has its default value.
            value =
                static_cast<const RDPromptingVarFieldDefinition&>(field).defaultValues().at(0).value.get();
            return errors::none;
        }
        const std::size_t row = current_ + static_cast<std::size_t>(place) - 1;
        if (field.getKind() != FieldKind::database || row >= std::size(orders)) return errors::none;
        const Order& order = orders[row];
        const auto& column = *static_cast<const RDDatabaseFieldDefinition&>(field).getColumn();
        switch (static_cast<const OrdersColumn&>(column).name) {
            case OrdersColumn::Name::region:
                value = order.region;
                break;
            case OrdersColumn::Name::customer:
                value = order.customer;
                break;
            case OrdersColumn::Name::date:
                day_ = makeDayNumber(2026, order.month, order.day);
                value = &day_;
                break;
            case OrdersColumn::Name::amount:
                amount_ = order.amount.value_or(0) * 100;
                if (order.amount) value = &amount_;
                break;
        }
        return errors::none;
    }
    ErrorNumber getValues(RecordPlace, const RDFieldDefinition&, std::vector<const void*>&,
                          std::vector<BYTE>&) override {
        return errors::notSupported;
    }
    bool hasPreviousRecord() const override { return current_ > 0; }
    bool hasNextRecord() const override { return current_ + 1 < std::size(orders); }
    bool isInRepeatedGroupHeader() const override { return false; }
    WORD getDrillDownGroupLevel() const override { return 0; }
    DWORD getDataSourceHandle() const override { return 1; }
    FLFormulaVariableSet* getVariableSet() const override { return variables_.get(); }
    void addRef() override {}
    void release() override {}

private:
    ErrorNumber calculate(const RDFieldDefinition& field, const void*& value) {
        auto& formula = const_cast<RDFormulaFieldDefinitionBase&>(
            static_cast<const RDFormulaFieldDefinitionBase&>(field));
        if (ErrorNumber error = formula.evaluate(this)) return error;
        if (formula.result().isNone()) return errors::none;
        const ErrorNumber error = storeValue(formula.valueType(), formula.result(), result_);
        value = result_.data();
        return error;
    }

    std::size_t current_ = 0;
    LONG day_ = noDay;
    double amount_ = 0;
    std::vector<BYTE> result_;
    CountedPtr<FLFormulaVariableSet> variables_{new FLFormulaVariableSet};
};

}  // namespace sales
