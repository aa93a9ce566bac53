// Compound files: storages (folders) and streams inside one file, read and written in the published format.
#pragma once

#include <vector>

#include "platform/com/unknown.h"
#include "platform/text/string.h"

namespace varnock {

// Open modes: one access, one share mode and any of the rest, added together.
namespace stgm {
inline constexpr DWORD read = 0x0;
inline constexpr DWORD write = 0x1;
inline constexpr DWORD readWrite = 0x2;
inline constexpr DWORD shareExclusive = 0x10;
inline constexpr DWORD shareDenyWrite = 0x20;
inline constexpr DWORD shareDenyRead = 0x30;
inline constexpr DWORD shareDenyNone = 0x40;
inline constexpr DWORD create = 0x1000;
inline constexpr DWORD transacted = 0x10000;
inline constexpr DWORD convert = 0x20000;
inline constexpr DWORD deleteOnRelease = 0x4000000;
}  // namespace stgm

enum class ElementKind : DWORD { storage = 1, stream = 2 };
enum class SeekOrigin : DWORD { begin = 0, current = 1, end = 2 };

inline constexpr DWORD commitDefault = 0;
inline constexpr DWORD commitOnlyIfCurrent = 2;

struct ElementInfo {
    CString name;
    ElementKind kind = ElementKind::stream;
    std::uint64_t size = 0;
    std::uint64_t created = 0;  // file times, in units of 100 ns since 1601
    std::uint64_t modified = 0;
    CLSID classId;
    DWORD mode = 0;
};

class IStream : public IUnknown {
public:
    static constexpr IID iid{0x0000000C, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

    virtual HRESULT Read(void* buffer, ULONG count, ULONG* done) = 0;
    virtual HRESULT Write(const void* buffer, ULONG count, ULONG* done) = 0;
    virtual HRESULT Seek(std::int64_t offset, SeekOrigin origin, std::uint64_t* position) = 0;
    virtual HRESULT SetSize(std::uint64_t size) = 0;
    virtual HRESULT CopyTo(IStream* target, std::uint64_t count, std::uint64_t* read,
                           std::uint64_t* written) = 0;
    virtual HRESULT Commit(DWORD flags) = 0;
    virtual HRESULT Revert() = 0;
    // Creates another stream on the same data, with its own position.
    virtual HRESULT Clone(IStream** out) = 0;
    virtual HRESULT Stat(ElementInfo* info) = 0;
};

// A storage, which contains streams and other storages. Names of elements have at most 31 characters and
// ignore case. An element can be open only once at a time: another attempt returns STG_E_ACCESSDENIED. An
// open element returns STG_E_REVERTED after its storage was released or reverted, or the element was
// destroyed.
//
// `Commit` publishes the changes of a transacted storage as a whole or not at all: to the file for a root,
// else to the storage above. A direct storage is complete when it is released, but only an earlier `Commit`
// reports whether that works.
class IStorage : public IUnknown {
public:
    static constexpr IID iid{0x0000000B, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

    virtual HRESULT CreateStream(TextView name, DWORD mode, IStream** out) = 0;
    virtual HRESULT OpenStream(TextView name, DWORD mode, IStream** out) = 0;
    virtual HRESULT CreateStorage(TextView name, DWORD mode, IStorage** out) = 0;
    virtual HRESULT OpenStorage(TextView name, DWORD mode, IStorage** out) = 0;
    virtual HRESULT CopyTo(IStorage* target) = 0;
    virtual HRESULT DestroyElement(TextView name) = 0;
    virtual HRESULT RenameElement(TextView oldName, TextView newName) = 0;
    virtual HRESULT Commit(DWORD flags) = 0;
    virtual HRESULT Revert() = 0;
    virtual HRESULT SetClass(const CLSID& classId) = 0;
    virtual HRESULT Stat(ElementInfo* info) = 0;
    // Returns all elements in the order of the file: shorter names first, names of the same length by
    // letters.
    virtual HRESULT EnumElements(std::vector<ElementInfo>* elements) = 0;
};

// The bytes of a compound file that isn't a disk file.
class ILockBytes : public IUnknown {
public:
    static constexpr IID iid{0x0000000A, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

    virtual HRESULT ReadAt(std::uint64_t offset, void* buffer, ULONG count, ULONG* done) = 0;
    virtual HRESULT WriteAt(std::uint64_t offset, const void* buffer, ULONG count, ULONG* done) = 0;
    virtual HRESULT Flush() = 0;
    virtual HRESULT SetSize(std::uint64_t size) = 0;
    virtual HRESULT GetSize(std::uint64_t* size) = 0;
};

// Returns S_OK for a compound file, S_FALSE for any other file, or the reason why the file can't be read.
HRESULT StgIsStorageFile(TextView path);
// Create or open a compound file. They return STG_E_LOCKVIOLATION if the file is already open with a share
// mode that excludes this one. Until the first commit, nothing appears at the path, and an old file stays
// unchanged. A root that is opened read-only in transacted mode can be changed but not committed.
//
// An empty path creates a temporary file, which is deleted with the last reference. With `stgm::convert`, the
// bytes of a file in another format become the stream "Contents", and the result is STG_S_CONVERTED.
//
// `own` is a root storage of the caller. If it has the file at the path open for writing, its share mode
// doesn't prevent the creation, and still protects the file when only the new storage is left.
HRESULT StgCreateDocfile(TextView path, DWORD mode, IStorage** out, IStorage* own = nullptr);
HRESULT StgOpenStorage(TextView path, DWORD mode, IStorage** out);
HRESULT StgCreateDocfileOnILockBytes(ILockBytes* bytes, DWORD mode, IStorage** out);
HRESULT StgOpenStorageOnILockBytes(ILockBytes* bytes, DWORD mode, IStorage** out);
// Creates bytes in memory, initially `content`.
CountedPtr<ILockBytes> createMemoryLockBytes(std::vector<BYTE> content = {});

}  // namespace varnock
