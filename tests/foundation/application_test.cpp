/*
 * Runs an application object through its life: it finds and loads resource modules by language,
 * keeps track of loaded libraries, pumps messages, does idle work, and takes its code page from
 * the registry. Many checks compare the state before and after ExitInstance, which must give back
 * what the application has collected. Instance folder, atoms, registry file and code page are
 * shared by the process, so the tests and their fixture reset them.
 */
#include "foundation/modules/application.h"

#include <gtest/gtest.h>

#include "foundation/errors/error_chain.h"
#include "foundation/modules/dialog_templates.h"
#include "foundation/modules/resource_module.h"
#include "foundation/text/message_texts.h"
#include "platform/com/interface_description.h"
#include "platform/settings/atoms.h"
#include "platform/settings/registry.h"
#include "platform/text/code_page.h"
#include "support/temp_folder.h"
#include "support/text.h"

namespace varnock {
namespace {

class Application : public CZWinApp {
public:
    CString getResourceBaseName() const override { return u"res_"; }
    GUID getTypeLibraryId() const override { return {}; }

    std::vector<LONG> idleCounts;

protected:
    // True asks for another round. Counts 0 and 1 ask for more and 2 ends the work, so one full
    // run records 0, 1, 2.
    bool OnIdle(LONG count) override {
        idleCounts.push_back(count);
        return count < 2;
    }
};

// Makes a temporary folder the place where modules are looked for. The folder is a member, so it
// exists before the constructor's body and outlasts the destructor's, and the setting never names
// a deleted folder.
class ResourceModules : public testing::Test {
protected:
    ResourceModules() { setCurrentInstanceFolder(folder_.text()); }
    ~ResourceModules() override { setCurrentInstanceFolder({}); }
    void provide(const std::string& tag) {
        // The same library is copied for every tag, so only the file name can decide which one is
        // chosen. Copying onto an existing file would throw, which is why the folder is emptied
        // between the cases.
        std::filesystem::copy_file(TEST_MODULES "resources.so", folder_.path("res_" + tag + ".so"));
    }
    void removeAll() {
        for (const auto& file : std::filesystem::directory_iterator(folder_.path())) {
            std::filesystem::remove(file);
        }
    }
    TempFolder folder_;
};

TEST_F(ResourceModules, areSearchedByLanguage) {
    struct Case {
        std::vector<const char*> present;
        // A host of 0 means that no atom announces a language. The atom's name below is fixed, so
        // 7 is the only other value that works here.
        LANGID host, language;
        const char* expected;  // null if no module is found
        LANGID expectedLanguage;
    };
    // For 0x407 the order is DEU, then DE, then ENU. With DE the language stays 0x407, but with
    // ENU it becomes 0x409. If only FRA is there nothing is loaded, yet the language has still
    // moved to 0x409.
    const Case cases[] = {
        {{"xx", "ENU", "DEU"}, 0, 0, "xx", 0},  {{"ENU", "DEU", "DE"}, 0, 0x407, "DEU", 0x407},
        {{"ENU", "DE"}, 0, 0x407, "DE", 0x407}, {{"ENU"}, 0, 0x407, "ENU", 0x409},
        {{"ENU", "DEU"}, 7, 0, "DEU", 7},       {{"EN"}, 0, 0, "EN", 0x409},
        {{"FRA"}, 0, 0x407, nullptr, 0x409},
    };
    for (const Case& each : cases) {
        removeAll();
        for (const char* tag : each.present) provide(tag);
        const CString atom = u"QVWLCID7";
        if (each.host) addGlobalAtom(atom);
        std::unique_ptr<CZResourceDLL> module;
        LANGID language = each.language;
        const ErrorNumber error = loadSatelliteResources(module, u"res_", 7, language);
        EXPECT_EQ(error, each.expected ? errors::none : errors::moduleNotFound);
        // The path keeps the ending .dll that was asked for, although the file in the folder ends
        // in .so.
        EXPECT_EQ(module ? narrow(module->path()) : "",
                  each.expected ? folder_.path(std::string("res_") + each.expected + ".dll") : "");
        EXPECT_EQ(language, each.expectedLanguage);
        if (each.host) deleteGlobalAtom(atom);
    }
}

TEST_F(ResourceModules, giveTheProgramItsTextsUntilItEnds) {
    provide("xx");
    Application application;
    // The file is there, but it isn't accepted for 8, and this is reported as if there were no
    // module.
    EXPECT_EQ(application.loadResourceModule(u"res_", 8, 0), errors::moduleNotFound);
    EXPECT_EQ(application.loadResourceModule(u"res_", 7, 0x407), errors::none);
    EXPECT_EQ(application.resourceLanguage(), 0x407);
    CString text;
    EXPECT_TRUE(loadMessageText(14531, text));
    EXPECT_EQ(text, u"Datei nicht gefunden.");
    EXPECT_TRUE(loadMessageText(14595, text));
    ASSERT_TRUE(loadDialogTemplate(130));
    EXPECT_FALSE(loadDialogTemplate(131));

    // Unloading the module takes its German texts away, and the lookup falls back to the English
    // ones. Dialog templates have no such fallback.
    application.ExitInstance();
    EXPECT_TRUE(loadMessageText(14531, text));
    EXPECT_EQ(text, u"File not found.");
    EXPECT_FALSE(loadDialogTemplate(130));
}

TEST(ApplicationObject, unloadsTheLastModuleFirst) {
    class Module : public CZDLL {
    public:
        Module(const char* name, std::string& log)
            : CZDLL(textFromNative(std::string(TEST_MODULES) + name + ".dll")), log_(log) {}

    protected:
        // Writes down the order of unloading. The log is only referred to, so it has to be
        // declared before the modules and outlive them.
        void beforeUnload() override { log_ += narrow(baseNameLower()) + " "; }

    private:
        std::string& log_;
    };
    Application application;
    std::string log;
    Module first("worker", log), second("heap", log), third("resources", log), gone("worker", log);
    for (Module* module : {&first, &second, &gone, &third}) {
        EXPECT_EQ(module->load(), errors::none);
        // Loading again is no error and isn't counted: one unload is enough for the module called
        // gone.
        EXPECT_EQ(module->load(), errors::none);
    }
    EXPECT_EQ(gone.unload(), errors::none);
    // This drops the entry that gone has just made. The list below then has worker once, for
    // first, which proves that ExitInstance doesn't unload gone again.
    log.clear();
    application.ExitInstance();
    EXPECT_EQ(log, "resources heap worker ");
    EXPECT_FALSE(first.isLoaded());
}

TEST(ApplicationObject, servesMessagesAndIdleWork) {
    struct Receiver : MessageReceiver {
        int received = 0;
        WordParam onMessage(DWORD, WordParam, WordParam) override {
            return static_cast<WordParam>(++received);
        }
    } receiver;
    Application application;
    application.runIdleUntilDone();
    EXPECT_EQ(application.idleCounts, (std::vector<LONG>{0, 1, 2}));

    receiver.post(1);
    receiver.post(2);
    receiver.post(MessageQueue::idleKick);
    // A waiting message goes before idle work: this call and the next handle one message each, and
    // idleCounts stays at 3 entries.
    EXPECT_TRUE(application.idleOrPump());
    EXPECT_EQ(receiver.received, 1);
    application.runIdleThenPump();
    EXPECT_EQ(receiver.received, 2);
    EXPECT_EQ(application.idleCounts.size(), 3u);
    // Only the idle kick is left. It doesn't count as a message to handle, so a full idle run adds
    // three entries and the result is false.
    EXPECT_FALSE(application.idleOrPump());
    EXPECT_EQ(application.idleCounts.size(), 6u);
    MessageQueue::current().postQuit();
    EXPECT_FALSE(application.pumpPendingMessage());
}

TEST(ApplicationObject, readsOldTextsInTheCodePageThatIsSet) {
    const TempFolder folder;
    const std::string key = "[" + narrow(CString(registry::productKey)) + "]\n";
    // The byte CF is U+041F in code page 1251 and U+010E in 1250. The settings 77 and 66787 must
    // leave 1250 in place. As 66787 is 65536 + 1251, cutting it to 16 bits would select 1251.
    const std::pair<const char*, const char16_t*> cases[] = {
        {"CodePage = 1251", u"\u041F"}, {"CodePage = 77", u"\u010E"}, {"CodePage = 66787", u"\u010E"}};
    for (const auto& [setting, letter] : cases) {
        // Each case starts from 1250, so that a code page set by the case before can't pass for a
        // result.
        setAnsiCodePage(1250);
        registry::setFile(folder.write("registry.ini", key + setting));
        Application application;
        EXPECT_TRUE(application.InitInstance());
        EXPECT_EQ(toWideString("\xCF"), letter) << setting;
        application.ExitInstance();
    }
    registry::setFile({});
    setAnsiCodePage(1252);
}

TEST(ApplicationObject, keepsTypeInformationWhileItRuns) {
    static constexpr InterfaceDescription interface {
        u"IAny", &IUnknown::iid, InterfaceKind::dual, {}
    };
    Application application;
    ASSERT_TRUE(application.InitInstance());
    // While the application runs, the same description gives the same object. After ExitInstance
    // nothing is kept, and each call makes a new one.
    EXPECT_EQ(createTypeInfo(interface), createTypeInfo(interface));
    application.ExitInstance();
    EXPECT_NE(createTypeInfo(interface), createTypeInfo(interface));
    EXPECT_TRUE(failed(application.getTypeLib()));
    EXPECT_EQ(oleInitializeChecked(), S_OK);
}

}  // namespace
}  // namespace varnock
