// HTML texts of any quality as trees in memory: what is missing is put in, what makes no sense is left out.
#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "platform/text/string.h"

namespace varnock {

struct HtmlNode {
    CString name;  // of an element, in small letters; empty for a text
    CString text;  // with its entities replaced
    std::vector<std::pair<CString, CString>> attributes;
    std::vector<HtmlNode> children;
    bool isSelfClosed = false;  // <br/>

    bool isText() const noexcept { return name.empty(); }
    // The first element of this name right inside, or none.
    const HtmlNode* child(TextView childName) const noexcept {
        for (const HtmlNode& node : children) {
            if (node.name == childName) return &node;
        }
        return nullptr;
    }
};

// The root, with the element "html" in it. None for a text whose elements are nested without measure.
std::optional<HtmlNode> parseHtml(TextView text);

}  // namespace varnock
