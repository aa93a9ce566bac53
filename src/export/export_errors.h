// The errors of exports, printing and rendering.
#pragma once

#include "foundation/errors/error_number.h"

namespace varnock::errors {

inline constexpr ErrorNumber exportModuleListsFailed{30081};
inline constexpr ErrorNumber noExportModules{30083};
inline constexpr ErrorNumber exportFailed{30084};
inline constexpr ErrorNumber exportStreamFailed{30085};
inline constexpr ErrorNumber exportCursorFailed{30086};
inline constexpr ErrorNumber exportModulesNotFound{30090};
inline constexpr ErrorNumber exportModulesNotListed{30094};
inline constexpr ErrorNumber formatOptionsNotEncoded{30099};
inline constexpr ErrorNumber destinationOptionsNotEncoded{30100};
inline constexpr ErrorNumber formatOptionsNotDecoded{30101};
inline constexpr ErrorNumber destinationOptionsNotDecoded{30102};
inline constexpr ErrorNumber handOverFailed{30103};
inline constexpr ErrorNumber formatEntryPointMissing{30104};
inline constexpr ErrorNumber formatModuleNotInitialized{30105};
inline constexpr ErrorNumber destinationModuleNotInitialized{30109};
inline constexpr ErrorNumber exportModuleVersion{30110};
inline constexpr ErrorNumber exportFormatNotFound{30112};
inline constexpr ErrorNumber noPagesExported{30113};
inline constexpr ErrorNumber exportModuleMissing{30444};
inline constexpr ErrorNumber invalidParentWindow{30466};
inline constexpr ErrorNumber readingNotFinished{30511};
inline constexpr ErrorNumber searchedTextNotFound{31409};
inline constexpr ErrorNumber nothingToDrillInto{31415};
inline constexpr ErrorNumber invalidExportOptions{31416};
inline constexpr ErrorNumber searchedRecordNotFound{31428};
inline constexpr ErrorNumber printJobFailed{31569};
inline constexpr ErrorNumber firstPageBeyondEnd{31571};

}  // namespace varnock::errors
