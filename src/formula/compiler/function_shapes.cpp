#include "formula/compiler/function_shapes.h"

#include <algorithm>
#include <iterator>
#include <numbers>

#include "formula/builtin_functions/function_ids.h"

namespace varnock {

using namespace functionIds;

namespace {

// In the order of the numbers.
constexpr FunctionShape shapes[] = {
    {Abs, "C", 'T', Int},
    {Sgn, "C", 'n'},
    {Sin, "N", 'n', Log},
    {Rnd, "|N", 'n'},
    {Roman, "N|N", 's'},
    {DDB, "CCNN|N", 'n'},
    {FV, "NNC|CN", 'n'},
    {IPmt, "NNNC|CN", 'n'},
    {IRR, "M|N", 'n'},
    {MIRR, "MNN", 'n'},
    {NPer, "NCC|CN", 'n'},
    {NPV, "NM", 'n'},
    {Pmt, "NNC|CN", 'n'},
    {PPmt, "NNNC|CN", 'n'},
    {PV, "NNC|CN", 'n'},
    {Rate, "NCC|CNN", 'n'},
    {SLN, "CCN", 'n'},
    {DB, "CCNN|N", 'n'},
    {Effect, "NN", 'n', Nominal},
    {CUMIPMT, "NNCNNN", 'n', CUMPRINC},
    {FVSchedule, "CF", 'n'},
    {IntRate, "DDCC|N", 'n'},
    {CoupDayBS, "DDN|N", 'n', CoupDays},
    {CoupNCD, "DDN", 'd', CoupPCD},
    {CoupNum, "DDN", 'n'},
    {DollarFR, "NN", 'n', DollarDE},
    {ISPMT, "NNNC", 'n'},
    {XIRR, "ME|N", 'n'},
    {XNPV, "NME", 'n'},
    {DISC, "DDCC|N", 'n'},
    {TBillEq, "DDN", 'n', TBillPrice},
    {TBillYield, "DDC", 'n'},
    {ACCRINT, "DDDNCN|N", 'n'},
    {ACCRINTM, "DDNC|N", 'n'},
    {DAYS360, "DD|B", 'n'},
    {Received, "DDCN|N", 'n'},
    {Duration, "DDNNN|N", 'n', MDuration},
    {Price, "DDNNCN|N", 'n'},
    {PriceDisc, "DDNC|N", 'n'},
    {PriceMat, "DDDNN|N", 'n'},
    {Yield, "DDNCCN|N", 'n'},
    {YieldDisc, "DDCC|N", 'n'},
    {YieldMat, "DDDNC|N", 'n'},
    {YearFrac, "DD|N", 'n'},
    {AmorLINC, "CDDCNN|N", 'n', AmorDEGRC},
    {VDB, "CCNNN|NB", 'n'},
    {OddFPrice, "DDDDNNCN|N", 'n'},
    {OddFYield, "DDDDNCCN|N", 'n'},
    {OddLPrice, "DDDNNCN|N", 'n'},
    {OddLYield, "DDDNCCN|N", 'n'},
    {SYD, "CCNN", 'n'},
    {Round, "C|I", 'T', Truncate},
    {MonthName, "N|B", 's'},
    {WeekdayName, "N|BN", 's'},
    {DateAdd, "SNX", 'x'},
    {DateDiff, "SXX|N", 'n'},
    {DatePart, "SX|NN", 'n'},
    {DateSerial, "NNN", 'd'},
    {TimeSerial, "NNN", 't'},
    {Timer, "", 'n'},
    {CurrentTime, "", 't'},
    {CurrentDate, "", 'd'},
    {CurrentDateTime, "", 'x'},
    {Year, "D", 'n', Day},
    {DayOfWeek, "D|N", 'n'},
    {Length, "S", 'n'},
    {TrimLeft, "S", 's', ProperCase},
    {IsNumeric, "S", 'b'},
    {CBool, "C", 'b'},
    {ToWords, "C|II", 's'},
    {ReplicateString, "SI", 's'},
    {Mid, "SN|N", 's'},
    {Space, "N", 's'},
    {StrCmp, "SS|N", 'n'},
    {Trim, "S", 's'},
    {Left, "SN", 's', Right},
    {Filter, "AS|BN", 'A'},
    {Replace, "SSS|NNN", 's'},
    {Join, "A|S", 's'},
    {Split, "S|SNN", 'A'},
    {InStrRev, "SS|NN", 'n'},
    {StrReverse, "S", 's'},
    {Val, "S", 'n'},
    {Chr, "N", 's', ChrW},
    {Asc, "S", 'n', AscW},
    {NextNBusinessDays, "N", 'a'},
    {WeekToDateFromSun, "", 'r', LastYearYTD},
};

// From `first` on, one value after the other.
struct ConstantRow {
    WORD first;
    const char* values;
};

constexpr ConstantRow smallConstants[] = {
    {qvUseSystem, "0"},
    {qvSunday, "1234567"},                      // the days of the week
    {qvFirstJan1, "123"},                       // what the first week of a year is
    {qvDefaultHorAligned, "01324"},             // default, left, right, centred, justified
    {qvDefaultVerAligned, "6687"},              // default, top, bottom, centred
    {qvNoLine, "01234"},                        // line styles
    {qvDateThenTime, "0123"},                   // date and time order
    {qvYearMonthDay, "021"},                    // year-month-day, month-day-year, day-month-year
    {qvShortYear, "012"},                       // short, long and no year
    {qvNumericMonth, "01234"},                  // month forms
    {qvNumericDay, "012"},                      // day forms
    {qvNoLeadingDay, "201"},                    // no, short and long leading day
    {qvWindowsLong, "012"},                     // system formats
    {qvTwelveHour, "01"},                       // hours of the day
    {qvNoHour, "201"},                          // no hour, leading zero, numeric
    {qvNoMinute, "201"},                        // the same for minutes
    {qvNoSecond, "201"},                        // and seconds
    {qvAMPMBefore, "01"},                       // AM and PM before or after
    {qvTrueOrFalse, "01234"},                   // booleans
    {qvNoNegativeSign, "0123"},                 // negative numbers
    {qvLeadingCurrencyInsideNegative, "1032"},  // places of the currency symbol
    {qvNoCurrencySymbol, "012"},                // kinds of currency symbol
    {qvUninterpretedText, "012"},               // plain, RTF and HTML text
    {qvShortDayOfWeek, "012"},                  // short, long and no day of the week
    {qvLeadingDayOfWeek, "01"},                 // before or after the date
    {qvDayOfWeekNotEnclosed, "01234"},          // what encloses it
    {qvShortEra, "012"},                        // short, long and no era
    {qvGregorianCalendar, "123"},               // calendars
    {qvRegular, "0123"},                        // font styles
};

constexpr DWORD colours[] = {0x000000, 0x000080, 0x008000, 0x008080, 0x800000,  0x800080,
                             0x808000, 0x808080, 0xC0C0C0, 0x0000FF, 0x00FF00,  0x00FFFF,
                             0xFF0000, 0xFF00FF, 0xFFFF00, 0xFFFFFF, 0xFFFFFFFF};

}  // namespace

const FunctionShape* functionShape(LONG id) noexcept {
    const auto behind = std::ranges::upper_bound(shapes, id, {}, &FunctionShape::first);
    return behind != std::begin(shapes) && id <= behind[-1].last ? behind - 1 : nullptr;
}

bool constantOfFunction(LONG id, double& engineNumber) noexcept {
    if (id == qvPi) {
        engineNumber = std::numbers::pi * 100.0;
        return true;
    }
    if (isFrom(id, qvBlack, qvNoColor)) {
        engineNumber = colours[id - qvBlack] * 100.0;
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
