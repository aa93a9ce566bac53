/*
 * Shows the progress of an export or print job in a small dialog with a cancel button. Each sink
 * owns its dialog and turns the events of the job into texts for single lines of it. The lines are
 * found by id, so the ids in a template and those used by its sink must agree. Cancelling only
 * runs the caller's function: the dialog stays, and later events still update it.
 */
#include "ui/progress/progress_sinks.h"

#include <algorithm>

#include "foundation/text/message_texts.h"
#include "foundation/text/number_text.h"
#include "platform/ui/dialog_view.h"
#include "ui/framework/template_dialog.h"

namespace varnock {

namespace {

using enum ControlKind;
using controlStyle::bordered;
using controlStyle::centred;

constexpr DWORD currentRecordsLine = 17008;
constexpr DWORD totalRecordsLine = 17009;
constexpr DWORD percentLine = 17176;
constexpr DWORD phaseLine = 17220;

// The four labels with ids of their own start empty and are filled by the sink. The other labels
// and the groups never change, so they share one id.
constexpr DialogItem exportProgressItems[] = {
    dialogItem(button, dialogId::cancel, u"Cancel Exporting", 47, 106, 117, 14),
    dialogItem(label, dialogId::none, u"Current", 58, 39, 52, 8, centred),
    dialogItem(label, dialogId::none, u"Total", 127, 39, 48, 8, centred),
    dialogItem(label, dialogId::none, u"Records", 7, 57, 44, 8),
    dialogItem(label, dialogId::none, u"% Complete", 128, 90, 56, 8),
    dialogItem(label, currentRecordsLine, u"", 60, 57, 47, 8, centred),
    dialogItem(label, totalRecordsLine, u"", 128, 57, 47, 8, centred),
    dialogItem(label, percentLine, u"", 60, 89, 47, 8, centred),
    dialogItem(group, dialogId::none, u"", 54, 49, 60, 21),
    dialogItem(group, dialogId::none, u"", 122, 49, 60, 21),
    dialogItem(group, dialogId::none, u"", 54, 80, 60, 21),
    dialogItem(group, dialogId::none, u"", 4, 7, 184, 120),
    dialogItem(label, phaseLine, u"", 60, 20, 89, 10, centred),
    dialogItem(group, dialogId::none, u"", 52, 13, 106, 20),
};
constexpr DialogTemplate exportProgressTemplate =
    dialogTemplate(16496, u"Exporting Records", 193, 134, exportProgressItems);

constexpr DWORD copyLine = 17154;
constexpr DWORD pageLine = 17057;

// Both lines start with a text for number 1, which shows until the first event replaces it.
constexpr DialogItem printProgressItems[] = {
    dialogItem(label, copyLine, u"Copy: 1", 29, 12, 115, 11, centred | bordered),
    dialogItem(label, pageLine, u"Printing Page 1", 29, 30, 115, 11, centred | bordered),
    dialogItem(button, dialogId::cancel, u"Cancel Printing", 29, 59, 117, 14),
};
constexpr DialogTemplate printProgressTemplate =
    dialogTemplate(16497, u"Printing Records", 177, 81, printProgressItems);

constexpr LONG readingRecordsText = 16922;
constexpr LONG exportingRecordsText = 17558;
constexpr LONG formattingPageText = 16905;
constexpr LONG generatingPageText = 16906;
constexpr LONG printingPageText = 16972;
constexpr LONG printingCopyText = 16973;

class ProgressDialog final : public CZDialog {
public:
    ProgressDialog(const DialogTemplate& layout, Handle hostWindow, std::function<void()> cancel)
        : CZDialog(layout, hostWindow), cancel_(std::move(cancel)) {
        // Comes after `cancel_` is set, because the button can call it as soon as the window
        // exists.
        create();
    }

    // Calls the function without a test, so the caller must not pass an empty one.
    void onCancel() override { cancel_(); }

    void showNumber(DWORD line, DWORD number) const {
        CString digits;
        formatULong(digits, number);
        item(line).setText(digits);
    }
    void showMessage(DWORD line, LONG message, DWORD number = 0) const {
        CString text;
        loadFormattedMessage(text, message, number);
        item(line).setText(text);
    }

private:
    const std::function<void()> cancel_;
};

class DSExportProgressStatusSink final : public DSStatusSink {
public:
    DSExportProgressStatusSink(Handle hostWindow, std::function<void()> cancel)
        : dialog_(exportProgressTemplate, hostWindow, std::move(cancel)) {
        dialog_.showMessage(phaseLine, readingRecordsText);
    }

    void readingRecords(DWORD selected, DWORD, bool, bool) override {
        dialog_.showNumber(currentRecordsLine, selected);
    }
    void setTotalRecords(DWORD count) override { dialog_.showNumber(totalRecordsLine, count); }

    void exportingRecords(DWORD total) override {
        // Must precede recordProgress(), so that its first call already replaces the count of
        // selected records with 0.
        isExporting_ = true;
        dialog_.showMessage(phaseLine, exportingRecordsText);
        setTotalRecords(total);
        recordProgress(0, total);
        dialog_.setBusy(true);
    }

    // Counts the record at the index, which starts at 0, as done: with a total of 8, index 0 gives
    // 100 / 8 = 12 percent and index 7 gives 100. A total of 0 changes nothing, which also avoids
    // dividing by zero.
    void recordProgress(DWORD index, DWORD total) override {
        if (total == 0) return;
        // Before the export starts, this line shows the count from readingRecords() and must not
        // be overwritten.
        if (isExporting_) dialog_.showNumber(currentRecordsLine, index);
        // Needs 64 bits, because the product exceeds 32 bits once index + 1 reaches 42,949,673.
        // The limit below covers an index beyond the total.
        const std::uint64_t percent = (std::uint64_t{index} + 1) * 100 / total;
        dialog_.showNumber(percentLine, static_cast<DWORD>(std::min<std::uint64_t>(percent, 100)));
    }

    void exportEnded() override {
        // An export of no records gets its percentage only here, as recordProgress() skips a total
        // of 0.
        dialog_.showNumber(percentLine, 100);
        dialog_.setBusy(false);
    }

private:
    ProgressDialog dialog_;
    bool isExporting_ = false;
};

class DSPrintProgressStatusSink final : public DSStatusSink {
public:
    DSPrintProgressStatusSink(Handle hostWindow, std::function<void()> cancel)
        : dialog_(printProgressTemplate, hostWindow, std::move(cancel)) {}

    // The three page events share a line, so each replaces the text of the one before. The copy
    // has its own line and stays visible meanwhile.
    void generatingPage(DWORD page) override { dialog_.showMessage(pageLine, generatingPageText, page); }
    void formattingPage(DWORD page) override { dialog_.showMessage(pageLine, formattingPageText, page); }
    void printingPage(DWORD page) override { dialog_.showMessage(pageLine, printingPageText, page); }
    void printingCopy(DWORD copy) override { dialog_.showMessage(copyLine, printingCopyText, copy); }

private:
    ProgressDialog dialog_;
};

}  // namespace

CountedPtr<DSStatusSink> showExportProgressDialog(Handle hostWindow, std::function<void()> cancel) {
    return dialogView() ? new DSExportProgressStatusSink(hostWindow, std::move(cancel)) : nullptr;
}

CountedPtr<DSStatusSink> showPrintProgressDialog(Handle hostWindow, std::function<void()> cancel) {
    return dialogView() ? new DSPrintProgressStatusSink(hostWindow, std::move(cancel)) : nullptr;
}

}  // namespace varnock
