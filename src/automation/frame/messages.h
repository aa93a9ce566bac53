// The refusals that members of several interfaces share.
#pragma once

#include "automation/frame/outcome.h"

namespace varnock::refusal {

inline constexpr Outcome invalidFieldName = Outcome::message(30411);
inline constexpr Outcome invalidFormulaName = Outcome::message(30412);
inline constexpr Outcome invalidSortDirection = Outcome::message(30413);
inline constexpr Outcome invalidSection = Outcome::message(30420);
inline constexpr Outcome invalidSummaryField = Outcome::message(30423);
inline constexpr Outcome invalidGroupCondition = Outcome::message(30425);
inline constexpr Outcome invalidValueType = Outcome::message(30468);
inline constexpr Outcome invalidGroupNumber = Outcome::message(30473);
inline constexpr Outcome negativeValue = Outcome::message(30475);
inline constexpr Outcome invalidLineStyle = Outcome::message(30478);
inline constexpr Outcome fieldInUse = Outcome::message(30493);
inline constexpr Outcome invalidSummaryType = Outcome::message(30506);
inline constexpr Outcome invalidName = Outcome::message(31410);
inline constexpr Outcome notSupported = Outcome::message(errors::notSupported);

}  // namespace varnock::refusal
