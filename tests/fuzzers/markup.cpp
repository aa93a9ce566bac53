// Reads any text as HTML and as XML.
#include "model/text/html_reader.h"
#include "model/text/text_style.h"
#include "platform/markup/xml_document.h"
#include "platform/text/code_page.h"
#include "support/placed_objects.h"

using namespace varnock;

namespace {

// Decodes each input as UTF-8 and hands the same text to the HTML reader and then to the XML
// parser. Their results are dropped, since bad markup may fail. One static object serves the whole
// run.
class Markup : public PlacedObjects {
public:
    void TestBody() override {}
    void read(TextView text) {
        RDTextContent content;
        interpretHtml(content, text, {}, {font()}, report()).ignore();
        CString reason;
        parseXml(text, reason);
    }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static Markup markup;
    markup.read(fromUtf8({reinterpret_cast<const char*>(data), size}));
    return 0;
}
