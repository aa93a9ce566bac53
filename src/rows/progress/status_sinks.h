// Status sinks, which are told how far reading, formatting, printing and exporting have come.
#pragma once

#include <functional>
#include <mutex>

#include "foundation/objects/status_sink.h"
#include "platform/text/string.h"

namespace varnock {

// The stages of a job. Each value is the number of the message that announces the stage.
enum class StatusStage : WORD {
    accessingDatabase = 16985,
    sortingRecords = 16983,
    totallingRecords = 16984,
    countingPages = 17479,
    selectingRecords = 17487,
    evaluatingFormulas = 17488,
    loadingSavedData = 17460,
    loadingSavedRecords = 17461,
    loadingTotals = 17462,
    loadingSortIndex = 17463,
    savingData = 17465,
    savingRecords = 17466,
    savingTotals = 17467,
    savingSortIndex = 17468,
    buildingIndexes = 17483,
    loadingIndexes = 17484,
    savingIndexes = 17485,
    storingGroups = 17481,
    processingSubreports = 17489,
    processingGrids = 17491,
    readingOlapCube = 17291
};

// The base class, which ignores all notifications. Reference-counted: keep it in a CountedPtr.
class DSStatusSink : public CZStatusSink {
    VARNOCK_RUNTIME_CLASS(DSStatusSink)

    // `reset` is called when a job begins or a page is ready, `finishTask` when saved records were written or
    // older ones loaded.
    virtual void reset() {}
    virtual void finishTask() {}
    virtual void stageNotice(StatusStage) {}

    // The flags say that the records come from an older file, or from the saved records of the last run.
    virtual void readingRecords(DWORD /*selected*/, DWORD /*read*/, bool /*fromOlderFile*/,
                                bool /*fromSavedRecords*/) {}
    virtual void setTotalRecords(DWORD /*count*/) {}
    virtual void recordProgress(DWORD /*index*/, DWORD /*total*/) {}
    virtual void countProgress(DWORD /*done*/, DWORD /*total*/) {}
    // These two change only the status text.
    virtual void showCountOf(DWORD /*first*/, DWORD /*second*/) {}
    virtual void showPairNotice(DWORD /*first*/, DWORD /*second*/) {}
    virtual void gridCellProgress(DWORD /*done*/, DWORD /*total*/) {}

    virtual void generatingPage(DWORD /*page*/) {}
    virtual void formattingPage(DWORD /*page*/) {}
    virtual void pageOfPages(WORD /*page*/, WORD /*pageCount*/) {}

    virtual void exportingRecords(DWORD /*total*/) {}
    // Called when the export has finished.
    virtual void exportEnded() {}
    // Copies and pages are numbered from 1.
    virtual void printingCopy(DWORD /*copy*/) {}
    virtual void printingPage(DWORD /*page*/) {}

    // False while a job runs or records are read, true afterwards.
    virtual void setIdle(bool) {}
};

// Stores the latest text and counts of a job, which any thread can read.
class DSSyncStatusSink final : public DSStatusSink {
    VARNOCK_RUNTIME_CLASS(DSSyncStatusSink)

    struct Status {
        CString text;
        DWORD current = 0;
        DWORD total = 0;
        bool idle = true;
    };

    // `poll` is called after each change, outside the lock. The job's document uses it to process waiting
    // messages.
    explicit DSSyncStatusSink(std::function<void()> poll = {}) : poll_(std::move(poll)) {}

    Status status() const;

    void reset() override;
    void stageNotice(StatusStage stage) override;
    void reportScaledProgress(DWORD done, DWORD expected, DWORD scale, WORD message) override;
    void readingRecords(DWORD selected, DWORD read, bool fromOlderFile, bool fromSavedRecords) override;
    void setTotalRecords(DWORD count) override;
    void recordProgress(DWORD index, DWORD total) override;
    void countProgress(DWORD done, DWORD total) override;
    void showCountOf(DWORD first, DWORD second) override;
    void showPairNotice(DWORD first, DWORD second) override;
    void gridCellProgress(DWORD done, DWORD total) override;
    void generatingPage(DWORD page) override;
    void formattingPage(DWORD page) override;
    void pageOfPages(WORD page, WORD pageCount) override;
    void setIdle(bool idle) override;

private:
    template <class Change>
    void change(Change&& apply);
    void showText(CString text);
    void showProgress(CString text, DWORD current, DWORD total);

    std::function<void()> poll_;
    mutable std::mutex lock_;
    Status status_;
};

// Shows in a status bar which page is being generated or formatted.
class DSStatusBarStatusSink final : public DSStatusSink {
    VARNOCK_RUNTIME_CLASS(DSStatusBarStatusSink)

    using Pane = std::function<void(const CString&)>;

    explicit DSStatusBarStatusSink(bool withFirstPrefix = false, bool withSecondPrefix = false)
        : withFirstPrefix_(withFirstPrefix), withSecondPrefix_(withSecondPrefix) {}

    // If `pane` is empty, nothing is shown.
    void attach(Pane pane, CString firstPrefix, CString secondPrefix);

    void generatingPage(DWORD page) override;
    void formattingPage(DWORD page) override;

private:
    void show(WORD message, DWORD page) const;

    bool withFirstPrefix_;
    bool withSecondPrefix_;
    Pane pane_;
    CString firstPrefix_;
    CString secondPrefix_;
};

// Returns when the data was read, as a text for users: the date or "Today", then the time.
CString formatDateTimeText(LONG day, LONG time, bool withSeconds);
// Asks whether to print the records read before the user cancelled. Returns false if nobody can be asked.
bool askUseDataReadSoFar();

}  // namespace varnock
