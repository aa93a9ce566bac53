// The one reader of page data; docs/page-data.md has its records.
#include "kit/page_content.h"

#include <deque>
#include <limits>
#include <map>

#include "kit/data_records.h"

namespace varnock::kit {

namespace {

enum PageTag : WORD {
    mainReportTag = 3,
    subreportTag = 5,
    pageTag = 9,
    subreportPageTag = 11,
    fontTag = 13,
    objectFormatTag = 14,
    borderTag = 15,
    fieldDescriptionTag = 26,
    textDescriptionTag = 27,
    fixedTextDescriptionTag = 28,
    paragraphTag = 30,
    lineTag = 32,
    runTag = 35,
    firstOtherDescriptionTag = 38,
    lastOtherDescriptionTag = 45,
    sectionTag = 46,
    fieldTag = 48,
    wrappedTag = 49,
    fixedTextTag = 51,
    gridFieldTag = 58,
    gridWrappedTag = 59,
    gridFixedTextTag = 61,
    frameTag = 62,
    chartTag = 63,
    blobTag = 64,
    subreportObjectTag = 66,
    ruleTag = 67,
    boxTag = 68,
    pictureTag = 69,
    imagesTag = 70,
    bitmapTag = 72,
    groupTag = 76,
    mapDescriptionTag = 78,
    mapTag = 79,
    gridRowTag = 54,
    gridColumnTag = 55,
    gridHeadingTag = 56,
    captionEndTag = 80,
    gridLabelsDescriptionTag = 84,
    gridLineStyleTag = 87,
    gridLineTag = 88,
    pieceTag = 95,
    captionTag = 96,
};

// Captions of subreports have tags of their own for the same records.
WORD usualTagOf(WORD tag) {
    switch (tag) {
        case 97:
            return paragraphTag;
        case 99:
            return lineTag;
        case 101:
            return pieceTag;
        case 103:
            return runTag;
        default:
            return tag;
    }
}

constexpr bool isObject(WORD tag) {
    switch (tag) {
        case fieldTag:
        case gridFieldTag:
        case wrappedTag:
        case gridWrappedTag:
        case fixedTextTag:
        case gridFixedTextTag:
        case frameTag:
        case blobTag:
        case pictureTag:
        case chartTag:
        case mapTag:
        case subreportObjectTag:
        case captionEndTag:
            return true;
        default:
            return false;
    }
}

template <class Table>
const auto& entryAt(const Table& table, LONG index) {
    if (index < 0 || index >= std::ssize(table)) throwDamagedData();
    return table[static_cast<std::size_t>(index)];
}

RECT movedBy(const RECT& rect, POINT by) {
    return {rect.left + by.x, rect.top + by.y, rect.right + by.x, rect.bottom + by.y};
}

// Items point into these tables, which therefore never move what they hold.
struct PageMemory {
    explicit PageMemory(std::span<const BYTE> data) : bytes(data.size()) {
        std::copy_n(data.data(), data.size(), bytes.data());
        // No byte makes more than one character.
        characters.reserve(bytes.size());
    }

    void reserveFor(std::span<const DataRecord> records) {
        std::size_t lineCount = 0, pieceCount = 0, runCount = 0;
        for (const DataRecord& record : records) {
            const bool isValue = record.tag == fieldTag || record.tag == gridFieldTag;
            // Each value takes three entries below: empty records would take far more memory than the data.
            if (isValue && record.rest().size() < 8) throwDamagedData();
            lineCount += isValue || record.tag == lineTag;
            pieceCount += isValue || record.tag == pieceTag;
            runCount += isValue || record.tag == runTag;
        }
        lines.reserve(lineCount);
        pieces.reserve(pieceCount);
        runs.reserve(runCount);
    }

    KeptVector<BYTE> bytes;
    KeptVector<char16_t> characters;
    KeptVector<PageTextLine::Run> runs;
    KeptVector<PageTextLine::Piece> pieces;
    KeptVector<PageTextLine> lines;
    std::deque<PageFont> fonts;
    std::deque<std::vector<std::size_t>> letterStarts;
    std::deque<std::vector<LONG>> groupPaths;
};

// Adds an entry to the table and to `part`, the stretch at its end.
template <class Entry>
Entry& addTo(std::span<const Entry>& part, KeptVector<Entry>& table) {
    Entry& added = table.emplace_back();
    if (!part.empty() && part.data() + part.size() != &added) throwDamagedData();
    part = {part.empty() ? &added : part.data(), part.size() + 1};
    return added;
}

class PageReader {
public:
    explicit PageReader(std::span<const BYTE> data) : memory_(std::make_shared<PageMemory>(data)) {
        page_.memory = memory_;
    }

    PageContent read() {
        KeptVector<DataRecord> records = splitIntoRecords(memory_->bytes);
        for (DataRecord& record : records) record.tag = usualTagOf(record.tag);
        memory_->reserveFor(records);
        for (DataRecord& record : records) {
            if (!readTable(record) && !readLine(record) && !readStructure(record)) readObject(record);
        }
        if (reports_.contains(0)) {
            Content& shown = reports_[0].contents[0];
            page_.items.reserve(shown.backgrounds.size() + shown.boxes.size() + shown.rules.size() +
                                shown.objects.size());
            place(reports_[0], shown, page_.margins);
        }
        return std::move(page_);
    }

private:
    struct ObjectFormat {
        bool isVisible;
        PageAlignment alignment;
        LONG rotation;
    };
    struct GridLineStyle {
        LONG style;
        COLORREF colour;
    };
    struct Description {
        WORD tag;
        RECT rect;
        RECT insets;
        std::span<const PageTextLine> lines;
    };
    struct Object : PageItem {
        std::optional<LONG> image;
        std::optional<LONG> subreportPage;
        // Where its section ends.
        LONG rightEdge = std::numeric_limits<LONG>::max();
    };
    struct Content {
        KeptVector<Object> backgrounds, boxes, rules, objects;
    };
    struct Report {
        std::vector<Description> descriptions;
        std::vector<std::span<const LONG>> groups;
        std::map<LONG, Content> contents;
        std::map<LONG, std::span<const BYTE>> bitmaps;
    };

    Report& report() { return report_ ? *report_ : *(report_ = &reports_[reportNumber_]); }
    Content& content() { return content_ ? *content_ : *(content_ = &report().contents[contentNumber_]); }
    void goTo(LONG report, LONG content) {
        reportNumber_ = report;
        contentNumber_ = content;
        report_ = nullptr;
        content_ = nullptr;
    }
    // Ends the lines of the object before, which may move now.
    Object& addObject() {
        lines_ = nullptr;
        return content().objects.emplace_back();
    }

    // Appends the text to the page's characters, and answers it there.
    TextView keep(std::string_view text) {
        if (text.empty()) return {};
        KeptVector<char16_t>& characters = memory_->characters;
        const std::size_t start = characters.size();
        characters.resize(start + text.size());
        char16_t* next = characters.data() + start;
        for (const char byte : text) {
            if (static_cast<BYTE>(byte) >= 0x80) {
                const CString wide = fromUtf8(text);
                characters.resize(start);
                characters.insert(characters.end(), wide.begin(), wide.end());
                break;
            }
            *next++ = static_cast<char16_t>(byte);
        }
        return textFrom(start);
    }
    TextView textFrom(std::size_t start) const {
        return TextView(memory_->characters.data(), memory_->characters.size()).substr(start);
    }

    bool readTable(DataRecord& record) {
        if (record.tag == objectFormatTag) {
            formats_.push_back({(record.u8() & 1) != 0, PageAlignment{record.p15()}, record.p15()});
        } else if (record.tag == fontTag) {
            readFont(record);
        } else if (record.tag == borderTag) {
            readBorder(record);
        } else if (record.tag == gridLineStyleTag) {
            gridLineStyles_.push_back({record.p15(), static_cast<COLORREF>(record.i32())});
        } else if (record.tag == groupTag) {
            std::vector<LONG>& path = memory_->groupPaths.emplace_back();
            for (LONG left = record.p15(); left > 0; --left) path.push_back(record.i32());
            report().groups.push_back(path);
        } else if (record.tag == bitmapTag) {
            const LONG image = record.p15();
            report().bitmaps[image] = record.rest();
        } else if ((record.tag >= fieldDescriptionTag && record.tag <= fixedTextDescriptionTag) ||
                   (record.tag >= firstOtherDescriptionTag && record.tag <= lastOtherDescriptionTag) ||
                   record.tag == mapDescriptionTag || record.tag == gridLabelsDescriptionTag) {
            report().descriptions.push_back({record.tag,
                                             record.placeAndSize(),
                                             {record.p31(), record.p31(), record.p31(), record.p31()},
                                             {}});
            lines_ = &report().descriptions.back().lines;
        } else {
            return false;
        }
        return true;
    }

    void readFont(DataRecord& record) {
        PageFont& font = memory_->fonts.emplace_back();
        record.i32();
        font.face = record.str();
        record.str();
        record.u8();
        font.pitchAndFamily = static_cast<BYTE>(record.u8());
        record.i32();
        font.size = record.p31();
        font.lineHeight = record.p31();
        const LONG effects = record.i32();
        font.italic = effects & 2;
        font.underline = effects & 4;
        font.strikeOut = effects & 8;
        font.weight = record.i32();
        font.colour = static_cast<COLORREF>(record.i32());
    }

    static std::optional<COLORREF> readBackground(DataRecord& record) {
        const LONG colour = record.i32();
        return colour == -1 ? std::nullopt : std::optional(static_cast<COLORREF>(colour));
    }

    void readBorder(DataRecord& record) {
        PageBorder& border = borders_.emplace_back();
        for (LONG& style : border.styles) style = record.p15();
        border.hasShadow = record.u8() & 4;
        border.colour = static_cast<COLORREF>(record.i32());
        border.background = readBackground(record);
        border.width = record.p31();
        if (record.p15() == 0) border.background.reset();
        border.isInside = record.p15() == 1;
        for (int derivedWidths = 5; derivedWidths > 0; --derivedWidths) record.p31();
        border.corner = {record.p31(), record.p31()};
    }

    // Into the object or description that came last.
    bool readLine(DataRecord& record) {
        if (record.tag == paragraphTag) {
            paragraph_ = {};
            paragraphHasLine_ = false;
            paragraph_.alignment = PageAlignment{record.p15()};
            record.p31();
            paragraph_.leftIndent = record.p31();
            paragraph_.rightIndent = record.p31();
            record.p15();
            record.i32();
            firstLineIndent_ = std::clamp(record.i32(), -(1 << 24), 1 << 24);
            paragraph_.rightToLeft = record.u8();
            return true;
        }
        if (record.tag != lineTag && record.tag != pieceTag && record.tag != runTag) return false;
        if (!lines_ || (record.tag != lineTag && lines_->empty())) throwDamagedData();
        if (record.tag == lineTag) {
            if (std::exchange(paragraphHasLine_, true) && !lines_->empty())
                memory_->lines.back().endsParagraph = false;
            PageTextLine& line = addTo(*lines_, memory_->lines) = paragraph_;
            const LONG baseline = record.p31();
            const LONG ascent = record.p31();
            line.top = baseline - ascent;
            line.height = ascent + record.p31();
            (line.rightToLeft ? line.rightIndent : line.leftIndent) += std::exchange(firstLineIndent_, 0);
            return true;
        }
        std::span<const PageTextLine::Piece>& pieces = memory_->lines.back().pieces;
        if (record.tag == pieceTag) {
            const PageAlignment alignment{record.p15()};
            const bool isFirst = pieces.empty();
            PageTextLine::Piece& piece = addTo(pieces, memory_->pieces);
            if (!isFirst) piece = {record.p31(), alignment, {}};
        } else if (!pieces.empty()) {
            readRun(record, addTo(memory_->pieces.back().runs, memory_->runs));
        }
        return true;
    }

    void readRun(DataRecord& record, PageTextLine::Run& run) {
        run.font = &entryAt(memory_->fonts, record.p15());
        run.text = keep(record.utf8());
        run.spacing = record.p31();
        if (run.spacing == 0) return;
        run.rightToLeft = record.u8();
        const auto length = static_cast<std::size_t>(record.p15());
        const std::span<const BYTE> starts = record.take((length + 7) / 8);
        std::vector<std::size_t>& letterStarts = memory_->letterStarts.emplace_back();
        for (std::size_t unit = 0; unit < std::min(length, run.text.size()); ++unit) {
            if (unit == 0 || starts[unit / 8] >> unit % 8 & 1) letterStarts.push_back(unit);
        }
        run.letterStarts = letterStarts;
    }

    bool readStructure(DataRecord& record) {
        switch (record.tag) {
            case mainReportTag:
            case subreportTag:
            case imagesTag:
                goTo(record.p15(), contentNumber_);
                return true;
            case subreportPageTag:
                goTo(reportNumber_, record.p15());
                reportOfSubreportPage_[contentNumber_] = reportNumber_;
                return true;
            case pageTag:
                readPage(record);
                return true;
            case sectionTag:
                readSection(record);
                return true;
            case ruleTag:
            case boxTag:
                readDrawing(record);
                return true;
            case gridRowTag:
            case gridColumnTag:
            case gridHeadingTag:
                readGridBackground(record);
                return true;
            case gridLineTag:
                readGridLine(record);
                return true;
            default:
                return false;
        }
    }

    void readPage(DataRecord& record) {
        const POINT size = record.point();
        page_.margins = record.point();
        const POINT after = record.point();
        page_.paper = {page_.margins.x + size.x + after.x, page_.margins.y + size.y + after.y};
        page_.number = record.p31();
        const LONG reached = record.p31();
        const LONG flags = record.u8();
        page_.isLast = flags & 1;
        if (flags & 2) page_.count = reached;
        goTo(reportNumber_, 0);
    }

    void readSection(DataRecord& record) {
        constexpr LONG groupHeader = 1, groupFooter = 2;
        Object background;
        background.rect = record.placeAndSize();
        background.border.background = readBackground(record);
        sectionCorner_ = {background.rect.left, background.rect.top};
        sectionRight_ = background.rect.right;
        const LONG kind = record.u8() & 0x7F;
        const LONG group = kind == groupHeader || kind == groupFooter ? record.p15() : -1;
        sectionGroup_ = group >= 0 && group < std::ssize(report().groups) ? entryAt(report().groups, group)
                                                                          : std::span<const LONG>();
        if (background.border.background) content().backgrounds.push_back(std::move(background));
    }

    void readDrawing(DataRecord& record) {
        Object drawing;
        drawing.rect = {record.p31(), record.p31(), record.p31(), record.p31()};
        record.p15();
        if (!entryAt(formats_, record.p15()).isVisible) return;
        drawing.border = entryAt(borders_, record.p15());
        LONG* styles = drawing.border.styles;
        if (record.tag == boxTag) {
            const LONG edges = record.u8();
            if (!(edges & 1)) styles[2] = 0;
            if (!(edges & 2)) styles[3] = 0;
        } else {
            // A line is one side of a box without an inside.
            const LONG style = *std::max_element(styles, styles + 4);
            std::fill_n(styles, 4, 0);
            styles[drawing.rect.width() >= drawing.rect.height() ? 2 : 0] = style;
            drawing.border.background.reset();
            drawing.border.isInside = true;
        }
        (record.tag == boxTag ? content().boxes : content().rules).push_back(std::move(drawing));
    }

    void readGridBackground(DataRecord& record) {
        const RECT rect = movedBy(record.placeAndSize(), sectionCorner_);
        const std::optional<COLORREF> colour = readBackground(record);
        if (!colour) return;
        Object& background = addObject();
        background.rect = rect;
        background.border.background = colour;
    }

    void readGridLine(DataRecord& record) {
        Object& line = addObject();
        const POINT from = record.point();
        const POINT to = record.point();
        line.rect = movedBy({from.x, from.y, to.x, to.y}, sectionCorner_);
        const GridLineStyle& style = entryAt(gridLineStyles_, record.p15());
        line.border.styles[line.rect.width() >= line.rect.height() ? 2 : 0] = style.style;
        line.border.width = std::min(line.rect.width(), line.rect.height());
        line.border.colour = style.colour;
        line.border.isInside = true;
    }

    void readObject(DataRecord& record) {
        if (record.tag == captionTag) {
            unplacedLines_ = {};
            lines_ = &unplacedLines_;
            return;
        }
        if (!isObject(record.tag)) return;
        constexpr LONG hasGeometry = 4, isVisible = 8;
        const LONG flags = record.u8();
        const ObjectFormat& format = entryAt(formats_, record.p15());
        std::optional<Object> hidden;
        Object& object = flags & isVisible ? addObject() : hidden.emplace();
        object.border = entryAt(borders_, record.p15());
        const Description& description = entryAt(report().descriptions, record.p15());
        object.rect = movedBy(flags & hasGeometry ? record.placeAndSize() : description.rect, sectionCorner_);
        object.insets = description.insets;
        object.rotation = format.rotation;
        object.groupPath = sectionGroup_;
        object.rightEdge = sectionRight_;
        readOwnFields(record, object, format, description);
        object.toolTip = keep(record.utf8());
        object.link = keep(record.utf8());
        unplacedLines_ = {};
        lines_ = flags & isVisible ? &object.lines : &unplacedLines_;
    }

    // What stands between the fields of all objects and the tool tip.
    void readOwnFields(DataRecord& record, Object& object, const ObjectFormat& format,
                       const Description& description) {
        const WORD tag = record.tag;
        if (tag == fieldTag || tag == gridFieldTag) {
            readValue(record, format, object);
        } else if (tag == blobTag || tag == pictureTag || tag == chartTag || tag == mapTag) {
            object.image = record.p15();
        } else if (tag == subreportObjectTag) {
            record.p15();
            object.subreportPage = record.p15();
        } else if (tag == captionEndTag) {
            record.p15();
            record.str();
            record.str();
            object.lines = unplacedLines_;
            object.opensSubreport = true;
        } else if (tag != frameTag) {
            const LONG first = std::max(record.p15(), 1);
            const LONG last = std::min<LONG>(record.p15(), std::ssize(description.lines));
            if ((tag == fixedTextTag || tag == gridFixedTextTag) && first <= last)
                object.lines = description.lines.subspan(first - 1, last - first + 1);
        }
        if (tag == gridFieldTag || tag == gridWrappedTag || tag == gridFixedTextTag) {
            record.p15();
            record.p15();
        }
    }

    void readValue(DataRecord& record, const ObjectFormat& format, Object& object) {
        constexpr LONG isNumeric = 4, staysWhole = 0x10;
        record.p15();
        const PageFont& font = entryAt(memory_->fonts, record.p15());
        const bool isVisible = record.i16();
        const LONG flags = record.u8();
        // Before and behind the number: the fixed ones, then the floating ones; the last is always empty.
        std::string_view symbols[5];
        for (std::string_view& symbol : std::span(symbols, flags & isNumeric ? 5 : 0)) {
            record.utf8();
            symbol = record.utf8();
        }
        object.mayBeClipped = !(flags & staysWhole);
        PageTextLine& line = addTo(object.lines, memory_->lines);
        line.height = font.lineHeight;
        line.alignment =
            format.alignment != PageAlignment::usual && format.alignment != PageAlignment::justified
                ? format.alignment
            : flags & isNumeric ? PageAlignment::right
                                : PageAlignment::left;
        if (!isVisible) return;
        PageTextLine::Run& run = addTo(addTo(line.pieces, memory_->pieces).runs, memory_->runs);
        run.font = &font;
        const std::string_view text = record.utf8();
        const std::size_t start = memory_->characters.size();
        const std::size_t symbolLength = keep(symbols[0]).size();
        if (line.alignment == PageAlignment::right) line.symbolLength = symbolLength;
        for (const std::string_view part : {symbols[2], text, symbols[3], symbols[1]}) keep(part);
        run.text = textFrom(start);
    }

    // Subreports hold no subreports. `frame` is the inside of the one that is placed.
    void place(Report& owner, Content& shown, POINT corner, const std::optional<RECT>& frame = {}) {
        for (KeptVector<Object>* layer : {&shown.backgrounds, &shown.boxes, &shown.rules, &shown.objects}) {
            for (Object& object : std::exchange(*layer, {})) {
                object.rect = movedBy(object.rect, corner);
                object.clip = frame;
                if (frame && object.rightEdge < frame->right - corner.x)
                    object.clip->right = corner.x + object.rightEdge;
                if (object.image) object.packedBitmap = owner.bitmaps[*object.image];
                const RECT inside{object.rect.left + object.insets.left, object.rect.top + object.insets.top,
                                  object.rect.right - object.insets.right,
                                  object.rect.bottom - object.insets.bottom};
                const auto subreport = object.subreportPage && !frame
                                           ? reportOfSubreportPage_.find(*object.subreportPage)
                                           : reportOfSubreportPage_.end();
                page_.items.push_back(object);
                if (subreport == reportOfSubreportPage_.end()) continue;
                Report& inner = reports_[subreport->second];
                place(inner, inner.contents[subreport->first], {inside.left, inside.top}, inside);
            }
        }
    }

    std::shared_ptr<PageMemory> memory_;
    PageContent page_;
    std::vector<ObjectFormat> formats_;
    std::vector<PageBorder> borders_;
    std::vector<GridLineStyle> gridLineStyles_;
    std::map<LONG, Report> reports_;
    std::map<LONG, LONG> reportOfSubreportPage_;

    // Where the reading stands.
    LONG reportNumber_ = 0;
    LONG contentNumber_ = 0;
    Report* report_ = nullptr;  // none until it is asked for
    Content* content_ = nullptr;
    POINT sectionCorner_;
    LONG sectionRight_ = 0;
    std::span<const LONG> sectionGroup_;
    std::span<const PageTextLine>* lines_ = nullptr;
    std::span<const PageTextLine> unplacedLines_;
    PageTextLine paragraph_;
    bool paragraphHasLine_ = false;
    LONG firstLineIndent_ = 0;
};

}  // namespace

PageContent readPageData(std::span<const BYTE> data) {
    return PageReader(data).read();
}

}  // namespace varnock::kit
