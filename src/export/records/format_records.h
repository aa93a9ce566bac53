// Converts format options between the report's own objects and the records that modules read.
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

// With an arena, the record gets copies of the texts and of the condition formulas' texts. Without an arena,
// it points into the options and has no formulas, which is enough for options that were evaluated for one
// call.
void fillRecord(ExportObjectFormatRecord& record, const RDReportObjectFormatInstance& options,
                RecordArena* arena);
// Sets the display string if a formula has computed it, because even an empty string then replaces the value.
void takeDisplayString(ExportObjectFormatRecord& record, const RDReportObjectFormat& designed,
                       const RDReportObjectFormatInstance& evaluated);
void fillRecord(ExportBorderRecord& record, const RDAdornmentTypeInstance& options, RecordArena* arena);
void fillRecord(ExportSectionOptionsRecord& record, const RDSectionOptionsInstance& options,
                RecordArena* arena);
// Fills those records of the block that exist and that values of the type use.
void fillRecords(const ExportRecordBlock& block, const RDFieldFormatInstance& format, ValueType type,
                 RecordArena* arena);

// Creates a block with the common record and the record for the type. Without a type, adds the records for
// all types.
ExportRecordBlock& makeRecordBlock(RecordArena& arena, const RecordOrigin& origin,
                                   std::optional<ValueType> type);
// Copies what a module has changed in the records to the format.
void applyRecords(const ExportRecordBlock& block, RDFieldFormat& format, ValueType type);

// Creates the short record for modules that get lines and columns, or returns null for a type without one.
void* makeValueRecord(RecordArena& arena, RDReportObject& object);
void applyValueRecord(const void* record, RDFieldFormat& format, ValueType type);

// Returns null if the option has no formula.
ExportText formulaTextOf(const RDFormatOptionsBase& options, ConditionId id, RecordArena& arena);

}  // namespace varnock
