#include "foundation/logs/diagnostics_log.h"

#include <unistd.h>

#include <regex>

#include <gtest/gtest.h>

#include "foundation/modules/application.h"
#include "platform/settings/registry.h"
#include "platform/ui/debug_output.h"
#include "support/changed_variable.h"
#include "support/temp_folder.h"
#include "support/text.h"

namespace varnock {
namespace {

class Application : public CZWinApp {
public:
    CString getResourceBaseName() const override { return u"none_"; }
    GUID getTypeLibraryId() const override { return {}; }
};

class Diagnostics : public testing::Test {
protected:
    Diagnostics() {
        application_.setRegistryKey(u"Quillmark\\9.0");
        application_.setProfileName(u"Varnock Reports Designer Component");
        setDebugOutput([this](TextView line) { lines_ += narrow(line); });
    }
    ~Diagnostics() override {
        configure(0, 2, 0);
        setDebugOutput({});
        registry::setFile({});
    }

    void configure(int destinations, int position, int errorsOnly) {
        registry::setFile(folder_.write(
            "registry.ini",
            "[SOFTWARE\\Quillmark\\9.0\\Varnock Reports Designer Component\\Logging\\qelvrun.Diagnostics]\n"
            "Destinations = " +
                std::to_string(destinations) + "\nPosition = " + std::to_string(position) +
                "\nLogErrorsOnly = " + std::to_string(errorsOnly) + "\n"));
        loadDiagnosticsSettings();
        lines_.clear();
    }
    // Returns the logged fields without thread, event and times.
    std::string fields() const {
        return std::regex_replace(lines_,
                                  std::regex("Thread: 0x[0-9a-f]+\t Event: Opening a report {20}(.{30}): "
                                             "(?:\\d\\d:\\d\\d:\\d\\d|(?=\\d+\n)\\d+|(.*))\n"),
                                  "$1=$2|");
    }

    TempFolder folder_;
    Application application_;
    std::string lines_;
};

std::string field(std::string name, const std::string& value = {}) {
    name.resize(30, ' ');
    return name + '=' + value + '|';
}

TEST_F(Diagnostics, writesWhatTheSettingsAsk) {
    struct Case {
        int destinations, position, errorsOnly;
        bool isError, stops;
        std::string expected;
    };
    const std::string path = field("Path", "a.rpt"), start = field("Start Time"),
                      elapsed = field("Elapsed Time");
    const Case cases[] = {
        {0, 3, 0, true, false, ""},
        {2, 2, 0, false, false, path + elapsed},
        {2, 3, 0, false, false, start + path + elapsed},
        {2, 1, 0, false, false, start + path},
        {2, 3, 1, false, false, ""},
        {2, 3, 1, true, false, start + path + elapsed},
        {2, 2, 0, false, true, path + field("STOP", "no file")},
    };
    for (const Case& each : cases) {
        configure(each.destinations, each.position, each.errorsOnly);
        {
            DiagnosticsEvent event(u"Opening a report", each.isError);
            event.logString(u"Path", u"a.rpt");
            if (each.stops) event.logStop(u"no file");
        }
        EXPECT_EQ(fields(), each.expected) << each.destinations << each.position << each.errorsOnly;
    }
    // 0 isn't a valid position, so the former one remains.
    configure(2, 0, 0);
    EXPECT_EQ(DiagnosticsLog::instance().position(), 2u);
}

class OneLineLog : public CZLogFile {
public:
    using CZLogFile::CZLogFile;
    CString headerLine() const override { return u"header\n"; }
};

TEST_F(Diagnostics, logFileIsReplacedAndFollowsNoLink) {
    const ChangedVariable forFiles("TMPDIR", folder_.path());
    const std::string name = "foundation_tests.word.Calls.log";
    folder_.write(name, "old text that is longer");
    OneLineLog log(u"word", u"Calls");
    OneLineLog linked(u"", u"Linked");
    EXPECT_EQ(log.path(), folder_.text(name));
    EXPECT_EQ(linked.path(), folder_.text("foundation_tests.unknown.Linked.log"));

    log.appendToFile(u"one\n");
    log.appendToFile(u"zw\u00F6lf\n");
    EXPECT_EQ(folder_.read(name), "header\none\nzw\xC3\xB6lf\n");

    folder_.write("precious", "kept");
    std::filesystem::create_symlink(folder_.path("precious"), nativePath(linked.path()));
    linked.appendToFile(u"one\n");
    EXPECT_EQ(folder_.read("precious"), "kept");

    // If the log file belongs to another user, the log goes to a file with the user's number.
    if (::geteuid() != 0) return;
    ASSERT_EQ(::chown(folder_.path(name).c_str(), 65534, 65534), 0);
    OneLineLog own(u"word", u"Calls");
    own.appendToFile(u"one\n");
    EXPECT_EQ(folder_.read("foundation_tests.word.Calls.0.log"), "header\none\n");
    EXPECT_EQ(folder_.read(name), "header\none\nzw\xC3\xB6lf\n");
}

}  // namespace
}  // namespace varnock
