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

// With an arena, the record gets copies of the texts and of the condition formulas. Without an arena, it
// points into `options` and has no formulas, which evaluated options don't need.
void fillRecord(ExportObjectFormatRecord& record, const RDReportObjectFormatInstance& options,
                RecordArena* arena);
// Sets the text that is shown instead of the value if a formula has computed one, even an empty one.
void setDisplayString(ExportObjectFormatRecord& record, const RDReportObjectFormat& designed,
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

// Creates the record of a value's format for the oldest modules, which get lines and columns instead of
// areas. Returns null for values without a format, such as pictures.
void* makeValueRecord(RecordArena& arena, RDReportObject& object);
void applyValueRecord(const void* record, RDFieldFormat& format, ValueType type);

// Returns null if the option has no formula.
ExportText formulaTextOf(const RDFormatOptionsBase& options, ConditionId id, RecordArena& arena);

}  // namespace varnock
