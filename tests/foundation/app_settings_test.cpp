/*
 * Reads and writes settings through the running application, through a registry key that several
 * programs share, and through global atoms that name a language. The first two tests put a small
 * registry file into a temporary folder and make it the registry; the first does the same for the
 * profile. Registry, profile and atoms belong to the whole process, so each test undoes what it
 * has set, or the next one would see it.
 */
#include <gtest/gtest.h>

#include "foundation/modules/application.h"
#include "foundation/settings/app_settings.h"
#include "platform/settings/atoms.h"
#include "platform/settings/profile.h"
#include "platform/settings/registry.h"
#include "support/temp_folder.h"
#include "support/text.h"

namespace varnock {
namespace {

class Application : public CZWinApp {
public:
    CString getResourceBaseName() const override { return {}; }
    GUID getTypeLibraryId() const override { return {}; }
};

TEST(AppSettings, comeFromTheMachineAndTheUser) {
    const TempFolder folder;
    registry::setFile(folder.write("registry.ini",
                                   "[SOFTWARE\\Quillmark\\9.0\\Reports\\Options]\n"
                                   "Text = \"abc\"\nNumber = 0x420041\nSmall = 7\n"));
    profile::setFile(folder.text("profile.ini"));
    // Without an application object there is no key to look under, so reading gives the default
    // although the file has the entry, and writing fails.
    EXPECT_EQ(readAppRegistryValue(u"Options", u"Text", u"none"), u"none");
    EXPECT_EQ(readAppRegistryDword(u"Options", u"Small", 5), 5u);
    EXPECT_FALSE(writeAppProfileString(u"Options", u"Text", u"x"));

    Application application;
    application.setRegistryKey(u"Quillmark\\9.0");
    // The registry key is only half of the path. Until the profile name is set as well, the
    // default 5 comes back instead of the stored 7.
    EXPECT_EQ(readAppRegistryDword(u"Options", u"Small", 5), 5u);
    application.setProfileName(u"Reports");
    EXPECT_EQ(readAppRegistryValue(u"Options", u"Text", u"none"), u"abc");
    // A number that is read as text gives its bytes as UTF-16 units: 0x420041 is stored as 41 00
    // 42 00, which is AB. The other way round, a text that is read as a number gives the default.
    EXPECT_EQ(readAppRegistryValue(u"Options", u"Number", u"none"), u"AB");
    EXPECT_EQ(readAppRegistryValue(u"Options", u"Other", u"none"), u"none");
    EXPECT_EQ(readAppRegistryDword(u"Options", u"Small", 5), 7u);
    EXPECT_EQ(readAppRegistryDword(u"Options", u"Text", 5), 5u);

    // Profile numbers are signed, both as a default and when they are parsed from stored text.
    EXPECT_EQ(getAppProfileInt(u"Options", u"Count", -3), -3);
    EXPECT_TRUE(writeAppProfileString(u"Options", u"Count", u"-12"));
    EXPECT_EQ(getAppProfileInt(u"Options", u"Count", 0), -12);
    // Each application has a profile of its own.
    EXPECT_EQ(getProfileStringLocked(u"Options", u"Count", u"none"), u"none");
    application.setProfileName(u"Designer");
    EXPECT_EQ(getAppProfileString(u"Options", u"Count", u"none"), u"none");
    registry::setFile({});
    profile::setFile({});
}

TEST(AppSettings, programsShareTheirFolder) {
    const TempFolder folder;
    registry::setFile(folder.write("registry.ini",
                                   "[SOFTWARE\\Quillmark\\9.0\\Varnock Reports]\n"
                                   "CommonFiles = \"/opt/varnock\"\nNumber = 7\n"));
    CString text;
    EXPECT_EQ(readCommonFilesPath(text), errors::none);
    EXPECT_EQ(text, u"/opt/varnock");
    // An entry that isn't a text counts as found but leaves the result alone, so the path of the
    // call before is still there. A missing entry is an error.
    EXPECT_EQ(readProductRegistryString(u"Number", text), errors::none);
    EXPECT_EQ(text, u"/opt/varnock");
    EXPECT_EQ(readProductRegistryString(u"Other", text), errors::notSupported);
    registry::setFile({});
}

TEST(AppSettings, hostsAnnounceTheirLanguage) {
    EXPECT_EQ(getDesignerLanguageAtom(), 0);
    addGlobalAtom(u"QVWLCID17");
    addGlobalAtom(u"QVWLCID9");
    // With both atoms present 9 is preferred, although 17 was added first. Once 9 is deleted, 17
    // is found.
    EXPECT_EQ(getDesignerLanguageAtom(), 9);
    deleteGlobalAtom(u"QVWLCID9");
    EXPECT_EQ(getDesignerLanguageAtom(), 17);
    deleteGlobalAtom(u"QVWLCID17");
}

}  // namespace
}  // namespace varnock
