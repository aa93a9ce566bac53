/*
 * Converts between the bytes of a file and numbers, texts and graphs of objects, through one
 * buffer. While loading, the unread bytes lie between `next_` and `end_`; while storing, `next_`
 * counts the bytes that still have to be written. Classes and objects share one sequence of
 * numbers, in the order in which they first occur. Reading and writing must count in the same way,
 * because later references consist only of such a number. Actions that need complete objects wait
 * in queues until the outermost object is read.
 */
#include "platform/objects/archive.h"

#include <algorithm>

#include "platform/text/code_page.h"
#include "platform/threads/stack_room.h"

namespace varnock {

namespace {

using Cause = CArchiveException::Cause;

// Special values and bits in a file's references to classes and objects.
constexpr WORD noObject = 0;
constexpr WORD newClass = 0xFFFF;
constexpr WORD wideNumber = 0x7FFF;  // the number follows as a double word
constexpr WORD classBit = 0x8000;
constexpr DWORD wideClassBit = 0x80000000;

// Special values before a text's length: the length has a larger type, or the text is in UTF-16.
constexpr BYTE wordLength = 0xFF;
constexpr WORD wideTextMark = 0xFFFE;
constexpr WORD doubleWordLength = 0xFFFF;

constexpr DWORD maxClassNameLength = 255;
constexpr std::uint32_t minBufferSize = 128;
// Memory for texts up to this length is allocated at once. For longer ones, it grows as their characters are
// read, because the length in a damaged file may be wrong.
constexpr DWORD trustedLength = 0x8000;

// Counts how deeply calls of `ReadObject` are nested. As a local object, it also lowers the count
// when an exception ends the call.
class Level {
public:
    // Fails if the stack is nearly full. Objects that refer to each other are read recursively, so the depth
    // can be large even in sound files.
    explicit Level(int& depth) : depth_(depth) {
        // Comes before the increment, because the destructor doesn't run if the constructor
        // throws, and the count would stay too high.
        if (!hasStackRoom()) throw CArchiveException(CArchiveException::Cause::generic);
        ++depth_;
    }
    ~Level() { --depth_; }

private:
    int& depth_;
};
// Reads `length` characters into a new text of the given kind.
template <class Text, class Character, class Read>
Text readCharacters(DWORD length, Read&& read) {
    Text text;
    std::vector<Character> part(std::min(length, trustedLength));
    // Reads a text of 70000 characters in parts of 32768, 32768 and 4464. If the length is larger
    // than the file, `read` throws at the file's end, before memory for the whole length is
    // requested.
    while (length > 0) {
        const DWORD count = std::min(length, trustedLength);
        read(part.data(), static_cast<std::uint32_t>(count * sizeof(Character)));
        text.append(std::basic_string_view<Character>(part.data(), count));
        length -= count;
    }
    return text;
}

}  // namespace

CArchive::CArchive(CFile& file, Mode mode, std::uint32_t bufferSize)
    : file_(file), mode_(mode), buffer_(std::max(bufferSize, minBufferSize)) {}

CArchive::~CArchive() {
    if (closed_) return;
    try {
        flush();
    } catch (...) {
        // Ignores the error; callers that want to know about it call `close` first.
    }
}

// The cause names what the archive can do, not what was tried: reading from an archive that stores
// gives `writeOnly`.
void CArchive::require(Mode mode) const {
    if (mode_ != mode) throw CArchiveException(mode == Mode::load ? Cause::writeOnly : Cause::readOnly);
}

void CArchive::read(void* buffer, std::uint32_t count) {
    require(Mode::load);
    auto* to = static_cast<BYTE*>(buffer);
    while (true) {
        // Takes what the buffer still has. With 100 unread bytes and a buffer of 4096, a request
        // for 5000 bytes copies 100 and reads the other 4900 directly into the caller's memory.
        const std::uint32_t part = std::min(count, end_ - next_);
        std::copy_n(buffer_.data() + next_, part, to);
        next_ += part;
        to += part;
        count -= part;
        if (count == 0) return;
        if (count >= buffer_.size()) {
            if (file_.read(to, count) < count) throw CArchiveException(Cause::endOfFile);
            return;
        }
        // Empties the buffer before the file is read, so that old bytes aren't returned again if
        // this throws.
        next_ = end_ = 0;
        end_ = file_.read(buffer_.data(), static_cast<std::uint32_t>(buffer_.size()));
        if (end_ == 0) throw CArchiveException(Cause::endOfFile);
    }
}

void CArchive::write(const void* buffer, std::uint32_t count) {
    require(Mode::store);
    // `next_` is never larger than the buffer, so the subtraction can't wrap around.
    if (count > buffer_.size() - next_) flush();
    // Such a large block has either caused the flush above or found the buffer empty, so writing
    // it directly keeps the bytes in order.
    if (count >= buffer_.size()) {
        file_.write(buffer, count);
        return;
    }
    std::copy_n(static_cast<const BYTE*>(buffer), count, buffer_.data() + next_);
    next_ += count;
}

void CArchive::flush() {
    if (isLoading()) {
        // Moves the file to the archive's position, so that the next reader of the file continues there.
        if (next_ < end_) file_.seek(-static_cast<std::int64_t>(end_ - next_), CFile::Origin::current);
        next_ = end_ = 0;
    } else if (next_ > 0) {
        // `next_` becomes 0 before the write starts. If the write throws, a later flush doesn't
        // write the same bytes again.
        file_.write(buffer_.data(), std::exchange(next_, 0));
    }
}

void CArchive::close() {
    // Set before the flush, so that the destructor doesn't flush again if this one throws.
    closed_ = true;
    flush();
}

// Tries the length as a byte, then as a word, then as a double word; the largest value of the
// smaller types announces the next one. A length of 300 is stored as FF 2C 01.
std::optional<DWORD> CArchive::readTextLength() {
    const auto shortest = readValue<BYTE>();
    if (shortest != wordLength) return shortest;
    const auto word = readValue<WORD>();
    if (word == wideTextMark) return std::nullopt;
    return word == doubleWordLength ? readValue<DWORD>() : word;
}

CString CArchive::readString() {
    if (const auto length = readTextLength()) return readNarrowText(*length);
    // The first call has consumed the mark of a UTF-16 text, so this one reads the real length. A
    // second mark in a row is an error.
    const auto length = readTextLength();
    if (!length) throw CArchiveException(Cause::generic);
    return readWideText(*length);
}

CString CArchive::readWideText(DWORD length) {
    if (length > trustedLength) {
        return readCharacters<CString, char16_t>(length, [this](void* to, auto count) { read(to, count); });
    }
    CString text;
    // Reads straight into the text's own memory. This is only for lengths up to `trustedLength`,
    // because all of the memory is requested before the first character is read.
    if (length > 0) read(text.writable(static_cast<LONG>(length)), length * sizeof(char16_t));
    return text;
}

CString CArchive::readNarrowText(DWORD length) {
    return toWideString(
        readCharacters<std::string, char>(length, [this](void* to, auto count) { read(to, count); }));
}

// Stores each text as UTF-16, with the mark before its length. "abc" becomes FF FE FF 03, followed
// by six bytes.
void CArchive::writeString(TextView text) {
    writeValue<BYTE>(wordLength);
    writeValue<WORD>(wideTextMark);
    const auto length = static_cast<DWORD>(text.size());
    if (length < wordLength) {
        writeValue(static_cast<BYTE>(length));
    } else {
        writeValue<BYTE>(wordLength);
        // A length of exactly 0xFFFE needs the double word too, because as a word it would be read
        // as the mark of a UTF-16 text.
        if (length < wideTextMark) {
            writeValue(static_cast<WORD>(length));
        } else {
            writeValue<WORD>(doubleWordLength);
            writeValue(length);
        }
    }
    write(text.data(), length * sizeof(char16_t));
}

DWORD CArchive::readCount() {
    const auto count = readValue<WORD>();
    return count == 0xFFFF ? readValue<DWORD>() : count;
}

void CArchive::writeCount(DWORD count) {
    // 0xFFFF announces a double word, so 65534 is the largest count that fits into the word alone.
    if (count < 0xFFFF) {
        writeValue(static_cast<WORD>(count));
    } else {
        writeValue<WORD>(0xFFFF);
        writeValue(count);
    }
}

const CRuntimeClass& CArchive::readNewClass() {
    const auto schema = readValue<WORD>();
    const auto length = readValue<WORD>();
    // Must come before the name is read, because `name` has a fixed size. The name has no
    // terminating null, so its length is passed on with it.
    if (length > maxClassNameLength) throw CArchiveException(Cause::badClass);
    char name[maxClassNameLength];
    read(name, length);
    const CRuntimeClass* record = CRuntimeClass::find({name, length});
    if (!record) throw CArchiveException(Cause::badClass);
    if (record->schema != schema) throw CArchiveException(Cause::badSchema);
    // The class takes its number here, before the object that follows it, as in `WriteObject`.
    loaded_.addClass(*record);
    return *record;
}

CObject* CArchive::ReadObject(const CRuntimeClass* wanted) {
    const auto tag = readValue<WORD>();
    if (tag == noObject) return nullptr;

    const CRuntimeClass* record;
    if (tag == newClass) {
        record = &readNewClass();
    } else {
        // Brings both forms of a reference into the wide one. The tag 0x8003 becomes 0x80000003, a
        // new object of class 3, while 0x0005 means object 5 again.
        const DWORD reference =
            tag == wideNumber ? readValue<DWORD>() : (tag & wideNumber) | (tag & classBit ? wideClassBit : 0);
        const DWORD number = reference & ~wideClassBit;
        if (!(reference & wideClassBit)) {
            CObject* object = loaded_.objectAt(number);
            // Also reached if the number belongs to a class, or to an object that was deleted in
            // the meantime.
            if (!object) throw CArchiveException(Cause::badIndex);
            if (wanted && !object->isKindOf(*wanted)) throw CArchiveException(Cause::badClass);
            return object;
        }
        record = loaded_.classAt(number);
        if (!record) throw CArchiveException(Cause::badIndex);
    }
    // Checked before the object is created, so that no `Serialize` of an unexpected class runs.
    if (wanted && !record->isDerivedFrom(*wanted)) throw CArchiveException(Cause::badClass);

    const Level level(depth_);
    // Numbers the object before its contents are read, because they may refer to it.
    std::unique_ptr<CObject> created(record->create());
    CObject* object = created.get();
    const DWORD number = loaded_.addObject(std::move(created));
    // Actions that `Serialize` delays are tied to the innermost object being read. The outer
    // number is restored afterwards, on failure too.
    const DWORD outer = std::exchange(reading_, number);
    try {
        object->Serialize(*this);
        reading_ = outer;
        // From here on, the object can get a single owner.
        loaded_.finish(number);
        // `level` still exists here, so the depth is 1 for the outermost object, not 0.
        if (depth_ == 1) runWaiting();
    } catch (...) {
        reading_ = outer;
        // Drops the delayed actions of all objects, including those already read, because they may
        // rely on parts that are now missing.
        for (std::vector<Waiting>& step : waiting_) step.clear();
        throw;
    }
    return object;
}

void CArchive::skipToFirstOf(const CRuntimeClass& wanted) {
    require(Mode::load);
    const std::string_view name = wanted.name;
    // Builds the bytes with which `WriteObject` introduces a new class: the tag, the schema, the
    // length of the name and the name itself.
    const WORD words[] = {newClass, wanted.schema, static_cast<WORD>(name.size())};
    std::vector<BYTE> sought(reinterpret_cast<const BYTE*>(words), reinterpret_cast<const BYTE*>(words + 3));
    sought.insert(sought.end(), name.begin(), name.end());
    // At most `sought.size() - 1` bytes are kept between searches, so this size always leaves room
    // for more. A read into no room would return 0 and look like the end of the file.
    buffer_.resize(std::max(buffer_.size(), 2 * sought.size()));
    while (true) {
        const auto begin = buffer_.begin() + next_;
        const auto end = buffer_.begin() + end_;
        const auto found = std::search(begin, end, sought.begin(), sought.end());
        // Leaves the position at the tag itself, so that the next `ReadObject` reads the class and
        // its object as usual.
        next_ = static_cast<std::uint32_t>(found - buffer_.begin());
        if (found != end) return;
        // Keeps the last bytes for the next search, because the bytes in `sought` may begin here and continue
        // in the next part of the file.
        const auto kept =
            std::min<std::ptrdiff_t>(end - begin, static_cast<std::ptrdiff_t>(sought.size()) - 1);
        std::copy(end - kept, end, buffer_.begin());
        next_ = 0;
        end_ = static_cast<std::uint32_t>(kept);
        const std::uint32_t more =
            file_.read(&buffer_[end_], static_cast<std::uint32_t>(buffer_.size()) - end_);
        if (more == 0) throw CArchiveException(Cause::endOfFile);
        end_ += more;
    }
}

void CArchive::whenRead(Step step, std::function<void()> action) {
    waiting_[static_cast<std::size_t>(step)].push_back({reading_, std::move(action)});
    // Outside of any object there is nothing to wait for, so the action runs at once. `reading_`
    // is 0 then, which ties it to no object.
    if (depth_ == 0) runWaiting();
}

void CArchive::runWaiting() {
    for (std::vector<Waiting>& step : waiting_) {
        // Moves the list out first, because an action may call `whenRead`, which would change the
        // vector during the loop. An action of `take` can still add one to `goOn` that runs in the
        // same pass.
        for (const Waiting& one : std::exchange(step, {})) {
            if (one.reader == 0 || loaded_.objectAt(one.reader)) one.action();
        }
    }
}

void CArchive::writeTag(DWORD number, DWORD bit) {
    // Numbers from 0x7FFF on need the wide form, because 0x7FFF itself announces it. Class 5 is
    // written as 0x8005, and object 5 as 0x0005.
    if (number < wideNumber) {
        writeValue(static_cast<WORD>(number | (bit ? classBit : 0)));
    } else {
        writeValue<WORD>(wideNumber);
        writeValue(number | bit);
    }
}

void CArchive::WriteObject(const CObject* object) {
    if (!object) {
        writeValue<WORD>(noObject);
        return;
    }
    // Objects are recognized by their address, so each must stay alive until the last object is
    // written. Otherwise, a new object at the same address would be stored as a reference to the
    // old one.
    if (const auto known = stored_.find(object); known != stored_.end()) {
        writeTag(known->second, 0);
        return;
    }
    const CRuntimeClass& record = object->GetRuntimeClass();
    // Refuses a class that couldn't be created again on loading, before any byte of it is written.
    if (!record.create) throw CNotSupportedException();
    if (const auto known = stored_.find(&record); known != stored_.end()) {
        writeTag(known->second, wideClassBit);
    } else {
        const std::string_view name = record.name;
        writeValue<WORD>(newClass);
        writeValue(record.schema);
        writeValue(static_cast<WORD>(name.size()));
        write(name.data(), static_cast<std::uint32_t>(name.size()));
        stored_.emplace(&record, static_cast<DWORD>(stored_.size()) + 1);
    }
    // Numbered before `Serialize`, so that a reference from its own parts back to this object
    // becomes a number instead of endless recursion. In a new archive, the first class gets 1 and
    // its object 2.
    stored_.emplace(object, static_cast<DWORD>(stored_.size()) + 1);
    const_cast<CObject*>(object)->Serialize(*this);
}

}  // namespace varnock
