// Texts for users, by number. message_table.inc has the built-in ones; a satellite resource module may have
// them in another language.
#pragma once

#include <concepts>
#include <initializer_list>
#include <memory>

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

// The longest message, with its arguments.
inline constexpr std::size_t maxMessageLength = 511;

// What a placeholder inserts: a text, a whole number or a character.
class MessageArgument {
public:
    MessageArgument(TextView text) noexcept : text_(text), kind_(Kind::text) {}
    MessageArgument(const CString& text) noexcept : MessageArgument(text.view()) {}
    MessageArgument(const char16_t* text) noexcept : MessageArgument(text ? TextView(text) : TextView()) {}
    MessageArgument(char16_t character) noexcept : number_(character), kind_(Kind::character) {}
    MessageArgument(std::integral auto number) noexcept
        : number_(static_cast<std::int64_t>(number)), kind_(Kind::number) {}
    MessageArgument(ErrorNumber error) noexcept : MessageArgument(error.value()) {}

private:
    friend class MessageFormatter;
    enum class Kind { text, number, character };

    TextView text_;
    std::int64_t number_ = 0;
    Kind kind_;
};

using MessageArguments = std::initializer_list<MessageArgument>;

// Returns the text with this number. False, and an empty text, if there is none.
bool loadMessageText(LONG id, CString& text);

// Returns the text with this number, or an empty one.
inline CString messageText(LONG id) {
    CString text;
    loadMessageText(id, text);
    return text;
}

// Fills the placeholders of a format: "%1s" a text, "%2d" a 16-bit and "%3l" a 32-bit number, "%4c" a
// character, "%%" a percent sign. An argument that was not given inserts nothing. False and an empty text
// when the format is malformed.
bool formatMessageArgs(CString& text, TextView format, MessageArguments arguments);

// `loadFormattedMessage(text, 14531, fileName)`: `loadMessageText` and `formatMessageArgs` in one.
template <class... Arguments>
bool loadFormattedMessage(CString& text, LONG id, const Arguments&... arguments) {
    return loadMessageText(id, text) &&
           formatMessageArgs(text, CString(text), {MessageArgument(arguments)...});
}

// Loads the text and the caption that the next two functions return when no memory is left. Before, both are
// empty.
bool preloadOutOfMemoryTexts();
TextView outOfMemoryText() noexcept;
TextView outOfMemoryCaption() noexcept;

// A table that is searched before the built-in one, such as that of a satellite resource module.
class MessageTable {
public:
    virtual ~MessageTable() = default;
    // Returns false if this table has no such text: then the built-in one is used.
    virtual bool load(LONG id, CString& text) const = 0;
};

// Sets the table and returns the previous one. If null, only the built-in texts are used.
std::shared_ptr<const MessageTable> replaceMessageTable(std::shared_ptr<const MessageTable> table);

}  // namespace varnock
