#include "foundation/archives/archive_values.h"

namespace varnock {

ErrorNumber archiveReadBoolSafe(CArchive& archive, bool& value) {
    return guarded([&] { value = archive.readValue<WORD>() != 0; });
}

ErrorNumber archiveReadShortAsLong(CArchive& archive, LONG& value) {
    return guarded([&] { value = archive.readValue<std::int16_t>(); });
}

ErrorNumber archiveReadDWordPair(CArchive& archive, DWORD& first, DWORD& second) {
    if (ErrorNumber error = archiveReadDWordSafe(archive, first)) return error;
    return archiveReadDWordSafe(archive, second);
}

ErrorNumber archiveReadRectSafe(CArchive& archive, RECT& rectangle) {
    for (LONG* side : {&rectangle.left, &rectangle.top, &rectangle.right, &rectangle.bottom}) {
        if (ErrorNumber error = archiveReadLongSafe(archive, *side)) return error;
    }
    return errors::none;
}

ErrorNumber archiveReadStringSafe(CArchive& archive, CString& text) {
    return guarded([&] { text = archive.readString(); });
}

ErrorNumber archiveWriteRectSafe(CArchive& archive, const RECT& rectangle) {
    for (const LONG side : {rectangle.left, rectangle.top, rectangle.right, rectangle.bottom}) {
        if (ErrorNumber error = archiveWriteLongSafe(archive, side)) return error;
    }
    return errors::none;
}

ErrorNumber archiveWriteStringSafe(CArchive& archive, TextView text) {
    return guarded([&] { archive.writeString(text); });
}

ErrorNumber archiveWriteObjectSafe(CArchive& archive, const CObject* object) {
    return guarded([&] { archive.WriteObject(object); });
}

}  // namespace varnock
