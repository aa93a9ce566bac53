// HTML texts of any quality as trees in memory: missing tags are added, and meaningless ones ignored.
#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "platform/text/string.h"

namespace varnock {

struct HtmlNode {
    CString name;  // an element's name in lower case; empty for a text
    CString text;  // the text with its entities replaced
    std::vector<std::pair<CString, CString>> attributes;
    std::vector<HtmlNode> children;
    bool isSelfClosed = false;  // <br/>

    bool isText() const noexcept { return name.empty(); }
    // Returns the first child element with this name, or null.
    const HtmlNode* child(TextView childName) const noexcept {
        for (const HtmlNode& node : children) {
            if (node.name == childName) return &node;
        }
        return nullptr;
    }
};

// Returns the root, which contains the element "html". None if the text is nested too deeply or would take
// too much memory or time.
std::optional<HtmlNode> parseHtml(TextView text);

}  // namespace varnock
