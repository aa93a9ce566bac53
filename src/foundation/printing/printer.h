// The device that a report's pages are laid out for.
#pragma once

#include <memory>
#include <optional>

#include "foundation/drawing/draw_context.h"
#include "platform/printing/print_device.h"

namespace varnock {

class TslvStream;

// A printer, on which texts are measured and pages printed.
class Printer : public CZObject {
    VARNOCK_RUNTIME_CLASS(Printer)

    Printer() = default;
    ~Printer() override;
    Printer(const Printer&) = delete;
    Printer& operator=(const Printer&) = delete;

    virtual bool isRealPrinter() const = 0;
    // Whether this object stands for the user's default printer, whichever that is at the time. The user may
    // have chosen another one since a report was saved, so create the object again after loading.
    virtual bool isDefaultPrinter() const { return false; }

    // Returns the context for measuring, which is created at the first call. It has no device if the printer
    // isn't available.
    CZDrawContext& getDrawContext();
    bool hasDC();

    // In twips.
    virtual SIZE getPaperSize();
    // False if the printable area is larger than the paper.
    virtual bool getMargins(RECT& margins);

    virtual void getNames(CString& device, CString& driver, CString& port) const = 0;
    // Gets the settings for letter paper in portrait if this is an `UnPrinter` without settings.
    void getNamesAndSettings(CString& device, CString& driver, CString& port,
                             std::optional<DEVMODEW>& settings) const;
    bool isBlackIceDriver() const;
    // Whether the printer only writes files, so that a job must name its file.
    bool writesOnlyFiles() const;
    // Returns a replacement for a default printer that only writes files, for jobs without a file name: the
    // print system's default queue, with the same paper. None for other printers, or if there is no such
    // queue.
    std::unique_ptr<Printer> queueInPlaceOfFiles() const;
    const std::optional<DEVMODEW>& settings() const noexcept { return settings_; }
    void setSettings(const DEVMODEW& settings);

    // Returns none if the printer isn't available or can't print.
    virtual DeviceContextPtr createContext(PrinterUse use) const = 0;

    // Returns the number of copies that the printer can make itself. If it can make several, it also collates
    // them.
    WORD getMaxCopies() const;
    bool canCollate() const { return getMaxCopies() > 1; }
    // Returns a context for jobs whose copies the printer makes itself. None if it can't make so many.
    DeviceContextPtr createPrintContext(WORD copies, bool collate) const;

    // Reads any kind of printer that `save` has written.
    static ErrorNumber read(TslvStream& stream, std::unique_ptr<Printer>& printer);
    // Skips the printer in the oldest report files, which is that of the computer on which they were made.
    ErrorNumber loadArchive(CArchive& archive) override;

protected:
    std::optional<DEVMODEW> settings_;

private:
    CZDrawContext context_;
};

// A printer that is chosen by name. If no such printer exists any longer, the object keeps the name, and
// `createContext` returns none.
class SpecificPrinter : public Printer {
    VARNOCK_RUNTIME_CLASS(SpecificPrinter)

    SpecificPrinter() = default;
    SpecificPrinter(CString device, CString driver, CString port)
        : device_(std::move(device)), driver_(std::move(driver)), port_(std::move(port)) {}

    bool isRealPrinter() const override { return true; }
    void getNames(CString& device, CString& driver, CString& port) const override;
    DeviceContextPtr createContext(PrinterUse use) const override;
    ErrorNumber save(TslvStream& stream) const override;

private:
    CString device_;
    CString driver_;
    CString port_;
};

// The printer that is the user's default at the time of each call.
class DefaultPrinter : public SpecificPrinter {
    VARNOCK_RUNTIME_CLASS(DefaultPrinter)

    bool isDefaultPrinter() const override { return true; }
    void getNames(CString& device, CString& driver, CString& port) const override;
    ErrorNumber save(TslvStream& stream) const override;
};

// Replaces a missing printer: measures on the screen, stores the page settings, and prints nothing.
class UnPrinter : public Printer {
    VARNOCK_RUNTIME_CLASS(UnPrinter)

    bool isRealPrinter() const override { return false; }
    SIZE getPaperSize() override { return paperSizeInTwips(settings_ ? &*settings_ : nullptr); }
    bool getMargins(RECT& margins) override;
    void getNames(CString& device, CString& driver, CString& port) const override;
    DeviceContextPtr createContext(PrinterUse use) const override;
    ErrorNumber save(TslvStream& stream) const override;
};

// Never return none: without a printer, they return an UnPrinter.
std::unique_ptr<Printer> createDefaultPrinter();
std::unique_ptr<Printer> createPrinterFromSettings(const DEVMODEW* settings);
std::unique_ptr<Printer> createUnPrinter(const DEVMODEW* settings);
// Returns the named printer. If it can't be used, returns the default printer with these settings or, if
// `strict`, none.
std::unique_ptr<Printer> createPrinter(TextView device, TextView driver, TextView port,
                                       const DEVMODEW* settings, bool strict);

}  // namespace varnock
