// The position of a record cursor, from which another cursor can continue.
#pragma once

#include "rows/buffers/record_value_cache.h"

namespace varnock {

// By default, the position of the first record that the group selection keeps.
struct ReadPosition {
    struct Entry {
        LONG record = -1;  // in print order; -1 for none
        GroupMarks marks;

        friend bool operator==(const Entry&, const Entry&) = default;
    };

    Entry previous;
    Entry current;
    Entry next;
    // How many records and groups the cursor has passed.
    DWORD recordCounter = 0;
    DWORD groupCounter = 0;

    friend bool operator==(const ReadPosition&, const ReadPosition&) = default;
};

}  // namespace varnock
