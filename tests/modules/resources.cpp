#include "platform/modules/resources.h"

namespace {

using namespace varnock;

constexpr ResourceText texts[]{{14531, u"Datei nicht gefunden."}, {14599, u"Neu"}};
constexpr DialogTemplate dialogs[]{{130, u"Export", u"Helv", 8, {}, 0, nullptr}};

}  // namespace

extern "C" {
#pragma GCC visibility push(default)

extern const ResourceTable VarnockResources;
const ResourceTable VarnockResources{2, texts, 1, dialogs};

DWORD GetResDllVersion() {
    return 7;
}

#pragma GCC visibility pop
}
