// Charts in the formats that take pictures.
#include "charts/charted_sales.h"
#include "exported_sales.h"
#include "platform/drawing/picture_decoder.h"

namespace varnock {
namespace {

TEST(ExportedCharts, ArePicturesOfTheirBarsInHtmlAndXml) {
    ExportedSales sales(50, 1);
    charts::addGroupChart(sales, sales.header(0));
    sales.addText(u"Below", sales.footer(0), {0, 0, 2000, 240});
    for (const auto& [format, width] :
         {std::pair{ExportFormatType::html40, 480}, {ExportFormatType::xml, 960}}) {
        const std::string png = askPython(sales.folder, sales.exportAs(format), R"(
import base64, re
sys.stdout.buffer.write(base64.b64decode(re.search(r'iVBOR[A-Za-z0-9+/=\s]+', open(path).read())[0])))");
        const GlobalBlockPtr packed =
            decodePicture({reinterpret_cast<const BYTE*>(png.data()), png.size()}).bitmap;
        ASSERT_TRUE(packed);
        const BitmapPtr picture = Bitmap::fromPacked(packed->bytes());
        EXPECT_EQ(picture->width(), width);
        // Low in the first bar.
        const COLORREF colour = picture->pixel(width / 5, picture->height() * 3 / 4);
        EXPECT_NEAR(redOf(colour), 99, 4);
        EXPECT_NEAR(blueOf(colour), 165, 4);
        EXPECT_THAT(sales.folder.read("out"), HasSubstr("Below"));
    }
}

}  // namespace
}  // namespace varnock
