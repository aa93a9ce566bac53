#include "platform/ui/message_box.h"

#include "platform/base/debug_output.h"

namespace varnock {

namespace {

struct Hook {
    std::mutex lock;
    std::shared_ptr<const MessageBoxHook> function;
};

Hook& hook() {
    static auto* one = new Hook;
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
    std::shared_ptr<const MessageBoxHook> function;
    {
        const std::lock_guard hold(hook().lock);
        function = hook().function;
    }
    if (function) return (*function)(owner, text, caption, style);
    writeDebugOutput(CString(caption) + u": " + text + u"\n");
    return defaultButton(style);
}

MessageBoxHook setMessageBoxHook(MessageBoxHook function) {
    auto fresh = function ? std::make_shared<const MessageBoxHook>(std::move(function)) : nullptr;
    {
        const std::lock_guard hold(hook().lock);
        hook().function.swap(fresh);
    }
    return fresh ? *fresh : MessageBoxHook();
}

}  // namespace varnock
