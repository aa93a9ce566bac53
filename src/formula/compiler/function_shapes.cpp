#include "formula/compiler/function_shapes.h"

#include <algorithm>
#include <iterator>
#include <numbers>

namespace varnock {

namespace {

// In the order of the numbers.
constexpr FunctionShape shapes[] = {
    {14, 15, "C", 'T'},           // Abs, Int
    {16, 16, "C", 'n'},           // Sgn
    {18, 24, "N", 'n'},           // Sin to Log
    {25, 25, "|N", 'n'},          // Rnd
    {26, 26, "N|N", 's'},         // Roman
    {27, 27, "CCNN|N", 'n'},      // DDB
    {28, 28, "NNC|CN", 'n'},      // FV
    {29, 29, "NNNC|CN", 'n'},     // IPmt
    {30, 30, "M|N", 'n'},         // IRR
    {31, 31, "MNN", 'n'},         // MIRR
    {32, 32, "NCC|CN", 'n'},      // NPer
    {33, 33, "NM", 'n'},          // NPV
    {34, 34, "NNC|CN", 'n'},      // Pmt
    {35, 35, "NNNC|CN", 'n'},     // PPmt
    {36, 36, "NNC|CN", 'n'},      // PV
    {37, 37, "NCC|CNN", 'n'},     // Rate
    {38, 38, "CCN", 'n'},         // SLN
    {39, 39, "CCNN|N", 'n'},      // DB
    {40, 41, "NN", 'n'},          // Effect, Nominal
    {42, 43, "NNCNNN", 'n'},      // CUMIPMT, CUMPRINC
    {44, 44, "CF", 'n'},          // FVSchedule
    {45, 45, "DDCC|N", 'n'},      // IntRate
    {46, 48, "DDN|N", 'n'},       // CoupDayBS, CoupDaysNC, CoupDays
    {49, 50, "DDN", 'd'},         // CoupNCD, CoupPCD
    {51, 51, "DDN", 'n'},         // CoupNum
    {52, 53, "NN", 'n'},          // DollarFR, DollarDE
    {54, 54, "NNNC", 'n'},        // ISPMT
    {55, 55, "ME|N", 'n'},        // XIRR
    {56, 56, "NME", 'n'},         // XNPV
    {57, 57, "DDCC|N", 'n'},      // DISC
    {58, 59, "DDN", 'n'},         // TBillEq, TBillPrice
    {60, 60, "DDC", 'n'},         // TBillYield
    {61, 61, "DDDNCN|N", 'n'},    // ACCRINT
    {62, 62, "DDNC|N", 'n'},      // ACCRINTM
    {63, 63, "DD|B", 'n'},        // DAYS360
    {64, 64, "DDCN|N", 'n'},      // Received
    {65, 66, "DDNNN|N", 'n'},     // Duration, MDuration
    {67, 67, "DDNNCN|N", 'n'},    // Price
    {68, 68, "DDNC|N", 'n'},      // PriceDisc
    {69, 69, "DDDNN|N", 'n'},     // PriceMat
    {70, 70, "DDNCCN|N", 'n'},    // Yield
    {71, 71, "DDCC|N", 'n'},      // YieldDisc
    {72, 72, "DDDNC|N", 'n'},     // YieldMat
    {73, 73, "DD|N", 'n'},        // YearFrac
    {74, 75, "CDDCNN|N", 'n'},    // AmorLINC, AmorDEGRC
    {76, 76, "CCNNN|NB", 'n'},    // VDB
    {77, 77, "DDDDNNCN|N", 'n'},  // OddFPrice
    {78, 78, "DDDDNCCN|N", 'n'},  // OddFYield
    {79, 79, "DDDNNCN|N", 'n'},   // OddLPrice
    {80, 80, "DDDNCCN|N", 'n'},   // OddLYield
    {81, 81, "CCNN", 'n'},        // SYD
    {86, 87, "C|I", 'T'},         // Round, Truncate
    {123, 123, "N|B", 's'},       // MonthName
    {124, 124, "N|BN", 's'},      // WeekdayName
    {125, 125, "SNX", 'x'},       // DateAdd
    {126, 126, "SXX|N", 'n'},     // DateDiff
    {127, 127, "SX|NN", 'n'},     // DatePart
    {128, 128, "NNN", 'd'},       // DateSerial
    {129, 129, "NNN", 't'},       // TimeSerial
    {130, 130, "", 'n'},          // Timer
    {145, 145, "", 't'},          // CurrentTime
    {146, 146, "", 'd'},          // CurrentDate
    {147, 147, "", 'x'},          // CurrentDateTime
    {148, 150, "D", 'n'},         // Year, Month, Day
    {151, 151, "D|N", 'n'},       // DayOfWeek
    {152, 152, "S", 'n'},         // Length
    {153, 157, "S", 's'},         // TrimLeft to ProperCase
    {158, 158, "S", 'b'},         // IsNumeric
    {162, 162, "C", 'b'},         // CBool
    {163, 163, "C|II", 's'},      // ToWords
    {164, 164, "SI", 's'},        // ReplicateString
    {165, 165, "SN|N", 's'},      // Mid
    {167, 167, "N", 's'},         // Space
    {168, 168, "SS|N", 'n'},      // StrCmp
    {169, 169, "S", 's'},         // Trim
    {170, 171, "SN", 's'},        // Left, Right
    {172, 172, "AS|BN", 'A'},     // Filter
    {173, 173, "SSS|NNN", 's'},   // Replace
    {174, 174, "A|S", 's'},       // Join
    {175, 175, "S|SNN", 'A'},     // Split
    {177, 177, "SS|NN", 'n'},     // InStrRev
    {178, 178, "S", 's'},         // StrReverse
    {179, 179, "S", 'n'},         // Val
    {180, 181, "N", 's'},         // Chr, ChrW
    {182, 183, "S", 'n'},         // Asc, AscW
    {184, 184, "N", 'a'},         // NextNBusinessDays
    {186, 212, "", 'r'},          // the date ranges around today
};

// From `first` on, one value after the other.
struct ConstantRow {
    WORD first;
    const char* values;
};

constexpr ConstantRow smallConstants[] = {
    {131, "0"},        // qvUseSystem
    {132, "1234567"},  // the days of the week
    {139, "123"},      // qvFirstJan1, qvFirstFourDays, qvFirstFullWeek
    {231, "01324"},    // default, left, right, centred, justified
    {236, "6687"},     // default, top, bottom, centred
    {240, "01234"},    // line styles
    {245, "0123"},     // date and time order
    {249, "021"},      // year-month-day, month-day-year, day-month-year
    {252, "012"},      // short, long and no year
    {255, "01234"},    // month forms
    {260, "012"},      // day forms
    {263, "201"},      // no, short and long leading day
    {266, "012"},      // system formats
    {269, "01"},       // hours of the day
    {271, "201"},      // no hour, leading zero, numeric
    {274, "201"},      // the same for minutes
    {277, "201"},      // and seconds
    {280, "01"},       // AM and PM before or after
    {282, "01234"},    // booleans
    {287, "0123"},     // negative numbers
    {291, "1032"},     // places of the currency symbol
    {295, "012"},      // kinds of currency symbol
    {298, "012"},      // plain, RTF and HTML text
    {301, "012"},      // short, long and no day of the week
    {304, "01"},       // before or after the date
    {306, "01234"},    // what encloses it
    {311, "012"},      // short, long and no era
    {314, "123"},      // calendars
    {317, "0123"},     // font styles
};

constexpr DWORD colours[] = {0x000000, 0x000080, 0x008000, 0x008080, 0x800000,  0x800080,
                             0x808000, 0x808080, 0xC0C0C0, 0x0000FF, 0x00FF00,  0x00FFFF,
                             0xFF0000, 0xFF00FF, 0xFFFF00, 0xFFFFFF, 0xFFFFFFFF};
constexpr LONG firstColour = 213;

}  // namespace

const FunctionShape* functionShape(LONG id) noexcept {
    const auto found = std::ranges::lower_bound(shapes, id, {}, &FunctionShape::last);
    return found != std::end(shapes) && found->first <= id ? found : nullptr;
}

bool constantOfFunction(LONG id, double& engineNumber) noexcept {
    constexpr LONG pi = 17;
    if (id == pi) {
        engineNumber = std::numbers::pi * 100.0;
        return true;
    }
    if (id >= firstColour && id < firstColour + std::ssize(colours)) {
        engineNumber = colours[id - firstColour] * 100.0;
        return true;
    }
    for (const ConstantRow& row : smallConstants) {
        const LONG place = id - row.first;
        if (place < 0) break;
        const char* value = row.values;
        for (LONG i = 0; i < place && *value; ++i) ++value;
        if (!*value) continue;
        engineNumber = (*value - '0') * 100.0;
        return true;
    }
    return false;
}

}  // namespace varnock
