// Separated values in UTF-8, quoted as RFC 4180 says. Texts are always quoted, so that an empty one differs
// from a null.
#include <algorithm>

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
        // If the options name no quote, uses the usual one, but only for texts that contain a separator, a
        // quote or a line break.
        quotesTexts_ = !hasOwn || wanted_.stringDelimiter;
        appendUtf8(quote_, hasOwn && wanted_.stringDelimiter ? TextView(&wanted_.stringDelimiter, 1) : u"\"");
        // Numbers, dates, times and booleans consist only of these characters. They need quotes only if one
        // of the characters is also the separator or the quote.
        plainValuesNeedCare_ =
            (separator_ + quote_).find_first_of("0123456789+-.:Taeflnirstu") != std::string::npos;
    }

private:
    void beginRow(const RowOrigin& origin) override {
        row_.clear();
        column_ = 0;
        // Makes headings as wide as the table, because some programs read no row that is wider than the
        // headings. A single cell is a title or a name, not a heading.
        const bool mayBeHeadings = origin.area.code <= exportGroupHeader && origin.cellCount > 1;
        width_ = mayBeHeadings ? firstColumn() + designOf(origin.report).width() : origin.width;
    }

    void writeCell(const Services& services, const TableCell& cell) override {
        beginCells(std::max(cell.column, column_) + 1);
        appendCell(services, cell);
    }
    // Begins all cells before `end`. All but the last of them stay empty.
    void beginCells(std::size_t end) {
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
        // Fills the row up to its width. A row in which formulas hide everything becomes an empty line.
        if (column_ > 0) beginCells(width_);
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
    std::u16string shown_;
    std::size_t column_ = 0;  // of the next cell
    std::size_t width_ = 0;   // the least number of cells in the row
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
