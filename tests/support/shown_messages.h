// Collects the message boxes that the library shows during a test.
#pragma once

#include <vector>

#include "platform/ui/message_box.h"

namespace varnock {

class ShownMessages {
public:
    ShownMessages()
        : former_(setMessageBoxHook([this](Window*, TextView text, TextView, DWORD) {
              texts.emplace_back(text);
              return answer;
          })) {}
    ~ShownMessages() { setMessageBoxHook(std::move(former_)); }
    ShownMessages(const ShownMessages&) = delete;
    ShownMessages& operator=(const ShownMessages&) = delete;

    std::vector<CString> texts;
    MessageBoxButton answer = MessageBoxButton::ok;

private:
    MessageBoxHook former_;
};

}  // namespace varnock
