// The conversion of texts and bytes for HTML and XML.
#pragma once

#include <initializer_list>
#include <span>
#include <string>
#include <vector>

#include "platform/drawing/metafile.h"
#include "platform/text/string.h"

namespace varnock::kit {

// Escapes a text for elements and for attributes in either kind of quotes. Characters that XML forbids become
// U+FFFD.
std::string escaped(TextView text);
void appendEscaped(std::string& bytes, TextView text);
std::string base64(std::span<const BYTE> bytes);
// Joins the parts in one step, without a temporary string for each "+".
std::string joined(std::initializer_list<std::string_view> parts);
// Return a PNG file of a packed bitmap or a drawing; empty if it is invalid.
std::vector<BYTE> pngOf(std::span<const BYTE> packedBitmap);
std::vector<BYTE> pngOf(const Metafile& drawing);

}  // namespace varnock::kit
