// The format options that apply to values of all types.
#pragma once

#include "fields/formats/conditioned_format.h"

namespace varnock {

// Of the two flags, only `suppressIfDuplicated` can be set by a formula; `useSystemDefaults` has
// no condition id.
class RDCommonFieldFormatInstance : public FormatRecord<RDCommonFieldFormatInstance> {
    VARNOCK_RUNTIME_CLASS(RDCommonFieldFormatInstance)

    RDCommonFieldFormatInstance();
    static const FormatDescription& description();

    bool suppressIfDuplicated = false;
    bool useSystemDefaults = true;

    void fields(RecordFields& record);
    void archiveFields(ArchiveFields& archive);
    void pageFields(RecordFields& record);
};

// Declares no options of its own; they come from the instance class, and `ConditionedFormat` is
// the layer between the two.
class RDCommonFieldFormat : public ConditionedFormat<RDCommonFieldFormatInstance> {
    VARNOCK_RUNTIME_CLASS(RDCommonFieldFormat)
};

}  // namespace varnock
