// Separated values in UTF-8, quoted as RFC 4180 says. Texts are always quoted, so that an empty one differs
// from a null.
#define KIT_RECORD_POSITIONS
#include <algorithm>

#include "kit/column_places.h"
#include "kit/format_entries.h"
#include "kit/plain_values.h"
#include "kit/table_job.h"

namespace varnock::kit {

namespace {

enum FormatIndex : std::uint32_t { byCommas, byTabs, byCharacters };

class SeparatedValuesJob final : public TableJob {
public:
    SeparatedValuesJob(const ExportReportRecord& report, std::uint32_t index, const void* given)
        : TableJob(report,
                   {u"Separated values", index == byTabs ? u"text/tab-separated-values" : u"text/csv",
                    index == byTabs ? u"tsv" : u"csv"},
                   Options(given, ExportSeparatedValuesOptions{0, false, false, u'"', u",", 0},
                           &ExportSeparatedValuesOptions::fieldDelimiter)),
          wanted_(options.as<ExportSeparatedValuesOptions>()) {
        const bool hasOwn = index == byCharacters;
        appendUtf8(separator_, hasOwn && *wanted_.fieldDelimiter ? wanted_.fieldDelimiter
                               : index == byTabs                 ? u"\t"
                                                                 : u",");
        // Where the options name no quote, only texts that would fall apart get the usual one.
        quotesTexts_ = !hasOwn || wanted_.stringDelimiter;
        appendUtf8(quote_, hasOwn && wanted_.stringDelimiter ? TextView(&wanted_.stringDelimiter, 1) : u"\"");
        plainValuesNeedCare_ =
            (separator_ + quote_).find_first_of("0123456789+-.:Taeflnirstu") != std::string::npos;
    }

private:
    // The cells of a row follow each other, but totals stand below their values, and headings above them.
    // Labels without a column before these go behind the table.
    void beginReport(const ExportReportRecord& begun) override {
        const std::vector<Row> rows = rowsOf(begun);
        const Objects columns = columnsOf(rows);
        std::ptrdiff_t width = std::ssize(fullestOf(rows, [](const auto&) { return true; }));
        const auto place = [&](const Objects& row) {
            const std::vector<std::ptrdiff_t> places = placesOf(row, columns);
            for (std::size_t i = 0; i < row.size(); ++i) columns_[row[i]] = places[i];
            const std::ptrdiff_t missing = std::max<std::ptrdiff_t>(-std::ranges::min(places), 0);
            const std::ptrdiff_t end = std::max(std::ssize(columns), places.back() + 1);
            widths_[row.back()].ofTable = end;
            width = std::max(width, end + missing);
        };
        for (const auto& [area, objects] : rows) {
            if (area->code != exportDetails && (hasTotal(objects) || isValueOfGroup(*area, objects)))
                place(objects);
        }
        Objects lastHeadings;
        for (const ExportAreaRecord* area : std::span(begun.areas, begun.areaCount)) {
            const bool isHeader = area->code == exportReportHeader || area->code == exportPageHeader ||
                                  area->code == exportGroupHeader;
            if (!isHeader) continue;
            const Objects headings = fullestOf(rows, [area](const auto& other) { return &other == area; });
            if (headings.size() < 2) continue;
            place(headings);
            lastHeadings.push_back(headings.back());
        }
        // Some programs read no row that is wider than the headings.
        for (const ExportObjectRecord* last : lastHeadings) widths_[last].whole = width;
    }

    // Such as its name, which the details may have, too. A text that stands alone is a title.
    static bool isValueOfGroup(const ExportAreaRecord& area, const Objects& row) {
        const bool isOfGroup = area.code == exportGroupHeader || area.code == exportGroupFooter;
        return isOfGroup && row.size() == 1 && row[0]->kind == exportFieldObject;
    }

    void beginRow(const RowOrigin& origin) override {
        isDetail_ = origin.area.code == exportDetails;
        row_.clear();
        behind_.clear();
        cellsBehind_ = 0;
        column_ = 0;
    }

    void writeCell(const Services& services, const TableCell& cell) override {
        last_ = cell.object;
        const auto own = isDetail_ ? columns_.end() : columns_.find(cell.object);
        const std::ptrdiff_t column = own == columns_.end() ? 0 : own->second;
        if (column < 0) {
            const std::size_t start = row_.size();
            appendCell(services, cell);
            behind_.append(separator_).append(row_, start);
            row_.resize(start);
            ++cellsBehind_;
            return;
        }
        beginCells(std::max(column_, column) + 1);
        appendCell(services, cell);
    }
    // All but the last of them stay empty.
    void beginCells(std::ptrdiff_t end) {
        for (; column_ < end; ++column_) {
            if (column_ > 0) row_ += separator_;
        }
    }
    void appendCell(const Services& services, const TableCell& cell) {
        const std::size_t start = row_.size();
        if (cell.text) {
            appendUtf8(row_, *cell.text);
            quoteFrom(start, quotesTexts_);
        } else if (!cell.value) {
            return;
        } else if (isMoment(cell.valueType()) ? wanted_.useReportDateFormat : wanted_.useReportNumberFormat) {
            shown_.clear();
            appendShown(shown_, services.shown(*cell.field, cell.value));
            appendUtf8(row_, shown_);
            quoteFrom(start, false);
        } else {
            appendPlainValue(row_, cell.valueType(), cell.value);
            if (plainValuesNeedCare_) quoteFrom(start, false);
        }
    }

    void endRow() override {
        if (const auto wide = isDetail_ ? widths_.end() : widths_.find(last_); wide != widths_.end()) {
            if (cellsBehind_ > 0) beginCells(wide->second.ofTable);
            row_ += behind_;
            column_ += cellsBehind_;
            beginCells(wide->second.whole);
        }
        out() << row_ << "\r\n";
    }

    void quoteFrom(std::size_t start, bool always) {
        constexpr std::size_t none = std::string::npos;
        std::size_t quote = row_.find(quote_, start);
        if (!always && quote == none && row_.find(separator_, start) == none &&
            row_.find_first_of("\r\n", start) == none)
            return;
        if (quote != none) {
            const std::string text = row_.substr(start);
            row_.resize(start);
            std::size_t from = 0;
            for (quote -= start; quote != none; quote = text.find(quote_, from)) {
                row_.append(text, from, quote - from).append(quote_).append(quote_);
                from = quote + quote_.size();
            }
            row_.append(text, from);
        }
        row_.insert(start, quote_).append(quote_);
    }

    const ExportSeparatedValuesOptions& wanted_;
    std::string separator_;
    std::string quote_;
    bool quotesTexts_;
    bool plainValuesNeedCare_;
    std::string row_;
    std::string behind_;  // what follows its columns
    std::ptrdiff_t cellsBehind_ = 0;
    std::u16string shown_;
    // Of those that are placed; below 0 behind the row.
    std::unordered_map<const ExportObjectRecord*, std::ptrdiff_t> columns_;
    struct Width {
        std::ptrdiff_t ofTable = 0;  // without the labels behind it
        std::ptrdiff_t whole = 0;
    };
    std::unordered_map<const ExportObjectRecord*, Width> widths_;  // of rows that end with that object
    const ExportObjectRecord* last_ = nullptr;
    bool isDetail_ = false;
    std::ptrdiff_t column_ = 0;  // of the next cell
};

constexpr ExportFormat commas = formatEntry(u"Comma-separated values (CSV)", byCommas, exportKindRecords);
constexpr ExportFormat tabs = formatEntry(u"Tab-separated values", byTabs, exportKindRecords);
constexpr ExportFormat characters =
    formatEntry(u"Character-separated values", byCharacters, exportKindRecords);
constexpr const ExportFormat* formats[] = {&commas, &tabs, &characters};

}  // namespace

const FormatModule formatModule{0x0806, formats,
                                [](const ExportReportRecord& report, std::uint32_t index,
                                   const void* options) -> std::unique_ptr<FormatJob> {
                                    return std::make_unique<SeparatedValuesJob>(report, index, options);
                                }};

}  // namespace varnock::kit
