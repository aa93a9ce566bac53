#include "platform/ui/message_box.h"

#include "platform/base/hook.h"
#include "platform/ui/debug_output.h"

namespace varnock {

namespace {

Hook<MessageBoxButton(Window*, TextView, TextView, DWORD)>& hook() {
    static auto* one = new Hook<MessageBoxButton(Window*, TextView, TextView, DWORD)>;
    return *one;
}

}  // namespace

MessageBoxButton defaultButton(DWORD style) noexcept {
    using enum MessageBoxButton;
    constexpr MessageBoxButton buttons[][3]{
        {ok, none, none},  {ok, cancel, none}, {abort, retry, ignore},
        {yes, no, cancel}, {yes, no, none},    {retry, cancel, none},
    };
    const DWORD kind = std::min<DWORD>(style & 0xF, std::size(buttons));
    if (kind == std::size(buttons)) return ok;
    const DWORD wanted = (style & 0xF00) / messageBoxStyle::secondButton;
    const MessageBoxButton chosen = wanted < 3 ? buttons[kind][wanted] : none;
    return chosen == none ? buttons[kind][0] : chosen;
}

MessageBoxButton showMessageBox(Window* owner, TextView text, TextView caption, DWORD style) {
    if (const auto function = hook().get()) return (*function)(owner, text, caption, style);
    writeDebugOutput(CString(caption) + u": " + text + u"\n");
    return defaultButton(style);
}

MessageBoxHook setMessageBoxHook(MessageBoxHook function) {
    return hook().exchange(std::move(function));
}

}  // namespace varnock
