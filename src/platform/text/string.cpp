#include "platform/text/string.h"

#include <algorithm>
#include <new>

#include "platform/memory/heap.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

constexpr std::size_t maxLength = 0x7FFFFFF0;

LONG position(std::size_t found) noexcept {
    return found == TextView::npos ? -1 : static_cast<LONG>(found);
}

}  // namespace

char16_t* CString::emptyText() noexcept {
    // A negative count marks the one block that all empty strings share and that is never freed.
    static struct {
        Head head{-1, 0, 0};
        char16_t text[2] = {};
    } block;
    static_assert(offsetof(decltype(block), text) == sizeof(Head));
    return block.text;
}

char16_t* CString::allocate(std::size_t capacity) {
    if (capacity > maxLength) throw std::bad_alloc();
    auto* block = static_cast<char*>(heapAllocate(sizeof(Head) + 2 * (capacity + 1)));
    new (block) Head{1, 0, static_cast<std::uint32_t>(capacity)};
    auto* text = reinterpret_cast<char16_t*>(block + sizeof(Head));
    text[0] = 0;
    return text;
}

bool CString::isShared() const noexcept {
    return __atomic_load_n(&head().count, __ATOMIC_ACQUIRE) != 1;
}

void CString::retain() const noexcept {
    if (__atomic_load_n(&head().count, __ATOMIC_RELAXED) >= 0)
        __atomic_fetch_add(&head().count, 1, __ATOMIC_RELAXED);
}

void CString::drop() noexcept {
    const std::int32_t count = __atomic_load_n(&head().count, __ATOMIC_ACQUIRE);
    if (count < 0) return;
    // Skips the atomic decrement if only this string has the text, because nobody else can begin to share it.
    if (count == 1 || __atomic_fetch_sub(&head().count, 1, __ATOMIC_ACQ_REL) == 1) heapFree(&head());
}

void CString::setLength(std::size_t length) noexcept {
    head().length = static_cast<std::uint32_t>(length);
    text_[length] = 0;
}

void CString::reserveOwn(std::size_t capacity) {
    if (!isShared() && head().capacity >= capacity) return;
    char16_t* text = allocate(capacity);
    const std::size_t kept = std::min<std::size_t>(capacity, head().length);
    std::copy_n(text_, kept, text);
    drop();
    text_ = text;
    setLength(kept);
}

CString::CString(TextView text) : text_(emptyText()) {
    if (text.empty()) return;
    text_ = allocate(text.size());
    std::copy_n(text.data(), text.size(), text_);
    setLength(text.size());
}

CString::CString(std::size_t count, char16_t character) : text_(emptyText()) {
    if (count == 0) return;
    text_ = allocate(count);
    std::fill_n(text_, count, character);
    setLength(count);
}

CString& CString::append(TextView text) {
    if (text.empty()) return *this;
    const std::size_t old = head().length;
    const std::size_t wanted = old + text.size();
    if (isShared() || head().capacity < wanted) {
        // Grows by half at least, so that repeated appending takes linear time.
        char16_t* grown = allocate(old == 0 ? wanted : std::max(wanted, old + old / 2));
        std::copy_n(text_, old, grown);
        std::copy_n(text.data(), text.size(), grown + old);
        drop();
        text_ = grown;
    } else {
        std::copy_n(text.data(), text.size(), text_ + old);
    }
    setLength(wanted);
    return *this;
}

char16_t* CString::writable(LONG length) {
    const std::size_t wanted = static_cast<std::size_t>(std::max<LONG>(length, 0));
    const std::size_t old = head().length;
    reserveOwn(wanted);
    if (old < wanted) std::fill(text_ + old, text_ + wanted, u'\0');
    setLength(wanted);
    return text_;
}

void CString::setAt(LONG index, char16_t character) {
    if (index < 0 || index >= length()) return;
    reserveOwn(head().length);
    text_[index] = character;
}

void CString::insert(LONG index, TextView text) {
    const LONG at = std::clamp<LONG>(index, 0, length());
    CString result = mid(0, at);
    result.append(text);
    result.append(view().substr(static_cast<std::size_t>(at)));
    swap(result);
}

void CString::erase(LONG index, LONG count) {
    if (index < 0 || index >= length() || count <= 0) return;
    reserveOwn(head().length);
    const LONG removed = std::min(count, length() - index);
    std::copy(text_ + index + removed, text_ + length(), text_ + index);
    setLength(static_cast<std::size_t>(length() - removed));
}

void CString::truncate(LONG length) {
    if (length < 0 || length >= this->length()) return;
    reserveOwn(head().length);
    setLength(static_cast<std::size_t>(length));
}

CString CString::mid(LONG start, LONG count) const {
    const LONG from = std::clamp<LONG>(start, 0, length());
    const LONG taken = std::clamp<LONG>(count, 0, length() - from);
    if (taken == length()) return *this;
    return CString(view().substr(static_cast<std::size_t>(from), static_cast<std::size_t>(taken)));
}

void CString::setOrAppendChar(LONG index, char16_t character) {
    if (index == length()) {
        *this += character;
    } else {
        setAt(index, character);
    }
}

void CString::trimLeft() {
    erase(0, static_cast<LONG>(countLeadingSpaces(view())));
}

void CString::trimRight() {
    truncate(static_cast<LONG>(withoutTrailingBlanks(view()).size()));
}

void CString::trim() {
    trimRight();
    trimLeft();
}

void CString::makeUpper() {
    if (empty()) return;
    reserveOwn(head().length);
    std::transform(begin(), end(), text_, toUpperChar);
}

void CString::makeLower() {
    if (empty()) return;
    reserveOwn(head().length);
    std::transform(begin(), end(), text_, toLowerChar);
}

LONG CString::replace(TextView old, TextView replacement) {
    const TextView text = view();
    std::size_t next = old.empty() ? TextView::npos : text.find(old);
    if (next == TextView::npos) return 0;
    CString result;
    LONG count = 0;
    std::size_t done = 0;
    for (; next != TextView::npos; next = text.find(old, done)) {
        result.append(text.substr(done, next - done));
        result.append(replacement);
        done = next + old.size();
        ++count;
    }
    result.append(text.substr(done));
    swap(result);
    return count;
}

LONG CString::find(TextView text, LONG from) const noexcept {
    return from < 0 ? -1 : position(view().find(text, static_cast<std::size_t>(from)));
}

LONG CString::find(char16_t character, LONG from) const noexcept {
    return from < 0 ? -1 : position(view().find(character, static_cast<std::size_t>(from)));
}

LONG CString::findLast(char16_t character) const noexcept {
    return position(view().rfind(character));
}

LONG CString::findOneOf(TextView characters, LONG from) const noexcept {
    return from < 0 ? -1 : position(view().find_first_of(characters, static_cast<std::size_t>(from)));
}

LONG CString::findNoCase(TextView text, LONG from) const {
    CString wanted(text);
    wanted.makeUpper();
    CString searched(*this);
    searched.makeUpper();
    return searched.find(wanted.view(), from);
}

}  // namespace varnock
