#include "model/objects/field_object.h"

#include <gmock/gmock.h>

#include "fields/definitions/running_total_field.h"
#include "fields/formats/default_formats.h"
#include "fields/values/value_formatter.h"
#include "foundation/dates/day_numbers.h"
#include "model/objects/value_room.h"
#include "platform/locale/locale_settings.h"
#include "support/memory_stream.h"
#include "support/placed_objects.h"

namespace varnock {
namespace {

using testing::Contains;

class FieldObjectTest : public PlacedObjects {
protected:
    static std::unique_ptr<HighlightingItem> rule(ValueType type, FLValue value) {
        auto made = std::make_unique<FieldValueHighlightingItem>();
        made->comparison = HighlightingOperator::greater;
        made->fontColour = 0xFF;
        made->setFirstValue(std::make_unique<HighlightingValue>(type, value));
        made->setSecondValue(std::make_unique<HighlightingValue>(type, value));
        return made;
    }
};

TEST_F(FieldObjectTest, TellsWhatItShows) {
    RDFieldObject& amount = placeField(u"Orders.Amount");
    EXPECT_EQ(amount.getNamePrefix(), u"OrdersAmount");
    EXPECT_EQ(amount.getToolTipText(), u"Orders.Amount (Number)");
    EXPECT_EQ(amount.getFormattedKindName(), u"FormattedField");
    EXPECT_FALSE(amount.mayGrowWithContent());
    EXPECT_EQ(placeField(u"Orders.Date").getToolTipText(), u"Orders.Date (Date)");
    RDFieldObject& city = placeField(u"Orders.City");
    EXPECT_TRUE(city.mayGrowWithContent());
    LONG baseline = 0;
    EXPECT_TRUE(city.getBaseline(baseline));
    EXPECT_EQ(baseline, font()->ascent());

    SIZE size{};
    EXPECT_TRUE(city.getNaturalSize(size));
    EXPECT_EQ(size.cy, font()->height());
    CZDrawContext& context = report().page().printer()->getDrawContext();
    EXPECT_TRUE(context.selectFont(font()));
    EXPECT_EQ(size.cx, context.getTextExtent(std::u16string(40, u'X')).cx);

    city.getFieldFormat()->string().leftIndent = 300;
    city.getFieldFormat()->string().firstLineIndent = 50;
    LONG width = 200;
    LONG height = 100;
    city.applyMinimumSize(width, height);
    EXPECT_EQ(width, 350);
    EXPECT_EQ(height, 100);
}

// In some languages, such as Albanian, the word for "AM" is longer than that for "PM".
TEST_F(FieldObjectTest, HasRoomForBothHalvesOfTheDay) {
    const RDFieldObject& object = placeField(u"Orders.Date");
    CZDrawContext& context = report().page().printer()->getDrawContext();
    for (const char* locale : {"sq-AL", "en-US"}) {
        setUserLocale(locale);
        releaseDefaultFieldFormats();
        for (const LONG time : {makeTimeSeconds(10, 0, 0), makeTimeSeconds(22, 0, 0)}) {
            CString text;
            ASSERT_TRUE(formatValueToText(ValueType::time, &time, text));
            ASSERT_TRUE(context.selectFont(font()));
            EXPECT_GE(widthOfUsualValues(object, ValueType::time, 0), context.getTextExtent(text).cx)
                << locale;
        }
    }
}

TEST_F(FieldObjectTest, HasRoomForDatesOfAnyCalendar) {
    const RDFieldObject& object = placeField(u"Orders.Date");
    CZDrawContext& context = report().page().printer()->getDrawContext();
    for (const char* locale : {"ar-SA", "en-US"}) {
        setUserLocale(locale);
        releaseDefaultFieldFormats();
        for (LONG day = makeDayNumber(2025, 10, 1); day < makeDayNumber(2026, 9, 30); ++day) {
            CString text;
            ASSERT_TRUE(formatValueToText(ValueType::date, &day, text));
            ASSERT_TRUE(context.selectFont(font()));
            EXPECT_GE(widthOfUsualValues(object, ValueType::date, 0), context.getTextExtent(text).cx)
                << locale << toUtf8(text);
        }
    }
}

TEST_F(FieldObjectTest, HasItsNameInPageRecordsEvenIfNobodyHasReadTheName) {
    // Doesn't call `placeField`, which asks for the object's name.
    auto made = std::make_unique<RDFieldObject>(&details(), &document_->field(u"Orders.Amount"), font(), 0);
    RDReportObject& amount = report().insertObject(std::move(made), details(), {100, 40, 2100, 340});
    const auto pageRecord = [&] {
        TslvStream stream = memoryStream();
        EXPECT_EQ(amount.writeGeometry(stream), errors::none);
        return bytesOfStream(stream);
    };
    const std::vector<BYTE> first = pageRecord();
    EXPECT_FALSE(amount.getName().empty());
    EXPECT_EQ(pageRecord(), first);
}

TEST_F(FieldObjectTest, UsesFieldsOnlyIfItsFormulaRunsWhilePrinting) {
    EXPECT_FALSE(placeField(u"Orders.Amount").usesFields());
    RDFormulaFieldDefinition& late = document_->addFormula(u"Late", u"WhilePrintingRecords; 1");
    EXPECT_TRUE(place(std::make_unique<RDFieldObject>(&details(), &late, font(), 0, FieldObjectFormats{}))
                    .usesFields());
}

TEST_F(FieldObjectTest, ComesBackFromItsRecords) {
    RDFieldObject& amount = placeField(u"Orders.Amount");
    RDFieldFormat format(*amount.getFieldFormat());
    format.common().useSystemDefaults = false;
    format.number().setDecimalPlaces(4);
    EXPECT_EQ(amount.setFieldFormat(format), errors::none);
    amount.setColour(0x123456);
    amount.addHighlightingItem(rule(ValueType::number, FLValue::number(100)));
    placeField(u"Orders.City");

    const std::vector<BYTE> saved = document_->saved();
    const CountedPtr<StoredReport> loaded = StoredReport::loaded(saved);
    RDFieldObject& again = objectOf<RDFieldObject>(loaded);
    EXPECT_EQ(again.getFieldDefinition(), &loaded->field(u"Orders.Amount"));
    EXPECT_EQ(again.getFieldFormat()->number().decimalPlaces(), 4);
    EXPECT_EQ(again.getFontColour()->colour, 0x123456u);
    ASSERT_EQ(again.getHighlightingItems().size(), 1u);
    EXPECT_EQ(again.getHighlightingItems()[0]->comparison, HighlightingOperator::greater);
    EXPECT_EQ(again.getName(), amount.getName());
    EXPECT_TRUE(loaded->saved() == saved);
}

TEST_F(FieldObjectTest, SavingLeavesPercentSignsWhereTheyWere) {
    RDFieldDefinition* total = nullptr;
    RunningTotalSettings settings;
    settings.name = u"Part";
    settings.field = &document_->field(u"Orders.Amount");
    settings.isPercentage = true;
    ASSERT_EQ(document_->fieldsOf().getOrCreateRunningTotalField(settings, total), errors::none);
    RDFieldObject& object =
        place(std::make_unique<RDFieldObject>(&details(), total, font(), 0, FieldObjectFormats{}));
    object.getFieldFormat()->number().currencySymbol = u"%";
    object.getFieldFormat()->common().useSystemDefaults = false;
    const CountedPtr<StoredReport> loaded = document_->savedAndLoaded();
    EXPECT_EQ(object.getFieldFormat()->number().currencySymbol, u"%");
    EXPECT_FALSE(object.getFieldFormat()->common().useSystemDefaults);
    EXPECT_EQ(objectOf<RDFieldObject>(loaded).getFieldFormat()->number().currencySymbol, u"%");
}

TEST_F(FieldObjectTest, FollowsTheTypeOfItsField) {
    RDFormulaFieldDefinition& formula = document_->addFormula(u"F", u"1");
    ASSERT_EQ(formula.compile(), errors::none);
    RDFieldObject& object =
        place(std::make_unique<RDFieldObject>(&details(), &formula, font(), 0, FieldObjectFormats{}));
    object.addHighlightingItem(rule(ValueType::number, FLValue::number(100)));
    object.getFieldFormat()->string().leftIndent = 77;
    document_->changes.clear();
    report().setFormulaText(formula, u"\"text\"", QVFormulaSyntax::varnock);
    ASSERT_EQ(formula.compile(), errors::none);
    EXPECT_EQ(formula.valueType(), ValueType::string);
    EXPECT_THAT(document_->changes, Contains(DWORD{1004}));
    EXPECT_EQ(object.getFieldFormat()->string().leftIndent, 0);
}

TEST_F(FieldObjectTest, IsDeletedWithItsFieldAndHeading) {
    RDFormulaFieldDefinition& formula = document_->addFormula(u"F", u"1");
    RDFieldObject& object =
        place(std::make_unique<RDFieldObject>(&details(), &formula, font(), 0, FieldObjectFormats{}));
    auto heading = std::make_unique<RDFieldHeadingObject>(&details(), u"F", font(), 0);
    heading->setHeadingText(object.getName());
    place(std::move(heading));
    placeField(u"Orders.City");
    document_->fieldsOf().deleteField(formula);
    ASSERT_EQ(details().objects().size(), 1u);
    EXPECT_EQ(details().objects()[0]->getFieldDefinition(), &document_->field(u"Orders.City"));
}

TEST_F(FieldObjectTest, FormatEventsLeaveTheFormatsAlone) {
    RDFieldObject& amount = placeField(u"Orders.Amount");
    details().beginFormatEvent();
    RDFieldFormat format(*amount.getFieldFormat());
    format.number().setDecimalPlaces(7);
    EXPECT_EQ(amount.setFieldFormat(format), errors::none);
    amount.setColour(9);
    EXPECT_EQ(amount.getFieldFormat()->number().decimalPlaces(), 7);
    EXPECT_EQ(amount.getFontColour()->colour, 9u);
    details().resume();
    EXPECT_NE(amount.getFieldFormat()->number().decimalPlaces(), 7);
    EXPECT_EQ(amount.getFontColour()->colour, 0u);
}

TEST_F(FieldObjectTest, DamagedRecordsAreRefusedOrGiveSoundObjects) {
    RDFieldObject& amount = placeField(u"Orders.Amount");
    amount.addHighlightingItem(rule(ValueType::number, FLValue::number(100)));
    RDTextObject& text = placeText(u"a text");
    EXPECT_TRUE(text.insertFieldElement(&document_->field(u"Orders.City"), font(), 0, 2));
    const std::vector<BYTE> saved = document_->saved();
    for (std::size_t i = 0; i < saved.size(); i += 3) {
        std::vector<BYTE> damaged = saved;
        damaged[i] ^= static_cast<BYTE>(0x81 + i);
        ErrorNumber error;
        const CountedPtr<StoredReport> loaded = StoredReport::loaded(damaged, &error);
        if (!error) loaded->report().forEachObject([](RDReportObject& object) { object.getToolTipText(); });
        damaged = saved;
        damaged.resize(i);
        StoredReport::loaded(damaged, &error);
    }
}

}  // namespace
}  // namespace varnock
