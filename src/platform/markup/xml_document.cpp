#include "platform/markup/xml_document.h"

#include <libxml/parser.h>
#include <libxml/tree.h>

#include <climits>
#include <memory>

#include "platform/text/code_page.h"
#include "platform/threads/stack_room.h"

namespace varnock {

namespace {

CString textOf(const xmlChar* text) {
    return text ? fromUtf8(reinterpret_cast<const char*>(text)) : CString();
}

bool isText(const xmlNode& node) {
    return node.type == XML_TEXT_NODE || node.type == XML_CDATA_SECTION_NODE;
}

// Returns none if the stack has no room for the nested elements.
std::optional<XmlElement> elementFrom(const xmlNode& node) {
    if (!hasStackRoom()) return {};
    XmlElement element;
    element.name = textOf(node.name);
    for (const xmlAttr* attribute = node.properties; attribute; attribute = attribute->next) {
        CString value;
        for (const xmlNode* part = attribute->children; part; part = part->next)
            value += textOf(part->content);
        element.attributes.emplace_back(textOf(attribute->name), value);
    }
    for (const xmlNode* child = node.children; child && isText(*child); child = child->next) {
        element.text += textOf(child->content);
    }
    for (const xmlNode* child = node.children; child; child = child->next) {
        if (child->type != XML_ELEMENT_NODE) continue;
        std::optional<XmlElement> made = elementFrom(*child);
        if (!made) return {};
        element.children.push_back(std::move(*made));
    }
    return element;
}

void appendEscapedXml(CString& xml, TextView text) {
    for (const char16_t character : text) {
        if (TextView(u"<>&\"\t\n\r").find(character) != TextView::npos) {
            xml += u"&#" + fromUtf8(std::to_string(character)) + u';';
        } else {
            xml += character < u' ' || character >= 0xFFFE ? u'\uFFFD' : character;
        }
    }
}

}  // namespace

CString writeXml(const XmlElement& element) {
    CString xml = u"<" + element.name;
    for (const auto& [name, value] : element.attributes) {
        xml += u" " + name + u"=\"";
        appendEscapedXml(xml, value);
        xml += u'"';
    }
    if (element.text.empty() && element.children.empty()) return xml + u"/>";
    xml += u'>';
    appendEscapedXml(xml, element.text);
    for (const XmlElement& child : element.children) xml += writeXml(child);
    return xml + u"</" + element.name + u'>';
}

std::optional<XmlElement> parseXml(TextView text, CString& reason) {
    constexpr int options = XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;
    const std::string bytes = toUtf8(text);
    reason = u"The document is too large.";
    if (bytes.size() > INT_MAX) return {};
    xmlResetLastError();
    const std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)> document(
        xmlReadMemory(bytes.data(), static_cast<int>(bytes.size()), nullptr, "UTF-8", options), &xmlFreeDoc);
    const xmlNode* root = document ? xmlDocGetRootElement(document.get()) : nullptr;
    if (!root) {
        const auto* error = xmlGetLastError();
        reason = error && error->message ? fromUtf8(error->message) : CString(u"There is no document.");
        reason.trimRight();
        return {};
    }
    reason = u"Document types are not supported.";
    if (document->intSubset || document->extSubset) return {};
    std::optional<XmlElement> element = elementFrom(*root);
    reason = element ? u"" : u"The elements are nested too deep.";
    return element;
}

}  // namespace varnock
