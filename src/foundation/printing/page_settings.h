// The page settings as reports store them.
#pragma once

#include "foundation/records/record_fields.h"
#include "platform/printing/print_device.h"

namespace varnock {

// A copy of the settings that are there and marked as present; the others get their defaults.
DEVMODEW presentSettings(const DEVMODEW& settings);

ErrorNumber savePageSettings(TslvStream& stream, const DEVMODEW& settings);
ErrorNumber loadPageSettings(TslvStream& stream, DEVMODEW& settings);

// Twips. A margin that is not set is left to the printer.
struct PageMargins {
    static constexpr LONG notSet = std::numeric_limits<LONG>::min();

    LONG left = notSet;
    LONG top = notSet;
    LONG right = notSet;
    LONG bottom = notSet;

    // Takes over those that are set.
    void merge(const PageMargins& other);
    void fields(RecordFields& record);

    friend bool operator==(const PageMargins&, const PageMargins&) = default;
};

}  // namespace varnock
