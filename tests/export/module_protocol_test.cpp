// Export modules: how they are found and called, and which files remain when they fail.
#include <dlfcn.h>
#include <unistd.h>

#include "export/exported_sales.h"
#include "export/options/module_choice.h"
#include "export/request/export_dialogs.h"
#include "platform/modules/loader.h"
#include "rows/progress/status_sinks.h"
#include "support/export_probe.h"
#include "support/file_size_limit.h"
#include "support/without_descriptors.h"

namespace varnock {
namespace {

TEST(ExportTypes, WriteAFileOrReportAnError) {
    ExportedSales sales(3);
    sales.addField(sales.field(u"Orders.Id"), sales.details(), designs::column(0));
    const auto expectRefusal = [&](HRESULT result, LONG message) {
        EXPECT_EQ(result & 0xFFFF, 512 + message);
        EXPECT_EQ(sales.request.status(), PrintingProgress::failed);
        EXPECT_TRUE(sales.files().empty());
    };
    const std::set<LONG> served{3, 5, 6, 7, 8, 9, 10, 21, 22, 24, 25, 26, 27, 28, 29, 30, 31, 32, 34, 36, 37};
    for (LONG type = 0; type <= 37; ++type) {
        SCOPED_TRACE(type);
        EXPECT_EQ(sales.options.setFormatType(type), type >= 11 && type <= 13 ? E_NOTIMPL : S_OK);
        // Skips the types that write the report itself, because this document can't be saved.
        if (type == 1 || type == 33) continue;
        if (served.contains(type)) {
            EXPECT_NE(sales.textAs(sales.options.formatType), "");
            std::filesystem::remove(sales.folder.path("out"));
        } else {
            expectRefusal(sales.tryExport(sales.options.formatType, "out"),
                          type >= 15 && type <= 17 ? 31416 : 30444);
        }
    }
    for (const LONG type : {0, 2, 3, 4, 5, 6}) {
        EXPECT_EQ(sales.options.setDestinationType(type), S_OK);
        expectRefusal(sales.request.exportReport(Variant(false), {}), type == 3 ? 31416 : 30444);
    }
}

TEST(ExportOptions, SurviveTheirConversionForModules) {
    ExportOptionValues values;
    values.formatType = ExportFormatType::charSeparatedValues;
    values.charFieldDelimiter = u"||";
    values.useReportDateFormat = true;
    values.destinationType = ExportDestinationType::eMailMapi;
    values.mailSubject = u"Sales";
    ExportModuleChoice choice;
    ASSERT_TRUE(buildModuleChoice(values, choice));
    values.reset();
    const ExportOptionValues back = optionValuesOf(choice);
    EXPECT_EQ(back.formatType, ExportFormatType::charSeparatedValues);
    EXPECT_EQ(back.charFieldDelimiter, u"||");
    EXPECT_TRUE(back.useReportDateFormat);
    EXPECT_EQ(back.destinationType, ExportDestinationType::eMailMapi);
    EXPECT_EQ(back.mailSubject, u"Sales");
}

TEST(DiskExport, LeavesAnOlderFileWholeWhenTheDiskIsFull) {
    ExportedSales sales(2000);
    designs::listing(sales);
    sales.exportAs(ExportFormatType::text);
    sales.folder.write("out", "older");
    using enum ExportFormatType;
    for (const ExportFormatType type : {portableDocFormat, commaSeparatedValues, html40, excel97, xml}) {
        const FileSizeLimit limit(20000);
        EXPECT_TRUE(failed(sales.tryExport(type, "out")));
        EXPECT_EQ(sales.folder.read("out"), "older");
        EXPECT_EQ(sales.files(), std::set<std::string>{"out"});
    }
    EXPECT_TRUE(failed(sales.tryExport(text, "missing/out")));
    EXPECT_THAT(lastErrorChain(), HasSubstr("missing/out"));
}

// Keeps the process from getting more memory than it has.
class WithoutMoreMemory {
public:
    // Whether the sanitizers are active: they end the process if they get no memory themselves.
#if defined(VARNOCK_SANITIZED) || defined(__SANITIZE_THREAD__)
    static constexpr bool endsSanitizers = true;
#else
    static constexpr bool endsSanitizers = false;
#endif

    WithoutMoreMemory() {
        std::size_t pages = 0;
        std::ifstream("/proc/self/statm") >> pages;
        ::getrlimit(RLIMIT_AS, &former_);
        const rlimit present{pages * ::sysconf(_SC_PAGESIZE), former_.rlim_max};
        ::setrlimit(RLIMIT_AS, &present);
    }
    ~WithoutMoreMemory() {
        ::setrlimit(RLIMIT_AS, &former_);
    }
    WithoutMoreMemory(const WithoutMoreMemory&) = delete;
    WithoutMoreMemory& operator=(const WithoutMoreMemory&) = delete;

private:
    rlimit former_;
};

// Exports with a probe, which takes the place of the modules for a format and a destination that the library
// lacks.
class ProbedExport : public ::testing::Test {
protected:
    ProbedExport() {
        for (const char* name : {"x7fdif.so", "x7dapp.so"})
            std::filesystem::create_symlink(probePath, modules.path(name));
        for (const std::string name : {"x7ddisk.so", "x7fsepv.so"})
            std::filesystem::create_symlink(nativePath(currentInstanceFolder()) + name, modules.path(name));
        probe = {};
        sales.show(u"Orders.Id");
        EXPECT_EQ(sales.request.refreshData({}, false), S_OK);
        unloadExportModules();
        setCurrentInstanceFolder(modules.text());
    }
    ~ProbedExport() override {
        unloadExportModules();
        setCurrentInstanceFolder({});
    }

    HRESULT exportToProbe() {
        sales.options.formatType = ExportFormatType::dataInterchange;
        sales.options.destinationType = ExportDestinationType::application;
        sales.options.applicationFileName = sales.folder.text("out");
        return sales.request.exportReport(Variant(false), {});
    }

    static constexpr const char* probePath = TEST_MODULES "export_probe.so";
    ExportProbe& probe =
        *reinterpret_cast<decltype(&exportProbe)>(::dlsym(::dlopen(probePath, RTLD_NOW), "exportProbe"))();
    TempFolder modules;
    ExportedSales sales{6, 1};
};

TEST_F(ProbedExport, GivesItsDestinationATemporaryFileOrTheNamedOne) {
    ASSERT_EQ(exportToProbe(), S_OK) << lastErrorChain();
    EXPECT_EQ(probe.delivered, "1 1 0 1 0 1.");
    EXPECT_FALSE(std::filesystem::exists(probe.deliveredPath));
    std::erase(probe.calls, "ProcessRecord");
    EXPECT_THAT(probe.calls,
                ::testing::ElementsAre("InitExportFormat", "InitExportDestination", "StartJob", "EndJob",
                                       "ExportToDestination", "TermExportDestination", "TermExportFormat"));

    probe.namesTheFile = true;
    ASSERT_EQ(exportToProbe(), S_OK) << lastErrorChain();
    EXPECT_EQ(probe.deliveredPath, sales.folder.path("out"));
    EXPECT_EQ(sales.folder.read("out"), "1 1 0 1 0 1.");
}

TEST_F(ProbedExport, AModuleThatCannotBeLoadedForAMomentIsNotReportedAsMissing) {
    if (WithoutMoreMemory::endsSanitizers) GTEST_SKIP();
    {
        const WithoutDescriptors moment;
        EXPECT_TRUE(failed(exportToProbe()));
    }
    EXPECT_THAT(lastErrorChain(), HasSubstr("Too many open files."));
    // Copies the module, because a file that the process has loaded before would need no more memory.
    std::filesystem::remove(modules.path("x7fdif.so"));
    std::filesystem::copy_file(probePath, modules.path("x7fdif.so"));
    {
        const WithoutMoreMemory moment;
        EXPECT_TRUE(failed(exportToProbe()));
    }
    EXPECT_THAT(lastErrorChain(), HasSubstr("Memory full."));
    EXPECT_EQ(exportToProbe(), S_OK) << lastErrorChain();
}

TEST_F(ProbedExport, AFailureOrACancelKeepsTheOlderFileAndEndsTheModuleOnce) {
    sales.folder.write("out", "older");
    for (const char* call : {"StartJob", "ProcessRecord", "EndJob"}) {
        for (const ExportStatus answer : {exportMessage, exportCancelled}) {
            SCOPED_TRACE(call);
            probe = {};
            probe.failingCall = call;
            probe.failure = answer;
            EXPECT_EQ(failed(sales.tryExport(ExportFormatType::dataInterchange, "out")),
                      answer == exportMessage);
            EXPECT_EQ(sales.request.status(),
                      answer == exportMessage ? PrintingProgress::failed : PrintingProgress::cancelled);
            EXPECT_EQ(lastErrorChain().find("The probe refuses.") != std::string::npos,
                      answer == exportMessage);
            EXPECT_EQ(std::ranges::count(probe.calls, "TermExportFormat"), 1);
            EXPECT_EQ(sales.folder.read("out"), "older");
            EXPECT_EQ(sales.files(), std::set<std::string>{"out"});
        }
    }
}

TEST_F(ProbedExport, AHostCanCancelItAndExportAgain) {
    probe.onRecord = [&](auto&, auto&) {
        EXPECT_EQ(sales.request.refreshData({}, false), E_ACCESSDENIED);
        sales.request.cancelPrinting();
    };
    EXPECT_EQ(sales.tryExport(ExportFormatType::dataInterchange, "out"), S_OK);
    EXPECT_EQ(sales.request.status(), PrintingProgress::cancelled);
    EXPECT_TRUE(sales.files().empty());
    probe.onRecord = nullptr;
    EXPECT_EQ(sales.textAs(ExportFormatType::dataInterchange), "1 1 0 1 0 1.");
}

class ChoosingDialogs final : public ExportDialogs {
    bool chooseModules(PagedDocument&, Handle, const ExportModuleLists&, ExportModulePair& choice) override {
        return !findModules(u"OXFSEPV.DLL", 1, u"x7dapp", 0, choice);
    }
    bool choosePrintOptions(PagedDocument&, Handle, PrintOptions&) override { return false; }
    CountedPtr<DSStatusSink> showExportProgress(ExportJobContext&, Handle) override { return {}; }
    CountedPtr<DSStatusSink> showPrintProgress(ExportJobContext&, Handle) override { return {}; }
};

TEST_F(ProbedExport, TakesTheFormatAndTheOptionsThatTheUserChooses) {
    EXPECT_EQ(sales.request.exportReport(Variant::missing(), {}), S_OK);
    EXPECT_EQ(sales.request.status(), PrintingProgress::cancelled);

    ChoosingDialogs dialogs;
    setExportDialogs(&dialogs);
    EXPECT_EQ(sales.request.exportReport(Variant::missing(), {}), S_OK) << lastErrorChain();
    EXPECT_EQ(probe.fileName, "asked for");
    EXPECT_EQ(probe.delivered, "4\r");
    EXPECT_EQ(sales.request.promptForExportOptions({}), S_OK) << lastErrorChain();
    EXPECT_EQ(sales.options.formatType, ExportFormatType::tabSeparatedValues);
    EXPECT_EQ(sales.options.applicationFileName, u"widened");
    setExportDialogs(nullptr);
}

TEST_F(ProbedExport, GivesOnlyThePagesThatAreNeededAndEndsWithTheReport) {
    probe.kind = exportKindPages;
    sales.details().ownOptions().newPageBefore = true;
    probe.needsPage = [](std::uint32_t page) { return page == 2 || page == 4; };
    ASSERT_EQ(exportToProbe(), S_OK) << lastErrorChain();
    EXPECT_EQ(probe.delivered, "2 4 ");
}

TEST_F(ProbedExport, GivesModulesTheFormatsOfThisRecordAndOfOthers) {
    RDReportObject& shown = *sales.details().objects().front();
    shown.setConditionFormula(addCondition(sales.fields(), ConditionId::borderColour, u"{Orders.Id}"),
                              static_cast<LONG>(ConditionId::borderColour));
    std::string colours;
    probe.onRecord = [&](const ExportReportRecord& report, const ExportCallbacks& system) {
        const ExportSectionRecord* details = report.areas[report.areaCount - 1]->sections[0];
        const ExportBorderRecord* border = nullptr;
        ASSERT_EQ(system.pushSection(system.context, details, true), exportDone);
        ASSERT_EQ(system.getBorderRecordAt(system.context, details->objects[0], &border, 2), exportDone);
        colours += std::to_string(border->borderColour);
        ASSERT_EQ(system.getBorderRecord(system.context, details->objects[0], &border), exportDone);
        colours += std::to_string(border->borderColour) + " ";
        EXPECT_NE(system.getBorderRecord(system.context, &report, &border), exportDone);
        EXPECT_EQ(system.popSections(system.context), exportDone);
    };
    ASSERT_EQ(exportToProbe(), S_OK) << lastErrorChain();
    EXPECT_EQ(colours, "34 33 32 36 31 35 ");
}

}  // namespace
}  // namespace varnock
