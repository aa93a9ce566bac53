/*
 * Checks the settings files behind the registry and the profile, and the counted global atoms.
 * Both kinds of settings are text files of sections and "name = value" lines, looked up without
 * regard to case. Writing changes just the lines concerned, and several writers may share a file.
 * The file in use is set for the whole process, so the fixture resets it after each test.
 */
#include <thread>

#include <gtest/gtest.h>

#include "platform/settings/atoms.h"
#include "platform/settings/profile.h"
#include "platform/settings/registry.h"
#include "support/temp_folder.h"
#include "support/text.h"

namespace varnock {
namespace {

class Settings : public testing::Test {
protected:
    ~Settings() override {
        registry::setFile({});
        profile::setFile({});
    }
    TempFolder folder_;
};

TEST_F(Settings, registryValuesHaveTypesAndNamesIgnoreCase) {
    // Covers both kinds of line ends, escaped quotes, and a quoted name that contains an equals
    // sign. "Lost" stands before the first section and so belongs to no key.
    registry::setFile(folder_.write("registry.ini",
                                    "; the administrator's\n"
                                    "Lost = 1\n"
                                    "[SOFTWARE\\Quillmark\\9.0]\r\n"
                                    "CommonFiles = \"/opt/\\\"a\\\"/b\"\r\n"
                                    "  Windows=\"C:\\Temp\"\n"
                                    "Destinations = 3\n"
                                    "Mask = 0xFF\n"
                                    "Bare = some text\n"
                                    "\"odd = name\" = 7\n"
                                    "no value\n"));
    constexpr TextView key = u"software\\QUILLMARK\\9.0";
    EXPECT_EQ(registry::text(key, u"commonfiles"), CString(u"/opt/\"a\"/b"));
    EXPECT_EQ(registry::text(key, u"windows"), CString(u"C:\\Temp"));
    EXPECT_EQ(registry::number(key, u"DESTINATIONS"), 3u);
    // Numbers may be hexadecimal: 0xFF is read as 255.
    EXPECT_EQ(registry::number(key, u"mask"), 255u);
    EXPECT_EQ(registry::text(key, u"bare"), CString(u"some text"));
    EXPECT_EQ(registry::number(key, u"odd = name"), 7u);

    // A value has one type: asking for a number as text, or for text as a number, gives nothing.
    EXPECT_FALSE(registry::text(key, u"Destinations"));
    EXPECT_FALSE(registry::number(key, u"CommonFiles"));
    EXPECT_FALSE(registry::value(key, u"Lost"));
    // A key doesn't include the values of the keys below it.
    EXPECT_FALSE(registry::value(u"SOFTWARE", u"Mask"));
}

TEST_F(Settings, profileKeepsWhatIsWritten) {
    // Neither folder exists yet; the first write has to create both.
    profile::setFile(folder_.text("new/folder/profile.ini"));
    EXPECT_FALSE(profile::text(u"Options", u"Name"));

    // Holds what could break the format if it weren't escaped: quotes, a line break, an equals
    // sign, brackets, a backslash, a semicolon and a space at the end. It serves as section, name
    // and value.
    const CString odd = u"a \"b\"\n= [c] \\ ;\u00E4\u20AC ";
    for (const CString& name : {CString(u"Name"), odd}) {
        EXPECT_TRUE(profile::write(u"Options", name, odd));
        EXPECT_TRUE(profile::write(name, u"x", u"1"));
        EXPECT_EQ(profile::text(u"OPTIONS", name), odd);
        EXPECT_EQ(profile::text(name, u"X"), CString(u"1"));
    }
    // An empty value removes the setting and leaves its neighbours alone; an empty name, as below,
    // removes the whole section.
    EXPECT_TRUE(profile::write(u"options", u"name", {}));
    EXPECT_FALSE(profile::text(u"Options", u"Name"));
    EXPECT_EQ(profile::text(u"Options", odd), odd);
    EXPECT_TRUE(profile::write(u"Options", {}, {}));
    EXPECT_FALSE(profile::text(u"Options", odd));

    // Settings in a missing folder or an unreadable file have no values and can't be written.
    for (const TextView path : {u"/proc/none/profile.ini", u"/proc/self"}) {
        profile::setFile(path);
        EXPECT_FALSE(profile::text(u"Options", u"Name"));
        EXPECT_FALSE(profile::write(u"Options", u"Name", u"x"));
    }
}

TEST_F(Settings, writingKeepsTheFilesRightsLinksAndComments) {
    folder_.write("real.ini",
                  "; Ask Ann before you change this.\n"
                  "[Reports]\n"
                  "SectionKey = \"00\"\n"
                  "not a setting\n"
                  "[Reports\\Log]\n"
                  "; off by default\n"
                  "Destinations = 1");
    std::filesystem::permissions(folder_.path("real.ini"), std::filesystem::perms(0640));
    std::filesystem::create_symlink("real.ini", folder_.path("registry.ini"));
    registry::setFile(folder_.text("registry.ini"));
    EXPECT_TRUE(registry::setValue(u"reports\\log", u"DESTINATIONS", 2u));
    EXPECT_TRUE(registry::setValue(u"Reports", u"MapFolder", CString(u"/maps")));
    EXPECT_TRUE(registry::setValue(u"Other", u"A", 1u));
    // A changed line takes the new spelling of its name, a new value follows the last setting of
    // its section, and a new section goes to the top. The last line, which had no line break, gets
    // one.
    EXPECT_EQ(folder_.read("real.ini"),
              "[Other]\n"
              "A = 1\n"
              "; Ask Ann before you change this.\n"
              "[Reports]\n"
              "SectionKey = \"00\"\n"
              "MapFolder = \"/maps\"\n"
              "not a setting\n"
              "[Reports\\Log]\n"
              "; off by default\n"
              "DESTINATIONS = 2\n");
    // Removes the key together with Reports\Log below it, but keeps comments and lines that are
    // not settings.
    EXPECT_TRUE(registry::removeKey(u"Reports"));
    EXPECT_EQ(folder_.read("real.ini"),
              "[Other]\n"
              "A = 1\n"
              "; Ask Ann before you change this.\n"
              "not a setting\n"
              "; off by default\n");
    EXPECT_TRUE(std::filesystem::is_symlink(folder_.path("registry.ini")));
    EXPECT_EQ(std::filesystem::status(folder_.path("real.ini")).permissions(), std::filesystem::perms(0640));
}

TEST_F(Settings, writersDoNotUndoEachOther) {
    const std::string path = folder_.path("profile.ini");
    std::vector<std::thread> writers;
    // Four threads write 20 values each, every thread under its own name. The name is captured by
    // value because the loop changes it.
    for (char16_t name = u'a'; name < u'e'; ++name) {
        writers.emplace_back([&, name] {
            // Gives each thread a file object of its own, as separate processes would have.
            SettingsFile file(path);
            for (DWORD i = 1; i <= 20; ++i) file.write(u"s", TextView(&name, 1), i);
        });
    }
    for (std::thread& writer : writers) writer.join();
    SettingsFile file(path);
    for (char16_t name = u'a'; name < u'e'; ++name) {
        // A writer that saved an outdated copy of the file would set another's value back, so each
        // must end at 20.
        EXPECT_EQ(file.value(u"s", TextView(&name, 1)), SettingsFile::Value(20u));
    }
}

TEST(GlobalAtoms, liveUntilWithdrawnAsOftenAsAnnounced) {
    addGlobalAtom(u"QVWLCID9");
    // Counts as a second announcement of the same atom, since case is ignored. One withdrawal
    // therefore leaves it findable, and the second removes it.
    addGlobalAtom(u"qvwlcid9");
    deleteGlobalAtom(u"QVWLCID9");
    EXPECT_TRUE(findGlobalAtom(u"Qvwlcid9"));
    deleteGlobalAtom(u"QVWLCID9");
    // One withdrawal more than there were announcements must do no harm.
    deleteGlobalAtom(u"QVWLCID9");
    EXPECT_FALSE(findGlobalAtom(u"QVWLCID9"));
}

}  // namespace
}  // namespace varnock
