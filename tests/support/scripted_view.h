// Plays the user of dialogs. It runs in the test's process and on the dialogs' thread, and knows only what
// the real dialog program would be sent.
#pragma once

#include <gtest/gtest.h>

#include <deque>
#include <map>

#include "platform/text/code_page.h"
#include "platform/threads/message_queue.h"
#include "platform/ui/dialog_view.h"
#include "platform/ui/wire_frames.h"

namespace varnock {

// An open dialog or wizard. Each function returns after the library has handled the user's action. Controls
// are found by their ids.
class ScriptedWindow {
public:
    ScriptedWindow(wire::WindowUpdate first, DialogView::Listener listener)
        : shown(std::move(first)), listener_(std::move(listener)) {}

    // Returns the control with this id, preferably a visible one.
    wire::ControlState& operator[](DWORD id) {
        wire::ControlState* found = nullptr;
        for (wire::ControlState& control : shown.controls) {
            if (control.id == id && (!found || control.visible)) found = &control;
        }
        if (!found) throw std::logic_error("no control " + std::to_string(id));
        return *found;
    }
    std::string text(DWORD id) { return toUtf8((*this)[id].text); }
    bool canUse(DWORD id) { return (*this)[id].visible && (*this)[id].enabled; }
    bool hasFocus(DWORD id) { return shown.state.focus == (*this)[id].key; }
    // Returns the items of a list, with "|" between the two columns.
    std::vector<std::string> items(DWORD id) {
        std::vector<std::string> texts;
        for (const wire::Item& item : *(*this)[id].items)
            texts.push_back(toUtf8(item.text) +
                            (item.secondColumn.empty() ? "" : "|" + toUtf8(item.secondColumn)));
        return texts;
    }
    std::string selected(DWORD id) { return (*this)[id].number < 0 ? "" : items(id).at((*this)[id].number); }
    // Returns the texts of all visible controls, in their tab order.
    std::vector<std::string> texts() const {
        std::map<DWORD, std::string> byKey;
        for (const wire::ControlState& control : shown.controls) {
            if (control.visible && !control.text.empty()) byKey[control.key] = toUtf8(control.text);
        }
        std::vector<std::string> all;
        for (const auto& [key, one] : byKey) all.push_back(one);
        return all;
    }

    void click(DWORD id) { use(id, {wire::EventKind::clicked}); }
    void type(DWORD id, const std::string& typed) {
        const wire::Text wide(fromUtf8(typed).view());
        if ((*this)[id].style & wire::style::keysToModel)
            return use(id, {.kind = wire::EventKind::key, .text = wide});
        (*this)[id].text = wide;
        use(id, {.kind = wire::EventKind::textChanged, .text = wide});
    }
    void select(DWORD id, const std::string& item) {
        const std::vector<std::string> all = items(id);
        const auto index = static_cast<LONG>(std::ranges::find(all, item) - all.begin());
        ASSERT_LT(index, std::ssize(all)) << "the list lacks the item " << item;
        (*this)[id].number = index;
        use(id, {.kind = wire::EventKind::selected, .first = index});
    }
    void use(DWORD id, wire::Event event) {
        EXPECT_TRUE(canUse(id)) << "the user can't use the control " << id;
        event.key = (*this)[id].key;
        event.valueVersion = (*this)[id].valueVersion;
        tell(std::move(event));
    }
    void choosePath(const std::string& path, wire::EventKind kind = wire::EventKind::pathChosen) {
        tell({.kind = kind, .text = wire::Text(fromUtf8(path).view())});
    }
    void tell(wire::Event event) {
        listener_(std::move(event));
        for (Message message; MessageQueue::current().take(message);)
            MessageQueue::current().dispatch(message);
    }

    wire::WindowUpdate shown;

private:
    DialogView::Listener listener_;
};

// Replaces the dialog program until it is destroyed. Runs the next expected script in each dialog that opens,
// then closes the dialog as Escape does. Message boxes are closed at once, and their texts are kept.
class ScriptedView {
public:
    using Script = std::function<void(ScriptedWindow&)>;

    ScriptedView() { setDialogView(user_); }
    ~ScriptedView() {
        setDialogView(nullptr);
        EXPECT_EQ(user_->scripts.size(), 0u) << "the library didn't open all expected dialogs";
    }

    ScriptedView& expect(const std::string& caption, Script script) {
        user_->scripts.emplace_back(caption, std::move(script));
        return *this;
    }
    // Returns the texts of the message boxes since the last call, one on each line.
    std::string takeMessages() { return std::exchange(user_->messages, {}); }

private:
    struct User final : DialogView, MessageReceiver {
        void open(wire::WindowUpdate first, Listener listener) override {
            const DWORD window = first.window;
            windows[window] = std::make_shared<ScriptedWindow>(std::move(first), std::move(listener));
            post(window);
        }
        void update(wire::WindowUpdate changes) override {
            if (changes.isClosed) return void(windows.erase(changes.window));
            wire::WindowUpdate& shown = windows.at(changes.window)->shown;
            // Keeps what the user has entered in a control unless the model has set a new value, like the
            // dialog program.
            for (wire::ControlState& control : changes.controls) {
                const auto former = std::ranges::find(shown.controls, control.key, &wire::ControlState::key);
                if (former == shown.controls.end() || former->valueVersion != control.valueVersion) continue;
                control.text = former->text;
                control.number = former->number;
            }
            wire::merge(shown, std::move(changes));
        }
        bool isHostWindow(LONG) override { return false; }

        WordParam onMessage(DWORD number, WordParam, WordParam) override {
            if (!windows.contains(number)) return 0;
            const std::shared_ptr<ScriptedWindow> window = windows[number];
            const std::string caption = toUtf8(window->shown.state.caption);
            if (window->shown.state.kind == wire::WindowKind::message) {
                messages += (messages.empty() ? "" : "\n") + window->texts().front();
            } else if (scripts.empty() || scripts.front().first != caption) {
                ADD_FAILURE() << "an unexpected dialog: " << caption;
            } else {
                const Script script = std::move(scripts.front().second);
                scripts.pop_front();
                script(*window);
            }
            window->tell({wire::EventKind::closed});
            return 0;
        }

        std::map<DWORD, std::shared_ptr<ScriptedWindow>> windows;
        std::deque<std::pair<std::string, Script>> scripts;
        std::string messages;
    };

    const std::shared_ptr<User> user_ = std::make_shared<User>();
};

}  // namespace varnock
