// Archives: streams of numbers, texts and objects. The oldest report files have this form.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <type_traits>
#include <unordered_map>
#include <vector>

#include "platform/files/file.h"
#include "platform/objects/loaded_objects.h"

namespace varnock {

class COleDocument;

// Reads or writes little-endian numbers, strings with their length, and objects, which name their class the
// first time it occurs. Every operation throws CArchiveException or the file's exception.
class CArchive {
public:
    enum class Mode { load, store };

    // The file must outlive the archive.
    CArchive(CFile& file, Mode mode, std::uint32_t bufferSize = 4096);
    // Writes the remaining bytes, ignoring errors. Call `close` first to be told of them.
    virtual ~CArchive();
    CArchive(const CArchive&) = delete;
    CArchive& operator=(const CArchive&) = delete;

    bool isLoading() const noexcept { return mode_ == Mode::load; }
    CFile& file() const noexcept { return file_; }

    // The document whose contents the archive holds, or none.
    COleDocument* m_pDocument = nullptr;

    void read(void* buffer, std::uint32_t count);
    void write(const void* buffer, std::uint32_t count);
    template <class T>
    requires std::is_arithmetic_v<T> T readValue() {
        T value;
        read(&value, sizeof value);
        return value;
    }
    template <class T>
    requires std::is_arithmetic_v<T>
    void writeValue(T value) { write(&value, sizeof value); }
    CString readString();
    void writeString(TextView text);
    // Reads a number of elements as `writeCount` stores it.
    DWORD readCount();
    void writeCount(DWORD count);

    // Returns the next object, or none. Throws badClass if the object isn't of the wanted class. An object
    // that occurs again is read only once, and returned again.
    CObject* ReadObject(const CRuntimeClass* wanted);
    void WriteObject(const CObject* object);
    // Skips unreadable data up to the first object of `wanted`, a class that hasn't occurred before. Throws
    // endOfFile if there is none.
    void skipToFirstOf(const CRuntimeClass& wanted);

    // Registers the owner of an object; the archive deletes objects without one. Returns false if the object
    // already has an owner, unless both owners count references. Only reference-counted objects can get an
    // owner while they are still being read.
    bool giveObject(const CObject* object, ObjectOwner owner) { return loaded_.give(object, owner); }

    // The order of delayed actions: objects first take ownership of their parts (`take`), and then use the
    // complete parts (`goOn`).
    enum class Step { take, goOn };
    // Delays `action` until all objects are read, because an object may be read before its owner. Drops the
    // action if the object whose `Serialize` calls this function is deleted earlier.
    void whenRead(Step step, std::function<void()> action);
    // Runs the actions that `whenRead` has delayed. `ReadObject` does this after the outermost object. That
    // object's `Serialize` can do it earlier, if it needs complete parts.
    void runWaiting();
    // Returns a number with which `objectAt` finds the object until it is deleted.
    DWORD numberOf(const CObject* object) { return loaded_.numberOf(object); }
    CObject* objectAt(DWORD number) const noexcept { return loaded_.objectAt(number); }
    // Returns the objects without an owner. Keep them as long as the other objects, which may point to them.
    virtual std::vector<std::unique_ptr<CObject>> takeOrphans() { return loaded_.takeOrphans(); }

    void flush();
    void close();

private:
    // Reads a text's length. Returns none at the mark of a UTF-16 text; the next call then returns its
    // length.
    std::optional<DWORD> readTextLength();
    CString readWideText(DWORD length);
    CString readNarrowText(DWORD length);
    const CRuntimeClass& readNewClass();
    void writeTag(DWORD number, DWORD classBit);
    void require(Mode mode) const;

    CFile& file_;
    Mode mode_;
    bool closed_ = false;
    std::vector<BYTE> buffer_;
    std::uint32_t next_ = 0;
    std::uint32_t end_ = 0;
    LoadedObjects loaded_;
    // The numbers of the classes and objects that were written.
    std::unordered_map<const void*, DWORD> stored_;
    int depth_ = 0;
    DWORD reading_ = 0;  // the number of the object being read
    struct Waiting {
        DWORD reader;
        std::function<void()> action;
    };
    std::vector<Waiting> waiting_[2];
};

}  // namespace varnock
