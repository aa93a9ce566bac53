// How long a query may run and how many records it may bring.
#pragma once

#include <chrono>
#include <functional>

#include "platform/base/counted.h"
#include "platform/base/types.h"

namespace varnock {

class DBQueryCallback : public Counted<DBQueryCallback> {
public:
    struct Limits {
        DWORD readLimit = 0;       // records read from the database; 0: no limit
        DWORD recordLimit = 0;     // records processed; 0: no limit
        bool stopAtLimit = false;  // quietly; otherwise passing a limit is an error
    };
    // Sleeps for at most that long, and answers whether what it waits for has come.
    using Wait = std::function<bool(std::chrono::milliseconds)>;

    DBQueryCallback() = default;
    explicit DBQueryCallback(const Limits& limits) : limits_(limits) {}

    DWORD getReadLimit() const noexcept { return limits_.readLimit; }
    DWORD getRecordLimit() const noexcept { return limits_.recordLimit; }
    bool getStopAtLimit() const noexcept { return limits_.stopAtLimit; }

    // Serves the thread's messages until the wait is over.
    void serveMessagesDuring(const Wait& wait);

private:
    Limits limits_;
};

}  // namespace varnock
