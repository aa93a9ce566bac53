// Functions for loans, securities and depreciation, compared with the results that spreadsheets publish.
#include <random>
#include <sstream>

#include "platform/text/code_page.h"
#include "support/formula_fixture.h"

namespace varnock {
namespace {

struct Case {
    const char* formula;
    double value;
};

class FinancialFunctions : public FormulaTest {};

TEST_F(FinancialFunctions, GiveThePublishedValues) {
    const Case cases[] = {
        {"Pmt(0.08/12,10,10000)", -1037.03208936},
        {"FV(0.06/12,10,-200,-500,1)", 2581.40337406},
        {"PV(0.08/12,240,500)", -59777.1458512},
        {"Rate(48,-200,8000)", 0.00770147248},
        {"Rate(30,-16000,100000)", 0.158039253},
        {"Rate(30,-16000,100000,0,0,10)", 0.158039253},
        {"NPer(0.12/12,-100,-1000,10000,1)", 59.6738657},
        {"IPmt(0.1/12,1,36,8000)", -66.6666667},
        {"PPmt(0.1/12,1,24,2000)", -75.6231860},
        {"ISPMT(0.1/12,1,36,8000000)", -64814.8148},
        {"CUMIPMT(0.09/12,360,125000,13,24,0)", -11135.2321308},
        {"CUMPRINC(0.09/12,360,125000,13,24,0)", -934.107123421},
        {"DDB(2400,300,10,1,2)", 480},
        {"DDB(1000,100,5,5)", 29.6},
        {"DB(1000000,100000,6,1,7)", 186083.333333},
        {"SYD(30000,7500,10,1)", 4090.90909091},
        {"VDB(2400,300,10,0,0.875,1.5)", 315},
        {"VDB(1000,100,1,0.5,1)", 450},
        {"VDB(10000,2000,5,0,1/12)", 4000 / 12.0},
        {"VDB(2400,120,4.5,4,4.5,1)", 249.523809524},
        {"VDB(1000,100,1.5,0,1.5)", 900},
        {"VDB(1000,0,0.5,0,0.25)", 500},
        {"VDB(1000,0,5,4,5,True)", 51.84},
        {"AmorDEGRC(2400,Date(2008,8,19),Date(2008,12,31),300,1,0.15,1)", 776},
        {"AmorLINC(2400,Date(2008,8,19),Date(2008,12,31),300,1,0.15,1)", 360},
        {"IRR([-70000,12000,15000,18000,21000,26000])", 0.0866309480},
        {"MIRR([-120000,39000,30000,21000,37000,46000],0.10,0.12)", 0.126094130},
        {"NPV(0.1,[-10000,3000,4200,6800])", 1188.44341234},
        {"XIRR([-100,120],[Date(2025,3,1),Date(2025,3,15)])", 114.97601993},
        {"XIRR([-10000,2750,4250,3250,2750],[Date(2008,1,1),Date(2008,3,1),Date(2008,10,30),Date(2009,2,15),"
         "Date(2009,4,1)])",
         0.373362535},
        {"XNPV(0.09,[-10000,2750,4250,3250,2750],[Date(2008,1,1),Date(2008,3,1),Date(2008,10,30),Date(2009,2,"
         "15),Date(2009,4,1)])",
         2086.64760203},
        {"Price(Date(2008,2,15),Date(2017,11,15),0.0575,0.065,100,2,0)", 94.6343616},
        {"Yield(Date(2008,2,15),Date(2016,11,15),0.0575,95.04287,100,2,0)", 0.0650000069},
        {"Duration(Date(2008,1,1),Date(2016,1,1),0.08,0.09,2,1)", 5.99377496},
        {"Duration(Date(2010,1,1),Date(2020,1,1),0.05,0.0000000001,2)", 8.41666667},
        {"MDuration(Date(2008,1,1),Date(2016,1,1),0.08,0.09,2,1)", 5.73566981},
        {"CoupDayBS(Date(2011,1,25),Date(2011,11,15),2,1)", 71},
        {"CoupDaysNC(Date(2011,1,25),Date(2011,11,15),2,1)", 110},
        // The security matures at the end of a month, so its coupons are due at the end of August, too: two
        // days after the 29th.
        {"CoupNCD(Date(2001,8,29),Date(2003,2,28),2) - Date(2001,8,29)", 2},
        {"CoupNCD(Date(2001,8,31),Date(2003,2,28),2) - Date(2002,2,28)", 0},
        {"CoupNum(Date(2001,8,29),Date(2003,2,28),2)", 4},
        {"TBillEq(Date(2008,3,31),Date(2008,6,1),0.0914)", 0.0941514936},
        {"TBillYield(Date(2008,3,31),Date(2008,6,1),98.45)", 0.0914169629},
        {"ACCRINT(Date(2008,3,1),Date(2008,8,31),Date(2008,5,1),0.1,1000,2,0)", 16.6666667},
        {"ACCRINTM(Date(2008,4,1),Date(2008,6,15),0.1,1000,3)", 20.5479452},
        {"ACCRINTM(Date(2008,4,1),Date(2008,4,1),0.1,1000,3)", 0},
        {"IntRate(Date(2008,2,15),Date(2008,5,15),1000000,1014420,2)", 0.05768},
        {"Received(Date(2008,2,15),Date(2008,5,15),1000000,0.0575,2)", 1014584.65441},
        {"PriceDisc(Date(2008,2,16),Date(2008,3,1),0.0525,100,2)", 99.7958333},
        {"PriceMat(Date(2008,2,15),Date(2008,4,13),Date(2007,11,11),0.061,0.061,0)", 99.9844989},
        {"YieldDisc(Date(2008,2,16),Date(2008,3,1),99.795,100,2)", 0.0528225720},
        {"YieldMat(Date(2008,3,15),Date(2008,11,3),Date(2007,11,8),0.0625,100.0123,0)", 0.0609543337},
        {"Yield(Date(2024,11,15),Date(2025,11,15),0,20,200,2)", 4.32455532},
        // With months of 30 days, no time passes from the 30th to the 31st, so calendar days count.
        {"YieldDisc(Date(2025,12,30),Date(2025,12,31),99.99,100)", 0.0360036004},
        {"Yield(Date(2025,12,31),Date(2026,1,1),0.05,99.99,100,2)", 0.0351253781},
        {"OddFPrice(Date(2008,11,11),Date(2021,3,1),Date(2008,10,15),Date(2009,3,1),0.0785,0.0625,100,2,1)",
         113.597717},
        {"OddFYield(Date(2008,11,11),Date(2021,3,1),Date(2008,10,15),Date(2009,3,1),0.0575,84.50,100,2,0)",
         0.0772455416},
        {"OddLPrice(Date(2008,2,7),Date(2008,6,15),Date(2007,10,15),0.0375,0.0405,100,2,0)", 99.8782860},
        {"OddLYield(Date(2008,4,20),Date(2008,6,15),Date(2007,12,24),0.0375,99.875,100,2,0)", 0.0451922356},
        {"DollarFR(1.125,16)", 1.02},
        {"Effect(0.0525,4)", 0.0535426674},
        {"FVSchedule(1,[0.09,0.11,0.1])", 1.33089},
        {"YearFrac(Date(2012,1,1),Date(2012,7,30),1)", 0.576502732},
        {"YearFrac(Date(2012,1,30),Date(2012,3,31)) * 360", 60},
    };
    for (const Case& tested : cases) {
        const FLValue value = valueOf(fromUtf8(tested.formula));
        EXPECT_NEAR(value.engineNumber() / 100, tested.value, std::abs(tested.value) * 1e-8)
            << tested.formula;
    }
}

TEST_F(FinancialFunctions, FindTheRateOfAnyLoanAndSavingsPlan) {
    std::mt19937 random(1);
    const auto between = [&](double least, double most) {
        return std::uniform_real_distribution(least, most)(random);
    };
    for (int i = 0; i < 400; ++i) {
        const int years = 2 + i % 29;
        const double rate = between(0.001, 0.4);
        const double grown = std::pow(1 + rate, years);
        std::ostringstream formula;
        formula.precision(17);
        if (i % 2) {
            formula << "Rate(" << years << ',' << -rate * grown / (grown - 1) << ",1)";
        } else {
            formula << "IRR([";
            for (int year = 0; year < years; ++year) formula << "-1,";
            formula << (grown - 1) * (1 + rate) / rate << "])";
        }
        EXPECT_NEAR(valueOf(fromUtf8(formula.str())).engineNumber() / 100, rate, 1e-6) << formula.str();
    }
}

TEST_F(FinancialFunctions, DepreciateInMonthsAsMuchAsInAllYears) {
    for (const auto& [worth, life] : {std::pair<std::string, std::string>("10000,2000,", "5"),
                                      {"10000,1000,", "5"},
                                      {"2400,0,", "4.5"},
                                      {"1000,900,", "3"}}) {
        const std::string asset = "VDB(" + worth + life + ",";
        const std::string formula = "NumberVar all := 0; NumberVar m; for m := 1 to 12 * " + life +
                                    " do all := all + " + asset + "(m - 1) / 12, m / 12); all / " + asset +
                                    "0, " + life + ")";
        EXPECT_NEAR(valueOf(fromUtf8(formula)).engineNumber() / 100, 1, 1e-9) << formula;
    }
}

}  // namespace
}  // namespace varnock
