// The options of field formats: their defaults, how they are saved and merged, and the patterns in which a
// locale describes dates and times.
#include <gtest/gtest.h>

#include "fields/formats/field_format.h"
#include "fields/manager/field_manager_base.h"
#include "foundation/files/memory_files.h"
#include "platform/locale/locale_items.h"
#include "support/memory_stream.h"
#include "support/text.h"

namespace varnock {
namespace {

// Reads fields whose kinds are given by letters: b 8 bits, s 16 bits, l 32 bits, p packed into 15 bits, P
// into 31, t text.
std::string readFields(TslvStream& stream, const char* fields) {
    std::string result;
    for (; *fields; ++fields) {
        LONG number = 0;
        CString text;
        ErrorNumber error;
        switch (*fields) {
            case 'b':
                error = stream.readInt8(number);
                break;
            case 's':
                error = stream.readInt16(number);
                break;
            case 'l':
                error = stream.readInt32(number);
                break;
            case 'p':
                error = stream.readPackedInt15(number);
                break;
            case 'P':
                error = stream.readPackedInt31(number);
                break;
            default:
                error = stream.readString(text);
        }
        EXPECT_EQ(error, errors::none);
        if (!result.empty()) result += ' ';
        result += *fields == 't' ? narrow(text) : std::to_string(number);
    }
    return result;
}

void openRecord(TslvStream& stream, WORD tag, WORD expectedVersion = TslvStream::reportVersion) {
    WORD version = TslvStream::reportVersion;
    ASSERT_EQ(stream.openRecord(tag, version, TslvStream::defaultStopTag), errors::none);
    EXPECT_EQ(version, expectedVersion);
}

// Gives every option another value than its default.
void setAllOptions(RDFieldFormat& format) {
    format.common().suppressIfDuplicated = true;
    format.common().useSystemDefaults = false;
    for (RDNumericFieldFormat* number : {&format.currency(), &format.number()}) {
        number->accountingFormat = true;
        number->suppressIfZero = true;
        number->negativeType = NegativeType::bracketed;
        number->displayReverseSign = true;
        number->thousandsSeparators = false;
        number->useLeadingZero = false;
        number->setDecimalPlaces(4);
        number->setRoundingType(RoundingType::toTenth);
        number->currencySymbolType = CurrencySymbolType::floatingSymbol;
        number->useOneSymbolPerPage = true;
        number->currencyPosition = CurrencyPosition::trailingOutsideNegative;
        number->thousandSymbol = u"th";
        number->decimalSymbol = u"de";
        number->currencySymbol = u"cu";
        number->allowFieldClipping = false;
        number->zeroValueString = u"ze";
    }
    format.boolean().outputType = BooleanOutputType::oneOrZero;
    RDDateFieldFormat& date = format.date();
    date.windowsDefaultType = DateWindowsDefaultType::notUsed;
    date.dateOrder = DateOrder::dayMonthYear;
    date.yearType = YearType::longYear;
    date.monthType = MonthType::longMonth;
    date.dayType = DayType::noDay;
    date.firstSeparator = u"f";
    date.secondSeparator = u"s";
    date.leadingDayType = LeadingDayType::longDay;
    date.leadingDayPosition = LeadingDayPosition::trailing;
    date.leadingDayEnclosure = LeadingDayEnclosure::fullwidthBrackets;
    date.leadingDaySeparator = u"l";
    date.eraType = DateEraType::shortEra;
    date.calendarType = DateCalendarType::thai;
    date.prefixSeparator = u"p";
    date.suffixSeparator = u"x";
    RDTimeFieldFormat& time = format.time();
    time.timeBase = TimeBase::twentyFourHours;
    time.amPmType = AmPmType::before;
    time.hourType = TimeElementType::none;
    time.minuteType = TimeElementType::blankForZero;
    time.secondType = TimeElementType::none;
    time.pmString = u"p";
    time.amString = u"a";
    time.minuteSecondSeparator = u"m";
    time.hourMinuteSeparator = u"h";
    format.dateTime().order = DateTimeOrder::timeOnly;
    format.dateTime().separator = u"d";
    RDStringFieldFormat& string = format.string();
    string.wordWrap = false;
    string.firstLineIndent = -2;
    string.leftIndent = 3;
    string.rightIndent = 4;
    string.lineSpacing = 5;
    string.lineSpacingType = LineSpacingType::exact;
    string.characterSpacing = 6;
    string.maximumLines = 7;
    string.textFormat = TextFormat::html;
    string.furtherSetting = 8;
}

template <class Visit>
void forEachPart(const RDFieldFormat& format, Visit&& visit) {
    for (const RDFormatOptionsBase* part : std::initializer_list<const RDFormatOptionsBase*>{
             &format.common(), &format.currency(), &format.number(), &format.boolean(), &format.date(),
             &format.time(), &format.dateTime(), &format.string()}) {
        visit(*part);
    }
}

// Returns the bits of the options that differ, for each part of the formats. Some options share a bit.
std::vector<DWORD> differences(const RDFieldFormat& a, const RDFieldFormat& b) {
    std::vector<const RDFormatOptionsBase*> others;
    forEachPart(b, [&](const RDFormatOptionsBase& part) { others.push_back(&part); });
    std::vector<DWORD> result;
    forEachPart(a, [&](const RDFormatOptionsBase& part) {
        DWORD bits = 0;
        for (DWORD bit = 1; bit < 0x10000; bit <<= 1) {
            if (part.isOptionDifferent(bit, *others[result.size()])) bits |= bit;
        }
        result.push_back(bits);
    });
    return result;
}

TEST(FieldFormat, KeepsTheLayoutOfItsRecords) {
    struct Case {
        WORD record;
        WORD options;
        const char* fields;
        const char* values;
        int formulas;
    };
    const char* const number = "1 3 0 0 4 10 2 1 3 th de cu 0 1 1 ze";
    const Case cases[]{{241, 240, "ss", "1 0", 1},
                       {249, 248, "spsssppsptttssst", number, 14},  // the record for currencies
                       {249, 248, "spsssppsptttssst", number, 14},
                       {239, 238, "p", "4", 1},
                       {243, 242, "pppppppptttttpp", "1 1 3 2 1 2 0 7 p f s x l 1 4", 15},
                       {247, 246, "ppppptttt", "1 0 2 1 2 a p h m", 9},
                       {245, 244, "pt", "3 d", 2},
                       {251, 250, "plllsppllp", "0 -2 3 4 7 2 1 5 6 8", 6}};
    RDFieldFormat format;
    setAllOptions(format);
    TslvStream stream = memoryStream();
    ASSERT_EQ(format.save(stream), errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);
    ASSERT_EQ(loadMark(stream, 234), errors::none);
    for (const Case& c : cases) {
        SCOPED_TRACE(c.record);
        openRecord(stream, c.record);
        openRecord(stream, c.options);
        EXPECT_EQ(readFields(stream, c.fields), c.values);
        EXPECT_EQ(stream.remainingInRecord(), 0u);
        EXPECT_EQ(stream.closeRecord(), errors::none);
        for (int i = 0; i < c.formulas; ++i) EXPECT_EQ(readFields(stream, "tps"), "0 -1");
        EXPECT_EQ(stream.remainingInRecord(), 0u);
        EXPECT_EQ(stream.closeRecord(), errors::none);
    }
    EXPECT_EQ(loadMark(stream, 235), errors::none);
}

TEST(FieldFormat, GoesIntoFormattedPages) {
    struct Case {
        WORD record;
        const char* fields;
        const char* values;
    };
    const char* const number = "105 3 4 10 2 3 th de cu ze";
    const Case parts[]{{18, "b", "0"},
                       {19, "bppppptttt", number},
                       {19, "bppppptttt", number},
                       {25, "p", "4"},
                       {22, "pppppppptttttpp", "1 1 3 2 1 2 0 7 p f s x l 1 4"},
                       {23, "ppppptttt", "1 0 2 1 2 a p h m"},
                       {24, "pt", "3 d"}};
    RDFieldFormat format;
    setAllOptions(format);
    for (const bool withParts : {false, true}) {
        TslvStream stream = memoryStream();
        ASSERT_EQ(format.writePageRecord(stream, withParts), errors::none);
        ASSERT_EQ(stream.rewind(), errors::none);
        const auto expectRecord = [&](const Case& c) {
            SCOPED_TRACE(c.record);
            WORD tag = 0;
            ASSERT_EQ(stream.peekNextTag(tag), errors::none);
            ASSERT_EQ(tag, c.record);
            openRecord(stream, c.record, 0x0550);
            EXPECT_EQ(readFields(stream, c.fields), c.values);
            EXPECT_EQ(stream.remainingInRecord(), 0u);
            EXPECT_EQ(stream.closeRecord(), errors::none);
        };
        expectRecord({16, "", ""});
        if (withParts) {
            for (const Case& c : parts) expectRecord(c);
        }
        expectRecord({21, "PPPl", "0 3 4 -2"});
        expectRecord({17, "", ""});
    }
}

TEST(FieldFormat, LoadsCopiesAndComparesEveryOption) {
    RDFieldFormat format;
    setAllOptions(format);
    const std::vector<DWORD> all{0x3, 0xFFFF, 0xFFFF, 0x1, 0x7FFF, 0x1FF, 0x3, 0x7F};
    const std::vector<DWORD> none(all.size());
    EXPECT_EQ(differences(format, RDFieldFormat()), all);
    EXPECT_EQ(differences(format, RDFieldFormat(format)), none);

    TslvStream stream = memoryStream();
    ASSERT_EQ(format.save(stream), errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);
    RDFieldFormat loaded;
    ASSERT_EQ(loaded.load(stream, RDFieldManagerBase()), errors::none);
    EXPECT_EQ(differences(format, loaded), none);
}

TEST(FieldFormat, RecordsOfOlderVersionsLeaveNewOptionsAtTheirDefaults) {
    const RecordKind numberRecord{.tag = 248, .width = LengthWidth::one};
    const RecordKind dateRecord{.tag = 242};
    const RecordKind stringRecord{.tag = 250, .width = LengthWidth::one};
    TslvStream stream = memoryStream();
    const auto write = [&](const RecordKind& kind,
                           std::initializer_list<std::variant<int, TextView>> fields) {
        ASSERT_EQ(saveRecord(stream, kind,
                             [&](RecordFields& record) {
                                 for (const auto& field : fields) {
                                     if (const auto* text = std::get_if<TextView>(&field)) {
                                         CString value = *text;
                                         record.string(value);
                                     } else if (int number = std::get<int>(field); number < 0) {
                                         record.int32(number);
                                     } else if (number >= 100) {
                                         number -= 100;
                                         record.int16(number);
                                     } else {
                                         record.packed15(number);
                                     }
                                 }
                             }),
                  errors::none);
    };
    // The numbers show their size in the record: 16-bit numbers have 100 added, 32-bit numbers are negative.
    write(numberRecord, {101, 2, 100, 101, 101, 5, 1, 101, 2, u"t", u"d", u"c", 100});
    write(dateRecord, {1, 1, 3, 0, 1, 2, 1, 3, u"p", u"f", u"s", u"x", u"l", 1});
    write(stringRecord, {0, -5, -6, -7, 103});
    ASSERT_EQ(stream.rewind(), errors::none);

    RDNumericFieldFormatInstance number;
    ASSERT_EQ(number.load(stream), errors::none);
    EXPECT_TRUE(number.suppressIfZero);
    EXPECT_FALSE(number.allowFieldClipping);
    // The record has one decimal place, but rounds to millionths. The decimal places override the rounding.
    EXPECT_EQ(number.decimalPlaces(), 1);
    EXPECT_EQ(number.roundingType(), RoundingType::toTenth);
    EXPECT_EQ(number.zeroValueString, RDNumericFieldFormatInstance::zeroLikeAnyNumber);

    RDDateFieldFormatInstance date;
    ASSERT_EQ(date.load(stream), errors::none);
    EXPECT_EQ(date.leadingDayPosition, LeadingDayPosition::trailing);
    EXPECT_EQ(date.leadingDayEnclosure, LeadingDayEnclosure::none);

    RDStringFieldFormatInstance string;
    ASSERT_EQ(string.load(stream), errors::none);
    EXPECT_EQ(string.maximumLines, 3);
    EXPECT_EQ(string.lineSpacing, RDStringFieldFormatInstance::singleLineSpacing);
}

TEST(FieldFormat, IsReadFromOldArchives) {
    CZMemoryFile file;
    {
        CArchive out(file.getFile(), CArchive::Mode::store);
        const auto words = [&](std::initializer_list<WORD> values) {
            for (const WORD value : values) out.writeValue(value);
        };
        const auto texts = [&](std::initializer_list<TextView> values) {
            for (const TextView value : values) out.writeString(value);
        };
        constexpr WORD version = 0x0500;
        const auto formulas = [&](int count) {
            out.writeValue(version);
            for (; count > 0; --count) out.WriteObject(nullptr);
        };
        words({version, version});
        words({version, version, 1, 0});  // options for all types
        formulas(1);
        for (int i = 0; i < 2; ++i) {  // options for currencies, then for numbers
            words({version, version, 1, 2, 0, 1, 3, 9, 1, 0, 2});
            texts({u"t", u"d", u"c"});
            words({0});
            formulas(13);
        }
        words({version, version, 4});  // options for booleans
        formulas(1);
        words({version, version, 2, 1, 3, 0, 1, 2});  // options for dates
        texts({u"f", u"s", u"l"});
        formulas(9);
        words({version, version, 1, 0, 1, 1, 2});  // options for times
        texts({u"a", u"p", u"h", u"m"});
        formulas(9);
        words({version, version, 3});  // options for dates with times
        texts({u"both"});
        formulas(2);
        words({version, version, 0});  // options for texts
        for (const LONG indent : {-20, 30, 40}) out.writeValue(indent);
        words({5});
        formulas(5);
        out.close();
    }
    ASSERT_EQ(file.seekToBegin(), errors::none);
    CArchive in(file.getFile(), CArchive::Mode::load);
    RDFieldFormat format;
    ASSERT_EQ(format.loadArchive(in), errors::none);
    EXPECT_TRUE(format.common().suppressIfDuplicated);
    EXPECT_EQ(format.number().decimalPlaces(), 3);
    EXPECT_EQ(format.number().currencySymbol, u"c");
    EXPECT_EQ(format.boolean().outputType, BooleanOutputType::oneOrZero);
    EXPECT_EQ(format.date().leadingDaySeparator, u"l");
    EXPECT_EQ(format.time().minuteSecondSeparator, u"m");
    EXPECT_EQ(format.dateTime().separator, u"both");
    EXPECT_EQ(format.string().firstLineIndent, -20);
    EXPECT_EQ(format.string().maximumLines, 5);
}

TEST(NumericFieldFormat, ShowsAtLeastTheDecimalsThatItRoundsTo) {
    struct Case {
        void (*change)(RDNumericFieldFormatInstance&);
        WORD decimals;
        LONG rounding;
    };
    using Format = RDNumericFieldFormatInstance;
    const Case cases[]{
        {[](Format& f) { f.setDecimalPlaces(12); }, 10, 9},
        {[](Format& f) { f.setDecimalPlaces(1); }, 1, 10},
        {[](Format& f) { f.setRoundingType(RoundingType::toMillionth); }, 6, 5},
        {[](Format& f) { f.setRoundingType(RoundingType::toThousand); }, 2, 14},
        {[](Format& f) { f.setRoundingType(RoundingType::ofDecimalPlaces); }, 2, 9},
        {[](Format& f) { f.setRoundingType(static_cast<RoundingType>(0x7FFF)); }, 2, 17},
        {[](Format& f) { f.setRoundingFromIndex(0); }, 2, 11},
    };
    for (const Case& c : cases) {
        Format format;
        c.change(format);
        EXPECT_EQ(format.decimalPlaces(), c.decimals);
        EXPECT_EQ(static_cast<LONG>(format.roundingType()), c.rounding);
    }
}

TEST(FieldFormat, MergesOptionsByTheirBits) {
    RDDateFieldFormat a;
    RDDateFieldFormat b;
    b.yearType = YearType::longYear;
    EXPECT_FALSE(a.clearOptionIfDifferent(0x0002, b));
    EXPECT_TRUE(a.clearOptionIfDifferent(0x0004, b));
    // An option that one format leaves undecided is no difference, and doesn't override the other format.
    EXPECT_FALSE(a.isOptionDifferent(0x0004, b));
    EXPECT_TRUE(a.isOptionOverridden(0x0004, b));
    EXPECT_FALSE(b.isOptionOverridden(0x0004, a));
    EXPECT_EQ(a.optionMask(), 0x7FFF7FFFu & ~0x0004u);
}

std::string describe(const RDDateFieldFormatInstance& date) {
    std::string result;
    for (const LONG part : {LONG(date.dateOrder), LONG(date.dayType), LONG(date.monthType),
                            LONG(date.yearType), LONG(date.eraType)}) {
        result += std::to_string(part);
    }
    for (const CString& text :
         {date.prefixSeparator, date.firstSeparator, date.secondSeparator, date.suffixSeparator}) {
        result += '|' + narrow(text);
    }
    if (date.leadingDayType != LeadingDayType::noDay) {
        result += "; day ";
        for (const LONG part :
             {LONG(date.leadingDayType), LONG(date.leadingDayPosition), LONG(date.leadingDayEnclosure)}) {
            result += std::to_string(part);
        }
        result += '|' + narrow(date.leadingDaySeparator);
    }
    return result;
}

class LocalePatterns : public testing::Test {
protected:
    ~LocalePatterns() override { setUserLocale("en-US"); }
};

TEST_F(LocalePatterns, OfDatesBecomeOptions) {
    struct Case {
        bool inJapan;
        TextView picture;
        // Digits for the order, day, month, year and era; the texts before, between and behind them; for a
        // day of the week, its type, position, enclosure and separator.
        const char* options;
    };
    const Case cases[]{
        {false, u"dd/MM/yyyy", "11112||/|/|"},
        {false, u"dddd, MMMM d, yyyy", "20312|| |, |; day 100|, "},
        {false, u"(ddd) yy-MM-dd", "01102||-|-|; day 001| "},
        {false, u"yy/MM/dd [ddd]", "01102||/|/|; day 013| "},
        {false, u"yyyy'y'MM", "02112||y||"},
        {false, u"'on 'd. MMM", "10222|on |. ||"},
        {false, u"dddd", "02422||||; day 100|"},
        {false, u"", "02422||||"},
        {false, u"'", "02422||||"},
        {true, u"gg y/M/d", "00000||/|/|"},
        {true, u"yy/MM/dd", "01112||/|/|"},
    };
    for (const Case& c : cases) {
        setUserLocale(c.inJapan ? "ja-JP" : "en-US");
        if (c.inJapan) setUserLocaleItem(locale_item::calendar, u"3");
        RDDateFieldFormatInstance date;
        EXPECT_TRUE(date.applyWindowsDatePicture(c.picture));
        EXPECT_EQ(describe(date), c.options) << narrow(c.picture);
    }
}

TEST_F(LocalePatterns, OfTimesBecomeOptions) {
    struct Case {
        TextView picture;
        bool isGood;
        // Digits for the time base, the position of AM and PM, and the forms of hour, minute and second,
        // followed by the texts between them.
        const char* options;
    };
    const Case cases[]{{u"hh:mm:ss", true, "01000|:|:"},    {u"H:mm", true, "11102|:|"},
                       {u"tt h:mm", true, "00102|:|"},      {u"h:mm tt", true, "01102|:| "},
                       {u"h:mm tt ss", false, "01102|:| "}, {u"hh.mm", true, "01002|.|"},
                       {u"h'h'mm", true, "01102|h|"},       {u"7", false, "01002|:|:"},
                       {u"", false, "01002|:|:"},           {u"h'", true, "01102||:"}};
    for (const Case& c : cases) {
        RDTimeFieldFormatInstance time;
        EXPECT_EQ(time.applyWindowsTimePicture(c.picture), c.isGood) << narrow(c.picture);
        std::string options;
        for (const LONG part : {LONG(time.timeBase), LONG(time.amPmType), LONG(time.hourType),
                                LONG(time.minuteType), LONG(time.secondType)}) {
            options += std::to_string(part);
        }
        EXPECT_EQ(options + '|' + narrow(time.hourMinuteSeparator) + '|' + narrow(time.minuteSecondSeparator),
                  c.options)
            << narrow(c.picture);
    }
}

}  // namespace
}  // namespace varnock
