// Fonts and number formats as the chart engine has them.
#pragma once

#include <optional>

#include "charts/engine/engine_types.h"
#include "charts/model/chart_settings.h"

namespace varnock {

chart::FontFace toEngineFace(const LOGFONTW& font);

// None for the custom format.
std::optional<chart::NumberFormat> toEngineFormat(ChartNumberFormat format);
ChartNumberFormat fromEngineFormat(const chart::NumberFormat& format);
// Whatever suits the numbers.
chart::NumberFormat generalAxisFormat();
// In the order and with the separators that dates have by default.
chart::NumberFormat buildDateAxisFormat();

// The engine's texts have a fixed room, and may fill it.
template <std::size_t length>
TextView engineText(const char16_t (&room)[length]) {
    const TextView whole(room, length);
    return whole.substr(0, whole.find(u'\0'));
}

}  // namespace varnock
