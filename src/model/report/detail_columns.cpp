#include "model/report/detail_columns.h"

#include "foundation/archives/archive_fields.h"
#include "foundation/records/record_fields.h"

namespace varnock {

void DetailColumnLayout::fields(RecordFields& record) {
    record.string(text1);
    record.string(text2);
    for (int i = 0; i < 4; ++i) record.int32(values[i]);
    record.packed15(values[4]);
    record.int16(groupsFormatted);
}

ErrorNumber DetailColumnLayout::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive);
    const WORD version = fields.version(0x0501, 0);
    fields.string(text1);
    fields.string(text2);
    for (int i = 0; i < 4; ++i) fields.int32(values[i]);
    fields.int16(values[4]);
    if (version >= 0x0501) fields.int16(groupsFormatted);
    return fields.error();
}

}  // namespace varnock
