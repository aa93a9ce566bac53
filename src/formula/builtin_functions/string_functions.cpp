#include <algorithm>
#include <cmath>

#include "formula/builtin_functions/function_table.h"
#include "formula/errors/evaluation_errors.h"
#include "formula/evaluator/arithmetic.h"
#include "formula/evaluator/collections.h"
#include "foundation/text/text_compare.h"
#include "platform/text/characters.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

constexpr LONG everything = 65535;

void changeLetters(CString& text, char16_t (*change)(char16_t)) {
    std::ranges::transform(text, text.writable(text.length()), change);
}

// A search for one text in another, which may ignore letter case. Positions are those in the original text.
class Searcher {
public:
    Searcher(const CString& text, const CString& wanted, bool ignoresCase) : text_(text), wanted_(wanted) {
        if (!ignoresCase) return;
        for (CString* one : {&text_, &wanted_}) changeLetters(*one, toSmallLetterLocale);
    }
    // Returns the first position of the wanted text from `from` on, or -1.
    LONG next(LONG from) const noexcept { return text_.find(wanted_, from); }
    LONG lastBefore(LONG end) const noexcept {
        const std::size_t found = text_.view().substr(0, static_cast<std::size_t>(end)).rfind(wanted_.view());
        return found == TextView::npos ? -1 : static_cast<LONG>(found);
    }
    LONG wantedLength() const noexcept { return wanted_.length(); }

private:
    CString text_;
    CString wanted_;
};

// Reads the last argument of searches: 0 respects letter case, 1 ignores it.
bool readCompare(FLFunctionCall& call, LONG index, bool& ignoresCase) {
    LONG compare = 0;
    if (call.has(index) && (!call.whole(index, compare) || compare < 0 || compare > 1)) {
        return call.fail(evaluationErrors::compareCondition);
    }
    ignoresCase = compare == 1;
    return true;
}

bool length(FLFunctionCall& call) {
    return call.quantityResult(call.text(0).length());
}

template <void (CString::*change)()>
bool changed(FLFunctionCall& call) {
    CString text = std::move(call.argument(0).text());
    (text.*change)();
    return call.textResult(std::move(text));
}

template <char16_t (*change)(char16_t)>
bool inCase(FLFunctionCall& call) {
    CString text = std::move(call.argument(0).text());
    changeLetters(text, change);
    return call.textResult(std::move(text));
}

bool properCase(FLFunctionCall& call) {
    const CString& source = call.text(0);
    CString text = source;
    char16_t* character = text.writable(text.length());
    bool startsWord = true;
    for (const char16_t unit : source) {
        const bool isLetter = isAlphaChar(unit);
        if (isLetter) *character = startsWord ? toCapitalLetterLocale(unit) : toSmallLetterLocale(unit);
        if (!isCombiningMark(unit)) startsWord = !isLetter;
        ++character;
    }
    return call.textResult(std::move(text));
}

bool reversed(FLFunctionCall& call) {
    const CString source = call.text(0);
    TextView rest = source;
    CString text = source;
    char16_t* next = text.writable(text.length());
    while (!rest.empty()) {
        // Doesn't reverse surrogate pairs, or letters and their combining accents.
        std::size_t start = rest.size() - 1;
        while (start > 0 && (isCombiningMark(rest[start]) ||
                             (isLowSurrogate(rest[start]) && isHighSurrogate(rest[start - 1])))) {
            --start;
        }
        next = std::ranges::copy(rest.substr(start), next).out;
        rest = rest.substr(0, start);
    }
    return call.textResult(std::move(text));
}

template <bool fromLeft>
bool part(FLFunctionCall& call) {
    LONG count = 0;
    if (!call.whole(1, count) || count < 0) return call.fail(evaluationErrors::stringLength);
    return call.textResult(fromLeft ? call.text(0).left(count) : call.text(0).right(count));
}

bool middle(FLFunctionCall& call) {
    LONG start = 0;
    LONG count = everything;
    if (!call.whole(1, start) || start < 1) return call.fail(evaluationErrors::startPosition);
    if (call.has(2) && (!call.whole(2, count) || count < 1)) return call.fail(evaluationErrors::stringLength);
    return call.textResult(call.text(0).mid(start - 1, count));
}

bool inString(FLFunctionCall& call) {
    const LONG first = call.argument(0).isNumeric() ? 1 : 0;
    LONG start = 1;
    if (first == 1 && (!call.whole(0, start) || start < 1)) return call.fail(evaluationErrors::startPosition);
    // Only 1 ignores letter case; all other numbers respect it.
    const bool ignoresCase = call.has(first + 2) && getRoundedInteger(call.argument(first + 2)) == 1;
    const CString& text = call.text(first);
    if (start > text.length()) return call.quantityResult(0);
    return call.quantityResult(Searcher(text, call.text(first + 1), ignoresCase).next(start - 1) + 1);
}

bool inStringFromEnd(FLFunctionCall& call) {
    LONG start = -1;
    bool ignoresCase = false;
    if (call.has(2) && (!call.whole(2, start) || (start < 1 && start != -1)))
        return call.argumentOutOfRange(2);
    if (!readCompare(call, 3, ignoresCase)) return false;
    const CString& text = call.text(0);
    if (start == -1) start = text.length();
    if (start > text.length()) return call.quantityResult(0);
    const Searcher searcher(text, call.text(1), ignoresCase);
    if (searcher.wantedLength() == 0) return call.quantityResult(start);
    return call.quantityResult(searcher.lastBefore(start) + 1);
}

bool compareTexts(FLFunctionCall& call) {
    bool ignoresCase = false;
    if (!readCompare(call, 2, ignoresCase)) return false;
    return call.quantityResult(compareTextValues(call.text(0), call.text(1), !ignoresCase));
}

bool spaces(FLFunctionCall& call) {
    LONG count = 0;
    if (!call.whole(0, count) || count < 0 || count > maxTextLength)
        return call.fail(evaluationErrors::copiesOutOfRange);
    return call.textResult(CString(static_cast<std::size_t>(count), u' '));
}

bool replicate(FLFunctionCall& call) {
    LONG count = 0;
    const CString& text = call.text(0);
    if (!call.whole(1, count) || count < 0 || std::int64_t{count} * text.length() > maxTextLength) {
        return call.fail(evaluationErrors::copiesOutOfRange);
    }
    std::u16string copies;
    if (!text.empty()) {
        copies.reserve(static_cast<std::size_t>(count) * text.view().size());
        for (; count > 0; --count) copies += text.view();
    }
    return call.textResult(TextView(copies));
}

// Reads the maximum number of replacements or parts. -1 means that there is no limit.
bool readLimit(FLFunctionCall& call, LONG index, LONG& limit) {
    limit = -1;
    if (call.has(index) && (!call.whole(index, limit) || limit < -1)) return call.argumentOutOfRange(index);
    if (limit == -1 || limit > everything) limit = everything;
    return true;
}

bool replaceText(FLFunctionCall& call) {
    LONG start = 1;
    LONG count = 0;
    bool ignoresCase = false;
    if (call.has(3) && (!call.whole(3, start) || start < 1)) return call.argumentOutOfRange(3);
    if (!readLimit(call, 4, count) || !readCompare(call, 5, ignoresCase)) return false;
    const CString text = call.text(0).mid(start - 1);
    const Searcher searcher(text, call.text(1), ignoresCase);
    if (searcher.wantedLength() == 0) return call.textResult(text);

    std::u16string result;
    LONG rest = 0;
    for (; count > 0; --count) {
        const LONG found = searcher.next(rest);
        if (found < 0) break;
        result += text.view().substr(static_cast<std::size_t>(rest), static_cast<std::size_t>(found - rest));
        result += call.text(2).view();
        if (result.size() > static_cast<std::size_t>(maxTextLength))
            return call.fail(evaluationErrors::stringTooLong);
        rest = found + searcher.wantedLength();
    }
    result += text.view().substr(static_cast<std::size_t>(rest));
    return call.textResult(TextView(result));
}

bool split(FLFunctionCall& call) {
    static const CString blank = u" ";
    LONG limit = 0;
    bool ignoresCase = false;
    if (!readLimit(call, 2, limit) || !readCompare(call, 3, ignoresCase)) return false;
    const CString text = call.text(0);
    std::vector<FLValue> pieces;
    if (!text.empty()) {
        const Searcher searcher(text, call.has(1) ? call.text(1) : blank, ignoresCase);
        LONG rest = 0;
        while (searcher.wantedLength() > 0 && std::ssize(pieces) + 1 < limit) {
            const LONG found = searcher.next(rest);
            if (found < 0) break;
            if (pieces.size() + 1 == maxArrayElements) return call.fail(evaluationErrors::arraySize);
            pieces.push_back(FLValue::string(text.mid(rest, found - rest)));
            rest = found + searcher.wantedLength();
        }
        pieces.push_back(FLValue::string(text.mid(rest)));
    }
    return call.result(FLValue::array(FLValueKind::string, std::move(pieces)));
}

bool join(FLFunctionCall& call) {
    const TextView delimiter = call.has(1) ? call.text(1).view() : TextView(u" ");
    std::u16string result;
    bool isFirst = true;
    for (const FLValue& element : call.argument(0).asArray().elements) {
        if (!isFirst) result += delimiter;
        isFirst = false;
        result += element.text().view();
        if (result.size() > static_cast<std::size_t>(maxTextLength))
            return call.fail(evaluationErrors::stringTooLong);
    }
    return call.textResult(TextView(result));
}

bool filter(FLFunctionCall& call) {
    bool ignoresCase = false;
    if (!readCompare(call, 3, ignoresCase)) return false;
    const bool includes = !call.has(2) || call.truth(2);
    std::vector<FLValue> kept;
    for (const FLValue& element : call.argument(0).asArray().elements) {
        const bool isFound = Searcher(element.text(), call.text(1), ignoresCase).next(0) >= 0;
        if (isFound == includes) kept.push_back(element);
    }
    return call.result(FLValue::array(FLValueKind::string, std::move(kept)));
}

bool readCharacterCode(FLFunctionCall& call, LONG& code) {
    return (call.whole(0, code) && code >= 0 && code <= 65535) ||
           call.fail(evaluationErrors::numericOverflow);
}

// Returns the character for a code. If the character has two bytes, its lead byte is in the low half of the
// code.
bool characterOfCode(FLFunctionCall& call) {
    LONG code = 0;
    if (!readCharacterCode(call, code)) return false;
    const char bytes[] = {static_cast<char>(code & 0xFF), static_cast<char>(code >> 8)};
    if (bytes[0] == 0) return call.textResult({});
    const std::size_t length = isLeadByte(static_cast<BYTE>(bytes[0])) ? 2 : 1;
    return call.textResult(toWideString({bytes, length}));
}

bool codeOfCharacter(FLFunctionCall& call) {
    const std::string bytes = toMultiByte(call.text(0).left(1));
    if (bytes.empty()) return call.quantityResult(0);
    const auto first = static_cast<BYTE>(bytes[0]);
    const bool isPair = bytes.size() > 1 && isLeadByte(first);
    return call.quantityResult(first + (isPair ? 256.0 * static_cast<BYTE>(bytes[1]) : 0));
}

bool wideCharacterOfCode(FLFunctionCall& call) {
    LONG code = 0;
    if (!readCharacterCode(call, code)) return false;
    return call.textResult(code == 0 ? CString() : CString(1, static_cast<char16_t>(code)));
}

bool codeOfWideCharacter(FLFunctionCall& call) {
    return call.quantityResult(call.text(0).empty() ? 0 : call.text(0)[0]);
}

constexpr FunctionEntry stringTable[] = {
#define FUNCTION_FAMILY STRING_FUNCTIONS
#include "formula/builtin_functions/family_bodies.inc"
};

}  // namespace

std::span<const FunctionEntry> stringFunctions() {
    return stringTable;
}

}  // namespace varnock
