// The only reader of page data (docs/page-data.md).
#include "kit/page_content.h"

#include <algorithm>
#include <limits>
#include <map>
#include <ranges>

#include "kit/page_tags.h"
#include "kit/page_texts.h"

namespace varnock::kit {

namespace {

// The only line of a hidden object without text. It has a usual height, so that the object is found in the
// same row as its neighbours.
constexpr PageTextLine::Piece emptyPiece;
constexpr PageTextLine emptyLine{.height = 240, .pieces = {&emptyPiece, 1}};

// The memory that the items of a page point into.
struct PageMemory {
    explicit PageMemory(std::span<const BYTE> data) : bytes(data.size()) {
        std::copy_n(data.data(), data.size(), bytes.data());
    }

    KeptBytes bytes;
    PageTexts texts;
    std::deque<std::vector<LONG>> groupPaths;
    std::deque<PageGrid> grids;
};

class PageReader {
public:
    PageReader(std::span<const BYTE> data, bool withEmptyCells)
        : memory_(std::make_shared<PageMemory>(data)), withEmptyCells_(withEmptyCells) {
        page_.memory = memory_;
    }

    PageContent read() {
        KeptVector<DataRecord> records = splitIntoRecords(memory_->bytes);
        for (DataRecord& record : records) record.tag = defaultTagOf(record.tag);
        texts_.reserveFor(records, memory_->bytes.size());
        for (DataRecord& record : records) {
            if (!texts_.read(record) && !readTable(record) && !readStructure(record)) readObject(record);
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
        TextView styleName;
    };
    struct GridLineStyle {
        LONG style;
        COLORREF colour;
    };
    struct Description {
        RECT rect;
        RECT insets;
        std::span<const PageTextLine> lines;
        bool isOfField = false;
        TextView name;
    };
    static constexpr LONG hasGeometry = 4;  // in the flags of an object's record
    static constexpr LONG beforeCells = -1, behindCells = std::numeric_limits<LONG>::max();
    struct Object : PageItem {
        std::optional<LONG> image;
        std::optional<LONG> subreportPage;
        // The right edge of its section.
        LONG rightEdge = std::numeric_limits<LONG>::max();
        // The row of a cell. The backgrounds of a grid are sorted before all cells, and its lines after them.
        LONG gridRow = beforeCells;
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
        grid_ = nullptr;
    }
    // Ends the text of the previous object, which may move in memory when an object is added.
    Object& addObject() {
        texts_.endText();
        return content().objects.emplace_back();
    }

    bool readTable(DataRecord& record) {
        if (record.tag == styleNameTag) {
            styleNames_.push_back(texts_.keep(record.utf8()));
        } else if (record.tag == objectFormatTag) {
            ObjectFormat& format = formats_.emplace_back();
            format.isVisible = record.u8() & 1;
            format.alignment = PageAlignment{record.p15()};
            format.rotation = record.p15();
            if (const LONG name = record.i16(); name != -1) format.styleName = entryAt(styleNames_, name);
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
        } else if (isDescription(record.tag)) {
            Description& description = report().descriptions.emplace_back();
            description.rect = record.placeAndSize();
            description.insets = {record.p31(), record.p31(), record.p31(), record.p31()};
            description.isOfField = record.tag == fieldDescriptionTag;
            if (withEmptyCells_) description.name = readName(record);
            texts_.beginText(description.lines);
        } else {
            return false;
        }
        return true;
    }

    // Reads the name in the description of a text, field or subreport, and skips the texts before it. Fields
    // have none in this data, which was requested with `exportPagesWithTextsOnly`.
    TextView readName(DataRecord& record) {
        const bool isText = record.tag == textDescriptionTag || record.tag == fixedTextDescriptionTag;
        if (!isText && record.tag != fieldDescriptionTag && record.tag != subreportDescriptionTag) return {};
        for (int texts = isText ? 1 : record.tag == subreportDescriptionTag ? 2 : 0; texts > 0; --texts)
            record.str();
        return texts_.keep(record.utf8());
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
            case gridTag:
                beginGridPiece(record);
                return true;
            case gridEndTag:
                endGridPiece();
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
        width_ = size.x;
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
        gridDescription_ = -1;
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
            // Draws a line as one side of a box without an inside.
            const LONG style = *std::max_element(styles, styles + 4);
            std::fill_n(styles, 4, 0);
            styles[drawing.rect.width() >= drawing.rect.height() ? 2 : 0] = style;
            drawing.border.background.reset();
            drawing.border.isInside = true;
        }
        (record.tag == boxTag ? content().boxes : content().rules).push_back(std::move(drawing));
    }

    // Begins a piece of a grid. If the previous piece in the section has the same description, both belong to
    // one grid, because a section shows each object of its design only once.
    void beginGridPiece(DataRecord& record) {
        const LONG flags = record.u8();
        record.p15();
        Object frame;
        frame.border = entryAt(borders_, record.p15());
        const LONG description = record.p15();
        if (flags & hasGeometry) record.placeAndSize();
        record.utf8();
        record.utf8();
        frame.rect = movedBy(record.placeAndSize(), sectionCorner_);
        addObject() = frame;
        if (std::exchange(gridDescription_, description) != description) memory_->grids.emplace_back();
        grid_ = &memory_->grids.back();
        gridStart_ = content().objects.size();
    }

    // Makes the column numbers continue from piece to piece of a wide grid, because the data numbers them
    // afresh in each piece. Sorts headings and cells by row and column, because the data has all headings
    // first.
    void endGridPiece() {
        if (!grid_) throwDamagedData();
        texts_.endText();
        const std::span objects = std::span(content().objects).subspan(gridStart_);
        const auto isCell = [](const Object& object) { return object.grid != nullptr; };
        std::int64_t first = behindCells, last = -1;
        for (const Object& cell : objects | std::views::filter(isCell)) {
            first = std::min(first, cell.gridColumn);
            last = std::max(last, cell.gridColumn);
        }
        for (Object& cell : objects | std::views::filter(isCell))
            cell.gridColumn += grid_->columnCount - first;
        if (last >= 0) grid_->columnCount += last - first + 1;
        std::ranges::stable_sort(
            objects, {}, [](const Object& object) { return std::pair(object.gridRow, object.gridColumn); });
        grid_ = nullptr;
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
        line.gridRow = behindCells;
    }

    void readObject(DataRecord& record) {
        if (record.tag == captionTag) {
            unplacedLines_ = {};
            texts_.beginText(unplacedLines_);
            return;
        }
        if (!isObject(record.tag)) return;
        constexpr LONG isVisible = 8;
        const LONG flags = record.u8();
        const ObjectFormat& format = entryAt(formats_, record.p15());
        const bool takesPlace = flags & isVisible || withEmptyCells_;
        std::optional<Object> hidden;
        Object& object = takesPlace ? addObject() : hidden.emplace();
        object.border = entryAt(borders_, record.p15());
        const Description& description = entryAt(report().descriptions, record.p15());
        object.rect = movedBy(flags & hasGeometry ? record.placeAndSize() : description.rect, sectionCorner_);
        object.insets = description.insets;
        object.isField = description.isOfField;
        object.name = description.name;
        object.isHidden = !(flags & isVisible) && !(object.isField && format.isVisible);
        object.rotation = format.rotation;
        object.styleName = format.styleName;
        object.groupPath = sectionGroup_;
        object.rightEdge = sectionRight_;
        readOwnFields(record, object, format, description);
        object.toolTip = texts_.keep(record.utf8());
        object.link = texts_.keep(record.utf8());
        unplacedLines_ = {};
        texts_.beginText(takesPlace ? object.lines : unplacedLines_);
        if (!(flags & isVisible) && object.lines.empty()) object.lines = {&emptyLine, 1};
    }

    // Reads the fields of the record that only some kinds of objects have.
    void readOwnFields(DataRecord& record, Object& object, const ObjectFormat& format,
                       const Description& description) {
        const WORD tag = record.tag;
        if (tag == fieldTag || tag == gridFieldTag) {
            object.excess = texts_.readValue(record, format.alignment, object.lines)
                                ? PageItem::Excess::marked
                                : PageItem::Excess::cut;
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
            const LONG row = record.p15();
            const LONG column = record.p15();
            // Ignores the row and column of an OLAP grid's labels, because these are outside the grid.
            if (!grid_) return;
            object.grid = grid_;
            object.gridRow = row;
            object.gridColumn = column;
        }
    }

    // Returns the box outside which the object is cut off. In the main report, only objects that are too wide
    // have one, because the borders of others may extend into the margin.
    std::optional<RECT> clipOf(const Object& object, POINT corner, const std::optional<RECT>& frame) const {
        RECT clip = frame.value_or(RECT{0, 0, corner.x + width_, page_.paper.cy});
        clip.right = corner.x + std::min(clip.right - corner.x, object.rightEdge);
        return frame || object.rect.right > clip.right ? std::optional(clip) : std::nullopt;
    }

    // Adds the items of a report to the page. For a subreport, `frame` is the inside of its object, and
    // `name` the object's name. Subreports contain no further subreports.
    void place(Report& owner, Content& shown, POINT corner, const std::optional<RECT>& frame = {},
               TextView name = {}) {
        for (KeptVector<Object>* layer : {&shown.backgrounds, &shown.boxes, &shown.rules, &shown.objects}) {
            for (Object& object : std::exchange(*layer, {})) {
                object.rect = movedBy(object.rect, corner);
                object.clip = clipOf(object, corner, frame);
                object.subreport = name;
                if (object.image) object.packedBitmap = owner.bitmaps[*object.image];
                RECT inside = object.inside();
                if (object.clip) inside.right = std::min(inside.right, object.clip->right);
                const auto subreport = object.subreportPage && !frame
                                           ? reportOfSubreportPage_.find(*object.subreportPage)
                                           : reportOfSubreportPage_.end();
                page_.items.push_back(object);
                if (subreport == reportOfSubreportPage_.end()) continue;
                Report& inner = reports_[subreport->second];
                place(inner, inner.contents[subreport->first], {inside.left, inside.top}, inside,
                      object.name);
            }
        }
    }

    std::shared_ptr<PageMemory> memory_;
    const bool withEmptyCells_;
    PageTexts& texts_ = memory_->texts;
    PageContent page_;
    LONG width_ = 0;  // inside the margins
    std::vector<TextView> styleNames_;
    std::vector<ObjectFormat> formats_;
    std::vector<PageBorder> borders_;
    std::vector<GridLineStyle> gridLineStyles_;
    std::map<LONG, Report> reports_;
    std::map<LONG, LONG> reportOfSubreportPage_;

    // The current position in the data.
    LONG reportNumber_ = 0;
    LONG contentNumber_ = 0;
    Report* report_ = nullptr;  // null until it is needed
    Content* content_ = nullptr;
    POINT sectionCorner_;
    LONG sectionRight_ = 0;
    std::span<const LONG> sectionGroup_;
    LONG gridDescription_ = -1;
    PageGrid* grid_ = nullptr;   // null outside the pieces of grids
    std::size_t gridStart_ = 0;  // the index of the piece's first object
    std::span<const PageTextLine> unplacedLines_;
};

}  // namespace

PageContent readPageData(std::span<const BYTE> data, bool withEmptyCells) {
    return PageReader(data, withEmptyCells).read();
}

}  // namespace varnock::kit
