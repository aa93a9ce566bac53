// Limits how many reports are opened at the same time, because opening takes much memory.
#pragma once

#include <semaphore>

namespace varnock {

// Waits while too many reports are being opened, and counts as one of them for as long as it lives.
class LoadPlace {
public:
    LoadPlace() { places_.acquire(); }
    ~LoadPlace() { places_.release(); }
    LoadPlace(const LoadPlace&) = delete;
    LoadPlace& operator=(const LoadPlace&) = delete;

private:
    static constexpr int maxLoads = 15;
    static inline std::counting_semaphore<maxLoads> places_{maxLoads};
};

}  // namespace varnock
