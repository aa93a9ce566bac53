// The preparation of subreports, grids and charts for a save with data: each gets its data for every group or
// record in which it appears.
#include <algorithm>

#include "foundation/errors/error_chain.h"
#include "model/areas/section.h"
#include "records/cursor/record_cursor.h"
#include "records/document/report_view.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source.h"
#include "records/source/source_errors.h"
#include "records/source/subreport_data.h"

namespace varnock {

namespace {

class GroupObjectWalk {
public:
    GroupObjectWalk(DSDataSourceBase& source, ReportView& view, bool& done, bool continueAll)
        : source_(source),
          view_(view),
          done_(done),
          continueAll_(continueAll),
          detailsLevel_(source.reportContext().getDetailsLevel()),
          atStart_(detailsLevel_ + 1u),
          atEnd_(detailsLevel_ + 1u),
          cursor_(source) {}

    ErrorNumber run() {
        ReadPosition start;
        if (ErrorNumber error = view_.findFirstPage(source_, start)) return error;
        if (ErrorNumber error = cursor_.seek(start)) return error;

        bool anyPlaced = false;
        for (const RDSection* section : source_.reportContext().sections()) {
            for (const auto& object : section->objects()) {
                if (!object->isSubreportObject() && !object->isGridObject() && !object->isAnalysisObject())
                    continue;
                if (!object->isDataDependent()) {
                    if (ErrorNumber error = prepare(*object); error || gaveUp()) return error;
                } else if (object->isPageDependent() || source_.getSavedRecordCount() == 0) {
                    return formatViewToEnd();
                } else if (Objects* list = listFor(section->code())) {
                    list->push_back(object.get());
                    anyPlaced = true;
                }
            }
        }
        source_.renewObjectInstances();
        return anyPlaced ? walkRecords() : errors::none;
    }

private:
    using Objects = std::vector<RDReportObject*>;

    bool gaveUp() const { return !continueAll_ && !done_; }

    Objects* listFor(const SectionCode& code) {
        if (code.kind == AreaPairKind::details) return &atStart_[detailsLevel_];
        const std::size_t level = code.kind == AreaPairKind::group ? code.groupNumber + 1u : 0;
        if (code.kind == AreaPairKind::page || level >= detailsLevel_) return nullptr;
        return &(code.isHeader ? atStart_ : atEnd_)[level];
    }

    // Formats all pages, because objects that depend on pages get their data only then.
    ErrorNumber formatViewToEnd() {
        source_.renewLinkedSources();
        source_.renewObjectInstances();
        if (view_.knowsLastPage(source_)) return errors::none;
        if (continueAll_) return view_.formatToEnd(source_);
        done_ = false;
        return errors::none;
    }

    // Prepares the objects record by record. If there are none in the details, visits only the first and last
    // record of each group, down to the deepest level with objects.
    ErrorNumber walkRecords() {
        SkipLevel skip;
        if (atStart_[detailsLevel_].empty()) {
            skip = 0;
            for (WORD level = 0; level < detailsLevel_; ++level) {
                if (!atStart_[level].empty() || !atEnd_[level].empty()) skip = level;
            }
        }
        if (ErrorNumber error = cursor_.seek({}, nullptr, skip)) return error;
        while (!cursor_.isAtEnd()) {
            for (WORD level = cursor_.startsGroups() ? cursor_.startLevel() : detailsLevel_;
                 level <= detailsLevel_; ++level) {
                if (ErrorNumber error = runObjectList(atStart_[level]); error || gaveUp()) return error;
            }
            for (WORD level = cursor_.endsGroups() ? cursor_.endLevel() : detailsLevel_;
                 level < detailsLevel_; ++level) {
                if (ErrorNumber error = runObjectList(atEnd_[level]); error || gaveUp()) return error;
            }
            if (ErrorNumber error = cursor_.next(nullptr, skip)) return error;
        }
        return errors::none;
    }

    ErrorNumber runObjectList(const Objects& objects) {
        for (RDReportObject* object : objects) {
            if (ErrorNumber error = prepare(*object); error || gaveUp()) return error;
        }
        return errors::none;
    }

    ErrorNumber prepare(RDReportObject& object) {
        if (object.isSubreportObject()) {
            return prepareSubreportData(static_cast<RDSubreportObject&>(object), view_.parameters(), cursor_,
                                        done_, continueAll_);
        }
        return source_.getDataSourceManager().prepareObjectData(cursor_, object);
    }

    DSDataSourceBase& source_;
    ReportView& view_;
    bool& done_;
    bool continueAll_;
    WORD detailsLevel_;
    // By group level: the objects in headers, followed by those in the details, and the objects in footers.
    std::vector<Objects> atStart_;
    std::vector<Objects> atEnd_;
    RecordCursor cursor_;
};

}  // namespace

ErrorNumber DSDataSourceBase::processGroupObjects(ReportView& view, bool& done, bool continueAll) {
    done = true;
    if (getKind() == Kind::drillDown) return errors::none;
    // Starts a new generation, so that unused data is recognised as left over from earlier runs.
    if (continueAll) startGeneration();
    hold();
    const ErrorNumber error = guarded([&] { return GroupObjectWalk(*this, view, done, continueAll).run(); });
    unhold();
    return error ? setError(sourceErrors::groupObjects, error) : errors::none;
}

}  // namespace varnock
