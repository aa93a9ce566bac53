// A pair of indexes. OLAP grids store lists of them.
#pragma once

#include "foundation/records/record_fields.h"

namespace varnock {

struct RDIndexPair {
    static constexpr LONG notSet = -1;

    LONG first = notSet;
    LONG second = notSet;

    // Reads or writes the pair's two records.
    void fields(RecordFields& record) {
        constexpr RecordKind pairRecord{.tag = 355};
        constexpr WORD endOfPair = 356;
        record.record(pairRecord, [this](RecordFields& inner) {
            inner.int32(first);
            inner.int32(second);
        });
        record.mark(endOfPair);
    }
    friend bool operator==(const RDIndexPair&, const RDIndexPair&) = default;
};

}  // namespace varnock
