/*
 * Finds message texts by number and fills in their placeholders. `loadMessageText` asks the
 * satellite table first, if one is set, and then the built-in table. `formatMessageArgs` runs a
 * `MessageFormatter`, which collects the result in a fixed buffer. The texts for a lack of memory
 * must be loaded beforehand by `preloadOutOfMemoryTexts`, so that showing them needs no
 * allocation.
 */
#include "foundation/text/message_texts.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <charconv>

#include "platform/text/characters.h"

namespace varnock {

namespace {

struct Message {
    LONG id;
    TextView text;
};

constexpr Message messages[] = {
#define MESSAGE(id, text) {id, text},
#include "foundation/text/message_table.inc"
#undef MESSAGE
};

// With `less_equal`, equal neighbours count as unsorted too, so a number that occurs twice stops
// the build. The binary search in `loadMessageText` needs this order.
static_assert(std::ranges::is_sorted(messages, std::ranges::less_equal(), &Message::id),
              "message_table.inc is in the order of its numbers, each once");
static_assert(std::ranges::all_of(messages,
                                  [](const Message& m) { return m.text.size() <= maxMessageLength; }));

// The table is created at the first call, so it doesn't depend on the order in which static
// objects are initialized.
std::atomic<std::shared_ptr<const MessageTable>>& satelliteTable() {
    static std::atomic<std::shared_ptr<const MessageTable>> table;
    return table;
}

// A text in a fixed buffer, because it is shown when no memory is left.
struct FixedText {
    std::array<char16_t, maxMessageLength> text;
    std::size_t length = 0;

    bool load(LONG id) {
        CString loaded;
        if (!loadMessageText(id, loaded)) return false;
        // Adds no closing zero; `length` alone marks the end.
        length = loaded.view().copy(text.data(), text.size());
        return true;
    }
    TextView view() const { return {text.data(), length}; }
};

// Both are empty until `preloadOutOfMemoryTexts` fills them. No lock guards them, so load them
// before other threads read them.
FixedText memoryText;
FixedText memoryCaption;

}  // namespace

class MessageFormatter {
public:
    // Expects "%", an argument's number from 1 to 10 and one of the letters c, d, l and s, as in
    // "%2l". "50% off" is malformed, because a plain percent sign must be doubled.
    bool run(TextView format, MessageArguments arguments) {
        std::size_t at = 0;
        while (at < format.size()) {
            const std::size_t percent = std::min(format.find(u'%', at), format.size());
            appendLiteral(format.substr(at, percent - at));
            if (percent == format.size()) break;
            at = percent + 1;
            if (at < format.size() && format[at] == u'%') {
                appendLiteral(u"%");
                ++at;
                continue;
            }
            std::size_t number = 0;
            // Stops as soon as the number is too large, so a long row of digits can't overflow it.
            while (at < format.size() && format[at] >= u'0' && format[at] <= u'9' && number <= maxArguments) {
                number = number * 10 + (format[at++] - u'0');
            }
            if (number == 0 || number > maxArguments || at == format.size()) return false;
            const char16_t letter = format[at++];
            if (TextView(u"cdls").find(letter) == TextView::npos) return false;
            // A placeholder without an argument inserts nothing and isn't an error.
            if (number <= arguments.size()) insert(arguments.begin()[number - 1], letter);
        }
        return true;
    }

    TextView text() const { return {text_.data(), length_}; }

private:
    static constexpr std::size_t maxArguments = 10;

    // Inserts the argument even if the placeholder is for another kind: the message of an error may ask for a
    // number, but its record has only a text to insert.
    void insert(const MessageArgument& argument, char16_t letter) {
        if (argument.kind_ == MessageArgument::Kind::text) return appendShortened(argument.text_);
        const bool asCharacter =
            letter == u'c' || (letter == u's' && argument.kind_ == MessageArgument::Kind::character);
        if (asCharacter) {
            const auto character = static_cast<char16_t>(argument.number_);
            return appendShortened({&character, 1});
        }
        std::int64_t number = argument.number_;
        // Keeps the low 16 bits as a signed number: 70000 becomes 4464. With "s", a number keeps
        // all its 64 bits.
        if (letter == u'd') number = static_cast<std::int16_t>(number);
        if (letter == u'l') number = static_cast<std::int32_t>(number);
        // Enough for any 64-bit number, which has at most 19 digits and a sign.
        char digits[24];
        const auto length =
            static_cast<std::size_t>(std::to_chars(digits, std::end(digits), number).ptr - digits);
        char16_t wide[24];
        std::copy_n(digits, length, wide);
        appendShortened({wide, length});
    }

    // Silently drops what exceeds the buffer.
    void appendLiteral(TextView text) {
        length_ += text.copy(text_.data() + length_, text_.size() - length_);
    }

    void appendShortened(TextView text) {
        const std::size_t room = text_.size() - length_;
        if (text.size() <= room) return appendLiteral(text);
        if (room < 4) return;
        // With room for 10 units, a longer text keeps 7 and gets three dots. Room for at least 4
        // leaves `kept` at 1 or more, so the index below is valid.
        std::size_t kept = room - 3;
        if (isHighSurrogate(text[kept - 1])) --kept;
        appendLiteral(text.substr(0, kept));
        appendLiteral(u"...");
    }

    std::array<char16_t, maxMessageLength> text_;
    std::size_t length_ = 0;
};

bool loadMessageText(LONG id, CString& text) {
    // The local pointer keeps the table alive during the call, even if `replaceMessageTable` swaps
    // it meanwhile. A number that the satellite lacks falls through to the built-in texts.
    if (const auto satellite = satelliteTable().load(); satellite && satellite->load(id, text)) {
        text.truncate(static_cast<LONG>(maxMessageLength));
        return true;
    }
    const auto* found = std::ranges::lower_bound(messages, id, {}, &Message::id);
    // The search gives the first number that isn't smaller, which may be a different one.
    if (found == std::end(messages) || found->id != id) {
        text.clear();
        return false;
    }
    text = found->text;
    return true;
}

bool formatMessageArgs(CString& text, TextView format, MessageArguments arguments) {
    MessageFormatter formatter;
    if (!formatter.run(format, arguments)) {
        text.clear();
        return false;
    }
    // Copies the text, because the view points into the local formatter.
    text = formatter.text();
    return true;
}

bool preloadOutOfMemoryTexts() {
    constexpr LONG generalCaption = 14592;
    return memoryText.load(errors::memoryFull.value()) && memoryCaption.load(generalCaption);
}

TextView outOfMemoryText() noexcept {
    return memoryText.view();
}
TextView outOfMemoryCaption() noexcept {
    return memoryCaption.view();
}

// Returns the former table, so the caller can put it back. With null, only the built-in texts
// remain.
std::shared_ptr<const MessageTable> replaceMessageTable(std::shared_ptr<const MessageTable> table) {
    return satelliteTable().exchange(std::move(table));
}

}  // namespace varnock
