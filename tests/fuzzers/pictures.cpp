// Reads any bytes as a picture, and draws it. Other drawings on the same paper must still work afterwards.
#include <cstdlib>

#include "platform/com/stock_objects.h"
#include "platform/documents/stock_picture.h"
#include "support/ink.h"

using namespace varnock;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    CountedPtr<IPictureDisp> picture;
    if (failed(varnockCreatePicture(data, size, picture.out()))) return 0;
    static const BitmapPtr sheet = whitePaper(100, 100);
    static const DeviceContextPtr paper = createBitmapContext(sheet);
    pictureOfObject(picture.get()).draw(*paper, {0, 0, 100, 100});
    for (const COLORREF colour : {white, black}) {
        paper->fillRect({0, 0, 2, 2}, Brush::solid(colour));
        if ((sheet->pixel(0, 0) & 0xFFFFFF) != colour) std::abort();
    }
    return 0;
}
