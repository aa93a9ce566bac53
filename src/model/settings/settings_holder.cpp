#include "model/settings/settings_holder.h"

#include <atomic>
#include <memory>
#include <mutex>

namespace varnock {

namespace {

std::mutex loading;
std::atomic<const SettingsHolder*> processSettings{nullptr};

}  // namespace

const SettingsHolder& getSettingsHolder() {
    if (const SettingsHolder* settings = processSettings.load(std::memory_order_acquire)) return *settings;
    const std::lock_guard hold(loading);
    if (!processSettings) processSettings = new SettingsHolder;
    return *processSettings;
}

void clearProcessSettings() {
    const std::lock_guard hold(loading);
    delete processSettings.exchange(nullptr);
}

}  // namespace varnock
