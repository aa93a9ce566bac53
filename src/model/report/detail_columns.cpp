/*
 * Reads the column layout from an archive, and reads or writes it as a record; the two formats
 * hold the same values in the same order.
 */
#include "model/report/detail_columns.h"

#include "foundation/archives/archive_fields.h"
#include "foundation/records/record_fields.h"

namespace varnock {

void DetailColumnLayout::fields(RecordFields& record) {
    record.string(text1);
    record.string(text2);
    for (LONG* length : {&detailWidth, &detailHeight, &horizontalGap, &verticalGap}) record.int32(*length);
    // The direction is packed in the record but takes a plain 16-bit field in the archive, so the
    // two lists can't be shared.
    record.packed15(direction);
    record.int16(groupsFormatted);
}

ErrorNumber DetailColumnLayout::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive);
    const WORD version = fields.version(0x0501, 0);
    fields.string(text1);
    fields.string(text2);
    for (LONG* length : {&detailWidth, &detailHeight, &horizontalGap, &verticalGap}) fields.int32(*length);
    fields.int16(direction);
    // Archives of earlier versions end before this flag, which then keeps its current value.
    if (version >= 0x0501) fields.int16(groupsFormatted);
    return fields.error();
}

}  // namespace varnock
