// Reads and writes single values in the archives of the oldest files, and returns error numbers instead of
// throwing. For a class with several fields, use archive_fields.h.
#pragma once

#include "foundation/errors/error_chain.h"
#include "platform/base/counted_ptr.h"

namespace varnock {

// These return the error number that errorCodeFromException gives for a thrown exception.
template <class T>
ErrorNumber archiveRead(CArchive& archive, T& value) {
    return guarded([&] { value = archive.readValue<T>(); });
}
template <class T>
ErrorNumber archiveWrite(CArchive& archive, T value) {
    return guarded([&] { archive.writeValue(value); });
}

inline ErrorNumber archiveReadByteSafe(CArchive& archive, BYTE& value) {
    return archiveRead(archive, value);
}
inline ErrorNumber archiveReadWordSafe(CArchive& archive, WORD& value) {
    return archiveRead(archive, value);
}
inline ErrorNumber archiveReadDWordSafe(CArchive& archive, DWORD& value) {
    return archiveRead(archive, value);
}
inline ErrorNumber archiveReadLongSafe(CArchive& archive, LONG& value) {
    return archiveRead(archive, value);
}
inline ErrorNumber archiveReadInt64Safe(CArchive& archive, std::int64_t& value) {
    return archiveRead(archive, value);
}
// `archiveReadBoolSafe` and `archiveReadShortAsLong` read 16 bits.
ErrorNumber archiveReadBoolSafe(CArchive& archive, bool& value);
ErrorNumber archiveReadShortAsLong(CArchive& archive, LONG& value);
ErrorNumber archiveReadDWordPair(CArchive& archive, DWORD& first, DWORD& second);
ErrorNumber archiveReadRectSafe(CArchive& archive, RECT& rectangle);
ErrorNumber archiveReadStringSafe(CArchive& archive, CString& text);

inline ErrorNumber archiveWriteByteSafe(CArchive& archive, BYTE value) {
    return archiveWrite(archive, value);
}
inline ErrorNumber archiveWriteWordSafe(CArchive& archive, WORD value) {
    return archiveWrite(archive, value);
}
inline ErrorNumber archiveWriteShortSafe(CArchive& archive, std::int16_t value) {
    return archiveWrite(archive, value);
}
inline ErrorNumber archiveWriteDWordSafe(CArchive& archive, DWORD value) {
    return archiveWrite(archive, value);
}
inline ErrorNumber archiveWriteLongSafe(CArchive& archive, LONG value) {
    return archiveWrite(archive, value);
}
inline ErrorNumber archiveWriteDoubleSafe(CArchive& archive, double value) {
    return archiveWrite(archive, value);
}
ErrorNumber archiveWriteRectSafe(CArchive& archive, const RECT& rectangle);
ErrorNumber archiveWriteStringSafe(CArchive& archive, TextView text);
ErrorNumber archiveWriteObjectSafe(CArchive& archive, const CObject* object);

// Reads the next object, which must be a T, and makes the caller its owner. Throws badIndex if the object
// already has another owner.
template <class T>
T* takeArchiveObject(CArchive& archive, ObjectOwner owner) {
    CObject* object = archive.ReadObject(&T::runtimeClass);
    if (object && !archive.giveObject(object, owner)) {
        throw CArchiveException(CArchiveException::Cause::badIndex);
    }
    return static_cast<T*>(object);
}

// Reads the next object, which must be a T, without taking ownership; null if the file has none.
// CArchive::takeOrphans returns the objects that are left without an owner.
template <class T>
ErrorNumber archiveReadObjectSafe(CArchive& archive, T*& object) {
    return guarded([&] { object = static_cast<T*>(archive.ReadObject(&T::runtimeClass)); });
}
// Reads the next object and makes the caller its only owner.
template <class T>
ErrorNumber archiveReadObjectSafe(CArchive& archive, std::unique_ptr<T>& object) {
    return guarded([&] { object.reset(takeArchiveObject<T>(archive, ObjectOwner::one)); });
}
// Reads the next object and makes the caller one of its users, which share it by reference counting.
template <class T>
ErrorNumber archiveReadObjectSafe(CArchive& archive, CountedPtr<T>& object) {
    return guarded([&] { object = takeArchiveObject<T>(archive, ObjectOwner::counted); });
}

}  // namespace varnock
