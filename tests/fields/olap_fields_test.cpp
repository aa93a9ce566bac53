// Cubes of a report, and the fields of the grids that show them.
#include "fields/definitions/olap_fields.h"

#include <gtest/gtest.h>

#include "fields/report/olap_connection_text.h"
#include "foundation/text/connection_text.h"
#include "platform/settings/registry.h"
#include "support/memory_report.h"
#include "support/temp_folder.h"
#include "support/text.h"

namespace varnock {
namespace {

// Builds a new source at each call, so a test can change one member of its copy and compare it
// with the unchanged cube. The connection text is encrypted and carries the name of the cube
// behind the "#".
OlapCubeSource salesCube() {
    return {.serverType = u"OLE DB",
            .driverTextA = u"one",
            .driverName = u"pqsolap.dll",
            .driverTextB = u"two",
            .cube = u"Sales",
            .userName = u"ann",
            .connectionText = encryptConnectionText(u"Provider=MSOLAP;Location=here;PWD=secret#Sales")};
}

TEST(OlapCubes, AreTheSameWithDifferentPasswords) {
    // Passwords are ignored under any of their keys, also inside nested quoted values, as are the
    // order of the entries and quotation marks that a value doesn't need. The case of the user
    // name doesn't matter either, but that of other keys, other values and the cube does. In
    // "P=a;PWD=x#y#Sales" the password is "x#y", since the last "#" starts the cube.
    const struct {
        const char16_t* one;
        const char16_t* other;
        bool same;
    } texts[] = {
        {u"", u"", true},
        {u"P=a;User=ann;PWD=x#Sales", u"P=a;PWD=y;User=ANN#Sales", true},
        {u"P=a;PASSWORD=\"x;y#z\";B=1", u"P=a;B=\"1\"", true},
        {u"P=a;PWD=x#y#Sales", u"P=a#Sales", true},
        {u"P=a;B=1", u"P=A;B=1", false},
        {u"P=a;B=1", u"P=a;b=1", false},
        {u"P=a;B=1", u"P=a;B=1;C=1", false},
        {u"P=a;B=1#Sales", u"P=a;B=1", false},
        {u"P=a;B=1#Sales", u"P=a;B=1#sales", false},
        {u"P=a;E=\"U=ann;PWD=\"\"x\"\"\"", u"P=a;E=\"U=ann\"", true},
        {u"P=a;E=\"U=ann;PWD=\"\"x\"\"\"", u"P=a;E=\"U=bob\"", false},
    };
    for (const auto& text : texts) {
        const CString one = encryptConnectionText(text.one);
        EXPECT_EQ(sameOlapConnectionText(one, encryptConnectionText(text.other)), text.same)
            << narrow(text.one);
        // A connection text that can't be decrypted is compared as it is.
        EXPECT_EQ(sameOlapConnectionText(one, text.other), text.same) << narrow(text.one);
    }

    // The driver name in another spelling and the user name in another case still match. The name
    // of the cube must be the same.
    const RDOlapCubeInfo cube(salesCube());
    OlapCubeSource other = salesCube();
    other.driverName = u"P7SOLAP.DLL";
    other.userName = u"Ann";
    EXPECT_TRUE(cube.matches(other));
    other.cube = u"Costs";
    EXPECT_FALSE(cube.matches(other));
}

TEST(OlapCubes, KeepPasswordsOutOfFiles) {
    // The name of the cube tells where an unquoted password ends: with cube Sales, "PWD=a#b#Sales"
    // keeps "#Sales", while in "PWD=a#b" the "#b" belongs to the password and goes. An unclosed
    // quotation mark after a password key drops the rest of the text, because all of it may be the
    // password. Inside a nested value, marks are doubled for each level, and an outer value left
    // open gets its closing mark.
    const struct {
        const char16_t* text;
        const char16_t* saved;
    } cases[] = {
        {u"Provider=MSOLAP;User=ann;#Sales", u"Provider=MSOLAP;User=ann;#Sales"},
        {u"Provider=MSOLAP; Password = x;User=ann", u"Provider=MSOLAP;User=ann"},
        {u"Provider=MSOLAP;pwd= \"a;\"\"b\"\"#c\"#Sales", u"Provider=MSOLAP#Sales"},
        {u"Provider=MSOLAP;PWD=\"open;User=ann", u"Provider=MSOLAP"},
        {u"Provider=MSOLAP;PWD='a;b';City='s Gravenhage", u"Provider=MSOLAP;City='s Gravenhage"},
        {u"Passwd=a#b;User=ann#Sales", u"User=ann#Sales"},
        {u"User=ann;PWD=a#b#Sales", u"User=ann#Sales"},
        {u"User=ann;PWD=a#b", u"User=ann"},
        {u"P=a;Extended=\"User=ann;PWD=\"\"x;y\"\";Mode=\"\"1\"\"\" ;B=1#Sales",
         u"P=a;Extended=\"User=ann;Mode=\"\"1\"\"\" ;B=1#Sales"},
        {u"P=a;E=\"F=\"\"pwd=x#y\"\"\"", u"P=a;E=\"F=\"\"\"\"\""},
        {u"P=a;E=\"open;PWD=x;F=1", u"P=a;E=\"open;F=1\""},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(withoutOlapPassword(one.text, u"Sales"), one.saved);
        // An encrypted text is decrypted, cleaned and encrypted again, so the caller gets back the
        // form it passed in.
        const CString saved = withoutOlapPassword(encryptConnectionText(one.text), u"Sales");
        EXPECT_EQ(decryptConnectionText(saved), one.saved);
    }
    // Removing a password must not take long if the text is full of quotation marks, as if values were nested
    // very deeply.
    const CString quotes = u"a=" + CString(100'000, u'"') + CString(100'000, u'\'') + u";PWD=x";
    // find() returns -1 if the text doesn't occur.
    EXPECT_EQ(withoutOlapPassword(quotes, {}).find(u"PWD"), -1);
}

TEST(OlapCubes, BringConnectionTextsOfOlderFilesIntoTodaysForm) {
    const TempFolder folder;
    // The settings apply to a single upgrade: the registry is pointed to a file for the call and
    // reset before returning, so that no later case or test reads them.
    const auto readUnder = [&](const std::string& settings, const CString& text, WORD version) {
        registry::setFile(
            folder.write("registry.ini", "[SOFTWARE\\Quillmark\\9.0\\Varnock Reports]\n" + settings));
        const CString upgraded = upgradeOlapConnectionText(text, u"Sales", version);
        registry::setFile({});
        return upgraded;
    };
    // The same key and vector, as hexadecimal bytes, with which the text is enciphered below.
    const std::string settings =
        "ConnectionTextKey = \"01020300000000000000000000000000\"\n"
        "ConnectionTextVector = \"04050600000000000000000000000000\"\n";
    const CString text = u"Provider=MSOLAP;Location=M\u00FCnchen";
    const CString present = encryptConnectionText(text);
    const CString enciphered = encryptConnectionText(text, {{1, 2, 3}, {4, 5, 6}});
    // From version 10 on, a text in today's form comes back unchanged, one enciphered with the key
    // from the settings is converted to today's form, and a plain text stays plain. Without the
    // settings the second can't be recognised and is returned as it was.
    EXPECT_EQ(readUnder(settings, present, 10), present);
    EXPECT_EQ(readUnder(settings, enciphered, 10), present);
    EXPECT_EQ(readUnder(settings, text, 10), text);
    EXPECT_EQ(readUnder({}, enciphered, 10), enciphered);

    // Version 9 stored neither today's encryption nor the cube, so the name passed in is added
    // behind a "#", even to an empty text. The text may stand alone or as the URI entry of a list;
    // other entries, such as USR, are not taken over.
    const struct {
        const char16_t* stored;
        const char16_t* plain;
    } olderTexts[] = {
        {u"", u"#Sales"},
        {u"000>7ekPV2h[jHKQ3@Y0=b<0", u"MSOLAP/M\u00FCnchen#Sales"},
        {u"URI=\"000>7ekPV2h[jHKQ3@Y0=b<0\"", u"MSOLAP/M\u00FCnchen#Sales"},
        {u"A=1;URI=\"\u00EB\u201E\u00CC\";USR=\"ann\"", u"abc#Sales"},
        {u"URI=", u"#Sales"},
        {u"URI=\"", u"#Sales"},
    };
    for (const auto& one : olderTexts) {
        EXPECT_EQ(decryptConnectionText(readUnder({}, one.stored, 9)), one.plain);
    }
    // Texts that can't be read in the older form, such as those of other programs, stay unchanged.
    for (const CString& foreign : {CString(u"Provider=MSOLAP"), present}) {
        EXPECT_EQ(readUnder({}, foreign, 9), foreign);
    }
}

// Covers how fields are shared and when they go away. The use counts below show who holds a cube:
// the test's own pointer and each dimension field that belongs to it.
TEST(OlapFields, StandForDimensionsAndTheirLevels) {
    MemoryReport report;
    RDFieldManager& fields = *report.getFieldManager();
    const OlapCubePtr sales(new RDOlapCubeInfo(salesCube()));
    const OlapCubePtr sameSales(new RDOlapCubeInfo(salesCube()));
    OlapCubeSource other = salesCube();
    other.cube = u"Costs";
    const OlapCubePtr costs(new RDOlapCubeInfo(other));
    const auto dimension = [&](const OlapCubePtr& cube, const CString& name) {
        RDOlapDimensionFieldDefinition* field = nullptr;
        EXPECT_EQ(fields.getOrCreateOlapDimensionField(*cube, name, field), errors::none);
        return field;
    };
    RDOlapDimensionFieldDefinition* time = dimension(sales, u"Time");
    EXPECT_EQ(time->getName(), u"Time");
    // Cubes are compared by their contents, so another object with the same source leads to the
    // existing field. The names of dimensions are compared with their case.
    EXPECT_EQ(dimension(sameSales, u"Time"), time);
    EXPECT_NE(dimension(sales, u"time"), time);
    EXPECT_NE(dimension(costs, u"Time"), time);
    // One use is the test's own pointer, the others are the fields "Time" and "time". Asking with
    // sameSales created no field and so added none.
    EXPECT_EQ(sales->useCount(), 3u);
    // Starts with a valid pointer, so that the check below proves that a failed call sets it to
    // null.
    RDOlapDimensionFieldDefinition* unnamed = time;
    EXPECT_EQ(fields.getOrCreateOlapDimensionField(*sales, u"", unnamed), ErrorNumber(28972));
    EXPECT_EQ(unnamed, nullptr);

    // When the last level of a dimension is no longer used, both are deleted.
    auto& years = fields.add(std::make_unique<RDOlapGenerationFieldDefinition>(&fields, *time, 1));
    auto& months = fields.add(std::make_unique<RDOlapGenerationFieldDefinition>(&fields, *time, 2));
    {
        // One ordinary reference and one that holds its field. When the block ends both are
        // released, and with the last level the dimension goes too.
        const FieldReference shown(&years);
        const FieldReference held(&months, FieldClaim::hold);
        EXPECT_EQ(years.getDisplayName(), u"Time, Level 0");
        EXPECT_EQ(months.getDisplayName(), u"Time, Level 1");
    }
    EXPECT_TRUE(fields.getFields(FieldKind::olapGeneration).empty());
    // "time" of the sales cube and "Time" of the costs cube remain. The pointers time, years and
    // months must not be used from here on.
    EXPECT_EQ(fields.getFields(FieldKind::olapDimension).size(), 2u);
    // The deleted dimension has given up its use of the cube: 3 has become 2.
    EXPECT_EQ(sales->useCount(), 2u);

    RDOlapGridSummaryFieldDefinition* value = nullptr;
    ASSERT_EQ(fields.getOlapGridSummaryField(value), errors::none);
    EXPECT_EQ(value->getName(), u"Value");
    EXPECT_EQ(value->valueType(), ValueType::number);
    // A report has one such field for its grids, so the second request returns the first field
    // instead of creating another.
    RDOlapGridSummaryFieldDefinition* again = nullptr;
    ASSERT_EQ(fields.getOlapGridSummaryField(again), errors::none);
    EXPECT_EQ(again, value);
    EXPECT_EQ(fields.getFieldByKindAndIndex(FieldKind::olapGridSummary, 0), value);
}

}  // namespace
}  // namespace varnock
