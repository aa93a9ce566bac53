#include "foundation/text/message_box.h"

#include <gtest/gtest.h>

#include "platform/ui/debug_output.h"
#include "support/text.h"

namespace varnock {
namespace {

TEST(MessageBoxes, showErrorsUnderTheCaptionOfTheirGroup) {
    std::string shown;
    setMessageBoxHook([&](Window* owner, TextView text, TextView caption, DWORD style) {
        EXPECT_EQ(owner, nullptr);
        EXPECT_EQ(style, messageBoxStyle::exclamation | messageBoxStyle::taskModal);
        shown = narrow(caption) + "|" + narrow(text);
        return MessageBoxButton::cancel;
    });
    EXPECT_EQ(showErrorMessage(errors::moduleNotFound), MessageBoxButton::cancel);
    EXPECT_EQ(shown, "Varnock Reports: CZ DLL Error|Error code 14722");
    showErrorMessage(errors::resourcesExhausted);
    EXPECT_EQ(shown,
              "Varnock Reports: Error|There are not enough free System Resources to perform this operation.");
    showErrorMessage(0x2FFF0);
    EXPECT_EQ(shown, "Error|Error code 65520");

    EXPECT_EQ(messageBoxFromIds(14592, 0x2FFF0, messageBoxStyle::ok), MessageBoxButton::none);
    EXPECT_TRUE(setMessageBoxHook({}));
}

TEST(MessageBoxes, answerTheirDefaultButtonWhenNobodyIsThere) {
    std::string logged;
    setDebugOutput([&](TextView line) { logged += narrow(line); });
    using namespace messageBoxStyle;
    struct Case {
        DWORD style;
        MessageBoxButton expected;
    };
    const Case cases[] = {
        {ok, MessageBoxButton::ok},
        {exclamation | yesNo, MessageBoxButton::yes},
        {yesNo | secondButton, MessageBoxButton::no},
        {yesNo | thirdButton, MessageBoxButton::yes},
        {yesNoCancel | thirdButton, MessageBoxButton::cancel},
        {retryCancel | secondButton, MessageBoxButton::cancel},
        {0xF, MessageBoxButton::ok},
    };
    for (const Case& each : cases) {
        EXPECT_EQ(messageBox(nullptr, u"Save?", u"Report", each.style), each.expected) << each.style;
    }
    EXPECT_TRUE(logged.starts_with("Report: Save?\nReport: Save?\n"));
    setDebugOutput({});
}

}  // namespace
}  // namespace varnock
