#include "foundation/printing/printer.h"

#include <gtest/gtest.h>

#include "foundation/files/memory_files.h"
#include "foundation/printing/page_settings.h"
#include "platform/settings/profile.h"
#include "support/temp_folder.h"
#include "support/text.h"

namespace varnock {

class PrinterTest : public testing::Test {
protected:
    PrinterTest() { profile::setFile(folder_.text("settings")); }
    ~PrinterTest() override { profile::setFile({}); }

    static DEVMODEW a4Landscape() {
        DEVMODEW settings;
        settings.dmFields = pageField::paperSize | pageField::orientation;
        settings.dmPaperSize = 9;
        settings.dmOrientation = DEVMODEW::landscape;
        settings.dmCopies = 5;  // ignored, because `dmFields` doesn't include it
        return settings;
    }

    TempFolder folder_;
    CString device_, driver_, port_;
};

TEST_F(PrinterTest, WithoutADefaultPrinterAStandInMeasuresPages) {
    std::unique_ptr<Printer> printer = createDefaultPrinter();
    EXPECT_TRUE(printer->isDefaultPrinter());
    EXPECT_EQ(printer->getPaperSize(), (SIZE{12240, 15840}));

    ASSERT_TRUE(profile::write(u"windows", u"device", u"PDF"));
    const DEVMODEW settings = a4Landscape();
    printer = createPrinterFromSettings(&settings);
    EXPECT_FALSE(printer->isRealPrinter());
    EXPECT_TRUE(printer->hasDC());
    EXPECT_EQ(printer->getPaperSize(), (SIZE{16839, 11907}));
    EXPECT_FALSE(printer->createContext(PrinterUse::print));
    printer->getNames(device_, driver_, port_);
    EXPECT_EQ(device_.view(), u"DISPLAY");

    ASSERT_TRUE(profile::write(u"windows", u"device", u"PDF, Own driver, FILE:"));
    printer = createPrinterFromSettings(&settings);
    EXPECT_TRUE(printer->isRealPrinter());
    EXPECT_EQ(printer->getPaperSize(), (SIZE{16838, 11906}));
    printer->getNames(device_, driver_, port_);
    EXPECT_EQ(driver_.view(), u"Own driver");
    RECT margins{1, 1, 1, 1};
    EXPECT_TRUE(printer->getMargins(margins));
    EXPECT_EQ(margins, RECT());
}

TEST_F(PrinterTest, EveryKindIsSavedAndLoaded) {
    TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
    SpecificPrinter named(u"Gone", u"Driver", u"Port");
    named.setSettings(a4Landscape());
    ASSERT_EQ(named.save(stream), errors::none);
    ASSERT_EQ(createDefaultPrinter()->save(stream), errors::none);
    ASSERT_EQ(createUnPrinter(nullptr)->save(stream), errors::none);
    ASSERT_EQ(saveFields(stream, [](RecordFields& record) { record.mark(99); }), errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);

    std::unique_ptr<Printer> printer;
    ASSERT_EQ(Printer::read(stream, printer), errors::none);
    printer->getNames(device_, driver_, port_);
    EXPECT_EQ(device_.view(), u"Gone");
    EXPECT_EQ(port_.view(), u"Port");
    EXPECT_FALSE(printer->hasDC());
    ASSERT_TRUE(printer->settings());
    EXPECT_EQ(printer->settings()->dmPaperSize, 9);
    EXPECT_EQ(printer->settings()->dmOrientation, DEVMODEW::landscape);
    EXPECT_EQ(printer->settings()->dmCopies, 0);
    ASSERT_EQ(Printer::read(stream, printer), errors::none);
    EXPECT_TRUE(printer->isDefaultPrinter());
    ASSERT_EQ(Printer::read(stream, printer), errors::none);
    EXPECT_FALSE(printer->isRealPrinter());
    EXPECT_EQ(Printer::read(stream, printer), errors::notSupported);
}

TEST_F(PrinterTest, AStoredPrinterUsesAPortThatExistsNow) {
    ASSERT_TRUE(profile::write(u"devices", u"Store", u"New driver,FILE:,LPT1:"));
    for (const auto& [stored, port] : {std::pair(u"COM1:", u"FILE:"), std::pair(u"lpt1:", u"LPT1:")}) {
        TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
        ASSERT_EQ(SpecificPrinter(u"Store", u"Old driver", stored).save(stream), errors::none);
        ASSERT_EQ(stream.rewind(), errors::none);
        std::unique_ptr<Printer> printer;
        ASSERT_EQ(Printer::read(stream, printer), errors::none);
        printer->getNames(device_, driver_, port_);
        EXPECT_EQ(driver_.view(), u"New driver");
        EXPECT_EQ(port_.view(), port);
        EXPECT_TRUE(printer->hasDC());
    }
}

TEST_F(PrinterTest, InvalidSettingsAreCorrected) {
    DEVMODEW settings;
    settings.dmFields = pageField::copies | pageField::printQuality | pageField::ditherType;
    settings.dmDitherType = 4;
    settings.dmDriverExtra = 1000;
    UnPrinter printer;
    printer.setSettings(settings);
    EXPECT_EQ(printer.settings()->dmScale, 100);
    EXPECT_EQ(printer.settings()->dmPrintQuality, -4);
    EXPECT_EQ(printer.settings()->dmCopies, 1);
    EXPECT_EQ(printer.settings()->dmFields, pageField::copies | pageField::ditherType);
    EXPECT_EQ(printer.settings()->dmDriverExtra, 0);
    EXPECT_EQ(presentSettings(settings).dmDitherType, 4u);
    settings.dmSize = offsetof(DEVMODEW, dmDitherType);
    EXPECT_EQ(presentSettings(settings).dmFields, pageField::copies | pageField::printQuality);
}

TEST_F(PrinterTest, PageSettingsOfNewerWritersAreRead) {
    TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
    ASSERT_EQ(stream.beginRecord(7, TslvStream::reportVersion, LengthWidth::two), errors::none);
    ASSERT_EQ(stream.writeInt32(0x08010000u | pageField::copies), errors::none);
    ASSERT_EQ(stream.writeInt16(3), errors::none);
    ASSERT_EQ(stream.writeString(u"A form with a name that is much longer than its place"), errors::none);
    ASSERT_EQ(stream.writeInt32(77), errors::none);
    ASSERT_EQ(stream.endRecord(), errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);
    DEVMODEW settings;
    ASSERT_EQ(loadPageSettings(stream, settings), errors::none);
    EXPECT_EQ(settings.dmFields, pageField::copies | pageField::formName);
    EXPECT_EQ(settings.dmCopies, 3);
    EXPECT_EQ(TextView(settings.dmFormName), u"A form with a name that is much");
}

TEST(PageMargins, MergeOnlyTheMarginsThatAreSet) {
    PageMargins margins{1, 2, 3, 4};
    margins.merge({PageMargins::notSet, 20, PageMargins::notSet, 0});
    EXPECT_EQ(margins, (PageMargins{1, 20, 3, 0}));
}

}  // namespace varnock
