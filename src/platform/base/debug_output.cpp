#include "platform/base/debug_output.h"

#include <cstdio>
#include <mutex>

#include "platform/text/code_page.h"

namespace varnock {

namespace {

struct Output {
    std::mutex lock;
    std::function<void(TextView)> sink;
};

Output& output() {
    static auto* one = new Output;
    return *one;
}

}  // namespace

void writeDebugOutput(TextView text) {
    const std::lock_guard hold(output().lock);
    if (output().sink) return output().sink(text);
    const std::string line = toUtf8(text);
    std::fwrite(line.data(), 1, line.size(), stderr);
}

std::function<void(TextView)> setDebugOutput(std::function<void(TextView)> sink) {
    const std::lock_guard hold(output().lock);
    return std::exchange(output().sink, std::move(sink));
}

}  // namespace varnock
