// The pages that are made of one run, as record processing needs them when it prepares data for a save.
#pragma once

#include "foundation/errors/error_number.h"
#include "records/cursor/read_position.h"

namespace varnock {

class DSDataSourceBase;
class DSReportParameters;

class ReportView {
public:
    virtual DSReportParameters& parameters() const = 0;
    // Where page 1 begins; the position stays as it is while that isn't known.
    virtual ErrorNumber findFirstPage(DSDataSourceBase& source, ReadPosition& position) = 0;
    virtual bool knowsLastPage(const DSDataSourceBase& source) const = 0;
    // Formats all pages, so that every object on them gets its data.
    virtual ErrorNumber formatToEnd(DSDataSourceBase& source) = 0;

protected:
    ~ReportView() = default;
};

}  // namespace varnock
