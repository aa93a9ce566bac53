// Highlighting rules as formulas.
#pragma once

#include "fields/formats/condition_ids.h"
#include "fields/formats/condition_slot.h"

namespace varnock {

class HighlightingItem;
class RDFieldManager;

// The rule's test as formula text, such as "CurrentFieldValue in 1 to 5".
CString buildConditionText(const HighlightingItem& rule);

// Bits of a colour that is none.
inline constexpr COLORREF defaultColourFlag = 0x02000000;  // nothing changes
inline constexpr COLORREF noColourFlag = 0x04000000;

CString colourToFormulaText(COLORREF colour, bool& isDefault);

// A new formula for what the condition id names, in use and compiled.
ErrorNumber createConditionFormulaFromText(RDFieldManager& manager, const CString& text, ConditionId id,
                                           RDFieldDefinition* formattedField, ConditionSlot& slot);

}  // namespace varnock
