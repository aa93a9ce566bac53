// A fixture that compiles and runs formulas over rows in memory, without a database or pages.
//
//     class Discounts : public FormulaTest {};
//     TEST_F(Discounts, AreTakenFromTheAmount) {
//         addColumn(u"Orders", u"Amount", ValueType::number);
//         records.rows = {{number(200)}, {number(50)}};
//         EXPECT_EQ(valueOf(u"{Orders.Amount} * 0.9"), number(180));
//         EXPECT_EQ(valueOf(u"formula = 7 \\ 2", QVFormulaSyntax::basic), number(3));
//         EXPECT_EQ(errorOf(u"1 / 0"), evaluationErrors::divisionByZero);
//     }
#pragma once

#include <gtest/gtest.h>

#include "fields/definitions/custom_function_field.h"
#include "formula/evaluator/value_text.h"
#include "support/memory_records.h"
#include "support/text.h"

namespace varnock {

inline void PrintTo(const FLValue& value, std::ostream* out) {
    *out << (value.isNone() ? "no value" : narrow(toFormulaText(value))) << " (kind "
         << int{BYTE(value.kind())} << ')';
}

inline FLValue number(double plain) {
    return FLValue::number(plain * 100);
}
inline FLValue currency(double plain) {
    return FLValue::currency(plain * 100);
}
inline FLValue truth(bool value) {
    return FLValue::boolean(value);
}
inline FLValue text(TextView value) {
    return FLValue::string(value);
}

class FormulaTest : public testing::Test {
protected:
    FormulaTest() { EXPECT_EQ(report.setUpError, errors::none); }
    ~FormulaTest() override { environment().setRecordSource(nullptr); }

    FLFormulaInterface& environment() { return *report.getFormulaInterface(); }
    RDFieldManager& fields() { return *report.getFieldManager(); }

    void addColumn(const CString& table, const CString& name, ValueType type) {
        report.database.addColumn(table, name, type);
    }
    // Adds a formula field that other formulas can use as "{@name}". It stays in use until the test ends.
    RDFormulaFieldDefinition& addFormula(const CString& name, const CString& formulaText,
                                         QVFormulaSyntax syntax = QVFormulaSyntax::varnock) {
        RDFormulaFieldDefinition* formula = nullptr;
        EXPECT_EQ(fields().createFormulaField(name, formula), errors::none);
        formula->setFormulaText(formulaText, syntax);
        used_.push_back(std::make_unique<FieldReference>(formula));
        return *formula;
    }
    RDCustomFunctionFieldDefinition& addFunction(const CString& name, const CString& formulaText,
                                                 QVFormulaSyntax syntax = QVFormulaSyntax::varnock) {
        RDCustomFunctionFieldDefinition* function = nullptr;
        EXPECT_EQ(fields().createCustomFunction(name, function), errors::none);
        function->setFormulaText(formulaText, syntax);
        used_.push_back(std::make_unique<FieldReference>(function));
        return *function;
    }

    // Returns the formula's value for the current record; no value if it reads a null. An error fails the
    // test.
    FLValue valueOf(const CString& formulaText, QVFormulaSyntax syntax = QVFormulaSyntax::varnock) {
        FLValue value;
        if (run(formulaText, syntax, value)) {
            const CZErrorInfoPtr error = getCurrentError();
            ADD_FAILURE() << narrow(formulaText) << ": "
                          << (error ? narrow(error->formatMessage()) : "unknown error");
        }
        return value;
    }
    // Returns the error of compiling or running the formula, or errors::none.
    ErrorNumber errorOf(const CString& formulaText, QVFormulaSyntax syntax = QVFormulaSyntax::varnock) {
        FLValue value;
        return run(formulaText, syntax, value);
    }

    MemoryReport report;
    MemoryRecords records;

private:
    ErrorNumber run(const CString& formulaText, QVFormulaSyntax syntax, FLValue& value) {
        RDFormulaFieldDefinition* formula = nullptr;
        if (ErrorNumber error = fields().createFormulaField(u"Tested", formula)) return error;
        const FieldReference used(formula);
        formula->setFormulaText(formulaText, syntax);
        if (ErrorNumber error = formula->compile()) return error;
        const ErrorNumber error = formula->evaluate(&records);
        value = formula->result();
        return error;
    }

    std::vector<std::unique_ptr<FieldReference>> used_;
};

}  // namespace varnock
