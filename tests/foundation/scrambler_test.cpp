// Scrambled texts, in every form that report files contain.
#include "foundation/text/scrambler.h"

#include <gtest/gtest.h>

#include "foundation/text/connection_text.h"
#include "support/text.h"

namespace varnock {

TEST(Scrambler, ReadsEveryFormThatFilesContain) {
    const struct {
        const char16_t* text;
        const char16_t* present;
        const char16_t* narrow;
        const char16_t* unmarked;
        const char16_t* raw;
    } cases[] = {
        {u"", u"", u"", u"", u""},
        {u"abc", u"z00066eYX;fUT", u"z00036g_Y", u"0003[dh<", u"\u00EB\u201E\u00CC"},
        {u"Gr\u00F6\u00DFe", u"z000:PeYh;c\\TP8_6;P00", u"z0005Pg>lD050", u"0005=dIIeV:0",
         u"\u00CD\u201DY\u00B5\u00A6"},
        {u"MSOLAP/M\u00FCnchen", u"z000LZeYI;jWTcX_R;XQ^JY_OmO4@R]ZHQeIAGA9^=@00",
         u"z000>Zf\\57Tgd@e;OUkb6@g90", u"000>7ekPV2h[jHKQ3@Y0=b<0",
         u"\u00C7\u00B5\u00E0&\u201A\u00EBz\u00B8aC\u0090\u20AC\u00CD\u00C2"},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(scrambleText(one.text), one.present);
        EXPECT_EQ(isScrambledText(one.present), *one.text != 0);
        EXPECT_EQ(unscrambleTextWide(one.present), one.text);
        for (const char16_t* older : {one.narrow, one.unmarked, one.raw}) {
            EXPECT_EQ(unscrambleText(older), one.text) << narrow(older);
        }
    }
}

TEST(Scrambler, RestoresEveryText) {
    CString all;
    for (LONG unit = 0; unit <= 0xFFFF; ++unit) all += static_cast<char16_t>(unit);
    const ConnectionTextKey key{{1, 2, 3}, {4, 5, 6}};
    for (const LONG length : {0, 1, 2, 3, 4, 1000, 0x10000}) {
        const CString text = all.right(length);
        EXPECT_EQ(decryptConnectionText(encryptConnectionText(text)), text);
        EXPECT_EQ(decryptConnectionText(encryptConnectionText(text, key), key), text);
    }
}

TEST(Scrambler, DecodesNothingFromTextsWithWrongLengths) {
    for (const char16_t* text : {u"z", u"z0", u"z0000", u"zoooo", u"zooooaaaa", u"z00066eYX;fU",
                                 u"z00066eYX;fUT0", u"0003", u"0003[dh", u"z0003\u0100[dh<"}) {
        const LONG length = CString(text).length();
        EXPECT_EQ(unscrambleText(text).length(), isScrambledText(text) ? 0 : length) << narrow(text);
        EXPECT_EQ(unscrambleTextWide(text).length(), isScrambledText(text) ? 0 : length / 2) << narrow(text);
    }
}

}  // namespace varnock
