// Reports that are being opened take much memory, so only a few are at a time.
#pragma once

#include <semaphore>

namespace varnock {

// Waits for one of the places, and holds it for as long as it lives.
class LoadPlace {
public:
    LoadPlace() { places_.acquire(); }
    ~LoadPlace() { places_.release(); }
    LoadPlace(const LoadPlace&) = delete;
    LoadPlace& operator=(const LoadPlace&) = delete;

private:
    static constexpr int mostLoads = 15;
    static inline std::counting_semaphore<mostLoads> places_{mostLoads};
};

}  // namespace varnock
