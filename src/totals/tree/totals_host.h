// The interfaces through which totallers read records from the data source that owns them.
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
    // Reads the record with this number in the data view. The host owns `record` and uses it for nothing
    // else. It is valid until the next call.
    virtual ErrorNumber readTotalledRecord(DWORD recordNumber, DSRecordValueCache*& record) = 0;
    virtual DWORD totalledRecordCount() const = 0;

protected:
    ~TotalsHost() = default;
};

// Reads records with the values that they have when they are printed, such as running totals, for grids that
// show these values. Doesn't move the cursor that prints the report.
class PrintedRecords {
public:
    using Visit = std::function<ErrorNumber(DSRecordValueBuffer& record)>;
    // Visits `count` records from `firstIndex` on, without those that the group selection rejects. Before
    // each visit, evaluates the formulas in the given order. Stops at the first error.
    virtual ErrorNumber walk(DWORD firstIndex, DWORD count,
                             std::span<RDFormulaFieldDefinition* const> formulas, const Visit& visit) = 0;

protected:
    ~PrintedRecords() = default;
};

}  // namespace varnock
