// Limits for the number of records that a query may read.
#pragma once

#include "platform/base/counted.h"
#include "platform/base/types.h"

namespace varnock {

class DBQueryCallback : public Counted<DBQueryCallback> {
public:
    struct Limits {
        DWORD readLimit = 0;       // records read from the database; 0: no limit
        DWORD recordLimit = 0;     // records processed; 0: no limit
        bool stopAtLimit = false;  // ends the run without an error; by default, passing a limit is an error
    };

    explicit DBQueryCallback(const Limits& limits) : limits_(limits) {}

    DWORD getReadLimit() const noexcept { return limits_.readLimit; }
    DWORD getRecordLimit() const noexcept { return limits_.recordLimit; }
    bool getStopAtLimit() const noexcept { return limits_.stopAtLimit; }

private:
    Limits limits_;
};

}  // namespace varnock
