// Charts in export formats that contain pictures.
#include "charts/charted_sales.h"
#include "exported_sales.h"

namespace varnock {
namespace {

TEST(ExportedCharts, ArePicturesOfTheirBarsInHtmlAndXml) {
    ExportedSales sales(50, 1);
    charts::addGroupChart(sales, sales.header(0));
    sales.addText(u"Below", sales.footer(0), {0, 0, 2000, 240});
    for (const auto& [format, width] :
         {std::pair{ExportFormatType::html40, 480}, {ExportFormatType::xml, 960}}) {
        const BitmapPtr picture = pictureIn(sales.folder, sales.exportAs(format));
        ASSERT_TRUE(picture);
        EXPECT_EQ(picture->width(), width);
        // This pixel is in the lower part of the first bar.
        const COLORREF colour = picture->pixel(width / 5, picture->height() * 3 / 4);
        EXPECT_NEAR(redOf(colour), 99, 4);
        EXPECT_NEAR(blueOf(colour), 165, 4);
        EXPECT_THAT(sales.folder.read("out"), HasSubstr("Below"));
    }
}

}  // namespace
}  // namespace varnock
