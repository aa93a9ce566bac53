#include <sys/stat.h>

#include <gtest/gtest.h>

#include "foundation/files/file_access_check.h"
#include "foundation/files/shell_folders.h"
#include "foundation/modules/application.h"
#include "foundation/modules/dialog_templates.h"
#include "foundation/settings/app_settings.h"
#include "platform/settings/atoms.h"
#include "platform/settings/profile.h"
#include "platform/settings/registry.h"
#include "platform/text/code_page.h"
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
    EXPECT_EQ(readAppRegistryValue(u"Options", u"Text", u"none"), u"none");
    EXPECT_EQ(readAppRegistryDword(u"Options", u"Small", 5), 5u);
    EXPECT_FALSE(writeAppProfileString(u"Options", u"Text", u"x"));

    Application application;
    application.setRegistryKey(u"Quillmark\\9.0");
    EXPECT_EQ(readAppRegistryDword(u"Options", u"Small", 5), 5u);
    application.setProfileName(u"Reports");
    EXPECT_EQ(readAppRegistryValue(u"Options", u"Text", u"none"), u"abc");
    EXPECT_EQ(readAppRegistryValue(u"Options", u"Number", u"none"), u"AB");
    EXPECT_EQ(readAppRegistryValue(u"Options", u"Other", u"none"), u"none");
    EXPECT_EQ(readAppRegistryDword(u"Options", u"Small", 5), 7u);
    EXPECT_EQ(readAppRegistryDword(u"Options", u"Text", 5), 5u);

    EXPECT_EQ(getAppProfileInt(u"Options", u"Count", -3), -3);
    EXPECT_TRUE(writeAppProfileString(u"Options", u"Count", u"-12"));
    EXPECT_EQ(getAppProfileInt(u"Options", u"Count", 0), -12);
    // Each application has its own.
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
    EXPECT_EQ(readProductRegistryString(u"Number", text), errors::none);
    EXPECT_EQ(text, u"/opt/varnock");
    EXPECT_EQ(readProductRegistryString(u"Other", text), errors::notSupported);
    registry::setFile({});
}

TEST(AppSettings, hostsAnnounceTheirLanguage) {
    EXPECT_EQ(getDesignerLanguageAtom(), 0);
    addGlobalAtom(u"QVWLCID17");
    addGlobalAtom(u"QVWLCID9");
    EXPECT_EQ(getDesignerLanguageAtom(), 9);
    deleteGlobalAtom(u"QVWLCID9");
    EXPECT_EQ(getDesignerLanguageAtom(), 17);
    deleteGlobalAtom(u"QVWLCID17");
}

TEST(DialogTemplates, getAFontThatShowsDoubleByteText) {
    DialogTemplate dialog{7, u"Export", u"Helv", 8, {}, 0, nullptr};
    EXPECT_FALSE(adjustDialogTemplateFont(dialog));
    setAnsiCodePage(932);
    const auto adjusted = adjustDialogTemplateFont(dialog);
    ASSERT_TRUE(adjusted);
    EXPECT_NE(CString(adjusted->fontFace), u"Helv");
    EXPECT_EQ(adjusted->id, 7u);
    dialog.fontSize = 11;
    EXPECT_EQ(adjustDialogTemplateFont(dialog)->fontSize, 11u);
    dialog.fontFace = u"Arial";
    EXPECT_FALSE(adjustDialogTemplateFont(dialog));
    setAnsiCodePage(1252);
}

TEST(ShellFolders, areTheUsersOwn) {
    const TempFolder home;
    const std::string former = std::getenv("HOME") ? std::getenv("HOME") : "";
    ::setenv("HOME", home.path().c_str(), 1);
    ::unsetenv("XDG_CONFIG_HOME");
    std::filesystem::create_directories(home.path(".config"));
    std::filesystem::create_directories(home.path("Papiere"));
    home.write(".config/user-dirs.dirs",
               "# comment\nXDG_DOCUMENTS_DIR=\"$HOME/Papiere\"\nXDG_DESKTOP_DIR=\"\n");
    CString path;
    EXPECT_TRUE(getSpecialFolderPath(shellFolder::documents, path));
    EXPECT_EQ(path, home.text("Papiere"));
    EXPECT_TRUE(specialFolderExists(shellFolder::documents));
    EXPECT_TRUE(getSpecialFolderPath(shellFolder::desktop, path));
    EXPECT_EQ(path, home.text("Desktop"));
    EXPECT_FALSE(specialFolderExists(shellFolder::desktop));
    EXPECT_FALSE(getSpecialFolderPath(0x24, path));
    ::setenv("HOME", former.c_str(), 1);
}

TEST(FileAccessCheck, givesTheNewFileTheRightsOfTheOld) {
    const TempFolder folder;
    const CString old = folder.write("old", "1"), fresh = folder.write("new", "2");
    const auto mode = [&](const char* name) {
        struct stat status;
        return ::stat(folder.path(name).c_str(), &status) == 0 ? status.st_mode & 07777 : 0;
    };
    ::chmod(folder.path("old").c_str(), 0640);
    ::chmod(folder.path("new").c_str(), 0600);
    CZFileAccessCheck check;
    EXPECT_EQ(check.checkOutputFile(fresh), errors::none);
    EXPECT_EQ(mode("new"), 0600u);
    EXPECT_EQ(check.checkInputFile(old), errors::none);
    EXPECT_EQ(check.checkOutputFile(fresh), errors::none);
    EXPECT_EQ(mode("new"), 0640u);

    EXPECT_EQ(check.checkOutputFile(folder.text("none")), errors::fileNotFound);
    EXPECT_EQ(check.checkInputFile(folder.text("none")), errors::fileNotFound);
    EXPECT_EQ(check.checkOutputFile(folder.text("none")), errors::none);
}

}  // namespace
}  // namespace varnock
