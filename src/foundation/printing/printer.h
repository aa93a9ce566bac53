// The device that a report's pages are laid out for.
#pragma once

#include <memory>
#include <optional>

#include "foundation/drawing/draw_context.h"
#include "platform/drawing/print_device.h"

namespace varnock {

// Measures on the printer and makes contexts to print on. Three kinds: a named printer, the system's default
// printer, and a stand-in that measures on the screen when there is none.
class Printer : public CZObject {
    VARNOCK_RUNTIME_CLASS(Printer)

    Printer() = default;
    ~Printer() override;
    Printer(const Printer&) = delete;
    Printer& operator=(const Printer&) = delete;

    virtual bool isRealPrinter() const { return false; }
    virtual bool isDefaultPrinter() const { return false; }

    // Made at the first call; without a device when the printer is not there.
    CZDrawContext& getDrawContext();
    bool hasDC();

    // In twips.
    virtual SIZE getPaperSize();
    // False when the printable area does not lie on the paper.
    virtual bool getMargins(RECT& margins);

    virtual void getNames(CString& device, CString& driver, CString& port) const;
    const std::optional<DEVMODEW>& settings() const noexcept { return settings_; }
    void setSettings(const DEVMODEW& settings);

    // None when the printer is not there or can't print.
    virtual DeviceContextPtr createContext(PrinterUse use) const;

protected:
    std::optional<DEVMODEW> settings_;

private:
    CZDrawContext context_;
};

std::unique_ptr<Printer> createDefaultPrinter();
std::unique_ptr<Printer> createPrinterFromSettings(const DEVMODEW* settings);
std::unique_ptr<Printer> createUnPrinter(const DEVMODEW* settings);

}  // namespace varnock
