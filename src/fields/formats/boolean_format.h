// The format of Boolean values, which selects the words for true and false.
#pragma once

#include "fields/formats/conditioned_format.h"
#include "fields/formats/format_types.h"

namespace varnock {

class RDBooleanFieldFormatInstance : public FormatRecord<RDBooleanFieldFormatInstance> {
    VARNOCK_RUNTIME_CLASS(RDBooleanFieldFormatInstance)

    static const FormatDescription& description();

    BooleanOutputType outputType = BooleanOutputType::trueOrFalse;

    // Gets the word for `value`, such as "Yes". Returns false if there is no such word.
    bool getWord(bool value, CString& word) const;

    void fields(RecordFields& record);
    void archiveFields(ArchiveFields& archive);
};

class RDBooleanFieldFormat : public ConditionedFormat<RDBooleanFieldFormatInstance> {
    VARNOCK_RUNTIME_CLASS(RDBooleanFieldFormat)
};

}  // namespace varnock
