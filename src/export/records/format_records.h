// Between the records of options that the report keeps and those that modules read.
#pragma once

#include <optional>

#include "export/records/record_arena.h"
#include "fields/value_types.h"

namespace varnock {

class RDAdornmentTypeInstance;
class RDFieldFormat;
class RDFieldFormatInstance;
class RDFormatOptionsBase;
class RDReportObjectFormat;
class RDReportObjectFormatInstance;
class RDSectionOptionsInstance;
enum class ConditionId : LONG;

// With an arena a record gets copies of the texts, and those of the condition formulas. Without, it points
// into the options and has no formulas: modules see evaluated options only for a moment.
void fillRecord(ExportObjectFormatRecord& record, const RDReportObjectFormatInstance& options,
                RecordArena* arena);
// With a formula, even an empty text stands in place of the value.
void takeDisplayString(ExportObjectFormatRecord& record, const RDReportObjectFormat& designed,
                       const RDReportObjectFormatInstance& evaluated);
void fillRecord(ExportBorderRecord& record, const RDAdornmentTypeInstance& options, RecordArena* arena);
void fillRecord(ExportSectionOptionsRecord& record, const RDSectionOptionsInstance& options,
                RecordArena* arena);
// Fills those of the block's records that are there and that values of the type use.
void fillRecords(const ExportRecordBlock& block, const RDFieldFormatInstance& format, ValueType type,
                 RecordArena* arena);

// With the common record and the one for the type; for none, with all.
ExportRecordBlock& makeRecordBlock(RecordArena& arena, const RecordOrigin& origin,
                                   std::optional<ValueType> type);
// Brings what a module has changed in the records into the format.
void applyRecords(const ExportRecordBlock& block, RDFieldFormat& format, ValueType type);

// The short forms that modules of lines and columns get; none for a type without one.
void* makeValueRecord(RecordArena& arena, RDReportObject& object);
void applyValueRecord(const void* record, RDFieldFormat& format, ValueType type);

// Null when the option has none.
ExportText formulaTextOf(const RDFormatOptionsBase& options, ConditionId id, RecordArena& arena);

}  // namespace varnock
