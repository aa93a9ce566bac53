// The interface to the pages of one run. Record processing uses it to prepare data for a save.
#pragma once

#include "foundation/errors/error_number.h"
#include "records/cursor/read_position.h"

namespace varnock {

class DSDataSourceBase;
class DSReportParameters;

class ReportView {
public:
    virtual DSReportParameters& parameters() const = 0;
    // Finds the position where page 1 begins. Leaves `position` unchanged if that isn't known.
    virtual ErrorNumber findFirstPage(DSDataSourceBase& source, ReadPosition& position) = 0;
    virtual bool knowsLastPage(const DSDataSourceBase& source) const = 0;
    // Formats all pages, so that every object on them gets its data.
    virtual ErrorNumber formatToEnd(DSDataSourceBase& source) = 0;

protected:
    ~ReportView() = default;
};

}  // namespace varnock
