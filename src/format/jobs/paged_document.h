// A report document with the pages of its views. The document that hosts see derives from it and passes the
// events on.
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

    // All documents of a report are of this kind when one is.
    static PagedDocument& of(const DSDataSourceBase& source) noexcept;
    CZDoc* createSubdocumentObject(DWORD number) override;

    // --- One page store for each data source and run. Jobs share it, so that it outlives its discarding.
    std::shared_ptr<FormattedPageCache> findViewFormatInfo(const DSDataSourceBase& source,
                                                           const DSReportParameters* parameters) const;
    bool hasViewFormatInfos() const;
    // Made when there is none.
    std::shared_ptr<FormattedPageCache> getViewFormatInfo(DSDataSourceBase& source,
                                                          const DSReportParameters* parameters);
    void removeViewFormatInfo(const DSDataSourceBase& source, const DSReportParameters& parameters) override;
    // These two include the subreports. Pages point into the report: they must go before anything in it does.
    void discardViewFormatInfos() override;
    // The finished pages; with `discardPages` also where they begin.
    void resetFormattedPages(bool discardPages);
    // Hosts that listen to page events may change what pages show. When a listener comes or goes, all pages
    // are discarded, and so are the places where they begin; while there is one, finished pages don't outlive
    // their job, and each export and print-out finds the places anew.
    void pageListenersChanged();
    void beginOutput();
    void endJob();
    // Of page 1 of a view that isn't a drill-down, if that is at hand.
    void makePreviewPicture();

    // Runs the report and its subreports as far as a file with all their data needs it, without a question.
    virtual ErrorNumber prepareSavedData() { return errors::notSupported; }

    // What the generator has worked out about the report; made anew after a change.
    std::shared_ptr<const PFReportWorkLists> workLists();
    // Another one once the report or its records have changed.
    DWORD changeCount() const noexcept { return rootPaged().changeCount_; }
    void setModified(bool modified, bool keepStamp) override;
    void notifyChange(CObject* sender, DWORD hint, CZChangeData* record) override;

    // --- Events. They also fire while pages are only counted. The cursor stands on the record in question
    // and lives for the call. True turns the report down: it then has no page.
    virtual bool fireNoData() { return false; }
    virtual void fireBeforeFormatPage(DWORD /*pageNumber*/, RecordCursor&) {}
    virtual void fireAfterFormatPage(DWORD /*pageNumber*/, RecordCursor&) {}
    // Asked before each page; the event fires only for sections that have a listener.
    virtual bool hasFormatListener(const RDSection&) const { return false; }
    // Of any of the events, in this document alone.
    virtual bool hasPageListener() const { return false; }
    // The section is in its format event meanwhile.
    virtual void fireFormatEvent(RDSection&, RecordCursor&) {}

    // While an event runs in this document, its cursor; none otherwise.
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
    // The main document counts the changes of the whole report and its records; the work lists are those of
    // one count.
    DWORD changeCount_ = 0;
    DWORD workListsCount_ = 0;
    RecordCursor* formattingInfo_ = nullptr;
    // Of the main document: listeners came or went while a job needed its pages.
    bool pageListenersChanged_ = false;
};

}  // namespace varnock
