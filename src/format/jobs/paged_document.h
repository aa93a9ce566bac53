// A report document that owns the pages of its views. The document class that hosts see derives from it and
// forwards the events.
#pragma once

#include <memory>
#include <vector>

#include "records/document/data_document.h"

namespace varnock {

class FormattedPageCache;
class PFReportWorkLists;
class RecordCursor;

class PagedDocument : public DataDocument {
    VARNOCK_RUNTIME_CLASS(PagedDocument)

    PagedDocument();
    PagedDocument(PagedDocument& parent, DWORD number);
    ~PagedDocument() override;

    // Returns the source's document. This cast is safe, because all documents of a report have the same
    // class.
    static PagedDocument& of(const DSDataSourceBase& source) noexcept;
    CZDoc* createSubdocumentObject(DWORD number) override;

    // --- Page stores, one for each data source and run. A job may still use a discarded one.
    std::shared_ptr<FormattedPageCache> findViewFormatInfo(const DSDataSourceBase& source,
                                                           const DSReportParameters* parameters) const;
    bool hasViewFormatInfos() const;
    // Returns the view's page store, creating it if necessary.
    std::shared_ptr<FormattedPageCache> getViewFormatInfo(DSDataSourceBase& source,
                                                          const DSReportParameters* parameters);
    void removeViewFormatInfo(const DSDataSourceBase& source, const DSReportParameters& parameters) override;
    // Discards all page stores, including those of subreports. Must be called before any part of the report
    // is deleted, because pages point into the report.
    void discardViewFormatInfos() override;
    // Drops finished pages, including those of subreports; with `discardPages`, also the places where pages
    // begin.
    void resetFormattedPages(bool discardPages);
    // Discards all pages after a listener for page events was added or removed, because it can change what
    // pages show. During a job, waits for `endJob`.
    void pageListenersChanged();
    // Called before each export or print. Discards all pages if there are page event listeners, because they
    // may change the pages each time.
    void beginOutput();
    // Called at the end of each job. Drops finished pages if there are page event listeners.
    void endJob();
    // Makes the preview picture from page 1 of a view that isn't a drill-down, if that page is in the cache.
    void makePreviewPicture();

    // Runs the report and its subreports as far as needed for saving all their data, without asking the user.
    virtual ErrorNumber prepareSavedData() { return errors::notSupported; }

    // Returns the facts about the report's sections that page generation needs, and computes them again after
    // a change.
    std::shared_ptr<const PFReportWorkLists> workLists();
    // Returns a number that changes whenever the report or its records change.
    DWORD changeCount() const noexcept { return rootPaged().changeCount_; }
    void setModified(bool modified, bool keepStamp) override;
    void notifyChange(CObject* sender, DWORD hint, CZChangeData* record) override;

    // --- Events, also fired while pages are counted. During the call, the cursor is on the event's record.
    // Returns true if the host rejects the report because it has no records. The report then has no pages,
    // unless it has OLAP grids, which need no records.
    virtual bool fireNoData() { return false; }
    virtual void fireBeforeFormatPage(DWORD /*pageNumber*/, RecordCursor&) {}
    virtual void fireAfterFormatPage(DWORD /*pageNumber*/, RecordCursor&) {}
    // Whether the section's format event has listeners; only then is it fired. Called before each page.
    virtual bool hasFormatListener(const RDSection&) const { return false; }
    // Whether any of the events has listeners in this document, regardless of subreports.
    virtual bool hasPageListener() const { return false; }
    // Called between `beginFormatEvent` and `endFormatEvent` of the section.
    virtual void fireFormatEvent(RDSection&, RecordCursor&) {}

    // Returns the cursor of the event that this document is firing, or null.
    RecordCursor* currentFormattingInfo() const noexcept { return formattingInfo_; }
    RecordCursor* setCurrentFormattingInfo(RecordCursor* cursor) noexcept {
        return std::exchange(formattingInfo_, cursor);
    }

protected:
    void reportEnding() override;

private:
    PagedDocument& rootPaged() const noexcept { return static_cast<PagedDocument&>(rootReport()); }
    bool hasPageListeners() const;
    void forgetPrintTimeWithoutPages();

    std::vector<std::shared_ptr<FormattedPageCache>> pageStores_;
    std::shared_ptr<const PFReportWorkLists> workLists_;
    // `changeCount_` is the number of changes of the whole report and its records, and is only used in the
    // main document. `workListsCount_` is its value when the work lists were built.
    DWORD changeCount_ = 0;
    DWORD workListsCount_ = 0;
    RecordCursor* formattingInfo_ = nullptr;
    // Whether listeners were added or removed while a job needed its pages. Only used in the main document.
    bool pageListenersChanged_ = false;
};

}  // namespace varnock
