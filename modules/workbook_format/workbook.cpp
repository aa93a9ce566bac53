#include "workbook_format/workbook.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <ranges>

#include "platform/base/byte_order.h"
#include "platform/com/interface_object.h"
#include "platform/storage/storage.h"
#include "platform/text/code_page.h"
#include "workbook_format/biff_record.h"

namespace varnock::kit {

namespace {

constexpr DWORD rowsInSheet = 65'536;
constexpr std::size_t maxCellTextLength = 32'767;
constexpr std::size_t maxOwnTextLength = 255;
constexpr TextView temporaryFile;

// The bytes of a compound file, in an open file without a name.
class DescriptorBytes final : public InterfaceObject<ILockBytes> {
public:
    explicit DescriptorBytes(int descriptor) : descriptor_(descriptor) {}

    HRESULT ReadAt(std::uint64_t offset, void* buffer, ULONG count, ULONG* done) override {
        const ssize_t read = ::pread(descriptor_, buffer, count, static_cast<off_t>(offset));
        if (done) *done = static_cast<ULONG>(std::max<ssize_t>(read, 0));
        return read < 0 ? STG_E_READFAULT : S_OK;
    }
    HRESULT WriteAt(std::uint64_t offset, const void* buffer, ULONG count, ULONG* done) override {
        if (::pwrite(descriptor_, buffer, count, static_cast<off_t>(offset)) != ssize_t{count})
            return STG_E_MEDIUMFULL;
        if (done) *done = count;
        return S_OK;
    }
    HRESULT Flush() override { return S_OK; }
    HRESULT SetSize(std::uint64_t size) override {
        return ::ftruncate(descriptor_, static_cast<off_t>(size)) ? STG_E_MEDIUMFULL : S_OK;
    }
    HRESULT GetSize(std::uint64_t* size) override {
        struct stat status;
        if (::fstat(descriptor_, &status)) return STG_E_READFAULT;
        *size = static_cast<std::uint64_t>(status.st_size);
        return S_OK;
    }

private:
    const int descriptor_;
};

void requireStored(HRESULT result) {
    if (failed(result))
        throw Failure{exportMessage,
                      u"The workbook can't be made: the temporary folder is full or can't be written."};
}

void appendStreamStart(std::string& bytes, WORD kind) {
    BiffRecord(bytes, biff::beginOfStream)
        .word(0x0600)
        .word(kind)
        .word(0x0DBB)
        .word(0x07CC)
        .dword(0)
        .dword(6);
}

// Whether the character's fonts have higher lines. These are the fonts for scripts from Hebrew to Japanese.
bool hasHigherLines(char16_t character) {
    return (character >= 0x0590 && character < 0x1E00) || character >= 0x2E80;
}

}  // namespace

Workbook::Workbook(std::vector<LONG> columnWidths) : columnWidths_(std::move(columnWidths)) {
    requireFile(cellFile_.createTemporary(), temporaryFile);
}

void Workbook::beginRow(bool isHeading) {
    endRow();
    if (std::exchange(isHeading_, isHeading)) keepHeading();
    if (sheets_.back().rowCount == rowsInSheet || cells_.size() >= 64 << 10) flushCells();
    if (sheets_.back().rowCount == rowsInSheet) beginSheet();
    ++sheets_.back().rowCount;
    column_ = 0;
    rowStart_ = cells_.size();
}

void Workbook::keepHeading() {
    // Limits the number of headings, because otherwise no row of a sheet would be left for anything else.
    if (headings_.size() == rowsInSheet / 2) return;
    Heading& heading = headings_.emplace_back(cells_.substr(rowStart_), column_);
    const Sheet& sheet = sheets_.back();
    for (const MergedCells& range : sheet.merged | std::views::reverse) {
        if (range.row != sheet.rowCount - 1) break;
        heading.merged.push_back(range);
    }
}

void Workbook::beginSheet() {
    Sheet& sheet = sheets_.emplace_back();
    for (const Heading& heading : headings_) {
        const auto row = static_cast<WORD>(sheet.rowCount++);
        std::size_t record = cells_.size();
        cells_ += heading.cells;
        // Changes the row number of each record, which comes after its type and length.
        for (; record < cells_.size(); record += 4 + loadLittle<WORD>(&cells_[record + 2]))
            storeLittle(&cells_[record + 4], row);
        for (const MergedCells& range : heading.merged)
            sheet.merged.push_back({row, range.first, range.last});
        sheet.columnCount = std::max(sheet.columnCount, heading.columnCount);
    }
}

// Inserts the record of the row's height before its cells.
void Workbook::endRow() {
    const WORD height = std::exchange(rowHeight_, WORD{0});
    if (!height) return;
    constexpr WORD alwaysSet = 0x0100;
    std::string record;
    BiffRecord(record, biff::row)
        .word(sheets_.back().rowCount - 1)
        .word(0)
        .word(column_)
        .word(height)
        .dword(0)
        .word(alwaysSet)
        .word(15);
    cells_.insert(rowStart_, record);
}

void Workbook::widen(std::size_t column, LONG width) {
    if (column >= columnsInSheet) return;
    constexpr LONG widest = 26'000;
    const LONG usual = columnWidths_.back();
    columnWidths_.resize(std::max(columnWidths_.size(), column + 2), usual);
    columnWidths_[column] = std::max(columnWidths_[column], std::min(width, widest));
}

void Workbook::skipTo(std::size_t column) {
    column_ = static_cast<WORD>(std::clamp<std::size_t>(column, column_, columnsInSheet));
}

void Workbook::flushCells() {
    requireFile(cellFile_.write(cells_.data(), cells_.size()), temporaryFile);
    sheets_.back().cellBytes += cells_.size();
    cells_.clear();
}

template <class Fill>
void Workbook::addCell(WORD type, const CellLook& look, Fill fill) {
    if (column_ == columnsInSheet)
        throw Failure{exportMessage, u"The report has more than the 256 columns that a sheet can have."};
    Sheet& sheet = sheets_.back();
    BiffRecord record(cells_, type);
    fill(record.word(sheet.rowCount - 1).word(column_++).word(styles_.numberOf(look)));
    sheet.columnCount = std::max(sheet.columnCount, column_);
}

// Sets the height of the row, because not every program finds it by itself.
void Workbook::makeRoomFor(const CellLook& look, std::int64_t lines, TextView text) {
    constexpr std::int64_t usual = 255, highest = 8180;
    const std::int64_t size = look.font ? std::clamp(look.font->sizeInTwips, 200, 8000) : 200;
    if (lines * size * 5 / 4 <= usual) return;
    const std::int64_t line = std::ranges::any_of(text, hasHigherLines) ? size * 3 / 2 : size * 5 / 4;
    rowHeight_ = std::max(rowHeight_, static_cast<WORD>(std::min(lines * line, highest)));
}

LONG Workbook::roomIn(std::size_t first, std::size_t end) const {
    // Spreadsheets keep the text away from the lines between cells.
    constexpr LONG padding = 75;
    LONG room = -padding;
    for (std::size_t column = first; column < end; ++column)
        room += columnWidths_[std::min(column, columnWidths_.size() - 1)];
    return room;
}

void Workbook::addNumber(double number, const CellLook& look) {
    makeRoomFor(look, 1);
    addCell(biff::numberCell, look, [&](BiffRecord& record) { record.real(number); });
}

void Workbook::addBlank(const CellLook& look) {
    addCell(biff::blankCell, look, [](BiffRecord&) {});
}

void Workbook::addText(TextView text, CellLook look, std::size_t columns, std::size_t covered) {
    std::u16string cut;
    if (text.size() > maxCellTextLength) {
        cut = text.substr(0, maxCellTextLength - 1);
        if ((cut.back() & 0xFC00) == 0xD800) cut.pop_back();
        text = cut += u'…';
    }
    // Merges cells for a single line only if it is right-aligned or centred, because a left-aligned line
    // extends over empty cells anyway, and merged cells hinder sorting.
    const bool needsAll = covered > 1 &&
                          (look.alignment == exportAlignRight || look.alignment == exportAlignCentre) &&
                          lines_.count(text, look.font, roomIn(column_, column_ + covered)) == 1;
    const std::size_t end = std::min<std::size_t>(column_ + (needsAll ? covered : columns), columnsInSheet);
    const std::int64_t lines = look.wraps ? lines_.count(text, look.font, roomIn(column_, end)) : 1;
    const bool merges = (lines > 1 || needsAll) && end > column_ + 1u;
    if (columns > 1) look.wraps = lines > 1;
    if (merges) {
        Sheet& sheet = sheets_.back();
        sheet.merged.push_back({static_cast<WORD>(sheet.rowCount - 1), column_, static_cast<WORD>(end - 1)});
    }
    const std::size_t coveredEnd = merges ? end : std::min<std::size_t>(column_ + covered, columnsInSheet);
    const auto linesAt = [&, first = column_, whole = look.lines](std::size_t column) {
        return static_cast<WORD>(whole & ~(column > first ? cellLines::left : 0) &
                                 ~(column + 1 < coveredEnd ? cellLines::right : 0));
    };
    look.lines = linesAt(column_);
    makeRoomFor(look, lines, text);
    if (text.size() <= maxOwnTextLength) {
        addCell(biff::textCell, look, [&](BiffRecord& record) { record.word(text.size()).characters(text); });
    } else {
        addCell(biff::sharedStringCell, look,
                [&](BiffRecord& record) { record.dword(sharedStrings_.size()); });
        sharedStrings_.emplace_back(text);
    }
    while (column_ < coveredEnd) {
        look.lines = linesAt(column_);
        addBlank(look);
    }
}

void Workbook::appendSharedStrings(std::string& bytes) const {
    constexpr std::size_t unitsInRecord = (BiffRecord::maxBodyLength - 11) / 2;
    // Readers expect the first text in the record that has the counts.
    std::optional<BiffRecord> record(std::in_place, bytes, biff::sharedStrings);
    record->dword(sharedStrings_.size()).dword(sharedStrings_.size());
    for (const TextView whole : sharedStrings_) {
        for (TextView rest = whole; !rest.empty();) {
            TextView part = rest.substr(0, unitsInRecord);
            if (part.size() < rest.size() && (part.back() & 0xFC00) == 0xD800) part.remove_suffix(1);
            if (!record) record.emplace(bytes, biff::continuation);
            if (rest.size() == whole.size()) record->word(whole.size());
            record->characters(part);
            record.reset();
            rest.remove_prefix(part.size());
        }
    }
}

std::string Workbook::globals(const std::vector<std::uint64_t>& sheetPlaces) const {
    std::string bytes;
    appendStreamStart(bytes, 0x0005);
    BiffRecord(bytes, biff::codePage).word(utf16CodePage);
    BiffRecord(bytes, biff::workbookWindow)
        .word(0)
        .word(0)
        .word(16000)
        .word(9000)
        .word(0x0038)
        .word(0)
        .word(0)
        .word(1)
        .word(600);
    styles_.appendRecords(bytes);
    for (std::size_t i = 0; i < sheets_.size(); ++i) {
        const CString name = fromUtf8("Sheet" + std::to_string(i + 1));
        BiffRecord(bytes, biff::sheetEntry)
            .dword(sheetPlaces[i])
            .word(0)
            .byte(name.length())
            .characters(name);
    }
    appendSharedStrings(bytes);
    BiffRecord(bytes, biff::endOfStream);
    return bytes;
}

namespace {

void appendPage(std::string& bytes, const SheetPage& page) {
    constexpr WORD defaultOptions = 0x00C1, fitsToPages = 0x0100, portrait = 0x0002;
    constexpr double twipsPerInch = 1440;
    BiffRecord(bytes, biff::sheetOptions).word(defaultOptions | (page.isOnePageWide ? fitsToPages : 0));
    const std::pair<WORD, LONG> margins[] = {{biff::leftMargin, page.left},
                                             {biff::rightMargin, page.right},
                                             {biff::topMargin, page.top},
                                             {biff::bottomMargin, page.bottom}};
    for (const auto& [side, twips] : margins) BiffRecord(bytes, side).real(twips / twipsPerInch);
    BiffRecord(bytes, biff::pageSetup)
        .word(page.paper)
        .word(100)
        .word(1)
        .word(1)
        .word(0)
        .word(page.isLandscape ? 0 : portrait)
        .word(600)
        .word(600)
        .real(0)
        .real(0)
        .word(1);
}

}  // namespace

std::string Workbook::headOf(const Sheet& sheet, const SheetPage& page) const {
    // Widths are in 256ths of a digit of the default font.
    constexpr std::int64_t twipsOfDigit = 105;
    std::string bytes;
    appendStreamStart(bytes, 0x0010);
    appendPage(bytes, page);
    const std::size_t count = std::min<std::size_t>(columnWidths_.size(), columnsInSheet);
    for (std::size_t i = 0; i < count; ++i) {
        BiffRecord(bytes, biff::columnInfo)
            .word(i)
            .word(i + 1 == count ? columnsInSheet - 1 : i)
            .word(std::clamp<std::int64_t>(columnWidths_[i] * std::int64_t{256} / twipsOfDigit, 256, 0xFF00))
            .word(15)
            .word(0)
            .word(0);
    }
    BiffRecord(bytes, biff::dimensions)
        .dword(0)
        .dword(sheet.rowCount)
        .word(0)
        .word(sheet.columnCount)
        .word(0);
    return bytes;
}

std::string Workbook::tailOf(const Sheet& sheet, bool isFirst) {
    constexpr WORD defaultView = 0x00B6;
    constexpr WORD selectedAndShown = 0x0600;
    std::string bytes;
    BiffRecord(bytes, biff::sheetWindow)
        .word(defaultView | (isFirst ? selectedAndShown : 0))
        .dword(0)
        .dword(0x40)
        .dword(0)
        .dword(0);
    constexpr std::size_t rangesInRecord = 1027;
    for (std::size_t at = 0; at < sheet.merged.size(); at += rangesInRecord) {
        const std::size_t count = std::min(sheet.merged.size() - at, rangesInRecord);
        BiffRecord record(bytes, biff::mergedCells);
        record.word(count);
        for (const auto& [row, first, last] : std::span(sheet.merged).subspan(at, count))
            record.word(row).word(row).word(first).word(last);
    }
    BiffRecord(bytes, biff::endOfStream);
    return bytes;
}

void Workbook::writeTo(Output& out, const SheetPage& page) {
    endRow();
    flushCells();
    std::vector<std::uint64_t> places(sheets_.size());
    std::uint64_t size = globals(places).size();
    for (std::size_t i = 0; i < sheets_.size(); ++i) {
        places[i] = std::exchange(size, size + headOf(sheets_[i], page).size() + sheets_[i].cellBytes +
                                            tailOf(sheets_[i], i == 0).size());
    }
    if (size > 0x7FFF'0000)
        throw Failure{exportMessage, u"The workbook would be larger than the 2 GB that its format allows."};

    ReplacementFile whole;
    requireFile(whole.createTemporary(), temporaryFile);
    {
        constexpr DWORD mode = stgm::create | stgm::readWrite | stgm::shareExclusive;
        const CountedPtr<ILockBytes> bytes(new DescriptorBytes(whole.descriptor()));
        CountedPtr<IStorage> storage;
        CountedPtr<IStream> stream;
        requireStored(StgCreateDocfileOnILockBytes(bytes.get(), mode, storage.out()));
        requireStored(storage->CreateStream(u"Workbook", mode, stream.out()));
        const auto write = [&](std::string_view part) {
            requireStored(stream->Write(part.data(), static_cast<ULONG>(part.size()), nullptr));
        };
        write(globals(places));
        off_t next = 0;
        for (const Sheet& sheet : sheets_) {
            write(headOf(sheet, page));
            for (std::uint64_t left = sheet.cellBytes; left > 0;
                 left -= cells_.size(), next += static_cast<off_t>(cells_.size())) {
                cells_.resize(std::min<std::uint64_t>(left, 64 << 10));
                if (::pread(cellFile_.descriptor(), cells_.data(), cells_.size(), next) != std::ssize(cells_))
                    requireStored(STG_E_READFAULT);
                write(cells_);
            }
            write(tailOf(sheet, &sheet == &sheets_.front()));
        }
        stream.reset();
        requireStored(storage->Commit(commitDefault));
    }
    out.copyFrom(whole.descriptor());
}

}  // namespace varnock::kit
