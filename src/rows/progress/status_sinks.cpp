/*
 * Turns the notifications of a running job into message texts and counts. One sink keeps the
 * latest state under a lock: `change` edits it and then polls, while `reset` and `setIdle` only
 * take the lock, and readers get a copy from `status`. The other sink stores no progress and hands
 * page messages straight to its pane callback. Two free functions build the text for a moment and
 * ask whether partly read data should be used.
 */
#include "rows/progress/status_sinks.h"

#include "fields/formats/default_formats.h"
#include "fields/values/data_value.h"
#include "fields/values/value_formatter.h"
#include "foundation/dates/day_numbers.h"
#include "foundation/text/message_box.h"

namespace varnock {

VARNOCK_CLASS_RECORD(DSStatusSink, CZStatusSink)
VARNOCK_CLASS_RECORD(DSSyncStatusSink, DSStatusSink)
VARNOCK_CLASS_RECORD(DSStatusBarStatusSink, DSStatusSink)

namespace {

namespace statusMessage {
constexpr WORD formattingPage = 16905;
constexpr WORD generatingPage = 16906;
constexpr WORD countOf = 16907;
constexpr WORD pair = 16920;
constexpr WORD readingRecords = 16922;
constexpr WORD useDataCaption = 16959;
constexpr WORD useDataQuestion = 16960;
constexpr WORD pageOfPages = 16986;
constexpr WORD today = 17124;
constexpr WORD of = 17160;
constexpr WORD readingOlderRecords = 17459;
constexpr WORD readingSavedRecords = 17486;
constexpr WORD gridCells = 18028;
}  // namespace statusMessage

template <class... Numbers>
CString statusText(WORD message, Numbers... numbers) {
    CString text;
    loadFormattedMessage(text, message, numbers...);
    return text;
}

// Leaves `text` unchanged on failure, which `formatSimple` reports by a result that counts as
// true.
bool formatMoment(ValueType type, LONG value, const RDFieldFormat& format, CString& text) {
    ValueFormatter formatter;
    DataValueView view(type, &value);
    if (formatter.formatSimple(type, view, format)) return false;
    text = formatter.getFormattedText();
    return true;
}

}  // namespace

// --- The sink whose status other threads can read

template <class Change>
void DSSyncStatusSink::change(Change&& apply) {
    {
        const std::lock_guard guard(lock_);
        apply(status_);
    }
    // Runs after the lock is released, because `std::mutex` isn't recursive: a poll that reads
    // `status` or sends another notification would otherwise lock it twice in one thread.
    if (poll_) poll_();
}

void DSSyncStatusSink::showText(CString text) {
    change([&](Status& status) { status.text = std::move(text); });
}

// Replaces text and counts in one step, so that no reader sees the new text with old counts. Only
// `idle` is carried over.
void DSSyncStatusSink::showProgress(CString text, DWORD current, DWORD total) {
    change([&](Status& status) { status = {std::move(text), current, total, status.idle}; });
}

DSSyncStatusSink::Status DSSyncStatusSink::status() const {
    const std::lock_guard guard(lock_);
    return status_;
}

// Also sets `idle` back to true, its default, so a `setIdle(false)` for the next job has to follow
// this call.
void DSSyncStatusSink::reset() {
    const std::lock_guard guard(lock_);
    status_ = {};
}

void DSSyncStatusSink::setIdle(bool idle) {
    const std::lock_guard guard(lock_);
    status_.idle = idle;
}

void DSSyncStatusSink::stageNotice(StatusStage stage) {
    showText(messageText(static_cast<WORD>(stage)));
}

// Ignores the call if both the expected count and the scale are 0. A `message` of 0 keeps the
// current text.
void DSSyncStatusSink::reportScaledProgress(DWORD done, DWORD expected, DWORD scale, WORD message) {
    if (expected == 0 && scale == 0) return;
    change([&](Status& status) {
        if (message != 0) status.text = messageText(message);
        if (done > expected) {
            // Sets the total a tenth above `done`, because the estimate was too low.
            status.current = done;
            // For 1000 done of 900 expected, the total becomes 1100. `min` stops the sum at
            // 0xFFFFFFFF, where it would otherwise wrap to a small number.
            status.total = done + std::min(done / 10, 0xFFFFFFFF - done);
        } else if (scale == 0) {
            status.current = done;
            status.total = expected;
        } else {
            // With 3,000,000 of 4,000,000 done and a scale of 10,000, this gives 7,500. The
            // product, 30 billion, needs 64 bits. If `expected` is 0 here, `done` is 0 too.
            status.current = expected == 0 ? 0 : static_cast<DWORD>(std::uint64_t{done} * scale / expected);
            status.total = scale;
        }
    });
}

void DSSyncStatusSink::readingRecords(DWORD selected, DWORD read, bool fromOlderFile, bool fromSavedRecords) {
    const WORD message = fromOlderFile      ? statusMessage::readingOlderRecords
                         : fromSavedRecords ? statusMessage::readingSavedRecords
                                            : statusMessage::readingRecords;
    // The total is the number of records read so far, so the counts don't tell how many are left.
    showProgress(messageText(message), selected, read);
}

void DSSyncStatusSink::setTotalRecords(DWORD count) {
    change([&](Status& status) { status.total = count; });
}

void DSSyncStatusSink::recordProgress(DWORD index, DWORD total) {
    if (total == 0) return;
    change([&](Status& status) {
        status.current = index;
        status.total = total;
    });
}

void DSSyncStatusSink::countProgress(DWORD done, DWORD total) {
    CString text;
    formatMessageArgs(text, u"%1l%2s%3l", {done, messageText(statusMessage::of), total});
    showProgress(std::move(text), done, total);
}

void DSSyncStatusSink::showCountOf(DWORD first, DWORD second) {
    showText(statusText(statusMessage::countOf, first, second));
}

void DSSyncStatusSink::showPairNotice(DWORD first, DWORD second) {
    showText(statusText(statusMessage::pair, first, second));
}

void DSSyncStatusSink::gridCellProgress(DWORD done, DWORD total) {
    // Keeps the status for such numbers, but still polls. This also keeps the division below from
    // a total of 0.
    if (done > total || total == 0) return change([](Status&) {});
    showProgress(statusText(statusMessage::gridCells, std::uint64_t{done} * 100 / total), done, total);
}

void DSSyncStatusSink::generatingPage(DWORD page) {
    showText(statusText(statusMessage::generatingPage, page));
}

void DSSyncStatusSink::formattingPage(DWORD page) {
    showText(statusText(statusMessage::formattingPage, page));
}

void DSSyncStatusSink::pageOfPages(WORD page, WORD pageCount) {
    // The text shows the page as given, but a page beyond the end is counted below the total: page
    // 7 of 5 counts as 4. `max` keeps a page count of 0 from wrapping.
    const DWORD current = page <= pageCount ? page : std::max<DWORD>(pageCount, 1) - 1;
    showProgress(statusText(statusMessage::pageOfPages, page, pageCount), current, pageCount);
}

// --- The sink that shows pages in a status bar

void DSStatusBarStatusSink::attach(Pane pane, CString firstPrefix, CString secondPrefix) {
    pane_ = std::move(pane);
    firstPrefix_ = std::move(firstPrefix);
    secondPrefix_ = std::move(secondPrefix);
}

void DSStatusBarStatusSink::generatingPage(DWORD page) {
    show(statusMessage::generatingPage, page);
}

void DSStatusBarStatusSink::formattingPage(DWORD page) {
    show(statusMessage::formattingPage, page);
}

void DSStatusBarStatusSink::show(WORD message, DWORD page) const {
    if (!pane_) return;
    CString text = statusText(message, page);
    if (withFirstPrefix_) text = firstPrefix_ + u": " + text;
    // The second prefix goes in front of the first, which gives "second  first: text" if both are
    // on.
    if (withSecondPrefix_) text = secondPrefix_ + u"  " + text;
    pane_(text);
}

// --- Texts and questions

CString formatDateTimeText(LONG day, LONG time, bool withSeconds) {
    RDFieldFormat format;
    getDefaultFieldFormats().applySystemDefaults(format, ValueType::time);
    format.time().timeBase = TimeBase::twentyFourHours;
    format.time().secondType = withSeconds ? TimeElementType::twoDigits : TimeElementType::none;
    format.time().minuteSecondSeparator = u":";

    // Is kept if the day is today; otherwise the formatted date replaces it.
    CString date = messageText(statusMessage::today);
    if (day != getTodayDayNumber()) {
        getDefaultFieldFormats().applySystemDefaults(format, ValueType::date);
        if (!formatMoment(ValueType::date, day, format, date)) return {};
    }
    CString clock;
    // Returns an empty text if the time can't be formatted, rather than the date alone.
    return formatMoment(ValueType::time, time, format, clock) ? date + u"  " + clock : CString();
}

bool askUseDataReadSoFar() {
    // Makes No the default button, which is the answer if no user is there, because an incomplete report
    // mustn't pass for a complete one.
    const DWORD style = messageBoxStyle::yesNo | messageBoxStyle::question | messageBoxStyle::secondButton;
    // Any answer but Yes counts as No.
    return messageBoxFromIds(statusMessage::useDataCaption, statusMessage::useDataQuestion, style) ==
           MessageBoxButton::yes;
}

}  // namespace varnock
