#include "platform/ui/debug_output.h"

#include <cstdio>

#include "platform/base/hook.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

Hook<void(TextView)>& sink() {
    static auto* one = new Hook<void(TextView)>;
    return *one;
}

}  // namespace

void writeDebugOutput(TextView text) {
    if (const auto taker = sink().get()) return (*taker)(text);
    const std::string line = toUtf8(text);
    std::fwrite(line.data(), 1, line.size(), stderr);
}

std::function<void(TextView)> setDebugOutput(std::function<void(TextView)> function) {
    return sink().exchange(std::move(function));
}

}  // namespace varnock
