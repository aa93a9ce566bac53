#include "platform/com/variant.h"

#include <gtest/gtest.h>

#include <limits>

#include "platform/base/date_fields.h"
#include "platform/com/dispatch.h"
#include "platform/com/safe_array.h"
#include "support/text.h"

namespace varnock {
namespace {

constexpr LCID german = 0x0407;

Variant ofType(VARTYPE type, std::uint64_t bits) {
    VARIANT value;
    variantInit(value);
    value.vt = type;
    value.ui8 = bits;
    return Variant::adopt(value);
}
Variant amount(std::int64_t tenThousandths) {
    return Variant(CY{tenThousandths});
}
Variant decimal(std::uint64_t digits, BYTE scale, BYTE sign = 0) {
    VARIANT value;
    value.setDecimal({0, scale, sign, 0, digits});
    return Variant::adopt(value);
}

bool same(const VARIANT& a, const VARIANT& b) {
    if (a.vt != b.vt) return false;
    return a.vt == VT_BSTR ? bstrView(a.text) == bstrView(b.text) : std::memcmp(&a, &b, sizeof a) == 0;
}

TEST(Variant, changesItsType) {
    struct Case {
        Variant from;
        Variant to;
        LCID locale = userDefaultLocale;
    };
    const Case cases[] = {
        {Variant(2.5), Variant(2)},
        {Variant(3.5), Variant(4)},
        {Variant(-2.5), Variant(-2)},
        {amount(25000), Variant(std::int16_t{2})},
        {decimal(35, 1, DECIMAL::negative), Variant(-4)},
        {Variant(0.00005), amount(0)},
        {Variant(u" -1,234.5 "), amount(-12345000)},
        {Variant(u"1e3"), Variant(1000)},
        {Variant(u"1.234,5"), Variant(1234.5), german},
        {Variant(1234.5), Variant(u"1234,5"), german},
        {Variant(u"0.1"), decimal(1, 1)},
        {Variant(0.1), Variant(u"0.1")},
        {Variant(1e20), Variant(u"1E+20")},
        {Variant(1.0 / 3), Variant(u"0.333333333333333")},
        {amount(-12500), Variant(u"-1.25")},
        {ofType(VT_UI8, ~std::uint64_t{0}), Variant(u"18446744073709551615")},
        {Variant(true), Variant(-1)},
        {Variant(true), ofType(VT_UI1, 255)},
        {Variant(true), Variant(u"-1")},
        {Variant(u"TRUE"), Variant(true)},
        {Variant(u"0.0"), Variant(false)},
        {Variant(0.1), Variant(true)},
        {Variant(), Variant(0)},
        {Variant(), Variant(u"")},
        {Variant(u"2/29/2000 1:30 PM"), Variant::fromDate(36585.5625)},
        {Variant::fromDate(36585.5625), Variant(u"2/29/2000 1:30:00 PM")},
        {Variant(u"29.02.2000"), Variant::fromDate(36585), german},
    };
    for (const Case& c : cases) {
        Variant changed;
        const HRESULT result = variantChangeType(changed, c.from, 0, c.to.vt, c.locale);
        Variant shown;
        variantChangeType(shown, changed, 0, VT_BSTR);
        EXPECT_TRUE(result == S_OK && same(changed, c.to))
            << "case " << &c - cases << ": " << std::hex << result << " \"" << narrow(shown.textView())
            << '"';
    }
}

TEST(Variant, keepsItsValueWhenTheChangeFails) {
    struct Case {
        Variant from;
        VARTYPE type;
        HRESULT result;
    };
    const Case cases[] = {
        {Variant(40000), VT_I2, DISP_E_OVERFLOW},
        {Variant(-1), VT_UI4, DISP_E_OVERFLOW},
        {Variant(std::numeric_limits<double>::quiet_NaN()), VT_I4, DISP_E_OVERFLOW},
        {Variant(9223372036854775808.0), VT_I8, DISP_E_OVERFLOW},
        {Variant(1e300), VT_R4, DISP_E_OVERFLOW},
        {Variant(1e300), VT_DECIMAL, DISP_E_OVERFLOW},
        {Variant(3e6), VT_DATE, DISP_E_OVERFLOW},
        {Variant(u"1e999"), VT_R8, DISP_E_OVERFLOW},
        {Variant(u"twelve"), VT_I4, DISP_E_TYPEMISMATCH},
        {Variant(u""), VT_I4, DISP_E_TYPEMISMATCH},
        {Variant::missing(), VT_I4, DISP_E_TYPEMISMATCH},
        {ofType(VT_NULL, 0), VT_BSTR, DISP_E_TYPEMISMATCH},
        {Variant(1), VT_DISPATCH, DISP_E_TYPEMISMATCH},
        {Variant(1), 15, DISP_E_BADVARTYPE},
        {Variant(1), 99, DISP_E_BADVARTYPE},
        {ofType(VT_BYREF | VT_I4, 0), VT_I2, E_INVALIDARG},
    };
    for (const Case& c : cases) {
        Variant target(u"kept");
        EXPECT_EQ(variantChangeType(target, c.from, 0, c.type), c.result) << "case " << &c - cases;
        EXPECT_EQ(target.textView(), u"kept");
    }
}

TEST(Variant, copiesWhatAReferenceLeadsTo) {
    Variant text(u"a\0b");
    Variant value(text);
    const Variant reference = Variant::byReference(VT_VARIANT, &value);
    Variant copy;
    EXPECT_EQ(variantCopyIndirect(copy, reference), S_OK);
    EXPECT_TRUE(same(copy, text));
    EXPECT_NE(copy.text, value.text);

    Variant loop;
    loop = Variant::byReference(VT_VARIANT, &loop);
    EXPECT_EQ(variantCopyIndirect(copy, loop), E_INVALIDARG);
    LONG number = 7;
    EXPECT_EQ(variantChangeType(copy, Variant::byReference(VT_I4, &number), 0, VT_R8), S_OK);
    EXPECT_EQ(copy.r8, 7);
}

TEST(SafeArray, keepsElementsInItsBounds) {
    const SAFEARRAYBOUND bounds[] = {{2, 1}, {3, -1}};
    SAFEARRAY* array = safeArrayCreate(VT_BSTR, bounds);
    ASSERT_TRUE(array);
    const LONG last[] = {2, 1};
    const Bstr text(u"last");
    EXPECT_EQ(safeArrayPutElement(array, last, &text), S_OK);
    EXPECT_EQ(safeArrayPutElement(array, last, &text), S_OK);
    for (const auto& [first, second] : {std::pair{0, 0}, {3, 0}, {1, -2}, {1, 2}}) {
        const LONG outside[] = {first, second};
        EXPECT_EQ(safeArrayPutElement(array, outside, &text), DISP_E_BADINDEX);
    }

    // A variant owns its array and copies it as a whole.
    VARIANT raw;
    variantInit(raw);
    raw.vt = VT_ARRAY | VT_BSTR;
    raw.array = array;
    Variant owner = Variant::adopt(raw);
    Variant copy = owner;
    {
        const SafeArrayAccess<BSTR> access(*array);
        EXPECT_EQ(bstrView(access.elements()[5]), u"last");
        EXPECT_EQ(variantClear(owner), DISP_E_ARRAYISLOCKED);
    }
    owner = {};
    Bstr element;
    EXPECT_EQ(safeArrayGetElement(copy.array, last, element.out()), S_OK);
    EXPECT_EQ(element.view(), u"last");
    LONG bound = 0;
    EXPECT_EQ(safeArrayGetUBound(copy.array, 2, &bound), S_OK);
    EXPECT_EQ(bound, 1);
    EXPECT_EQ(safeArrayGetUBound(copy.array, 3, &bound), DISP_E_BADINDEX);
}

TEST(SafeArray, refusesWhatCannotBe) {
    constexpr LONG highest = std::numeric_limits<LONG>::max();
    constexpr ULONG most = std::numeric_limits<ULONG>::max();
    const SAFEARRAYBOUND tooLarge[] = {{most, 0}, {most, 0}, {most, 0}};
    EXPECT_EQ(safeArrayCreate(VT_I4, tooLarge), nullptr);
    EXPECT_EQ(safeArrayCreateVector(VT_I4, highest, 2), nullptr);
    EXPECT_EQ(safeArrayCreateVector(VT_EMPTY, 0, 1), nullptr);
    EXPECT_EQ(safeArrayCreateVector(VT_ARRAY | VT_I4, 0, 1), nullptr);
    EXPECT_EQ(safeArrayCreate(VT_I4, {}), nullptr);
}

TEST(DateFields, countFromTheEndOf1899) {
    const std::pair<DATE, DateFields> cases[] = {
        {0, {1899, 12, 30, 6, 0, 0, 0}},          {-1.25, {1899, 12, 29, 5, 6, 0, 0}},
        {36585.999999, {2000, 3, 1, 3, 0, 0, 0}}, {-657434, {100, 1, 1, 5, 0, 0, 0}},
        {2958465.5, {9999, 12, 31, 5, 12, 0, 0}},
    };
    for (const auto& [date, fields] : cases) {
        EXPECT_EQ(fieldsFromDate(date), fields) << date;
        EXPECT_NEAR(dateFromFields(fields).value_or(0), date, 1e-5);
    }
    EXPECT_FALSE(fieldsFromDate(2958466));
    EXPECT_FALSE(fieldsFromDate(std::numeric_limits<double>::quiet_NaN()));
    EXPECT_FALSE(dateFromFields({2001, 2, 29}));
}

}  // namespace
}  // namespace varnock
