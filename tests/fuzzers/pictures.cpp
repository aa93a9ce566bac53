// Reads any bytes as a picture, and draws it.
#include "platform/com/stock_objects.h"
#include "platform/documents/stock_picture.h"
#include "support/ink.h"

using namespace varnock;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    CountedPtr<IPictureDisp> picture;
    if (failed(varnockCreatePicture(data, size, picture.out()))) return 0;
    static const DeviceContextPtr paper = createBitmapContext(whitePaper(100, 100));
    pictureOfObject(picture.get()).draw(*paper, {0, 0, 100, 100});
    return 0;
}
