// The class library's archive: the oldest report files are streams of objects in this form.
#pragma once

#include <memory>
#include <type_traits>
#include <unordered_map>
#include <vector>

#include "platform/files/file.h"

namespace varnock {

class COleDocument;

// Little-endian scalars, counted strings, and objects that name their class the first time it occurs.
// Every operation throws CArchiveException or the file's exception.
class CArchive {
public:
    enum class Mode { load, store };

    // The file outlives the archive.
    CArchive(CFile& file, Mode mode, std::uint32_t bufferSize = 4096);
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
        requires std::is_arithmetic_v<T>
    T readValue() {
        T value;
        read(&value, sizeof value);
        return value;
    }
    template <class T>
        requires std::is_arithmetic_v<T>
    void writeValue(T value) {
        write(&value, sizeof value);
    }
    CString readString();
    void writeString(TextView text);

    // The next object, or none. An object of another class than the wanted one raises badClass. Objects
    // that occur again in the archive are answered again, so the caller settles who owns them.
    CObject* ReadObject(const CRuntimeClass* wanted);
    void WriteObject(const CObject* object);

    void flush();
    void close();

private:
    struct Reference {
        const CRuntimeClass* record = nullptr;
        CObject* object = nullptr;
    };

    const CRuntimeClass& readClass(DWORD tag);

    CFile& file_;
    Mode mode_;
    std::vector<BYTE> buffer_;
    std::uint32_t next_ = 0;
    std::uint32_t end_ = 0;
    std::vector<Reference> loaded_;
    std::unordered_map<const void*, DWORD> stored_;
    int depth_ = 0;
};

}  // namespace varnock
