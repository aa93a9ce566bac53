// The settings of the model: the user's own values override those of the machine.
#include <gtest/gtest.h>

#include "foundation/modules/application.h"
#include "model/settings/settings_holder.h"
#include "platform/locale/locale_settings.h"
#include "platform/settings/profile.h"
#include "platform/settings/registry.h"
#include "support/temp_folder.h"
#include "support/text.h"

namespace varnock {
namespace {

// The registry key and the profile name together make up the path under which the settings are
// looked up. The heading that read() writes has to match both.
class Application : public CZWinApp {
public:
    Application() {
        setRegistryKey(u"Quillmark\\9.0");
        setProfileName(u"Reports");
    }
    CString getResourceBaseName() const override { return {}; }
    GUID getTypeLibraryId() const override { return {}; }
};

// Sends the registry and the profile to files in a temporary folder, so the tests don't depend on
// the settings of the machine they run on. Both places are shared by the whole process, as are the
// settings read from them, so each test sets them up and undoes them.
class ModelSettings : public testing::Test {
protected:
    ModelSettings() {
        registry::setFile(folder_.text("registry.ini"));
        profile::setFile(folder_.text("profile.ini"));
        // Settings that were already read would otherwise be used again, without a look at the new
        // files.
        clearProcessSettings();
    }
    // The body runs before the members are destroyed, so the files are let go while the folder
    // still exists.
    ~ModelSettings() override {
        registry::setFile({});
        profile::setFile({});
        clearProcessSettings();
    }
    // Writes the machine's values to the registry file and the user's to the profile file, under
    // the same heading, then reads everything anew. The result refers to the shared settings,
    // which the next call clears, so use it before calling again.
    const SettingsHolder& read(const std::string& key, const std::string& machine,
                               const std::string& user = {}) {
        const std::string heading = "[SOFTWARE\\Quillmark\\9.0\\Reports\\" + key + "]\n";
        registry::setFile(folder_.write("registry.ini", heading + machine));
        profile::setFile(folder_.write("profile.ini", heading + user));
        clearProcessSettings();
        return getSettingsHolder();
    }

    // Must exist before the constructor's body runs, since the body takes the paths of both files
    // from it.
    TempFolder folder_;
    Application application_;
};

TEST_F(ModelSettings, HaveDefaults) {
    // Nothing has been written to either file, so these values are the built-in ones.
    const SettingsHolder& settings = getSettingsHolder();
    EXPECT_EQ(settings.databaseOptions.databaseSelector,
              u"*.mdb;*.xls;*.xlw;*.xml;*.xsd;*.ttx;*.db;*.dbf;*.ddf;*.qry;*.udl");
    EXPECT_EQ(settings.databaseOptions.server.browseTimeout, 5000);
    EXPECT_EQ(settings.databaseOptions.fetch.maxTables, 8000);
    EXPECT_EQ(settings.savedData.multiplyFontSize, 90);
    EXPECT_TRUE(settings.newObjects.insertHeadings);

    const NewObjectDefaults& defaults = settings.newObjects;
    const LOGFONTW& heading = *defaults.getFontRecord(object_font::fieldHeading);
    EXPECT_EQ(CString(heading.faceName()), u"Arial");
    // Heights are in twentieths of a point, so 200 is a font of 10 points.
    EXPECT_EQ(heading.lfHeight, 200);
    EXPECT_EQ(heading.lfWeight, normalWeight);
    EXPECT_TRUE(heading.lfUnderline);
    EXPECT_EQ(heading.lfPitchAndFamily, 16);
    EXPECT_EQ(defaults.getFontRecord(object_font::summaryField)->lfWeight, boldWeight);
    // The number of fonts isn't itself a font, and asking for it gives null rather than reading
    // past the end. Blobs have no object format and pictures no border format, so callers must
    // expect null there too.
    EXPECT_EQ(defaults.getFontRecord(object_font::count), nullptr);
    EXPECT_EQ(defaults.getObjectFormat(ValueType::blob), nullptr);
    EXPECT_EQ(defaults.getBorderFormat(ValueType::picture), nullptr);
    // Memos share the very record of strings, which is why the pointers are compared.
    EXPECT_EQ(defaults.getBorderFormat(ValueType::persistentMemo),
              defaults.getBorderFormat(ValueType::string));
}

TEST_F(ModelSettings, TheUsersOwnWinOverTheMachines) {
    // The first text holds the machine's values and the second the user's. Some names are in both,
    // some in only one, so the result shows how the two are merged value by value.
    const NewObjectDefaults& defaults =
        read("NewObject",
             "InsertHeadings = \"No\"\nInsertGroupName = \"no\"\n"
             "CurrencyHorizontalAlignment = \"Centre\"\n"
             "TextTopLineStyle = \"Double\"\nTextLeftLineStyle = \"double\"\n"
             "TextBackgroundColour = \"0xC0C0C0\"\nFieldFontFace = \"Courier\"\n",
             "InsertHeadings = \"Yes\"\nTextTopLineStyle = \"Dashed\"\n"
             "FieldFontPointSize = \"12\"\nFieldFontColor = \"255\"\n"
             "TextFontPointSize = \"12\"\n")
            .newObjects;
    EXPECT_TRUE(defaults.insertHeadings);
    EXPECT_TRUE(defaults.insertGroupName);  // "no" in lower case is ignored
    // The alignment is set for one type of value at a time, so numbers keep the standard one.
    EXPECT_EQ(defaults.getObjectFormat(ValueType::currency)->horAlignment, QVAlignment::centred);
    EXPECT_EQ(defaults.getObjectFormat(ValueType::number)->horAlignment, QVAlignment::standard);
    const RDAdornmentType& border = *defaults.getBorderFormat(ValueType::string);
    // The user's "Dashed" replaces the machine's "Double".
    EXPECT_EQ(border.topLineStyle, QVLineStyle::dashed);
    // Styles are matched by case, so "double" sets nothing and the value stays -1.
    EXPECT_EQ(static_cast<LONG>(border.leftLineStyle), -1);
    EXPECT_EQ(border.backColor, 0xC0C0C0u);
    // One font can come from both places: its name is the machine's, while its size and colour are
    // the user's. The 12 points become 12 * 20 = 240.
    EXPECT_EQ(CString(defaults.getFontRecord(object_font::field)->faceName()), u"Courier");
    EXPECT_EQ(defaults.getFontRecord(object_font::field)->lfHeight, 240);
    EXPECT_EQ(defaults.getFontColour(object_font::field), 255u);
    // The size is ignored because there is no font name with it.
    EXPECT_EQ(defaults.getFontRecord(object_font::text)->lfHeight, 200);
}

TEST_F(ModelSettings, DependOnEachOther) {
    const DatabaseOptionSettings& database =
        read("DatabaseOptions",
             "IndexSpeed = \"No\"\nGroupingOnServer = \"Yes\"\nLinkMethod = \"LinkByKey\"\n")
            .databaseOptions;
    // Without speed from indexes there is no grouping on the server, even though the same text
    // asks for it.
    EXPECT_FALSE(database.groupingOnServer);
    EXPECT_EQ(database.linkMethod, LinkMethod::byKey);

    // The user's text and the fraction that must come of it.
    struct Case {
        const char* user;
        LONG numerator;
        LONG denominator;
    };
    // A numerator of 12 is kept, but 13 falls back to 1/1. A denominator of 2 alone would make 1/2
    // and also gives 1/1, while 3/2 is kept.
    const Case cases[] = {{"BitMapMagnifNumerator = \"12\"\n", 12, 1},
                          {"BitMapMagnifNumerator = \"13\"\n", 1, 1},
                          {"BitMapMagnifDenominator = \"2\"\n", 1, 1},
                          {"BitMapMagnifNumerator = \"3\"\nBitMapMagnifDenominator = \"2\"\n", 3, 2}};
    for (const Case& c : cases) {
        const ExportSettings& exporting = read("Export", "", c.user).exporting;
        EXPECT_EQ(exporting.bitmapMagnifNumerator, c.numerator) << c.user;
        EXPECT_EQ(exporting.bitmapMagnifDenominator, c.denominator) << c.user;
    }
}

TEST_F(ModelSettings, FontsFollowTheUsersLanguage) {
    ASSERT_TRUE(setUserLocale("ja-JP"));
    // The defaults depend on the language, so they must be made again after it has changed.
    clearProcessSettings();
    // Copies the font, then puts the language back before checking, because the language holds for
    // the whole process and would reach later tests.
    const LOGFONTW font = *getNewObjectDefaults().getFontRecord(object_font::field);
    setUserLocale({});
    EXPECT_EQ(CString(font.faceName()), u"ＭＳ Ｐゴシック");
    // 210 twentieths are 10.5 points, against 10 points in the defaults above.
    EXPECT_EQ(font.lfHeight, 210);
}

}  // namespace
}  // namespace varnock
