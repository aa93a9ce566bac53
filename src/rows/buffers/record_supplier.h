// Supplies what a record's buffer doesn't have yet. The data source implements it.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/base/counted_ptr.h"

namespace varnock {

class DSConstantRecordBuffer;
class DSRecordValueCache;
class RDFormulaFieldDefinitionBase;
struct FieldSlot;

class RecordSupplier {
public:
    // Loads the stored bytes of the record at `record.viewPosition`, and calls `record.setImagesLoaded`.
    virtual ErrorNumber loadImages(DSRecordValueCache& record) = 0;
    // Loads the memo or blob of this slot (with `storeMemo`), or the long text (with `addLongText`), into
    // the record.
    virtual ErrorNumber loadLongValue(DSRecordValueCache& record, const FieldSlot& slot) = 0;
    // Stores the summary's value for the record's group (with `storeFieldValue`), and possibly the other
    // summaries of its level. If it stores nothing, the summary is null.
    virtual ErrorNumber computeSummary(DSRecordValueCache& record, const FieldSlot& summary) = 0;
    // Evaluates the formula with a temporary cursor on the record, for callers without a cursor.
    virtual ErrorNumber evaluateOnRecord(DSRecordValueCache& record,
                                         RDFormulaFieldDefinitionBase& formula) = 0;
    // Finds the first record of the record's group at this level. Leaves `first` unchanged if `record` itself
    // is the first, or if the group is that of all records outside the top or bottom groups.
    virtual ErrorNumber findFirstOfGroup(const DSRecordValueCache& record, WORD level,
                                         CountedPtr<DSRecordValueCache>& first) = 0;
    virtual DSConstantRecordBuffer& getConstantRecord() = 0;

protected:
    ~RecordSupplier() = default;
};

}  // namespace varnock
