#include "platform/markup/html_document.h"

#include <tidy/tidy.h>
#include <tidy/tidybuffio.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <new>
#include <string>
#include <utility>

#include "platform/text/code_page.h"
#include "platform/threads/stack_room.h"

namespace varnock {

namespace {

// An HTML text, changed so that the parser doesn't damage it:
// - Rows outside tables get a table, and a cell if they have none: the parser would move the rows behind the
//   text that follows, and lose text outside cells.
// - Style sheets are removed, because the parser deletes the blank before them.
// - A font inside the same font is removed, because the parser reopens all unclosed fonts in each paragraph.
// - A "<" at the very end or before a character such as "€" is escaped: the parser would lose the text before
//   it, or insert a character after it.
class ParserInput {
public:
    explicit ParserInput(std::string_view text) : text_(text) {}

    // Returns the text prepared for the parser, or none if a tag has far too many attributes. The parser
    // would be too slow, because it compares each attribute with all others.
    std::optional<std::string> make() {
        while (next()) {
        }
        if (hasEndlessTag_) return std::nullopt;
        replace(text_.size(), text_.size(), {});
        return std::move(changed_);
    }

private:
    static bool isOneOf(std::string_view name, std::initializer_list<std::string_view> names) {
        return std::ranges::find(names, name) != names.end();
    }
    // Whether tags inside the element are plain text.
    static bool hasRawText(std::string_view name) {
        return isOneOf(name, {"script", "style", "textarea", "title", "xmp"});
    }

    void replace(std::size_t start, std::size_t end, std::string_view text) {
        changed_.append(text_, copied_, start - copied_).append(text);
        copied_ = end;
    }

    // Reads the next tag or comment. Returns false at the end of the text.
    bool next() {
        position_ = text_.find('<', position_);
        if (position_ == text_.npos || hasEndlessTag_) return false;
        if (rawElement_.empty() && text_.substr(position_).starts_with("<!--")) {
            position_ = std::min(text_.find("-->", position_), text_.size());
            return true;
        }
        const std::size_t tag = position_++;
        const bool isEnd = position_ < text_.size() && text_[position_] == '/';
        // Skips the "/" of an end tag or the "?" of an XML declaration, which has attributes like a tag.
        if (isEnd || text_.substr(position_).starts_with("?xml")) ++position_;
        const std::string name = readName();
        const std::size_t next = text_.find_first_not_of(" \t\r\n", position_);
        if (name.empty() && (next == text_.npos || static_cast<unsigned char>(text_[next]) >= 0x80))
            replace(tag, tag + 1, "&lt;");
        if (name.empty() || (!rawElement_.empty() && (!isEnd || name != rawElement_))) return true;
        skipAttributes();
        readTag(name, isEnd, tag);
        return true;
    }

    void readTag(const std::string& name, bool isEnd, std::size_t tag) {
        if (hasRawText(name)) {
            if (isEnd && name == "style" && !rawElement_.empty()) replace(rawStart_, position_, {});
            rawElement_ = isEnd ? std::string() : name;
            rawStart_ = tag;
        } else if (name == "table") {
            if (!isEnd) {
                ++tables_;
            } else if (tables_ > 0) {
                --tables_;
            } else {
                isInOwnTable_ = false;
            }
        } else if (name == "font") {
            readFont(text_.substr(tag, position_ - tag), isEnd);
        } else if (name == "tr" && tables_ == 0) {
            const std::size_t here = isEnd ? position_ : tag;
            if (std::exchange(isInOwnTable_, !isEnd)) replace(here, here, "</table>");
            if (isEnd) return;
            replace(tag, tag, "<table>");
            if (!isBeforeCell()) replace(position_, position_, "<td>");
        }
    }

    void readFont(std::string_view tag, bool isEnd) {
        if (isEnd && fonts_.empty()) return;
        const std::string_view font = isEnd ? fonts_.back() : tag;
        if (isEnd) fonts_.pop_back();
        if (!fonts_.empty() && fonts_.back() == font) replace(position_ - tag.size(), position_, {});
        if (!isEnd) fonts_.push_back(font);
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
        constexpr int maxEndTags = 1'000;
        int ends = 0;  // number of attribute names and values so far
        char quote = 0;
        char before = 0;
        for (; position_ < text_.size(); ++position_) {
            const char c = text_[position_];
            if (quote) {
                if (c != quote) continue;
                quote = 0;
                ++ends;
            } else if (c == '>') {
                ++position_;
                break;
            } else if ((c == '"' || c == '\'') && before == '=') {
                quote = c;
            }
            if (c > ' ') {
                before = c;
            } else if (text_[position_ - 1] > ' ') {
                ++ends;
            }
        }
        hasEndlessTag_ = ends > maxEndTags;
    }

    std::string_view text_;
    std::size_t position_ = 0;
    std::size_t tables_ = 0;               // number of open tables
    bool isInOwnTable_ = false;            // inside a table that was added around a row
    std::vector<std::string_view> fonts_;  // the tags of open fonts
    bool hasEndlessTag_ = false;
    // The element whose plain text contains `position_`, or empty.
    std::string rawElement_;
    std::size_t rawStart_ = 0;
    std::string changed_;
    std::size_t copied_ = 0;  // how much of `text_` has been copied
};

// Thrown if the text is nested too deeply or needs too much memory.
struct TooMuch {};

// An allocator for the parser. Its destructor frees all memory, because the parser never frees some
// attributes. Throws when memory runs out, where the parser would end the process, and when elements are
// nested too deeply.
class ParserMemory : TidyAllocator {
public:
    explicit ParserMemory(std::size_t maxBlocks) : TidyAllocator{&functions}, blocksLeft_(maxBlocks) {}
    ~ParserMemory() {
        while (first_.next != &first_) release(first_.next);
    }
    ParserMemory(const ParserMemory&) = delete;
    ParserMemory& operator=(const ParserMemory&) = delete;

    TidyAllocator* allocator() noexcept { return this; }

private:
    // The header of each memory block. It links all blocks in a ring, so that the destructor can free them.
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
    // Returns the current address in the stack, which grows downwards.
    static std::uintptr_t stackPlace() noexcept {
        return reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0));
    }
    // Allocates or resizes a block. Its exceptions pass through the parser, which can't be used after that.
    static void* TIDY_CALL reallocate(TidyAllocator* self, void* block, std::size_t size) {
        constexpr std::uintptr_t maxStackBytes = 1 << 20;
        auto& memory = *static_cast<ParserMemory*>(self);
        if (stackPlace() + maxStackBytes < memory.stackStart_ || !hasStackRoom() || memory.blocksLeft_-- == 0)
            throw TooMuch();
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

// Discards the parser's warnings and errors.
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
    constexpr int deepest = 1'000;  // each table inside a cell adds four levels
    if (depth > deepest || !hasStackRoom()) throw TooMuch();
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
                // Skips code such as "<?...?>" and "<%...%>" inside a tag, because it has no name.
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
    // Ignores everything from the first zero character on.
    const std::string whole = toUtf8(text.substr(0, text.find(u'\0')));
    const std::optional<std::string> input = ParserInput(whole).make();
    if (!input) return std::nullopt;
    // Without this call, the parser would set the process's C locale from the environment.
    [[maybe_unused]] static const Bool hasLanguage = tidySetLanguage("en");
    try {
        ParserMemory memory(500'000 + 8 * input->size());
        // Freed with `memory`.
        const TidyDoc parser = tidyCreateWithAllocator(memory.allocator());
        tidySetReportFilter(parser, dropReport);
        tidyOptSetBool(parser, TidyQuiet, yes);
        tidyOptSetBool(parser, TidyDropEmptyElems, no);
        tidySetInCharEncoding(parser, "utf8");
        if (tidyParseString(parser, input->c_str()) < 0) return std::nullopt;
        std::optional<HtmlNode> root(std::in_place);
        addChildren(*root, parser, tidyGetRoot(parser), memory);
        return root;
    } catch (const TooMuch&) {
        return std::nullopt;
    }
}

}  // namespace varnock
