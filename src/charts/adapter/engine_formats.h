// Converts fonts and number formats for the chart engine.
#pragma once

#include <optional>

#include "charts/engine/engine_types.h"
#include "charts/model/chart_settings.h"

namespace varnock {

chart::FontFace toEngineFace(const LOGFONTW& font);

// Returns none for the custom format.
std::optional<chart::NumberFormat> toEngineFormat(ChartNumberFormat format);
ChartNumberFormat fromEngineFormat(const chart::NumberFormat& format);
// Returns a format that adapts to the numbers.
chart::NumberFormat generalAxisFormat();
// Returns a date format with the order and separators that dates have by default.
chart::NumberFormat buildDateAxisFormat();

// Returns the text in a buffer of the engine. A text that fills the buffer has no closing zero.
template <std::size_t length>
TextView engineText(const char16_t (&room)[length]) {
    const TextView whole(room, length);
    return whole.substr(0, whole.find(u'\0'));
}

}  // namespace varnock
