/*
 * Keeps a document's summary as properties of a single section and moves it to and from a named
 * stream of the document's storage. Writers reach the section through `summary`, while const
 * readers use `findSummary` and return an empty result if there is none. `editingSince_` marks the
 * moment from which editing time still has to be added; creating, starting, loading and preparing
 * a save all reset it. `writeToStorage` stores the values as they stand, so `prepareSave` has to
 * come before it.
 */
#include "foundation/document/summary_info.h"

#include <algorithm>
#include <charconv>
#include <ctime>

#include "foundation/dates/day_numbers.h"
#include "foundation/modules/application.h"
#include "platform/base/byte_order.h"
#include "platform/base/file_time.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CZSummaryInfo, CZPropertySet)

namespace {

constexpr GUID summaryFormat{0xF29F85E0, 0x4FF9, 0x1068, {0xAB, 0x91, 0x08, 0x00, 0x2B, 0x27, 0xB3, 0xD9}};
// Compound files reserve names that begin with the character 5 for property sets, and other
// programs look for exactly this name.
constexpr TextView summaryStream = u"\5SummaryInformation";

// The operating system that readers expect in the header. The lower half is its version.
constexpr DWORD systemVersion = 0x0002'000A;

// Reads the leading digits only: "12a" gives 12. Empty text, a leading space or a number too large
// for LONG leaves the result at 0, because `from_chars` then doesn't change it.
LONG numberIn(TextView text) {
    const std::string digits = toMultiByte(text);
    LONG number = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), number);
    return number;
}

}  // namespace

// Gives each property except the thumbnail an initial value, so that a summary saved without
// further changes still contains them.
CZSummaryInfo::CZSummaryInfo() : editingSince_(fileTimeNow()) {
    setOsVersion(systemVersion);
    setClassId(summaryFormat);
    CZPropertySection& section = summary();
    BYTE codePage[sizeof(CodePage)];
    storeLittle(codePage, ansiCodePage());
    section.setValue(static_cast<DWORD>(Id::codePage), codePage, PropertyType::int16);
    for (const Id id : {Id::title, Id::subject, Id::author, Id::keywords, Id::comments, Id::documentTemplate,
                        Id::lastAuthor}) {
        setProperty(id, u"");
    }
    setProperty(Id::revisionNumber, u"0");
    for (const Id id : {Id::editingTime, Id::lastPrinted, Id::lastSaved, Id::created}) {
        section.setFileTime(static_cast<DWORD>(id), 0);
    }
    for (const Id id : {Id::pageCount, Id::wordCount, Id::characterCount}) setCount(id, 0);
    setProperty(Id::applicationName, u"");
}

CZPropertySection& CZSummaryInfo::summary() {
    return addSection(summaryFormat);
}

const CZPropertySection* CZSummaryInfo::findSummary() const {
    return findSection(summaryFormat);
}

CString CZSummaryInfo::getStringProperty(Id id) const {
    const CZPropertySection* const section = findSummary();
    return section ? section->getText(static_cast<DWORD>(id)) : CString();
}

bool CZSummaryInfo::setProperty(Id id, TextView text) {
    return summary().setText(static_cast<DWORD>(id), text);
}

bool CZSummaryInfo::setCount(Id id, LONG count) {
    return summary().setInt32(static_cast<DWORD>(id), count);
}

bool CZSummaryInfo::setThumbnail(std::span<const BYTE> clipboardData) {
    constexpr auto id = static_cast<DWORD>(Id::thumbnail);
    if (clipboardData.empty()) {
        summary().remove(id);
        return true;
    }
    // The value starts with the length of the data, not counting the length field itself. For 100
    // bytes of data it is 104 bytes long and begins with 64 00 00 00 in hexadecimal.
    // `getThumbnail` skips these four bytes again.
    std::vector<BYTE> value(sizeof(DWORD));
    storeLittle(value.data(), static_cast<DWORD>(clipboardData.size()));
    value.insert(value.end(), clipboardData.begin(), clipboardData.end());
    return summary().setValue(id, value, PropertyType::clipboardData);
}

std::span<const BYTE> CZSummaryInfo::getThumbnail() const {
    const CZPropertySection* const section = findSummary();
    const CZProperty* const property =
        section ? section->findProperty(static_cast<DWORD>(Id::thumbnail)) : nullptr;
    // A summary that was read from a file may hold another type under this id. The returned span
    // is only a view, so don't keep it beyond a change to the property.
    if (!property || property->type() != PropertyType::clipboardData) return {};
    return property->get().subspan(sizeof(DWORD));
}

void CZSummaryInfo::startNew() {
    editingSince_ = fileTimeNow();
    summary().setFileTime(static_cast<DWORD>(Id::created), editingSince_);
    setCount(Id::pageCount, 1);
    const CZWinApp* const application = CZWinApp::current();
    setProperty(Id::applicationName, application ? application->profileName() : CString());
}

void CZSummaryInfo::prepareSave() {
    constexpr auto editingTime = static_cast<DWORD>(Id::editingTime);
    CZPropertySection& section = summary();
    const FileTime now = fileTimeNow();
    section.setFileTime(static_cast<DWORD>(Id::lastSaved), now);
    // "9" becomes "10", and a text without a number becomes "1". The addition is unsigned, so the
    // largest LONG wraps around instead of overflowing.
    const auto revision = static_cast<DWORD>(numberIn(getStringProperty(Id::revisionNumber))) + 1;
    setProperty(Id::revisionNumber, toWideString(std::to_string(static_cast<LONG>(revision))));
    setProperty(Id::lastAuthor, getStringProperty(Id::author));
    // Adds no time if the clock was set back.
    const FileTime spent = now - std::min(now, editingSince_);
    // Adds to the total of earlier sessions: 600 seconds stored and 60 since the last mark give
    // 660. Times are unsigned, so without the `min` above, a clock set back would add an enormous
    // span.
    section.setFileTime(editingTime, section.getFileTime(editingTime) + spent);
    // Moves the mark, or the next save would count the same time twice.
    editingSince_ = now;
}

// Each step runs only if the one before succeeded. The create flag replaces the former stream, so
// that one may be lost even if writing fails later.
bool CZSummaryInfo::writeToStorage(IStorage& storage) const {
    CountedPtr<IStream> stream;
    constexpr DWORD mode = stgm::create | stgm::readWrite | stgm::shareExclusive;
    return succeeded(storage.CreateStream(summaryStream, mode, stream.out())) && writeToStream(*stream) &&
           succeeded(stream->Commit(commitDefault));
}

bool CZSummaryInfo::readFromStorage(IStorage& storage) {
    CountedPtr<IStream> stream;
    if (failed(storage.OpenStream(summaryStream, stgm::read | stgm::shareExclusive, stream.out())))
        return false;
    // Reads into a separate set and takes it over only once the summary section is found, which
    // keeps the present values on failure.
    CZPropertySet read;
    if (!read.readFromStream(*stream) || !read.findSection(summaryFormat)) return false;
    CZPropertySet::operator=(std::move(read));
    editingSince_ = fileTimeNow();
    return true;
}

// Uses local time, so a document created at 23:30 UTC counts for the next day in a zone one hour
// ahead. A time of 0 means that no date was set.
LONG CZSummaryInfo::getCreateDay() const {
    const CZPropertySection* const section = findSummary();
    const FileTime created = section ? section->getFileTime(static_cast<DWORD>(Id::created)) : 0;
    if (created == 0) return noDay;
    const std::time_t time = unixTimeOf(created);
    std::tm date{};
    if (!::localtime_r(&time, &date)) return noDay;
    // `tm` counts years from 1900 and months from 0: 5 March 2024 arrives as 124, 2 and 5, and is
    // passed on as 2024, 3 and 5.
    return makeDayNumber(date.tm_year + 1900, date.tm_mon + 1, date.tm_mday);
}

}  // namespace varnock
