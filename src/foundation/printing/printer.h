// The device that a report's pages are laid out for.
#pragma once

#include <memory>
#include <optional>

#include "foundation/drawing/draw_context.h"
#include "platform/printing/print_device.h"

namespace varnock {

class TslvStream;

// Measures on the printer and makes contexts to print on.
class Printer : public CZObject {
    VARNOCK_RUNTIME_CLASS(Printer)

    Printer() = default;
    ~Printer() override;
    Printer(const Printer&) = delete;
    Printer& operator=(const Printer&) = delete;

    virtual bool isRealPrinter() const = 0;
    // The user's choice may have changed since a report was saved: make such a printer anew after loading.
    virtual bool isDefaultPrinter() const { return false; }

    // Made at the first call; without a device when the printer is not there.
    CZDrawContext& getDrawContext();
    bool hasDC();

    // In twips.
    virtual SIZE getPaperSize();
    // False when the printable area does not lie on the paper.
    virtual bool getMargins(RECT& margins);

    virtual void getNames(CString& device, CString& driver, CString& port) const = 0;
    // An UnPrinter has upright letter paper until it is given settings.
    void getNamesAndSettings(CString& device, CString& driver, CString& port,
                             std::optional<DEVMODEW>& settings) const;
    bool isBlackIceDriver() const;
    // Such a printer takes only jobs that name their file.
    bool writesOnlyFiles() const;
    // Takes the other jobs when it is also the default printer: the print system's own default, with the same
    // paper. None when there is no such queue or no need of it.
    std::unique_ptr<Printer> queueInPlaceOfFiles() const;
    const std::optional<DEVMODEW>& settings() const noexcept { return settings_; }
    void setSettings(const DEVMODEW& settings);

    // None when the printer is not there or can't print.
    virtual DeviceContextPtr createContext(PrinterUse use) const = 0;

    // A printer that makes copies itself also collates them.
    WORD getMaxCopies() const;
    bool canCollate() const { return getMaxCopies() > 1; }
    // A context for jobs of which the printer itself makes so many copies; none when it can't make them.
    DeviceContextPtr createPrintContext(WORD copies, bool collate) const;

    // Any kind of printer, as `save` wrote it.
    static ErrorNumber read(TslvStream& stream, std::unique_ptr<Printer>& printer);
    // The oldest report files hold the printer of the computer that they were made on; nothing of it is read.
    ErrorNumber loadArchive(CArchive& archive) override;

protected:
    std::optional<DEVMODEW> settings_;

private:
    CZDrawContext context_;
};

// The report keeps the names also when the printer is no longer there; it then has no context.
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

// Whatever printer is the user's default when it is asked.
class DefaultPrinter : public SpecificPrinter {
    VARNOCK_RUNTIME_CLASS(DefaultPrinter)

    bool isDefaultPrinter() const override { return true; }
    void getNames(CString& device, CString& driver, CString& port) const override;
    ErrorNumber save(TslvStream& stream) const override;
};

// Stands in when there is no printer: measures on the screen, keeps the page settings, and prints nothing.
class UnPrinter : public Printer {
    VARNOCK_RUNTIME_CLASS(UnPrinter)

    bool isRealPrinter() const override { return false; }
    SIZE getPaperSize() override { return paperSizeInTwips(settings_ ? &*settings_ : nullptr); }
    bool getMargins(RECT& margins) override;
    void getNames(CString& device, CString& driver, CString& port) const override;
    DeviceContextPtr createContext(PrinterUse use) const override;
    ErrorNumber save(TslvStream& stream) const override;
};

// Never none: without a printer they answer an UnPrinter.
std::unique_ptr<Printer> createDefaultPrinter();
std::unique_ptr<Printer> createPrinterFromSettings(const DEVMODEW* settings);
std::unique_ptr<Printer> createUnPrinter(const DEVMODEW* settings);
// For a printer that can't be used the default one with the settings or, when `strict`, none.
std::unique_ptr<Printer> createPrinter(TextView device, TextView driver, TextView port,
                                       const DEVMODEW* settings, bool strict);

}  // namespace varnock
