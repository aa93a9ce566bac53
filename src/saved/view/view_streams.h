// The streams of a view that has a sort index or a stored filter.
#pragma once

#include "saved/batches/spill_streams.h"
#include "saved/batches/stored_stream.h"
#include "saved/view/data_view.h"

namespace varnock {

struct DSDataView::Streams {
    static constexpr WORD version = 0x0800;

    explicit Streams(DSReportContext& context)
        : spilled(context),
          sortIndex(context, u"DataViewSortIndex", version),
          filter(context, u"DataViewRecordFilter", version) {}

    KindEntryTable spilled;
    StoredStream sortIndex;
    StoredStream filter;
    SaveAdoption sortIndexAdoption;
    SaveAdoption filterAdoption;
};

}  // namespace varnock
