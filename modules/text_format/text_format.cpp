// Export of pages as plain text in UTF-8. Texts that are side by side share a line, in cells of one character
// or separated by tabs. No text is cut off: one that is too long pushes its neighbours to the right.
#include <algorithm>
#include <deque>
#include <limits>
#include <map>
#include <tuple>
#include <utility>

#include "kit/format_entries.h"
#include "kit/page_content.h"
#include "kit/page_thread.h"
#include "kit/table_design.h"
#include "platform/text/cell_width.h"

namespace varnock::kit {

namespace {

enum FormatIndex : std::uint32_t { inCells, withTabs, paginated };

constexpr LONG twipsPerInch = 1440;
constexpr LONG defaultLineHeight = 240;
constexpr std::uint32_t defaultCharactersPerInch = 12;

// A text without a line break or tab, aligned at `anchor`. Positions are measured from the margins.
struct Fragment {
    LONG top;
    LONG height;
    LONG left;  // the left edge of its room, by which fragments are sorted
    LONG anchor;
    PageAlignment alignment;
    TextView text;
    const PageItem* item;
    std::int64_t column = 0;  // counted from the first column of its report or subreport
};

bool isBlank(char16_t character) {
    return character <= u' ' || character == u'\u00A0';
}

// Sorts only if necessary, because most pages have their texts in this order.
template <class Place>
void sortFragments(std::span<Fragment> fragments, Place place) {
    if (!std::ranges::is_sorted(fragments, {}, place)) std::ranges::stable_sort(fragments, {}, place);
}

// The texts of a page, from top to bottom.
class PageFragments {
public:
    PageFragments(const PageContent& page, bool betweenTabs) {
        for (const PageItem& item : page.items) {
            const LONG top = item.rect.top + item.insets.top - page.margins.y;
            const LONG left = item.rect.left + item.insets.left - page.margins.x;
            if (item.lines.empty()) continue;
            const LONG right = item.rect.right - item.insets.right - page.margins.x;
            if (betweenTabs && item.isField) {
                addValue(item, top, left);
            } else {
                addText(item, top, left, right, betweenTabs);
            }
        }
        endText();
        sortFragments(all, &Fragment::top);
    }

    KeptVector<Fragment> all;

private:
    void addValue(const PageItem& item, LONG top, LONG left) {
        const PageTextLine& first = item.lines.front();
        begin({top, first.height, left, left, first.alignment, {}, &item});
        for (const PageTextLine& line : item.lines) {
            for (const PageTextLine::Piece& piece : line.pieces) {
                if (piece.position) addBlank();
                add(piece);
            }
            if (line.endsParagraph && &line != &item.lines.back()) addBlank();
        }
    }

    // With `joinsLines`, writes each paragraph of the design as one line.
    void addText(const PageItem& item, LONG top, LONG start, LONG end, bool joinsLines) {
        const PageTextLine* first = nullptr;  // of the joined lines
        bool goesOn = false;
        for (const PageTextLine& unplaced : item.lines) {
            if (!first || !joinsLines || unplaced.beginsDesignedParagraph) {
                first = &unplaced;
                goesOn = false;
            } else if (goesOn && (&unplaced - 1)->endsParagraph) {
                addBlank();
            }
            const PageTextLine line = unplaced.placedIn(end - start);
            const LONG left = start + line.leftIndent;
            const LONG right = end - line.rightIndent;
            for (const PageTextLine::Piece& piece : line.pieces) {
                if (goesOn && !piece.position) {
                    add(piece);
                    continue;
                }
                Fragment fragment{
                    top + item.topOf(*first), first->height, left, left, line.alignment, {}, &item};
                if (piece.position) {
                    fragment.left = fragment.anchor = left + *piece.position;
                    fragment.alignment =
                        piece.alignment == PageAlignment::decimal ? PageAlignment::right : piece.alignment;
                } else if (line.alignment == PageAlignment::right ||
                           line.alignment == PageAlignment::centre) {
                    fragment.anchor = line.alignment == PageAlignment::right ? right : (left + right) / 2;
                }
                if (goesOn) fragment.left = std::max(fragment.left, all.back().left);
                begin(fragment);
                add(piece);
                goesOn = true;
            }
        }
    }

    void begin(const Fragment& fragment) {
        endText();
        all.push_back(fragment);
    }
    void add(const PageTextLine::Piece& piece) {
        for (const PageTextLine::Run& run : piece.runs) {
            if (!run.text.empty()) parts_.push_back(run.text);
        }
    }
    // Adds a blank between two words.
    void addBlank() {
        if (!parts_.empty() && !isBlank(parts_.back().back())) parts_.push_back(u" ");
    }
    // Joins the parts that were added since `begin`, and makes them the last fragment's text. Removes blanks
    // at the end, and replaces other white space, such as tabs, by spaces.
    void endText() {
        if (parts_.empty()) return;
        TextView& text = all.back().text;
        const auto isOther = [](char16_t character) { return character != u' ' && isBlank(character); };
        // Most texts have one part that can stay as it is.
        if (parts_.size() == 1 && std::ranges::none_of(parts_.front(), isOther)) {
            text = parts_.front();
        } else {
            std::u16string& made = madeTexts_.emplace_back();
            for (const TextView part : parts_) made += part;
            // Removes line breaks that follow white space, because each would become another space.
            const auto goesOn = [](char16_t before, char16_t next) {
                return isBlank(before) && (next == u'\r' || next == u'\n');
            };
            made.erase(std::ranges::unique(made, goesOn).begin(), made.end());
            std::ranges::replace_if(made, isBlank, u' ');
            text = made;
        }
        text = text.substr(0, text.find_last_not_of(u' ') + 1);
        parts_.clear();
    }

    std::vector<TextView> parts_;
    std::deque<std::u16string> madeTexts_;
};

class TextJob final : public FormatJob {
public:
    TextJob(const ExportReportRecord& report, std::uint32_t index, const void* given)
        : FormatJob({u"Text", u"text/plain", u"txt"},
                    Options(given, ExportPaginatedTextOptions{0, 0, true, defaultCharactersPerInch})),
          index_(index) {
        wantPages(exportPagesWithLines | exportPagesWithUncountedStrings | exportPagesWithTextsOnly |
                  (index == withTabs ? exportPagesWithEmptyCells : 0));
        const auto& wanted = options.as<ExportPaginatedTextOptions>();
        const bool isOwn = !wanted.useDefaultCharactersPerInch && wanted.charactersPerInch > 0 &&
                           wanted.charactersPerInch <= twipsPerInch;
        charactersPerInch_ = isOwn ? wanted.charactersPerInch : defaultCharactersPerInch;
        linesPerPage_ = index == paginated ? wanted.linesPerPage : 0;
        if (index == withTabs) findColumns(report, {}, 0);
    }

private:
    void processPage(ExportedPage page) override { thread_.process(std::move(page), out()); }
    void end() override { thread_.finish(out()); }

    // Calls `visit` for the fragments of each line of text, from the top of the page. Skips lines in which
    // formulas hide everything.
    template <class Visit>
    static void forEachRow(std::span<Fragment> fragments, Visit visit) {
        for (auto first = fragments.begin(); first != fragments.end();) {
            // Ends the row at a fragment that begins below the middle of any text in the row.
            LONG limit = std::numeric_limits<LONG>::max();
            auto end = first;
            for (; end != fragments.end() && end->top < limit; ++end)
                limit = std::min(limit, end->top + std::max(end->height / 2, 1));
            const std::span<Fragment> row(first, end);
            first = end;
            if (!std::ranges::all_of(row, [](const Fragment& fragment) { return fragment.item->isHidden; }))
                visit(row);
        }
    }

    void writePage(const PageContent& page, bool isLast) {
        PageFragments ofPage(page, index_ == withTabs);
        grids_.clear();
        bool hasLists = false;
        if (index_ == withTabs) {
            for (const PageItem& item : page.items) {
                if (item.grid) grids_.try_emplace(item.grid, BlockPlace{item.rect.left});
            }
            for (Fragment& fragment : ofPage.all) {
                const PageItem& item = *fragment.item;
                fragment.column = columnOf(item);
                if (item.grid || item.subreport.empty()) continue;
                BlockPlace* const list = placeOf(item);
                if (!list) continue;
                list->left = std::min(list->left, fragment.left);
                hasLists = true;
            }
        }
        // Moves each grid and subreport past all texts to the left of its rows. A move can make another one
        // necessary, so repeats this until nothing moves.
        for (movesBlocks_ = !grids_.empty() || hasLists; movesBlocks_;) {
            movesBlocks_ = false;
            forEachRow(ofPage.all, [this](std::span<Fragment> row) { joinByTabs(row); });
        }
        LONG bottom = 0;
        forEachRow(ofPage.all, [&](std::span<Fragment> row) {
            for (LONG gap = (row.front().top - bottom) / defaultLineHeight; gap > 0 && index_ != withTabs;
                 --gap)
                writeLine({});
            // Counts a text of 12 points as one usual line, though its font asks for a little more height.
            const LONG height = row.front().height;
            bottom = row.front().top +
                     (2 * height < 3 * defaultLineHeight ? std::min(height, defaultLineHeight) : height);
            index_ == withTabs ? joinByTabs(row) : placeInCells(row);
            writeLine(line_);
        });
        if (index_ != paginated || isLast) return;
        thread_.bytes() << "\f";
        lineCount_ = 0;
    }

    // A grid, or the list of a subreport. Its columns begin after everything that is to its left in any row.
    struct BlockPlace {
        LONG left = 0;
        std::int64_t start = 0;  // the text column in which it begins
    };
    // Returns the grid or list that contains the item; none if it is directly in the main report.
    BlockPlace* placeOf(const PageItem& item) {
        if (item.grid) return &grids_[item.grid];
        const auto list = lists_.find(item.subreport);
        return list == lists_.end() ? nullptr : &list->second;
    }
    // Returns the column of the next item. A grid has all its columns in each row, even if a cell has no
    // value.
    std::int64_t columnBehind(const PageItem* before, std::int64_t column, const Fragment& next,
                              const BlockPlace*& last) {
        const PageItem& item = *next.item;
        if (before && item.grid && before->grid == item.grid)
            return column + std::max<std::int64_t>(item.gridColumn - before->gridColumn, 1);
        if (before) column += before->grid ? before->grid->columnCount - before->gridColumn : 1;
        BlockPlace* const place = placeOf(item);
        if (!place) return std::max(column, next.column);
        // Moves a block only behind blocks that begin further left, because overlapping blocks would
        // otherwise push each other on forever.
        if (column > place->start && last != place && (!last || last->left < place->left)) {
            place->start = column;
            movesBlocks_ = true;
        }
        last = place;
        return std::max(column, place->start + (item.grid ? item.gridColumn : next.column));
    }

    void joinByTabs(std::span<Fragment> row) {
        // Sorts the cells of overlapping blocks, so that one block comes after the other.
        sortFragments(row, [this](const Fragment& fragment) {
            const BlockPlace* const block = placeOf(*fragment.item);
            const PageItem* const cell = fragment.item->grid ? fragment.item : nullptr;
            return std::tuple(block ? block->left : fragment.left, fragment.item->subreport, cell,
                              cell ? 0 : fragment.left);
        });
        // Uses the columns of the design only if the row belongs to a single report and no grid. Otherwise,
        // its items follow one another.
        const auto isOfSameList = [&](const Fragment& fragment) {
            return !fragment.item->grid && fragment.item->subreport == row.front().item->subreport;
        };
        const bool isOfOneList = std::ranges::all_of(row, isOfSameList);
        if (isOfOneList) sortFragments(row, &Fragment::column);
        line_.clear();
        const PageItem* before = nullptr;
        std::int64_t column = 0;
        std::int64_t last = 0;  // the last column, including items hidden at this record
        const BlockPlace* const list = isOfOneList ? placeOf(*row.front().item) : nullptr;
        const std::int64_t start = list ? list->start : 0;
        const BlockPlace* block = nullptr;
        for (const Fragment& fragment : row) {
            const PageItem& item = *fragment.item;
            if (isOfOneList) last = std::max(last, start + fragment.column);
            if (item.isHidden) continue;
            const std::int64_t next = isOfOneList ? std::max(start + fragment.column, before ? column + 1 : 0)
                                                  : columnBehind(before, column, fragment, block);
            line_.append(static_cast<std::size_t>(next - column), u'\t').append(fragment.text);
            before = &item;
            column = next;
        }
        if (last > column) line_.append(static_cast<std::size_t>(last - column), u'\t');
    }

    // Finds the columns of a report's objects. `name` is the name of the subreport's object, and empty for
    // the main report.
    void findColumns(const ExportReportRecord& report, TextView name, std::int64_t start) {
        TableDesign design(report, TableDesign::Details::haveLines);
        design.placeCells();
        auto& columns = columns_[std::u16string(name)];
        for (const TableDesign::Section& section : design.sections()) {
            for (const auto& [objects, places] : section.rows) {
                for (std::size_t i = 0; i < objects.size(); ++i)
                    columns.try_emplace(objects[i]->name, places[i]);
            }
            for (const ExportObjectRecord* block : section.blocks) {
                if (block->kind != exportSubreportObject) continue;
                const auto* inner = static_cast<const ExportSubreportRecord*>(block->kindRecord)->report;
                if (!inner) continue;
                const BlockPlace place{std::numeric_limits<LONG>::max(),
                                       start + static_cast<std::int64_t>(section.firstColumnOf(*block))};
                lists_.emplace(block->name, place);
                findColumns(*inner, block->name, place.start);
            }
        }
    }
    std::int64_t columnOf(const PageItem& item) const {
        const auto ofReport = columns_.find(item.subreport);
        if (ofReport == columns_.end()) return 0;
        const auto column = ofReport->second.find(item.name);
        return column == ofReport->second.end() ? 0 : column->second;
    }

    void placeInCells(std::span<Fragment> row) {
        sortFragments(row, &Fragment::left);
        line_.clear();
        std::int64_t used = 0;
        for (const Fragment& fragment : row) {
            if (fragment.text.empty()) continue;
            const auto length = static_cast<std::int64_t>(countTextCells(fragment.text));
            std::int64_t column = (fragment.anchor * charactersPerInch_ + twipsPerInch / 2) / twipsPerInch;
            column -= fragment.alignment == PageAlignment::right    ? length
                      : fragment.alignment == PageAlignment::centre ? length / 2
                                                                    : 0;
            column = std::max(column, used == 0 ? 0 : used + 1);
            line_.append(static_cast<std::size_t>(column - used), u' ').append(fragment.text);
            used = column + length;
        }
    }

    void writeLine(TextView line) {
        if (linesPerPage_ > 0 && lineCount_ > 0 && lineCount_ % linesPerPage_ == 0) thread_.bytes() << "\f";
        thread_.bytes() << line << "\r\n";
        ++lineCount_;
    }

    const std::uint32_t index_;
    std::int64_t charactersPerInch_;
    std::uint64_t linesPerPage_;   // 0 for no limit
    std::uint64_t lineCount_ = 0;  // of the page
    std::u16string line_;
    std::map<const PageGrid*, BlockPlace> grids_;  // of the page
    // The lists of subreports, by the names of the subreports' objects.
    std::map<std::u16string, BlockPlace, std::less<>> lists_;
    // The columns of objects, by the name of their subreport's object (empty for the main report) and their
    // own name.
    std::map<std::u16string, std::map<std::u16string, std::int64_t, std::less<>>, std::less<>> columns_;
    bool movesBlocks_ = false;
    // Declared last, because it uses the members above and must end before them.
    PageThread thread_{
        [this](const ExportedPage& page, const PageContent& content) { writePage(content, page.isLast); },
        index_ == withTabs};
};

constexpr ExportFormat cells = formatEntry(u"Text", inCells, exportKindPagesInBlocks);
constexpr ExportFormat tabs = formatEntry(u"Tab-separated text", withTabs, exportKindPagesInBlocks);
constexpr ExportFormat pages = formatEntry(u"Paginated text", paginated, exportKindPagesInBlocks);
constexpr const ExportFormat* formats[] = {&cells, &tabs, &pages};

}  // namespace

const FormatModule formatModule{0x0806, formats,
                                [](const ExportReportRecord& report, std::uint32_t index,
                                   const void* options) -> std::unique_ptr<FormatJob> {
                                    return std::make_unique<TextJob>(report, index, options);
                                }};

}  // namespace varnock::kit
