#include "platform/ui/message_box.h"

#include <algorithm>
#include <span>

#include "platform/base/hook.h"
#include "platform/ui/debug_output.h"
#include "platform/ui/dialog.h"
#include "platform/ui/dialog_view.h"

namespace varnock {

namespace {

Hook<MessageBoxButton(Window*, TextView, TextView, DWORD)>& hook() {
    static auto* one = new Hook<MessageBoxButton(Window*, TextView, TextView, DWORD)>;
    return *one;
}

std::span<const MessageBoxButton> buttonsOfStyle(DWORD style) noexcept {
    using enum MessageBoxButton;
    static constexpr MessageBoxButton sets[][3]{
        {ok, none, none},  {ok, cancel, none}, {abort, retry, ignore},
        {yes, no, cancel}, {yes, no, none},    {retry, cancel, none},
    };
    const auto& set = sets[(style & 0xF) < std::size(sets) ? style & 0xF : 0];
    return {set, std::ranges::find(set, none)};
}

wire::Icon iconOfStyle(DWORD style) {
    using enum wire::Icon;
    constexpr wire::Icon icons[] = {none, error, question, warning};
    const DWORD index = (style & 0xF0) >> 4;
    return index < std::size(icons) ? icons[index] : none;
}

MessageBoxButton askUser(TextView text, TextView caption, DWORD style) {
    constexpr TextView names[] = {u"", u"OK", u"Cancel", u"&Abort", u"&Retry", u"&Ignore", u"&Yes", u"&No"};
    const std::span<const MessageBoxButton> buttons = buttonsOfStyle(style);
    Dialog box(0, wire::WindowKind::message);
    box.setText(caption);
    box.add(ControlKind::label, dialogId::none, text, {}, controlStyle::noPrefix).setIcon(iconOfStyle(style));
    for (const MessageBoxButton button : buttons) {
        const auto id = static_cast<DWORD>(button);
        Control& control = box.add(ControlKind::button, id, names[id], {});
        control.setStyle(controlStyle::isDefault, button == defaultButton(style));
        control.onClicked = [&box, id] { box.endDialog(id); };
    }
    const auto answer = static_cast<MessageBoxButton>(box.doModal());
    // The user can close a box even if it has no Cancel button. That counts as No or Abort, if the box has
    // one.
    for (const MessageBoxButton meant : {answer, MessageBoxButton::no, MessageBoxButton::abort}) {
        if (std::ranges::find(buttons, meant) != buttons.end()) return meant;
    }
    return MessageBoxButton::ok;
}

}  // namespace

MessageBoxButton defaultButton(DWORD style) noexcept {
    const std::span<const MessageBoxButton> buttons = buttonsOfStyle(style);
    const DWORD wanted = (style & 0xF00) / messageBoxStyle::secondButton;
    return buttons[wanted < buttons.size() ? wanted : 0];
}

MessageBoxButton showMessageBox(Window* owner, TextView text, TextView caption, DWORD style) {
    if (const auto function = hook().get()) return (*function)(owner, text, caption, style);
    if (dialogView()) return askUser(text, caption, style);
    CString line = CString(caption) + u": " + text;
    line.replace(u"\r", u" ");
    writeDebugOutput(line + u"\n");
    return defaultButton(style);
}

MessageBoxHook setMessageBoxHook(MessageBoxHook function) {
    return hook().exchange(std::move(function));
}

}  // namespace varnock
