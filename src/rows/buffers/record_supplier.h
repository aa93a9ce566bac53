// Where a record's buffer gets what it doesn't hold yet. The data source implements it.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/base/counted_ptr.h"

namespace varnock {

class DSConstantRecordBuffer;
class DSRecordValueCache;
class RDFormulaFieldDefinitionBase;
struct FieldPlace;

class RecordSupplier {
public:
    // Writes the images of the record at the cache's position into it, and calls its `setImagesLoaded`.
    virtual ErrorNumber loadImages(DSRecordValueCache& record) = 0;
    // Gives the record its memo or blob (`storeMemo`) or its long text (`addLongText`) for that place.
    virtual ErrorNumber loadLongValue(DSRecordValueCache& record, const FieldPlace& place) = 0;
    // Stores the summary's value for the group that holds the record (`storeFieldValue`), and may store the
    // others of that level with it. Where it stores nothing, the summary is null.
    virtual ErrorNumber computeSummary(DSRecordValueCache& record, const FieldPlace& summary) = 0;
    // For a caller that has no cursor: evaluates the formula with a temporary one on the record.
    virtual ErrorNumber evaluateOnRecord(DSRecordValueCache& record,
                                         RDFormulaFieldDefinitionBase& formula) = 0;
    // The first record of the group of that level that holds the record. None when it is the record itself,
    // or when the group is that of the others.
    virtual ErrorNumber findFirstOfGroup(const DSRecordValueCache& record, WORD level,
                                         CountedPtr<DSRecordValueCache>& first) = 0;
    virtual DSConstantRecordBuffer& getConstantRecord() = 0;

protected:
    ~RecordSupplier() = default;
};

}  // namespace varnock
