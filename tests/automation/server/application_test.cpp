#include <dlfcn.h>

#include <atomic>
#include <thread>

#include "platform/com/class_registry.h"
#include "platform/settings/registry.h"
#include "support/host_report.h"
#include "support/text.h"
#include "support/without_descriptors.h"

namespace {
std::atomic<int> readsBeforeFailure{-1};  // no read fails while this is negative
}  // namespace

// Replaces the system's function, also in the library, so that tests can make any read of a report file fail.
extern "C" ssize_t pread(int file, void* bytes, std::size_t count, off_t place) {
    static const auto next = reinterpret_cast<decltype(&pread)>(::dlsym(RTLD_NEXT, "pread"));
    if (readsBeforeFailure < 0 || readsBeforeFailure-- > 0) return next(file, bytes, count, place);
    errno = EIO;
    return -1;
}

namespace varnock {
namespace {

using namespace host;
using testing::HasSubstr;
using testing::StartsWith;

using Application = HostTest;

TEST_F(Application, TellsWhyAFileIsNotOpened) {
    const auto open = [&](const std::string& file, const auto& method) {
        return failureOf([&] { application.OpenReport(file, method); });
    };
    EXPECT_EQ(open(folder.path("none.rpt"), omitted).text,
              "File not found.\nDetails: There is no file \"" + folder.path("none.rpt") + "\".");
    EXPECT_THAT(open(database, omitted).text,
                StartsWith("Invalid TLV record.\nDetails: \"" + database + "\" is not a report"));
    EXPECT_EQ(open(database, 2).result, E_INVALIDARG);
    EXPECT_EQ(open(database, "0").result, DISP_E_TYPEMISMATCH);
}

TEST_F(Application, OpensADamagedReportWithoutItsDataOrSaysThatItIsDamaged) {
    const std::string file = folder.path("a.rpt");
    {
        const auto made = ordersByProduct();
        printedRows(made);
        made.Save(file);
    }
    const std::string sound = folder.read("a.rpt");
    int refused = 0, withoutData = 0;
    constexpr std::size_t header = 512, step = 97;
    for (std::size_t place = header; place < sound.size(); place += step) {
        std::string bytes = sound;
        bytes[place] = static_cast<char>(~bytes[place]);
        folder.write("a.rpt", bytes);
        Report opened = nullptr;
        const HostFailure failure = failureOf([&] { opened = application.OpenReport(file); });
        if (opened) {
            withoutData += !opened.HasSavedData();
        } else {
            ++refused;
            EXPECT_THAT(failure.text,
                        testing::AnyOf(HasSubstr("is not a report, is damaged"), HasSubstr("is encrypted")))
                << place;
        }
    }
    EXPECT_GT(refused, 0);
    EXPECT_GT(withoutData, 0);
}

TEST_F(Application, OpensNoIncompleteReportAfterAReadError) {
    // The report has a large picture, because small files are read in one go.
    constexpr std::size_t size = 1 << 20;
    std::string bitmap("BM\0\0\0\0\0\0\0\0\x36\0\0\0\x28\0\0\0\0\x02\0\0\0\x02\0\0\1\0\x20\0", 30);
    bitmap.resize(54 + size);
    folder.write("a.bmp", bitmap);
    const std::string file = folder.path("a.rpt"), copy = folder.path("b.rpt");
    {
        const auto made = ordersByProduct().ReportTitle("Orders");
        sectionOf(made, "RH").AddPictureObject(folder.path("a.bmp"), 0, 0);
        printedRows(made);
        made.Save(file);
    }
    int failures = 0;
    for (bool hasFailed = true; hasFailed; ++failures) {
        Report opened = nullptr;
        readsBeforeFailure = failures;
        const HostFailure failure = failureOf([&] { opened = application.OpenReport(file); });
        hasFailed = readsBeforeFailure.exchange(-1) < 0;
        if (!opened) {
            EXPECT_EQ(failure.text, "There was a hardware error.") << failures;
            continue;
        }
        opened.Save(copy);
        EXPECT_GT(std::filesystem::file_size(copy), size)
            << "the copy lacks the picture if a read fails after " << failures << " reads";
        const auto saved = application.OpenReport(copy);
        EXPECT_EQ(saved.ReportTitle(), "Orders") << failures;
        EXPECT_TRUE(saved.HasSavedData()) << failures;
    }
    EXPECT_GT(failures, 10);
}

TEST_F(Application, SaysThatADatabaseFileCannotBeReadNow) {
    if (WithoutDescriptors::misleadsSanitizers) GTEST_SKIP();
    const auto report = newReport({"Orders"});
    const std::string other = folder.path("other.db");
    std::filesystem::copy(database, other);
    const std::function<void()> calls[] = {
        [&] { tablesOf(report).Add(other, "Orders"); },
        [&] { report.Database().AddADOCommand("Data Source=" + other, "SELECT 1 AS one"); }};
    for (const auto& add : calls) {
        {
            const WithoutDescriptors moment;
            EXPECT_THAT(failureOf(add).text,
                        HasSubstr("can't be read now (Too many open files). Try again."));
        }
        EXPECT_EQ(failureOf(add).text, "");
    }
}

TEST_F(Application, SavesNoUnencryptedFileIfTheKeyIsInvalid) {
    const std::string file = folder.path("orders.rpt"), key = "000102030405060708090a0b0c0d0e0f";
    const auto setKey = [&](const std::string& value) {
        registry::setFile(folder.write(
            "registry.ini", "[" + narrow(registry::productKey) + "]\nSectionKey = " + value + "\n"));
    };
    for (const std::string& value : {key.substr(1), "0x" + key, key + " ; ours", std::string("12")}) {
        setKey(value);
        const auto report = ordersByProduct();
        EXPECT_THAT(failureOf([&] { report.Save(file); }).text,
                    HasSubstr("\"SectionKey\" is not a key: it must have 32 hexadecimal digits"))
            << value;
        EXPECT_FALSE(std::filesystem::exists(file));
    }
    setKey(key);
    ordersByProduct().Save(file);
    application.OpenReport(file);
    setKey("");
    EXPECT_THAT(failureOf([&] { application.OpenReport(file); }).text,
                HasSubstr("The file is encrypted, and no key for it is set."));
    registry::setFile(folder.text());  // a folder, which can't be read as a settings file
    EXPECT_THAT(failureOf([&] { ordersByProduct().Save(file); }).text, HasSubstr("settings can't be read"));
    registry::setFile({});
}

TEST_F(Application, LivesAsLongAsAnythingOfItsReportsIsHeld) {
    auto section = sectionOf(ordersByProduct(), "D");
    application = nullptr;
    EXPECT_EQ(DllCanUnloadNow(), S_FALSE);
    const auto version = section.Parent().Parent().Application().GetVersion();
    EXPECT_EQ(version, 2304);
    section = nullptr;
    EXPECT_EQ(DllCanUnloadNow(), S_OK);

    application = host::Application();
    EXPECT_FALSE(printedRows(ordersByProduct()).empty()) << "the modules must be loaded again";
}

TEST_F(Application, ServesThreadsThatRunTheirOwnReports) {
    const std::vector<std::string> expected = printedRows(ordersByProduct());
    std::vector<std::jthread> threads;
    for (int number = 0; number < 8; ++number) {
        threads.emplace_back([&, file = folder.path(std::to_string(number) + ".pdf")] {
            EXPECT_EQ(failureOf([&] { exportTo(ordersByProduct(), file); }).text, "");
            EXPECT_EQ(rowsOfText(textOfPdf(file)), expected);
        });
    }
}

TEST_F(Application, RefusesLogonsOnlyToAThreadThatRunsAJob) {
    const auto logOn = [] {
        return failureOf([] { host::Application().LogOnServer("none.dll", "none"); }).result;
    };
    const HRESULT expected = logOn();
    const auto report = ordersByProduct();
    const auto listening = report.BeforeFormatPage([&] {
        EXPECT_EQ(logOn(), E_ACCESSDENIED);
        std::jthread([&] { EXPECT_EQ(logOn(), expected); });
    });
    exportTo(report, pdf);
}

TEST_F(Application, ServesAReportThatWandersFromThreadToThread) {
    Report report = nullptr;
    std::jthread([&] { report = ordersByProduct(); });
    std::jthread([&] {
        EXPECT_THAT(failureOf([&] { exportTo(report, folder.path("none/a.pdf")); }).text, HasSubstr("none"));
    });
    std::jthread([&] { EXPECT_EQ(failureOf([&] { exportTo(report, pdf); }).text, ""); });
    application = nullptr;
    std::jthread([&] { report = nullptr; });
    EXPECT_EQ(faultsOfPdf(pdf), "");
    EXPECT_EQ(DllCanUnloadNow(), S_OK);
}

TEST_F(Application, RegistersAndUnregistersItsClasses) {
    const std::string other = "[SOFTWARE\\Classes\\Other]\n = \"stays\"\n";
    registry::setFile(folder.write("registry.ini", other));
    ASSERT_EQ(DllRegisterServer(), S_OK);
    const std::string once = folder.read("registry.ini");
    ASSERT_EQ(DllRegisterServer(), S_OK);
    EXPECT_EQ(folder.read("registry.ini"), once);
    EXPECT_EQ(registry::text(u"SOFTWARE\\Classes\\VarnockRuntime.Report\\CurVer", {}),
              u"VarnockRuntime.Report.9");
    EXPECT_THAT(once, HasSubstr("libqelvrun.so"));
    EXPECT_EQ(DllUnregisterServer(), S_OK);
    EXPECT_EQ(folder.read("registry.ini"), other);

    registry::setFile(folder.text("sales.db/registry.ini"));
    EXPECT_EQ(DllRegisterServer(), makeResult(0x80040152));
    registry::setFile({});
}

TEST_F(Application, MakesListsOfParameterValues) {
    CLSID id;
    ASSERT_EQ(classIdFromProgramId(u"VarnockRuntime.ParameterValues.9", id), S_OK);
    const auto values = Object(createObject<IParameterValues>(id).get()).as<ParameterValues>();
    const auto value = host::ParameterValue().StartValue("a");
    values.Add(value).Add(value);
    auto before = values.begin();
    values.Delete(1);

    EXPECT_EQ(values.Count(), 1);
    EXPECT_EQ(values.Item(1).StartValue().as<std::string>(), "a");
    EXPECT_EQ(failureOf([&] { values.Item(2); }).result, DISP_E_BADINDEX);
    EXPECT_NE(++before, values.end())
        << "an enumerator must keep the values that were there when it was made";
}

}  // namespace
}  // namespace varnock
