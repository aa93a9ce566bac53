// The page settings as reports store them.
#pragma once

#include "foundation/records/record_fields.h"
#include "platform/printing/print_device.h"

namespace varnock {

// Returns a copy with the settings that are marked as present. The others get their defaults.
DEVMODEW presentSettings(const DEVMODEW& settings);

ErrorNumber savePageSettings(TslvStream& stream, const DEVMODEW& settings);
ErrorNumber loadPageSettings(TslvStream& stream, DEVMODEW& settings);

// The margins in twips. The printer decides those that aren't set.
struct PageMargins {
    static constexpr LONG notSet = std::numeric_limits<LONG>::min();

    LONG left = notSet;
    LONG top = notSet;
    LONG right = notSet;
    LONG bottom = notSet;

    // Copies the margins that are set in `other`.
    void merge(const PageMargins& other);
    void fields(RecordFields& record);

    friend bool operator==(const PageMargins&, const PageMargins&) = default;
};

}  // namespace varnock
