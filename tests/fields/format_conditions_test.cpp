// Formulas that decide the options of formats for each record.
#include "fields/formats/default_formats.h"
#include "fields/formats/font_colour_format.h"
#include "fields/highlighting/highlighting_formulas.h"
#include "fields/highlighting/highlighting_rules.h"
#include "fields/manager/stored_references.h"
#include "fields/values/data_value.h"
#include "foundation/files/memory_files.h"
#include "foundation/records/record_stream.h"
#include "support/conditions.h"
#include "support/fonts.h"
#include "support/formula_fixture.h"

namespace varnock {
namespace {

constexpr ErrorNumber badResult{28931};

class FormatConditionsTest : public FormulaTest {
protected:
    void decide(RDFormatOptionsBase& format, ConditionId id, const CString& formulaText) {
        RDFormulaFieldDefinition* const formula = addCondition(fields(), id, formulaText);
        format.setConditionFormula(formula, id);
        ASSERT_EQ(format.getConditionFormula(id), formula) << static_cast<LONG>(id);
    }
    template <class Format>
    auto evaluate(const Format& format, ErrorNumber expected = errors::none) {
        auto result = resultOf(format);
        EXPECT_EQ(format.evaluateConditions(&records, {}, result), expected);
        EXPECT_EQ(!result, static_cast<bool>(expected));
        return result;
    }

private:
    template <class Options>
    static CountedPtr<const Options> resultOf(const ConditionedFormat<Options>&) {
        return {};
    }
};

const FormatOption* findOption(const RDFormatOptionsBase& format, ConditionId id) {
    for (const FormatOption& option : format.options()) {
        if (option.condition == id) return &option;
    }
    return nullptr;
}

TEST_F(FormatConditionsTest, SetEveryFormatOptionWithinItsLimits) {
    struct Case {
        ConditionId id;
        LONG minimum;
        LONG maximum;
    };
    using Id = ConditionId;
    const Case numbers[]{{Id::negativeType, 0, 3},       {Id::decimalPlaces, 0, 10},
                         {Id::roundingType, -6, 10},     {Id::currencySymbolType, 0, 2},
                         {Id::currencyPosition, 0, 3},   {Id::booleanOutputType, 0, 4},
                         {Id::dateOrder, 0, 2},          {Id::yearType, 0, 2},
                         {Id::monthType, 0, 4},          {Id::dayType, 0, 2},
                         {Id::dayOfWeekType, 0, 2},      {Id::dayOfWeekPosition, 0, 1},
                         {Id::dayOfWeekEnclosure, 0, 4}, {Id::eraType, 0, 2},
                         {Id::calendarType, 0, 12},      {Id::timeBase, 0, 1},
                         {Id::amPmType, 0, 1},           {Id::hourType, 0, 2},
                         {Id::minuteType, 0, 2},         {Id::secondType, 0, 2},
                         {Id::dateTimeOrder, 0, 3},      {Id::textInterpretation, 0, 2}};
    const Id flags[]{Id::suppressIfDuplicated, Id::suppressIfZero, Id::displayReverseSign,
                     Id::thousandsSeparators,  Id::useLeadingZero, Id::useOneSymbolPerPage,
                     Id::allowFieldClipping};
    const Id texts[]{
        Id::thousandSymbol,      Id::decimalSymbol,      Id::currencySymbol,        Id::dateFirstSeparator,
        Id::dateSecondSeparator, Id::dayOfWeekSeparator, Id::datePrefixSeparator,   Id::dateSuffixSeparator,
        Id::hourMinuteSeparator, Id::amString,           Id::minuteSecondSeparator, Id::pmString,
        Id::dateTimeSeparator};
    const auto check = [&](ConditionId id, const CString& formula, ErrorNumber expected, auto&& test) {
        SCOPED_TRACE(narrow(describeCondition(id).name) + " " + narrow(formula));
        int owners = 0;
        const auto checkPart = [&](auto part) {
            if (!findOption(part, id)) return;
            ++owners;
            decide(part, id, formula);
            const auto result = evaluate(part, expected);
            if (result) test(*findOption(part, id), *result);
        };
        checkPart(RDCommonFieldFormat());
        checkPart(RDNumericFieldFormat());
        checkPart(RDBooleanFieldFormat());
        checkPart(RDDateFieldFormat());
        checkPart(RDTimeFieldFormat());
        checkPart(RDDateTimeFieldFormat());
        checkPart(RDStringFieldFormat());
        EXPECT_EQ(owners, 1);
    };
    const auto toText = [](double value) {
        const std::string plain = std::to_string(value);
        return CString(std::u16string(plain.begin(), plain.end()));
    };
    for (const Case& c : numbers) {
        for (const LONG answer : {c.minimum, c.maximum}) {
            check(c.id, toText(answer), errors::none,
                  [&](const FormatOption& option, const RDFormatOptionsBase& result) {
                      EXPECT_EQ(option.number(result), answer);
                  });
        }
        for (const double answer : {c.minimum - 1.0, c.maximum + 1.0, c.minimum + 0.5}) {
            check(c.id, toText(answer), badResult, [](const FormatOption&, const RDFormatOptionsBase&) {});
        }
    }
    for (const ConditionId id : flags) {
        for (const bool answer : {false, true}) {
            check(id, answer ? u"True" : u"False", errors::none,
                  [&](const FormatOption& option, const RDFormatOptionsBase& result) {
                      EXPECT_EQ(option.number(result), answer);
                  });
        }
    }
    for (const ConditionId id : texts) {
        check(id, u"\"new\"", errors::none,
              [](const FormatOption& option, const RDFormatOptionsBase& result) {
                  EXPECT_EQ(option.text(result), u"new");
              });
    }
}

TEST_F(FormatConditionsTest, FollowTheRecordsAndLeaveTheFormatAlone) {
    addColumn(u"Orders", u"Places", ValueType::number);
    records.rows = {{number(4)}, {FLValue()}, {number(11)}, {number(0)}};
    RDFieldFormat format;
    format.number().setDecimalPlaces(3);
    decide(format.number(), ConditionId::decimalPlaces, u"{Orders.Places}");

    CountedPtr<const RDFieldFormatInstance> first;
    ASSERT_EQ(format.evaluate(&records, {}, ValueType::number, first), errors::none);
    EXPECT_EQ(first->number()->decimalPlaces(), 4);
    EXPECT_EQ(first->common(), &format.common());
    EXPECT_FALSE(first->date());

    // A formula without a value leaves the option as it is stored. Later records don't change a former
    // result.
    CountedPtr<const RDFieldFormatInstance> next;
    records.moveTo(1);
    ASSERT_EQ(format.evaluate(&records, {}, ValueType::int32s, next), errors::none);
    EXPECT_EQ(next->number()->decimalPlaces(), 3);
    records.moveTo(2);
    EXPECT_EQ(format.evaluate(&records, {}, ValueType::number, next), badResult);
    EXPECT_FALSE(next);
    records.moveTo(3);
    ASSERT_EQ(format.evaluate(&records, {}, ValueType::number, next), errors::none);
    EXPECT_EQ(next->number()->decimalPlaces(), 0);
    EXPECT_EQ(next->number()->roundingType(), RoundingType::toUnit);
    EXPECT_EQ(first->number()->decimalPlaces(), 4);
    EXPECT_EQ(format.number().decimalPlaces(), 3);

    // If no formula concerns the value's type, the result is the format itself and not a copy.
    ASSERT_EQ(format.evaluate(&records, {}, ValueType::currency, next), errors::none);
    EXPECT_EQ(next, &format);
    EXPECT_EQ(format.evaluate(&records, {}, ValueType::blob, next), errors::notSupported);
}

TEST_F(FormatConditionsTest, SeeTheOptionsOwnValue) {
    RDNumericFieldFormat format;
    decide(format, ConditionId::currencySymbol, u"DefaultAttribute + \"!\"");
    decide(format, ConditionId::roundingType, u"DefaultAttribute - 1");
    decide(format, ConditionId::suppressIfZero, u"not DefaultAttribute");
    format.currencySymbol = u"kr";
    const auto result = evaluate(format);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->currencySymbol, u"kr!");
    EXPECT_EQ(result->roundingType(), RoundingType::toTenth);
    EXPECT_TRUE(result->suppressIfZero);
}

TEST_F(FormatConditionsTest, TheUsersDateFormatOverridesAllOptions) {
    RDDateFieldFormat format;
    decide(format, ConditionId::dateWindowsDefaultType, u"0");
    decide(format, ConditionId::monthType, u"99");
    const auto result = evaluate(format);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->windowsDefaultType, DateWindowsDefaultType::longDate);
    EXPECT_EQ(result->monthType, getDefaultFieldFormats().systemLongDateFormat().date().monthType);

    decide(format, ConditionId::dateWindowsDefaultType, u"2");
    evaluate(format, badResult);
}

TEST_F(FormatConditionsTest, AreStoredInTheOrderOfTheRecord) {
    RDFieldFormat format;
    const auto decideAll = [&](RDFormatOptionsBase& part) {
        for (const FormatOption& option : part.options()) {
            const ConditionDescription& condition = describeCondition(option.condition);
            if (condition.record == FormatRecordKind::none) continue;
            decide(part, option.condition, option.form == OptionForm::text ? u"\"\"" : u"DefaultAttribute");
        }
    };
    decideAll(format.number());
    decideAll(format.date());
    decideAll(format.time());
    TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
    ASSERT_EQ(format.save(stream), errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);

    const std::pair<WORD, const char*> cases[]{
        {249,
         "Suppress_If_Zero Negative_Type Use_Thousands_Separators Use_Leading_Zero N_Decimal_Places "
         "Rounding_Type "
         "Currency_Symbol_Type Use_One_Currency_Symbol_Per_Page Currency_Position_Type Thousand_Symbol "
         "Decimal_Symbol Currency_Symbol Allow_Field_Clipping Use_Reverse_Sign_For_Display "},
        {243,
         "Date_Order Year_Type Month_Type Day_Type Day_Of_Week_Type Date_Windows_Default_Type Era_Type "
         "Calendar_Type Date_Zero_Separator Date_First_Separator Date_Second_Separator Date_Third_Separator "
         "Day_Of_Week_Separator Day_Of_Week_Position Day_Of_Week_Enclosure "},
        {247,
         "Time_Base AM_PM_Type Hour_Type Minute_Type Second_Type Hour_Minute_Separator "
         "Minute_Second_Separator "
         "AM_String PM_String "}};
    // Skips the record for currencies, which comes first and has no formulas.
    ASSERT_EQ(loadRecord(stream, {.tag = 249}, [](RecordFields&) {}), errors::none);
    for (const auto& [tag, names] : cases) {
        std::string found;
        ASSERT_EQ(loadRecord(stream, {.tag = tag},
                             [&](RecordFields& record) {
                                 record.record({.tag = static_cast<WORD>(tag - 1)}, [](RecordFields&) {});
                                 while (record.more() && stream.remainingInRecord() > 0) {
                                     StoredFieldReference reference;
                                     reference.fields(record);
                                     found += narrow(reference.name).substr(1) + ' ';
                                 }
                             }),
                  errors::none);
        EXPECT_EQ(found, names);
    }

    ASSERT_EQ(stream.rewind(), errors::none);
    RDFieldFormat loaded;
    ASSERT_EQ(loaded.load(stream, fields()), errors::none);
    EXPECT_EQ(loaded.date().getConditionFormula(ConditionId::dayOfWeekPosition),
              format.date().getConditionFormula(ConditionId::dayOfWeekPosition));
}

TEST_F(FormatConditionsTest, MayBeTheUsersOwnFormulas) {
    RDFormulaFieldDefinition& own = addFormula(u"Places", u"3");
    RDFieldFormat format;
    format.number().setConditionFormula(&own, ConditionId::decimalPlaces);
    format.date().setConditionFormula(&own, ConditionId::dateOrder);
    TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
    ASSERT_EQ(format.save(stream), errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);
    RDFieldFormat loaded;
    ASSERT_EQ(loaded.load(stream, fields()), errors::none);
    EXPECT_EQ(loaded.number().getConditionFormula(ConditionId::decimalPlaces), &own);
    EXPECT_EQ(loaded.date().getConditionFormula(ConditionId::dateOrder), nullptr);
    EXPECT_EQ(own.storedName(), u"Places");
}

TEST_F(FormatConditionsTest, AreCopiedComparedAndClearedWithTheirFormat) {
    RDNumericFieldFormat format;
    decide(format, ConditionId::negativeType, u"2");
    RDNumericFieldFormat copy = format;
    const RDFormulaFieldDefinition* formula = copy.getConditionFormula(ConditionId::negativeType);
    ASSERT_TRUE(formula);
    EXPECT_NE(formula, format.getConditionFormula(ConditionId::negativeType));
    EXPECT_FALSE(copy.isOptionDifferent(0x20000, format));

    decide(copy, ConditionId::negativeType, u"3");
    EXPECT_TRUE(copy.clearOptionIfDifferent(0x20000, format));
    EXPECT_FALSE(copy.getConditionFormula(ConditionId::negativeType));
    EXPECT_EQ(copy.optionMask(), 0x3FFDFFFFu);
    // Deleting a formula also removes it from its format.
    RDNumericFieldFormat last = format;
    fields().deleteField(*last.getConditionFormula(ConditionId::negativeType));
    EXPECT_FALSE(RDNumericFieldFormat(last).getConditionFormula(ConditionId::negativeType));
    EXPECT_EQ(evaluate(last), &last);
    // A formula for an option that the format doesn't have is ignored.
    copy.setConditionFormula(format.getConditionFormula(ConditionId::negativeType), ConditionId::hourType);
    EXPECT_FALSE(copy.getConditionFormula(ConditionId::hourType));
}

class FontColourTest : public FormatConditionsTest {
protected:
    static void SetUpTestSuite() { pinFonts(); }

    CountedPtr<const RDFontColourInstance> evaluateFont(const EvaluationContext& context = {}) {
        CountedPtr<const RDFontColourInstance> result;
        EXPECT_EQ(format.evaluate(&records, context, &fonts, result), errors::none);
        return result;
    }

    FontManager fonts;
    RDFontColour format{fonts.getFont(u"Arial", 0x20, 2, {210}), 0x123456};
};

TEST_F(FontColourTest, FormulasDecidePartsOfTheFont) {
    EXPECT_EQ(evaluateFont(), &format);
    struct Case {
        ConditionId id;
        TextView formula;
        FontStyle style;
        const char* face;
        COLORREF colour;
        DWORD changes;
    };
    const Case cases[]{
        {ConditionId::fontColour, u"255", {210}, "Arial", 255, 1},
        {ConditionId::fontSize, u"0.5", {20}, "Arial", 0x123456, 2},
        {ConditionId::fontSize, u"2000", {32760}, "Arial", 0x123456, 2},
        {ConditionId::fontSize, u"DefaultAttribute", {210}, "Arial", 0x123456, 0},
        {ConditionId::fontSize, u"If 1 > 2 Then 14", {210}, "Arial", 0x123456, 0},
        {ConditionId::fontStyle, u"3", {210, 1, 0, 0, 700}, "Arial", 0x123456, 2},
        {ConditionId::fontStyle, u"7", {210}, "Arial", 0x123456, 0},
        {ConditionId::fontUnderline, u"True", {210, 0, 1}, "Arial", 0x123456, 2},
        {ConditionId::fontStrikeOut, u"True", {210, 0, 0, 1}, "Arial", 0x123456, 2},
        {ConditionId::fontName, u"\"Courier New\"", {210}, "Courier New", 0x123456, 2},
        {ConditionId::fontName, u"\"No Such Font\"", {210}, "Arial", 0x123456, 0},
        {ConditionId::fontName, u"DefaultAttribute", {210}, "Arial", 0x123456, 0},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(narrow(c.formula));
        decide(format, c.id, c.formula);
        const auto result = evaluateFont();
        ASSERT_TRUE(result);
        EXPECT_EQ(result->font->style(), c.style);
        EXPECT_EQ(narrow(result->font->getFaceName()), c.face);
        EXPECT_EQ(result->colour, c.colour);
        EXPECT_EQ(result->changes, c.changes);
        format.setConditionFormula(nullptr, c.id);
    }
}

TEST_F(FontColourTest, IsStoredWithItsFontAndFormulas) {
    decide(format, ConditionId::fontName, u"DefaultAttribute");
    TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
    ASSERT_EQ(format.save(stream), errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);
    RDFontColour loaded;
    ASSERT_EQ(loaded.load(stream, fields(), fonts), errors::none);
    EXPECT_TRUE(loaded.isSame(format));
    EXPECT_EQ(loaded.getConditionFormula(ConditionId::fontName),
              format.getConditionFormula(ConditionId::fontName));
}

TEST_F(FontColourTest, OldArchivesTellTheWeightInTwoWays) {
    struct Case {
        WORD version;
        LONG mask;
        LONG effects;
        WORD weight;
    };
    for (const Case& c :
         {Case{0x0500, 0x1, 0x3, 700}, Case{0x0500, 0x1, 0x2, 400}, Case{0x0501, 0x1, 0x2, 600}}) {
        CZMemoryFile file;
        CArchive out(file.getFile(), CArchive::Mode::store);
        out.writeValue(WORD{0x0500});
        out.writeValue(c.version);
        out.writeString(u"Times New Roman");
        out.writeString(u"");
        out.writeValue(BYTE{1});
        out.writeValue(BYTE{0x12});
        for (const LONG value : {0, 240, c.mask, c.effects}) out.writeValue(value);
        if (c.version > 0x0500) out.writeValue(LONG{600});
        out.writeValue(LONG{0xFF});
        out.writeValue(WORD{0x0500});
        out.WriteObject(nullptr);
        out.close();
        ASSERT_EQ(file.seekToBegin(), errors::none);
        CArchive in(file.getFile(), CArchive::Mode::load);
        RDFontColour loaded;
        ASSERT_EQ(loaded.loadArchive(in, fonts), errors::none);
        ASSERT_TRUE(loaded.font);
        EXPECT_EQ(loaded.font->getFaceName(), u"Times New Roman");
        EXPECT_EQ(loaded.font->style(), (FontStyle{240, 1, 0, 0, c.weight}));
        EXPECT_EQ(loaded.colour, 0xFFu);
    }
}

class PlainValue final : public DSFieldDataValue {
public:
    double engineNumber = 0;
    ValueType valueType() const override { return ValueType::number; }
    ErrorNumber getValue(const void*& value) override {
        value = &engineNumber;
        return errors::none;
    }
    void addRef() override {}
    void release() override {}
};

TEST_F(FontColourTest, HighlightingRulesDecideByTheValue) {
    std::vector<std::unique_ptr<HighlightingItem>> rules;
    const auto addRule = [&](HighlightingOperator comparison, double first, double second, COLORREF colour,
                             HighlightingFontStyle style) {
        auto rule = std::make_unique<FieldValueHighlightingItem>();
        rule->comparison = comparison;
        rule->setFirstValue(std::make_unique<HighlightingValue>(ValueType::number, number(first)));
        rule->setSecondValue(std::make_unique<HighlightingValue>(ValueType::number, number(second)));
        rule->fontColour = colour;
        rule->fontStyle = style;
        rules.push_back(std::move(rule));
    };
    addRule(HighlightingOperator::notBetween, -100, 100, 0xFF, HighlightingFontStyle::bold);
    addRule(HighlightingOperator::less, 0, 0, defaultColourFlag, HighlightingFontStyle::italic);
    addRule(HighlightingOperator::equal, 7, 0, noColourFlag, HighlightingFontStyle::unchanged);
    addColumn(u"Orders", u"Amount", ValueType::number);
    RDFieldDefinition* amount = nullptr;
    ASSERT_EQ(fields().findFieldByFormulaName(u"Orders.Amount", amount), errors::none);
    ASSERT_EQ(format.buildHighlightingFormulas(fields(), rules, amount), errors::none);

    struct Case {
        double value;
        COLORREF colour;
        FontStyle style;
        DWORD changes;
    };
    const Case cases[]{{200, 0xFF, {210, 0, 0, 0, 700}, 3},
                       {-5, 0x123456, {210, 1}, 2},
                       {5, 0x123456, {210}, 0},
                       {7, 0xFFFFFFFF, {210}, 1}};
    for (const Case& c : cases) {
        PlainValue value;
        value.engineNumber = c.value * 100;
        const auto result = evaluateFont({nullptr, &value, nullptr});
        ASSERT_TRUE(result);
        EXPECT_EQ(result->colour, c.colour);
        EXPECT_EQ(result->font->style(), c.style);
        EXPECT_EQ(result->changes, c.changes);
    }
}

TEST_F(FontColourTest, HighlightingRulesOnAnotherFieldPassOverRecordsWithoutAValue) {
    addColumn(u"Orders", u"Discount", ValueType::number);
    RDFieldDefinition* discount = nullptr;
    ASSERT_EQ(fields().findFieldByFormulaName(u"Orders.Discount", discount), errors::none);
    OtherFieldHighlightingItem rule;
    rule.setTestedField(discount);
    rule.setFirstValue(std::make_unique<HighlightingValue>(ValueType::number, number(1)));
    rule.setSecondValue(std::make_unique<HighlightingValue>(ValueType::number, number(5)));
    for (const HighlightingOperator comparison :
         {HighlightingOperator::notEqual, HighlightingOperator::greater, HighlightingOperator::notBetween}) {
        rule.comparison = comparison;
        for (const FLValue& value : {FLValue(), number(7)}) {
            records.rows = {{value}};
            EXPECT_EQ(valueOf(buildConditionText(rule)), truth(!value.isNone()));
        }
    }
}

}  // namespace
}  // namespace varnock
