#include "platform/threads/forking.h"

#include <pthread.h>

#include <atomic>

namespace varnock {

namespace {

// The number of forks that led to this process. Each child increments its copy.
constinit std::atomic<DWORD> currentGeneration{0};
[[maybe_unused]] const int isCounting = ::pthread_atfork(nullptr, nullptr, [] { ++currentGeneration; });

}  // namespace

ProcessMark::ProcessMark() noexcept : generation_(currentGeneration) {}

bool ProcessMark::isInherited() const noexcept {
    return generation_ != currentGeneration;
}

void inForkedChild(void (*function)()) noexcept {
    ::pthread_atfork(nullptr, nullptr, function);
}

}  // namespace varnock
