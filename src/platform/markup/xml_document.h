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
    // The text before the first element inside.
    CString text;
    std::vector<XmlElement> children;

    // None when the element doesn't have it.
    const CString* attribute(TextView attributeName) const noexcept {
        for (const auto& [key, value] : attributes) {
            if (key == attributeName) return &value;
        }
        return nullptr;
    }
};

// The document's element; none, with the reason, for a text that is no document. Nothing outside the text is
// ever read, and document types, which could define entities, are refused.
std::optional<XmlElement> parseXml(TextView text, CString& reason);
// Of an element whose names are sound. Characters that XML doesn't allow become U+FFFD.
CString writeXml(const XmlElement& element);

}  // namespace varnock
