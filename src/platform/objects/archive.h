// The class library's archive: the oldest report files are streams of objects in this form.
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

// Little-endian scalars, counted strings, and objects that name their class the first time it occurs.
// Every operation throws CArchiveException or the file's exception.
class CArchive {
public:
    enum class Mode { load, store };

    // The file outlives the archive.
    CArchive(CFile& file, Mode mode, std::uint32_t bufferSize = 4096);
    // Writes what is left, or gives up silently: `close` tells whether it arrived.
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
    // The number of elements of a list of the class library's own.
    DWORD readCount();
    void writeCount(DWORD count);

    // The next object, or none. An object of another class than the wanted one raises badClass. An object
    // that occurs again is answered again.
    CObject* ReadObject(const CRuntimeClass* wanted);
    void WriteObject(const CObject* object);
    // Passes over what nobody can read, up to the first object of `wanted`, a class that hasn't occurred
    // before; raises endOfFile when there is none.
    void skipToFirstOf(const CRuntimeClass& wanted);

    // Who deletes the objects that were read: the archive does, until it is told that an object has an owner
    // now. False when the object has one already, or several counted uses where one owner was asked for.
    bool giveObject(const CObject* object, ObjectOwner owner) { return loaded_.give(object, owner); }

    // When objects refer to each other, one may be read inside another that it should own. `action` therefore
    // waits until all objects are there: first the actions of `take` run, in which objects take what they
    // own, then those of `goOn`. An action is dropped when the object that is being read now is gone by then.
    enum class Step { take, goOn };
    void whenRead(Step step, std::function<void()> action);
    // At the end of the outermost object; its own reader may call it earlier.
    void runWaiting();
    // A number for `objectAt`, which answers none when the object is gone by then.
    DWORD numberOf(const CObject* object) { return loaded_.numberOf(object); }
    CObject* objectAt(DWORD number) const noexcept { return loaded_.objectAt(number); }
    // The objects that nobody took. Others may point to them: keep them for as long as those.
    virtual std::vector<std::unique_ptr<CObject>> takeOrphans() { return loaded_.takeOrphans(); }

    void flush();
    void close();

private:
    // None for the mark of a wide text, whose length follows.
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
