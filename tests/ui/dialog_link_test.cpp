// The link to the program that shows dialogs. Shell scripts take the place of this program.
#include "platform/ui/dialog_link.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/ui/dialog.h"
#include "platform/ui/wire_frames.h"
#include "support/temp_folder.h"

namespace varnock {
namespace {

class DialogLinkTest : public testing::Test {
protected:
    // The dialog view outlives a test, so it is taken back here, also when an ASSERT leaves the
    // test early.
    ~DialogLinkTest() override { setDialogView(nullptr); }

    // Writes a greeting frame with the given version and an executable shell script, then starts
    // the script. The script decides whether and when to greet, by copying the file to descriptor
    // 0, on which it also reads requests.
    std::shared_ptr<DialogLink> start(const std::string& script, LONG version = wire::version) {
        std::string greeting;
        wire::FrameWriter::write(wire::Event{.kind = wire::EventKind::greeted, .first = version}, greeting);
        folder.write("greeting", greeting);
        folder.write("program", "#!/bin/sh\ncd " + folder.path() + "\n" + script);
        std::filesystem::permissions(folder.path("program"), std::filesystem::perms::owner_all);
        return DialogLink::start(folder.path("program"));
    }

    TempFolder folder;
};

TEST_F(DialogLinkTest, AProgramThatMisbehavesIsNotUsed) {
    EXPECT_FALSE(start("exit 1"));
    // The greeting is well formed here, but its version is one too high.
    EXPECT_FALSE(start("cat greeting >&0; exec sleep 60", wire::version + 1));
    EXPECT_FALSE(start("echo 'a frame of gigabytes' >&0; exec sleep 60"));
    EXPECT_FALSE(start("exec sleep 60")) << "a program that doesn't greet within five seconds isn't used";

    // The program greets, reads one byte of the first request and ends. So the first dialog loses
    // its program while it is open, and the second finds it gone.
    const auto link = start("cat greeting >&0; head -c 1 >/dev/null");
    ASSERT_TRUE(link);
    setDialogView(link);
    EXPECT_EQ(Dialog().doModal(), dialogId::cancel);
    EXPECT_EQ(Dialog().doModal(), dialogId::cancel)
        << "a dialog is cancelled if the program has already ended";
    EXPECT_FALSE(link->isAlive());
}

TEST_F(DialogLinkTest, ManyChangesMakeFewRequests) {
    setDialogView(start("cat greeting >&0; exec timeout 60 cat >requests"));
    Dialog dialog;
    Control& line = dialog.add(ControlKind::label, 1, {}, {});
    ASSERT_TRUE(dialog.create());
    const auto begin = std::chrono::steady_clock::now();
    for (int record = 0; record < 20000; ++record) line.setText(record % 2 ? u"odd" : u"even");
    line.setText(u"last");

    int requests = 0;
    // Each pass reads the whole file and counts again from zero. A request that is still half
    // written ends the inner loop and is taken in a later pass.
    for (wire::Text shown; shown != u"last";) {
        ASSERT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(50));
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        std::string bytes = folder.read("requests");
        requests = 0;
        for (wire::Request request; wire::FrameReader::take(bytes, wire::maxRequestLength, request) ==
                                    wire::FrameReader::Result::taken;
             ++requests) {
            for (const wire::WindowUpdate& update : request.updates) shown = update.controls.at(0).text;
        }
    }
    // The allowance is one request per 50 ms and two more: after one second at most 22, however
    // many of the 20001 changes were made.
    EXPECT_LE(requests, 2 + (std::chrono::steady_clock::now() - begin) / std::chrono::milliseconds(50));
}

}  // namespace
}  // namespace varnock
