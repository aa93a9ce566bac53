#include "platform/markup/html_document.h"

#include <tidy/tidy.h>
#include <tidy/tidybuffio.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <new>
#include <string>

#include "platform/text/code_page.h"

namespace varnock {

namespace {

// The parser takes one call a level, and opens text styles that were never closed again in each paragraph.
// Before it runs, this estimates both, rather too high than too low. On its way, it changes what the parser
// would tear apart.
class ParserInput {
public:
    explicit ParserInput(std::string_view text) : text_(text) {}

    // For the parser, once the text is known to be sound. It moves rows outside tables behind what follows
    // and loses texts outside their cells, so such rows get both; and it takes the blank before a style sheet
    // away, so there are none.
    std::string takeText() {
        replace(text_.size(), text_.size(), {});
        return std::move(changed_);
    }

    bool isSound() {
        while (next()) {
            if (blocks_.size() + styles_.size() > deepestNesting || reopened_ > mostReopened) return false;
        }
        return true;
    }

private:
    static constexpr std::size_t deepestNesting = 200;
    static constexpr std::size_t mostReopened = 50'000;
    static constexpr std::string_view commentEnd = "-->";
    // Among the open blocks: the table of a row that had none.
    static constexpr std::string_view ownTable = "<table>";

    static bool isOneOf(std::string_view name, std::initializer_list<std::string_view> names) {
        return std::ranges::find(names, name) != names.end();
    }
    static bool hasNoContent(std::string_view name) {
        return isOneOf(name,
                       {"br", "hr", "img", "input", "meta", "link", "col", "area", "base", "wbr", "param"});
    }
    // A new element of this name ends the one before.
    static bool endsByItself(std::string_view name) {
        return isOneOf(name, {"p", "li", "dt", "dd", "tr", "td", "th", "thead", "tbody", "tfoot", "option"});
    }
    static bool isStyle(std::string_view name) {
        return isOneOf(name,
                       {"b",      "i",   "u",   "s",    "font", "span", "strike", "big",  "small", "em",
                        "strong", "a",   "tt",  "code", "sub",  "sup",  "abbr",   "cite", "del",   "ins",
                        "q",      "dfn", "kbd", "samp", "var",  "bdo",  "label",  "nobr", "blink"});
    }
    // Between their tags, other tags are plain text.
    static bool hasRawText(std::string_view name) {
        return isOneOf(name, {"script", "style", "textarea", "title", "xmp"});
    }

    void replace(std::size_t start, std::size_t end, std::string_view text) {
        changed_.append(text_, copied_, start - copied_).append(text);
        copied_ = end;
    }

    // False at the end of the text.
    bool next() {
        const std::size_t start = position_;
        position_ = text_.find('<', position_);
        if (position_ == text_.npos) return false;
        const bool isInComment = rawEnd_ == commentEnd;
        if (isInComment && text_.substr(start, position_ - start).find(commentEnd) != text_.npos)
            rawEnd_.clear();
        if (rawEnd_.empty() && text_.substr(position_).starts_with("<!--")) {
            rawEnd_ = commentEnd;
            position_ += 4;
            return true;
        }
        const std::size_t tag = position_++;
        const bool isEnd = position_ < text_.size() && text_[position_] == '/';
        if (isEnd) ++position_;
        const std::string name = readName();
        if (name.empty()) return true;
        const bool isMarkup = rawEnd_.empty();
        const bool endsRow =
            isMarkup && isEnd && name == "tr" && !blocks_.empty() && blocks_.back() == ownTable;
        if (isMarkup && !isEnd && name == "style") styleSheet_ = tag;
        if (!isEnd) {
            open(name);
        } else if (isMarkup) {
            close(endsRow ? std::string(ownTable) : name);
        } else if (rawEnd_ == "</" + name) {
            rawEnd_.clear();
        }
        skipAttributes();
        if (endsRow) replace(position_, position_, "</table>");
        if (!isMarkup && rawEnd_.empty() && name == "style") replace(styleSheet_, position_, {});
        if (isMarkup && !isEnd && name == "tr" && !isInTable()) {
            blocks_.emplace_back(ownTable);
            replace(tag, tag, "<table>");
            if (!isBeforeCell()) replace(position_, position_, "<td>");
        }
        return true;
    }

    bool isInTable() const {
        return std::ranges::any_of(
            blocks_, [](const std::string& name) { return name == "table" || name == ownTable; });
    }
    bool isBeforeCell() const {
        const std::size_t next = std::min(text_.find_first_not_of(" \t\r\n", position_), text_.size());
        return isOneOf(text_.substr(next, 3), {"<td", "<th", "<TD", "<TH"});
    }

    std::string readName() {
        std::string name;
        constexpr std::size_t longest = 16;
        for (; position_ < text_.size(); ++position_) {
            const char c = text_[position_];
            const bool isLetter = (c | 0x20) >= 'a' && (c | 0x20) <= 'z';
            if (!isLetter && !(c >= '0' && c <= '9' && !name.empty())) break;
            if (name.size() < longest) name += static_cast<char>(c | (isLetter ? 0x20 : 0));
        }
        return name;
    }

    void skipAttributes() {
        char quote = 0;
        char before = 0;
        for (; position_ < text_.size(); ++position_) {
            const char c = text_[position_];
            if (quote) {
                if (c == quote) quote = 0;
            } else if (c == '>') {
                ++position_;
                return;
            } else if ((c == '"' || c == '\'') && before == '=') {
                quote = c;
            }
            if (c > ' ') before = c;
        }
    }

    void open(const std::string& name) {
        if (isStyle(name)) return styles_.push_back(name);
        reopened_ += styles_.size();
        if (hasRawText(name) && rawEnd_.empty()) {
            rawEnd_ = "</" + name;
        } else if (!hasNoContent(name) && !endsByItself(name)) {
            blocks_.push_back(name);
        }
    }

    void close(const std::string& name) {
        std::vector<std::string>& elements = isStyle(name) ? styles_ : blocks_;
        if (&elements == &blocks_) reopened_ += styles_.size();
        const auto last = std::ranges::find(elements.rbegin(), elements.rend(), name);
        if (last == elements.rend()) return;
        if (&elements == &styles_) {
            elements.erase(std::next(last).base());
        } else {
            elements.erase(std::next(last).base(), elements.end());
        }
    }

    std::string_view text_;
    std::size_t position_ = 0;
    std::vector<std::string> blocks_;
    std::vector<std::string> styles_;
    std::size_t reopened_ = 0;
    // What ends the comment or the plain text in which `position_` stands; else empty.
    std::string rawEnd_;
    std::size_t styleSheet_ = 0;
    std::string changed_;
    std::size_t copied_ = 0;  // of `text_`
};

// The text would nest or grow without measure, though `ParserInput` took it for sound.
struct TooMuch {};

// All memory that the parser takes for one text. By itself, the parser would end the process when there is no
// more, and it never frees some attributes. As it takes memory for each element, this also sees how deep its
// calls are.
class ParserMemory : TidyAllocator {
public:
    explicit ParserMemory(std::size_t mostBlocks) : TidyAllocator{&functions}, blocksLeft_(mostBlocks) {}
    ~ParserMemory() {
        while (first_.next != &first_) release(first_.next);
    }
    ParserMemory(const ParserMemory&) = delete;
    ParserMemory& operator=(const ParserMemory&) = delete;

    TidyAllocator* allocator() noexcept { return this; }

private:
    // Stands before each block, in a ring of all blocks.
    struct alignas(std::max_align_t) Link {
        Link* next;
        Link* previous;
    };

    static void enter(Link* link, Link* next, Link* previous) noexcept {
        *link = {next, previous};
        next->previous = previous->next = link;
    }
    static void release(Link* link) noexcept {
        link->next->previous = link->previous;
        link->previous->next = link->next;
        std::free(link);
    }
    static void* TIDY_CALL allocate(TidyAllocator* self, std::size_t size) {
        return reallocate(self, nullptr, size);
    }
    // Stacks grow downwards.
    static std::uintptr_t stackPlace() noexcept {
        return reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0));
    }
    // Throws through the parser, which is then given up as a whole.
    static void* TIDY_CALL reallocate(TidyAllocator* self, void* block, std::size_t size) {
        constexpr std::uintptr_t mostStack = 1 << 20;
        auto& memory = *static_cast<ParserMemory*>(self);
        if (stackPlace() + mostStack < memory.stackStart_ || memory.blocksLeft_-- == 0) throw TooMuch();
        Link& first = memory.first_;
        Link* old = block ? static_cast<Link*>(block) - 1 : nullptr;
        const Link place = old ? *old : Link{first.next, &first};
        auto* made = static_cast<Link*>(std::realloc(old, sizeof(Link) + size));
        if (!made) throw std::bad_alloc();
        enter(made, place.next, place.previous);
        return made + 1;
    }
    static void TIDY_CALL free(TidyAllocator*, void* block) {
        if (block) release(static_cast<Link*>(block) - 1);
    }
    static void TIDY_CALL panic(TidyAllocator*, ctmbstr) { throw std::bad_alloc(); }

    static constexpr TidyAllocatorVtbl functions{allocate, reallocate, free, panic};
    Link first_{&first_, &first_};
    const std::uintptr_t stackStart_ = stackPlace();
    std::size_t blocksLeft_;
};

// What the parser thinks of the text interests nobody.
Bool TIDY_CALL dropReport(TidyDoc, TidyReportLevel, uint, uint, ctmbstr) {
    return no;
}

CString textOf(TidyDoc document, TidyNode node, ParserMemory& memory) {
    TidyBuffer buffer;
    tidyBufInitWithAllocator(&buffer, memory.allocator());
    tidyNodeGetValue(document, node, &buffer);
    const CString text = fromUtf8({reinterpret_cast<const char*>(buffer.bp), buffer.size});
    tidyBufFree(&buffer);
    return text;
}

void addChildren(HtmlNode& parent, TidyDoc document, TidyNode node, ParserMemory& memory, int depth = 0) {
    constexpr int deepest = 1'000;  // a cell stands four levels below the one around its table
    if (depth > deepest) throw TooMuch();
    for (TidyNode child = tidyGetChild(node); child; child = tidyGetNext(child)) {
        const TidyNodeType type = tidyNodeGetType(child);
        HtmlNode made;
        if (type == TidyNode_Text) {
            made.text = textOf(document, child, memory);
        } else if (type == TidyNode_Start || type == TidyNode_StartEnd) {
            const char* name = tidyNodeGetName(child);
            made.name = fromUtf8(name ? name : "?");
            made.isSelfClosed = type == TidyNode_StartEnd;
            for (TidyAttr attribute = tidyAttrFirst(child); attribute; attribute = tidyAttrNext(attribute)) {
                // Code such as "<?...?>" and "<%...%>" inside a tag has no name.
                const char* attributeName = tidyAttrName(attribute);
                if (!attributeName) continue;
                const char* value = tidyAttrValue(attribute);
                made.attributes.emplace_back(fromUtf8(attributeName), fromUtf8(value ? value : ""));
            }
            addChildren(made, document, child, memory, depth + 1);
        } else {
            continue;
        }
        parent.children.push_back(std::move(made));
    }
}

}  // namespace

std::optional<HtmlNode> parseHtml(TextView text) {
    // Only the part before a zero character is text.
    const std::string whole = toUtf8(text.substr(0, text.find(u'\0')));
    ParserInput input(whole);
    if (!input.isSound()) return std::nullopt;
    const std::string sound = input.takeText();
    try {
        ParserMemory memory(500'000 + 8 * sound.size());
        // Freed with `memory`.
        const TidyDoc parser = tidyCreateWithAllocator(memory.allocator());
        tidySetReportFilter(parser, dropReport);
        tidyOptSetBool(parser, TidyQuiet, yes);
        tidyOptSetBool(parser, TidyDropEmptyElems, no);
        tidySetInCharEncoding(parser, "utf8");
        if (tidyParseString(parser, sound.c_str()) < 0) return std::nullopt;
        std::optional<HtmlNode> root(std::in_place);
        addChildren(*root, parser, tidyGetRoot(parser), memory);
        return root;
    } catch (const TooMuch&) {
        return std::nullopt;
    }
}

}  // namespace varnock
