// Texts and bytes as they may stand in HTML and XML.
#pragma once

#include <initializer_list>
#include <span>
#include <string>
#include <vector>

#include "platform/drawing/metafile.h"
#include "platform/text/string.h"

namespace varnock::kit {

// Fit for elements and for attributes in either kind of quotes. Characters that XML forbids become U+FFFD.
std::string escaped(TextView text);
void appendEscaped(std::string& bytes, TextView text);
std::string base64(std::span<const BYTE> bytes);
// In one step, without a string for each "+".
std::string joined(std::initializer_list<std::string_view> parts);
// A PNG file of a packed bitmap; empty when it is none.
std::vector<BYTE> pngOf(std::span<const BYTE> packedBitmap);
std::vector<BYTE> pngOf(const Metafile& drawing);

}  // namespace varnock::kit
