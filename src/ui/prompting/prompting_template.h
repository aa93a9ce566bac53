// The layout of the prompting dialog.
#pragma once

#include "ui/framework/template_dialog.h"
#include "ui/prompting/prompt_slot.h"

namespace varnock::prompt_item {

inline constexpr DWORD parameterList = 17588;
inline constexpr DWORD promptText = 17382;
inline constexpr DWORD setToNull = 17653;
inline constexpr DWORD discreteLabel = 17657;
inline constexpr PromptSlot::Ids discreteSlot{17806, 17655, 17399, 17400};
inline constexpr DWORD addDiscrete = 17654;
inline constexpr DWORD rangeSeparator = 17561;
inline constexpr DWORD startLabel = 17553;
inline constexpr PromptSlot::Ids startSlot{17807, 17535, 17401, 17403};
inline constexpr DWORD includeStart = 17557;
inline constexpr DWORD endLabel = 17554;
inline constexpr PromptSlot::Ids endSlot{17808, 16926, 17404, 17405};
inline constexpr DWORD includeEnd = 17558;
inline constexpr DWORD noLowerBound = 17559;
inline constexpr DWORD noUpperBound = 17560;
inline constexpr DWORD addRange = 17536;
inline constexpr DWORD listSeparator = 17562;
inline constexpr DWORD listHeader = 17661;
inline constexpr DWORD valueList = 17402;
inline constexpr DWORD deleteEntry = 17564;

const DialogTemplate& layout();

}  // namespace varnock::prompt_item
