// Where a record cursor stands, so that another one can go on from there.
#pragma once

#include "rows/buffers/record_value_cache.h"

namespace varnock {

// As made, it means the first record that the group selection keeps.
struct ReadPosition {
    struct Entry {
        LONG record = -1;  // in print order; -1 for none
        GroupMarks marks;

        friend bool operator==(const Entry&, const Entry&) = default;
    };

    Entry previous;
    Entry current;
    Entry next;
    // Records and groups that the walk has left behind.
    DWORD recordCounter = 0;
    DWORD groupCounter = 0;

    friend bool operator==(const ReadPosition&, const ReadPosition&) = default;
};

}  // namespace varnock
