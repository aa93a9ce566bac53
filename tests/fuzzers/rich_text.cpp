// Reads any text as RTF, before and after the removal of groups that no page shows.
#include "model/text/rich_text_content.h"
#include "platform/markup/rich_text_groups.h"
#include "platform/text/code_page.h"
#include "support/placed_objects.h"

using namespace varnock;

namespace {

class RichText : public PlacedObjects {
public:
    void TestBody() override {}
    void read(TextView text) {
        RDTextContent content;
        interpretRichText(content, text, report()).ignore();
        std::u16string shorter(text);
        removeUnseenGroups(shorter);
        interpretRichText(content, shorter, report()).ignore();
    }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static RichText text;
    text.read(fromUtf8({reinterpret_cast<const char*>(data), size}));
    return 0;
}
