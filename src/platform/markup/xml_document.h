// Small XML documents as trees in memory.
#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "platform/text/string.h"

namespace varnock {

struct XmlElement {
    CString name;
    std::vector<std::pair<CString, CString>> attributes;
    // The text before the first child element.
    CString text;
    std::vector<XmlElement> children;

    // Returns null if the element doesn't have the attribute.
    const CString* attribute(TextView attributeName) const noexcept {
        for (const auto& [key, value] : attributes) {
            if (key == attributeName) return &value;
        }
        return nullptr;
    }
};

// Returns the root element, or none and the reason if the text isn't a valid document. Never reads anything
// outside the text, and rejects document types, which could define entities.
std::optional<XmlElement> parseXml(TextView text, CString& reason);
// Writes an element with valid names. Characters that XML doesn't allow become U+FFFD.
CString writeXml(const XmlElement& element);

}  // namespace varnock
