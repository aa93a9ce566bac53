/*
 * Runs print jobs against printers simulated by TestPrinter and checks both what they receive and
 * how failures are reported. A test enters a printer in the profile's "devices" section, with the
 * port of the simulated one, creates a context by that name, prints a page and takes the job from
 * the peer to look at its options. Other tests give bad replies directly to printerAt or find a
 * queue through the print system's server variable.
 */
#include <gtest/gtest.h>

#include <csignal>
#include <cstdlib>
#include <future>

#include "platform/printing/print_device.h"
#include "platform/printing/print_system.h"
#include "platform/settings/profile.h"
#include "support/changed_variable.h"
#include "support/fonts.h"
#include "support/temp_folder.h"
#include "support/test_printer.h"
#include "support/text.h"

namespace varnock {

class PrintersTest : public testing::Test {
protected:
    static void SetUpTestSuite() { pinFonts(); }
    // The profile belongs to the whole process, so each test points it to a file in its own
    // folder, and the destructor resets it before that folder is destroyed.
    PrintersTest() { profile::setFile(folder_.text("settings")); }
    ~PrintersTest() override { profile::setFile({}); }

    // Prints a page and returns whether the printer has accepted it.
    static bool print(const DeviceContextPtr& context, TextView title, TextView file = {}) {
        // The calls depend on each other, so the first failure ends the attempt. Without a file
        // name, the job goes to the port of the printer.
        if (!context || !context->startJob(title, file) || !context->startPage()) return false;
        context->fillRect({0, 0, 600, 600}, {});
        return context->endPage() && context->endJob();
    }

    TempFolder folder_;
    TestPrinter peer_;
};

TEST_F(PrintersTest, AreFoundByNameAndPort) {
    // The entry holds the driver and then the ports, separated by commas. Names and ports are
    // compared without regard to case, and a port that isn't listed, such as COM1:, gives way to
    // the first one, LPT1:.
    ASSERT_TRUE(profile::write(u"devices", u"Store", u"Driver, LPT1:, FILE:,"));
    ASSERT_TRUE(profile::write(u"devices", u"Portless", u"Driver"));
    const struct {
        TextView name;
        TextView wanted;
        TextView port;
    } cases[] = {
        {u"store", u"file:", u"FILE:"},
        {u"Store", u"COM1:", u"LPT1:"},
        {u"Store", {}, u"LPT1:"},
        {u"PDF", u"LPT1:", u"FILE:"},
        {u"Portless", {}, {}},
        {u"Gone", u"FILE:", {}},
        {{}, {}, {}},
    };
    for (const auto& c : cases) {
        const std::optional<PrintDevice> found = findPrintDevice(c.name, c.wanted);
        EXPECT_EQ(found ? found->port.view() : TextView(), c.port) << narrow(c.name) << narrow(c.wanted);
    }
}

TEST_F(PrintersTest, GetJobsWithTheirOptions) {
    ASSERT_TRUE(profile::write(u"devices", u"Floor 2", u"Driver," + peer_.port()));
    DEVMODEW settings;
    // Only fields named here take effect. dmCollate is named but not assigned, so its initial
    // value decides, and the copies are expected to be uncollated.
    settings.dmFields = pageField::orientation | pageField::copies | pageField::collate | pageField::duplex |
                        pageField::colour | pageField::printQuality;
    settings.dmOrientation = DEVMODEW::landscape;
    settings.dmCopies = 3;
    settings.dmDuplex = 2;
    settings.dmColor = 1;
    settings.dmPrintQuality = -1;
    DeviceContextPtr context = createPrinterContext(u"Floor 2", {}, &settings, PrinterUse::print);
    ASSERT_TRUE(context);
    // The settings name no paper, so the printer's own is used, turned to landscape with its margins.
    EXPECT_EQ(context->device().physicalSize, (SIZE{7016, 4961}));
    // The margins turn with the paper. An upright page has 60 at the left and 120 at the top, as
    // the last test shows; in landscape these become the top and the right margin, which leaves
    // 300 for the left and 180 for the bottom.
    EXPECT_EQ(context->device().printableOffset, (POINT{300, 60}));
    EXPECT_EQ(context->device().printableSize, (SIZE{7016 - 300 - 120, 4961 - 60 - 180}));

    // The line break must become a space, and the name must fit into the 255 bytes that IPP
    // allows. "Sales " takes 6 bytes and each following letter 2 in UTF-8, so 124 letters give 254
    // bytes; another one would have to be cut in half.
    ASSERT_TRUE(print(context, u"Sales\n" + CString(300, u'\u00E4')));
    TestPrinter::Request job = peer_.takeJob();
    EXPECT_EQ(job.options["job-name"].substr(0, 8), "Sales \u00E4");
    EXPECT_EQ(job.options["job-name"].size(), 254u);
    EXPECT_EQ(job.options["copies"], "3");
    EXPECT_EQ(job.options["multiple-document-handling"], "separate-documents-uncollated-copies");
    EXPECT_EQ(job.options["sides"], "two-sided-long-edge");
    EXPECT_EQ(job.options["print-color-mode"], "monochrome");
    EXPECT_EQ(job.options["print-quality"], "3");
    EXPECT_EQ(job.options["media"], "iso_a4_210x297mm");
    EXPECT_TRUE(job.document.starts_with("%PDF-"));
    EXPECT_NE(job.document.find("%%EOF"), std::string::npos);

    // A job that names a file is written there instead of being sent, and the printer is asked about itself
    // only once.
    EXPECT_TRUE(print(context, u"Sales", folder_.text("out.pdf")));
    EXPECT_TRUE(folder_.read("out.pdf").starts_with("%PDF-"));
    EXPECT_EQ(peer_.takeJob().operation, TestPrinter::none);
    for (int i = 0; i < 3; ++i) createPrinterContext(u"Floor 2", {}, nullptr, PrinterUse::measure);
    EXPECT_EQ(peer_.questions(), 1);
}

TEST_F(PrintersTest, AreAskedForTraysByTheirOwnNames) {
    ASSERT_TRUE(profile::write(u"devices", u"Floor 2", u"Driver," + peer_.port()));
    constexpr std::int16_t upper = 1, lower = 2, middle = 3, manual = 4;
    // The middle source is expected to yield no tray name, and its job must be accepted all the
    // same.
    for (const auto& [source, name] :
         {std::pair(upper, "tray-1"), {lower, "tray-2"}, {middle, ""}, {manual, "manual"}}) {
        DEVMODEW settings;
        settings.dmFields = pageField::defaultSource;
        settings.dmDefaultSource = source;
        ASSERT_TRUE(print(createPrinterContext(u"Floor 2", {}, &settings, PrinterUse::print), u"Letter"));
        EXPECT_EQ(peer_.takeJob().options["media-source"], name);
    }
}

TEST_F(PrintersTest, FailJobsThatAreNotTaken) {
    ASSERT_TRUE(profile::write(u"devices", u"Floor 2", u"Driver," + peer_.port()));
    const DeviceContextPtr context = createPrinterContext(u"Floor 2", {}, nullptr, PrinterUse::print);
    EXPECT_TRUE(print(context, u"Taken"));
    constexpr int refused = 0x040A, waiting = 3, aborted = 8;
    // The status of the reply and the state of the job count separately: here the request is
    // refused although the state is a harmless one, and below the request succeeds but the job is
    // aborted. Both must make printing fail.
    peer_.answerJobs(refused, waiting);
    EXPECT_FALSE(print(context, u"Refused"));
    peer_.answerJobs(0, aborted);
    EXPECT_FALSE(print(context, u"Aborted"));
    peer_.switchOff();
    EXPECT_FALSE(print(context, u"Off"));
    // Measuring must still work while the printer is off, so that text can be laid out without it.
    EXPECT_TRUE(createPrinterContext(u"Floor 2", {}, nullptr, PrinterUse::measure));
}

TEST_F(PrintersTest, AreGivenUpWhenTheyMisbehave) {
    // Computes the length from the text, so that the HTTP part is in order and only the content is
    // at fault.
    const auto body = [](const std::string& text) {
        return "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(text.size()) + "\r\n\r\n" + text;
    };
    // Nests 50,000 collections, which must not overflow the stack.
    std::string nested("\2\0\0\0\0\0\0\1\4\x34\0\1c\0\0", 15);
    for (int depth = 0; depth < 50'000; ++depth) nested += std::string("\x4A\0\0\0\1m\x34\0\0\0\0", 11);
    const struct {
        std::string answer;
        bool slowly = false;
    } cases[] = {
        {"HTTP/1.1 301 Moved\r\nLocation: https://elsewhere/\r\nContent-Length: 0\r\n\r\n"},
        {"HTTP/1.1 401 Unauthorized\r\nWWW-Authenticate: Basic realm=\"x\"\r\nContent-Length: 0\r\n\r\n"},
        {body("no printer")},
        {body(nested)},
        {"HTTP/1.1 200 OK\r\nNote: " + std::string(1000, 'x'), true},
    };
    const auto ask = [](const CString& port) { return printerAt(port).name; };
    // Asks all printers at once, because a slow one must not delay the others.
    std::vector<std::unique_ptr<TestPrinter>> peers;
    std::vector<std::future<CString>> answers;
    for (const auto& [answer, slowly] : cases) {
        peers.push_back(std::make_unique<TestPrinter>());
        peers.back()->misbehave(answer, slowly);
        answers.push_back(std::async(std::launch::async, ask, peers.back()->port()));
    }
    peers.push_back(std::make_unique<TestPrinter>());
    // The well-behaved printer is asked while the others may still be pending, and it must give
    // its name regardless of them.
    EXPECT_EQ(ask(peers.back()->port()).view(), u"Office");
    for (std::future<CString>& answer : answers) EXPECT_EQ(answer.get().view(), u"");
    struct sigaction brokenPipe;
    // A null action only reads the current handler and changes nothing.
    sigaction(SIGPIPE, nullptr, &brokenPipe);
    EXPECT_EQ(brokenPipe.sa_handler, SIG_DFL) << "the library must not change the host's signal handler";
}

TEST_F(PrintersTest, IncludeThePrintSystemsQueues) {
    const ChangedVariable server("CUPS_SERVER", peer_.server());
    // Uses a new thread, because each thread looks for the print system only once.
    std::thread([&] {
        // No profile entry is written in this test, so the queue can only come from the server
        // named in the variable.
        const std::optional<PrintDevice> queue = findPrintDevice(u"office");
        ASSERT_TRUE(queue);
        EXPECT_EQ(queue->name.view(), u"Office");
        EXPECT_EQ(queue->driver.view(), u"Test printer");
        const DeviceContextPtr context = createPrinterContext(u"Office", {}, nullptr, PrinterUse::print);
        EXPECT_EQ(context->device().printableOffset, (POINT{60, 120}));
        EXPECT_TRUE(print(context, u"Queued"));
        EXPECT_TRUE(peer_.takeJob().options["printer-uri"].ends_with("/printers/Office"));
    }).join();
}

}  // namespace varnock
