// What totallers ask of the data source that owns them.
#pragma once

#include <functional>
#include <span>

#include "foundation/errors/error_number.h"

namespace varnock {

class DSRecordValueBuffer;
class DSRecordValueCache;
class DSReportContext;
class RDFormulaFieldDefinition;

class TotalsHost {
public:
    virtual DSReportContext& totalsContext() const = 0;
    // The record with that number in the order of the data view. The cache is the host's, serves nobody else,
    // and shows the record until the next call.
    virtual ErrorNumber readTotalledRecord(DWORD recordNumber, DSRecordValueCache*& record) = 0;
    virtual DWORD totalledRecordCount() const = 0;

protected:
    ~TotalsHost() = default;
};

// Reads records once more as they are printed, for grids that show what is known only then. A record cursor
// gives one: it starts from that cursor's place and running totals, and leaves the cursor as it is.
class PrintedRecords {
public:
    using Visit = std::function<ErrorNumber(DSRecordValueBuffer& record)>;
    // `count` records from the one with that index on, without those that group selection drops. The formulas
    // are evaluated for each, in their order, before the visit. The first error ends the walk.
    virtual ErrorNumber walk(DWORD firstIndex, DWORD count,
                             std::span<RDFormulaFieldDefinition* const> formulas, const Visit& visit) = 0;

protected:
    ~PrintedRecords() = default;
};

}  // namespace varnock
