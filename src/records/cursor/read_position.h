// Where a record cursor stands, so that another one can go on from there.
#pragma once

#include "platform/base/types.h"

namespace varnock {

// As made, it means the first record that the group selection keeps.
struct ReadPosition {
    struct Entry {
        LONG record = -1;  // in print order; -1 for none
        // Groups from the level inwards begin, or end, with the record. Level 0 is the report.
        bool startsGroups = false;
        WORD startLevel = 0;
        bool endsGroups = false;
        WORD endLevel = 0;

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
