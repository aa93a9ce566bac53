// Random record selections over the columns Orders.Region (text), Orders.Amount (number), Orders.Units (whole
// number) and Orders.Date. Tests compare what the database selects with what the formulas select.
#pragma once

#include <random>

#include "platform/text/string.h"

namespace varnock {

class RandomSelections {
public:
    // Includes texts that are sorted in unusual ways: a Thai vowel is sorted after the consonant that follows
    // it, and an emoji after all letters.
    static constexpr const char16_t* texts[] = {u"",   u"a",  u"A",   u"ab", u"Ab", u"äb", u"b", u"bc",
                                                u"B%", u"b_", u"c'd", u"z",  u"เ",  u"เก", u"😀"};

    explicit RandomSelections(unsigned seed) : random_(seed) {}

    CString next(int depth = 3) {
        switch (depth == 0 ? 0 : random_() % 6) {
            case 1:
            case 2:
                return fill(u"($) and ($)", [&] { return next(depth - 1); });
            case 3:
                return fill(u"($) or ($)", [&] { return next(depth - 1); });
            case 4:
                return fill(u"not ($)", [&] { return next(depth - 1); });
            default:
                return comparison();
        }
    }

private:
    template <class T, std::size_t count>
    CString oneOf(T (&choices)[count]) {
        return choices[random_() % count];
    }
    template <class Make>
    static CString fill(TextView pattern, Make&& make) {
        CString text;
        for (const char16_t unit : pattern) unit == u'$' ? text += make() : text += unit;
        return text;
    }

    CString comparison() {
        static constexpr const char16_t* forms[] = {
            u"# = $",         u"# <> $",        u"# < $",          u"# <= $",
            u"# > $",         u"# >= $",        u"$ < #",          u"# in $ to $",
            u"# in $ _to $",  u"# in $ to_ $",  u"# in [$, $, $]", u"# in [$ to $, $ _to_ $]",
            u"# in upFrom $", u"# < ($ _to $)", u"# > ($ to $)"};
        static constexpr const char16_t* others[] = {u"IsNull({Orders.Amount})",
                                                     u"IsNull({Orders.Region})",
                                                     u"{Orders.Region} startsWith $",
                                                     u"{Orders.Region} startsWith [$, $]",
                                                     u"{Orders.Region} like $ + '*'",
                                                     u"{Orders.Region} like ['?b', $]",
                                                     u"{Orders.Amount} > {Orders.Units}",
                                                     u"{Orders.Amount} = {Orders.Units}",
                                                     u"{Orders.Amount} in [{Orders.Units}, 2]",
                                                     u"Length({Orders.Region}) = 1",
                                                     u"true",
                                                     u"false"};
        static constexpr const char16_t* numbers[] = {u"(-1)", u"0", u"1", u"2",
                                                      u"2.5",  u"3", u"4", u"5000000000"};
        static constexpr const char16_t* days[] = {u"Date(2024, 1, 1)", u"Date(2024, 1, 2)",
                                                   u"Date(2024, 1, 4)"};
        static constexpr const char16_t* moments[] = {u"#2024-01-02#", u"DateTime(2024, 1, 2, 10, 30, 0)",
                                                      u"DateTime(2024, 1, 4, 23, 59, 59)"};
        const auto text = [&] { return u"\"" + oneOf(texts) + (random_() % 8 == 0 ? u" \"" : u"\""); };
        const auto compare = [&](TextView field, auto&& constant) {
            CString form = oneOf(forms);
            form.replace(u"#", field);
            return fill(form, constant);
        };
        switch (random_() % 8) {
            case 0:
            case 1:
                return compare(u"{Orders.Amount}", [&] { return oneOf(numbers); });
            case 2:
                return compare(u"{Orders.Units}", [&] { return oneOf(numbers); });
            case 3: {
                const bool withTimes = random_() % 2;
                return compare(u"{Orders.Date}", [&] { return withTimes ? oneOf(moments) : oneOf(days); });
            }
            case 4:
                return compare(u"{Orders.Region}", text);
            case 5:
                return compare(u"{Orders.Region}[1]", text);
            default:
                return fill(oneOf(others), text);
        }
    }

    std::mt19937 random_;
};

}  // namespace varnock
