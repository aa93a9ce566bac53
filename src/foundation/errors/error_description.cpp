#include "foundation/errors/error_description.h"

#include <algorithm>

#include "foundation/text/message_texts.h"

namespace varnock {

namespace {

struct KindOfFailure {
    LONG first;
    LONG last;
    TextView words;
};

// Texts for errors without a message. The first row whose range has the error's number applies. The message
// table must not contain these texts: hosts get the number of the innermost error that has a message there,
// which would become another error.
constexpr KindOfFailure kindsOfFailure[] = {
    {14528, 14591, u"A file could not be read or written."},
    {14598, 14598, u"The report holds data of a version that can't be read."},
    {14657, 14664, u"The report file is damaged."},
    {14721, 14723, u"A module of the library is missing or can't be used."},
    {28928, 28991, u"A field of the report could not be made or read."},
    {29568, 29695, u"The saved records could not be read or written."},
    {29696, 29759, u"The records of the report could not be processed."},
    {29760, 29823, u"A page could not be formatted."},
    {29888, 30015, u"A value could not be read."},
    {30016, 30079, u"A value could not be shown in its format."},
    {30099, 30102, u"The export options are not valid."},
    {30104, 30112, u"The export module is missing or can't be used."},
    {30080, 30143, u"The report could not be exported."},
    {30347, 30347, u"The report has no such group."},
    {30349, 30349, u"The report has no such group."},
    {30336, 30399, u"The totals could not be computed or read."},
    {31561, 31561, u"The point lies outside the page."},
    {31571, 31571, u"The report ends before the first page that was asked for."},
    {31552, 31615, u"A page could not be written."},
    {31635, 31635, u"There are no records to drill down into."},
    {31616, 31679, u"The saved data could not be used."},
    {31744, 31807, u"The OLAP cube could not be read."},
};

TextView wordsFor(ErrorNumber error) {
    const auto* const found = std::ranges::find_if(kindsOfFailure, [&](const KindOfFailure& kind) {
        return kind.first <= error.value() && error.value() <= kind.last;
    });
    return found == std::end(kindsOfFailure) ? TextView() : found->words;
}

}  // namespace

CString describeError(const CZErrorInfo& error) {
    CString text;
    error.formatChainMessage(text).ignore();
    if (!text.empty()) return text;

    TextView words = u"The operation failed.";
    CString details;
    CString numbers;
    for (const CZErrorInfo* record = &error; record; record = record->cause().get()) {
        if (const TextView inner = wordsFor(record->code()); !inner.empty()) words = inner;
        if (const CString& detail = record->detail(); !detail.empty())
            details += details.empty() ? detail : u"\n" + detail;
        CString number;
        formatMessageArgs(number, u"error %1l", {record->code()});
        numbers += numbers.empty() ? number : u", " + number;
    }
    constexpr LONG detailsMessage = 4445;
    loadFormattedMessage(text, detailsMessage, details.empty() ? numbers : details);
    return CString(words) + u"\n" + text;
}

}  // namespace varnock
