#include "ui/printing/print_dialog.h"

#include "export/printing/print_job.h"
#include "foundation/printing/printer.h"
#include "foundation/text/message_texts.h"
#include "foundation/text/number_text.h"
#include "platform/text/characters.h"
#include "platform/ui/file_chooser.h"
#include "ui/framework/template_dialog.h"

namespace varnock {

namespace print_dialog {
namespace {

using enum ControlKind;
using namespace controlStyle;

constexpr DWORD printerName = 1088;
constexpr DWORD allPages = 1056;
constexpr DWORD somePages = 1058;
constexpr DWORD fromPage = 1152;
constexpr DWORD toPage = 1153;
constexpr DWORD copies = 1154;
constexpr DWORD collate = 4096;

constexpr DialogItem items[] = {
    dialogItem(label, 1093, u"Printer:", 4, 4, 40, 8),
    dialogItem(label, printerName, u"System Default", 44, 4, 120, 27, noPrefix),
    dialogItem(group, 1072, u"Print Range", 4, 36, 141, 56),
    dialogItem(radio, allPages, u"&All", 10, 48, 76, 12),
    dialogItem(radio, somePages, u"&Pages", 10, 61, 76, 12),
    dialogItem(label, 1089, u"&From:", 12, 76, 36, 9, right),
    dialogItem(edit, fromPage, u"", 52, 74, 28, 12, right),
    dialogItem(label, 1090, u"&To:", 82, 76, 28, 9, right),
    dialogItem(edit, toPage, u"", 112, 74, 28, 12, right),
    dialogItem(label, 1092, u"&Copies:", 150, 57, 42, 9, right),
    dialogItem(edit, copies, u"", 196, 55, 28, 12, right),
    dialogItem(check, collate, u"Collate Cop&ies", 160, 70, 67, 22),
    dialogItem(button, dialogId::ok, u"OK", 174, 4, 50, 14, isDefault),
    dialogItem(button, dialogId::cancel, u"Cancel", 174, 21, 50, 14),
};
constexpr DialogTemplate layout = dialogTemplate(4098, u"Print", 231, 95, items);

constexpr LONG outsidePageRange = 4360;
constexpr LONG fromBehindTo = 4380;
constexpr LONG impossibleCopies = 4381;
constexpr LONG printToFile = 4392;

// The highest number that a user can enter. As the last page, it means the end of the report.
constexpr DWORD highestNumber = 65535;

class CZPrintDialog final : public CZDialog {
public:
    CZPrintDialog(Handle hostWindow, const Printer& printer, PrintOptions& options)
        : CZDialog(layout, hostWindow), printer_(printer), options_(options) {}

private:
    void onInitDialog() override {
        CString device, driver, port;
        printer_.getNames(device, driver, port);
        Control& name = item(printerName);
        name.setText(printer_.isDefaultPrinter() ? name.text() + u" (" + device + u")" : device);
        showNumber(fromPage, options_.startPage);
        showNumber(toPage, options_.stopPage);
        showNumber(copies, options_.copies);
        item<CheckBox>(collate).setChecked(options_.collated);
        const bool hasRange = options_.startPage != 1 || options_.stopPage < highestNumber;
        chooseRange(hasRange);
        setFocus(item(hasRange ? somePages : allPages));
        item(fromPage).onTextChanged = item(toPage).onTextChanged = [this] { chooseRange(true); };
    }

    void onOK() override {
        PrintOptions chosen{.collated = item<CheckBox>(collate).isChecked(), .fileName = options_.fileName};
        if (item<CheckBox>(somePages).isChecked()) {
            const std::optional<DWORD> from = numberIn(fromPage);
            const std::optional<DWORD> to = numberIn(toPage);
            if (!from || !to) return refuse(from ? toPage : fromPage, outsidePageRange);
            if (*from > *to) return refuse(fromPage, fromBehindTo);
            chosen.startPage = *from;
            if (*to < highestNumber) chosen.stopPage = *to;
        }
        const std::optional<DWORD> count = numberIn(copies);
        if (!count) return refuse(copies, impossibleCopies);
        chosen.copies = static_cast<WORD>(*count);
        if (chosen.fileName.empty() && printer_.writesOnlyFiles()) {
            const std::optional<CString> file = chooseFile({.kind = wire::WindowKind::saveFile,
                                                            .caption = messageText(printToFile),
                                                            .filter = u"PDF|*.pdf|All files|*",
                                                            .extension = u"pdf"});
            if (!file) return;
            chosen.fileName = *file;
        }
        options_ = chosen;
        CZDialog::onOK();
    }

    void chooseRange(bool hasRange) {
        item<CheckBox>(allPages).setChecked(!hasRange);
        item<CheckBox>(somePages).setChecked(hasRange);
    }

    void showNumber(DWORD id, DWORD number) {
        CString digits;
        formatULong(digits, std::min(number, highestNumber));
        item(id).setText(digits);
    }

    std::optional<DWORD> numberIn(DWORD id) const {
        const TextView digits = trimmed(item(id).text());
        if (digits.size() > 9 || !std::ranges::all_of(digits, isAsciiDigit)) return {};
        const auto number = static_cast<DWORD>(parseInteger(digits));
        return number >= 1 && number <= highestNumber ? std::optional(number) : std::nullopt;
    }

    void refuse(DWORD id, LONG message) {
        setFocus(item(id));
        complain(messageText(message), text());
    }

    const Printer& printer_;
    PrintOptions& options_;
};

}  // namespace
}  // namespace print_dialog

bool runPrintDialog(Handle hostWindow, const Printer& printer, PrintOptions& options) {
    return print_dialog::CZPrintDialog(hostWindow, printer, options).doModal() == dialogId::ok;
}

}  // namespace varnock
