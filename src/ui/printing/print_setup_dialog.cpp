#include "ui/printing/print_setup_dialog.h"

#include <algorithm>

#include "foundation/printing/printer.h"
#include "foundation/text/message_texts.h"
#include "foundation/text/text_compare.h"
#include "platform/printing/installed_printers.h"
#include "platform/printing/print_system.h"
#include "platform/ui/item_boxes.h"
#include "ui/framework/template_dialog.h"

namespace varnock {

namespace print_setup {
namespace {

using enum ControlKind;
using namespace controlStyle;

constexpr DWORD noPrinter = 4145;
constexpr DWORD printerList = 1136;
constexpr DWORD properties = 1025;
constexpr DWORD statusLine = 1099;
constexpr DWORD typeLine = 1098;
constexpr DWORD whereLine = 1101;
constexpr DWORD commentLine = 1100;
constexpr DWORD paperList = 1137;
constexpr DWORD sourceList = 1138;
constexpr DWORD orientationPicture = 1084;
constexpr DWORD portrait = 1056;
constexpr DWORD landscape = 1057;
constexpr DWORD resetToDefault = 4146;

constexpr DialogItem items[] = {
    dialogItem(check, noPrinter, u"No Prin&ter", 8, 4, 107, 10),
    dialogItem(group, 1075, u"Printer", 8, 16, 283, 84),
    dialogItem(label, 1093, u"&Name:", 16, 32, 36, 8),
    dialogItem(combo, printerList, u"", 65, 30, 152, 13, listOnly | sorted),
    dialogItem(button, properties, u"&Properties", 224, 29, 60, 14),
    dialogItem(label, 1095, u"Status:", 16, 48, 50, 10),
    dialogItem(label, statusLine, u"", 68, 48, 218, 10, noPrefix),
    dialogItem(label, 1094, u"Type:", 16, 60, 50, 10),
    dialogItem(label, typeLine, u"", 68, 60, 215, 10, noPrefix),
    dialogItem(label, 1097, u"Where:", 16, 72, 50, 10),
    dialogItem(label, whereLine, u"", 68, 72, 218, 10, noPrefix),
    dialogItem(label, 1096, u"Comment:", 16, 84, 50, 10),
    dialogItem(label, commentLine, u"", 68, 84, 218, 10, noPrefix),
    dialogItem(group, 1073, u"Paper", 8, 104, 170, 56),
    dialogItem(label, 1089, u"Si&ze:", 16, 120, 41, 8),
    dialogItem(combo, paperList, u"", 58, 118, 112, 13, listOnly | sorted),
    dialogItem(label, 1090, u"&Source:", 16, 140, 41, 8),
    dialogItem(combo, sourceList, u"", 58, 138, 112, 13, listOnly | sorted),
    dialogItem(group, 1072, u"Orientation", 184, 104, 107, 56),
    dialogItem(picture, orientationPicture, u"", 192, 124, 22, 20),
    dialogItem(radio, portrait, u"P&ortrait", 221, 118, 62, 12),
    dialogItem(radio, landscape, u"L&andscape", 221, 138, 65, 12),
    dialogItem(button, resetToDefault, u"&Reset to Default", 107, 168, 80, 14),
    dialogItem(button, dialogId::ok, u"OK", 191, 168, 48, 14, isDefault),
    dialogItem(button, dialogId::cancel, u"Cancel", 243, 168, 48, 14),
};
constexpr DialogTemplate layout = dialogTemplate(4099, u"Print Setup", 299, 191, items);

constexpr LONG defaultPrinterText = 4382;
constexpr LONG readyText = 4383;
constexpr LONG noAnswerText = 4384;
constexpr LONG builtInComment = 4385;

// The message that names a paper or a paper source has this number plus the code. Code 0 leaves the report's
// setting unchanged.
constexpr LONG paperTexts = 8192;
constexpr LONG sourceTexts = 8448;
constexpr WordParam asInReport = 0;

constexpr WordParam letter = 1;
constexpr WordParam automaticSource = 7;
constexpr WordParam papersWithoutPrinter[] = {9, 11, 13, 5, letter};
constexpr WordParam printerPapers[] = {letter, 3, 5, 6, 7, 8, 9, 11, 12, 13, 14, 20, 27, 28};

bool isPaperOfSize(WordParam code, SIZE size) {
    constexpr LONG rounding = 30;
    const SIZE own = paperSizeInTwips(static_cast<int>(code));
    return std::abs(own.cx - size.cx) < rounding && std::abs(own.cy - size.cy) < rounding;
}

// Returns the papers that the printer has, or all if it doesn't list any, as when printing to a file.
std::vector<WordParam> papersOf(const PrinterTraits& printer) {
    std::vector<WordParam> codes;
    for (const WordParam code : printerPapers) {
        const auto isSame = [code](SIZE size) { return isPaperOfSize(code, size); };
        if (printer.papers.empty() || std::ranges::any_of(printer.papers, isSame)) codes.push_back(code);
    }
    return codes;
}

std::vector<WordParam> sourcesOf(const PrinterTraits& printer) {
    std::vector<WordParam> codes{automaticSource};
    for (const PrinterTray& tray : printer.trays) codes.push_back(static_cast<WordParam>(tray.code));
    return codes;
}

class CZPrintSetupDialog final : public CZDialog {
public:
    CZPrintSetupDialog(Handle hostWindow, const Printer* present)
        : CZDialog(layout, hostWindow), present_(present) {}

    std::unique_ptr<Printer> choose() {
        const DWORD answer = doModal();
        if (answer == resetToDefault) return createDefaultPrinter();
        if (answer != dialogId::ok) return nullptr;
        const DEVMODEW settings = chosenSettings();
        if (hasNoPrinter()) return createUnPrinter(&settings);
        const PrintDevice& device = chosenDevice();
        // If the report names its printer, keeps the name, even if this printer is currently the default one.
        const bool wasNamed = isSameName(device.name, presentName_) && !present_->isDefaultPrinter();
        if (isSameName(device.name, defaultName_) && !wasNamed) return createPrinterFromSettings(&settings);
        return createPrinter(device.name, device.driver, device.port, &settings, false);
    }

private:
    static bool isSameName(TextView a, TextView b) { return compareStringsNoCase(a, b) == 0; }

    void onInitDialog() override {
        CString driver, port;
        const DefaultPrinter standard;
        standard.getNames(defaultName_, driver, port);
        // If the default printer only writes files, shows the print queue that jobs use instead as the
        // default. Users can still choose the printer that writes files by its name.
        if (const auto queue = standard.queueInPlaceOfFiles()) queue->getNames(defaultName_, driver, port);
        if (present_ && present_->isDefaultPrinter()) {
            presentName_ = defaultName_;
        } else if (present_ && present_->isRealPrinter()) {
            present_->getNames(presentName_, driver, port);
        }
        if (present_ && present_->settings()) settings_ = *present_->settings();
        fillPrinters(port);

        // Disables the button, because printers have no drivers with their own dialogs here.
        item(properties).enable(false);
        item<CheckBox>(noPrinter).setChecked(present_ && !present_->isRealPrinter());
        const bool isTurned = has(pageField::orientation) && settings_.dmOrientation == DEVMODEW::landscape;
        item<CheckBox>(isTurned ? landscape : portrait).setChecked(true);
        showOrientation();
        showPrinter(presentPaper(),
                    has(pageField::defaultSource) ? codeOf(settings_.dmDefaultSource) : automaticSource);

        item(portrait).onClicked = item(landscape).onClicked = [this] { showOrientation(); };
        item(noPrinter).onClicked = item<ComboBox>(printerList).onSelected = [this] {
            showPrinter(chosenCode(paperList), chosenCode(sourceList));
        };
        item(resetToDefault).onClicked = [this] { endDialog(resetToDefault); };
    }

    void fillPrinters(TextView presentPort) {
        devices_ = installedPrintDevices();
        auto& list = item<ComboBox>(printerList);
        for (std::size_t index = 0; index < devices_.size(); ++index) {
            PrintDevice& device = devices_[index];
            if (isSameName(device.name, presentName_))
                device = findPrintDevice(device.name, presentPort).value_or(device);
            list.addString(device.name, index);
        }
        for (const CString& wanted : {presentName_, defaultName_, builtInPrinter().name}) {
            if (list.selection() == ItemBox::none) list.select(list.findStringExact(wanted));
        }
    }

    static WordParam codeOf(std::int16_t setting) { return static_cast<WORD>(setting); }
    bool has(DWORD field) const { return (settings_.dmFields & field) != 0; }

    // Returns the report's paper or, if it has none, the printer's.
    WordParam presentPaper() const {
        if (has(pageField::paperLength | pageField::paperWidth)) return asInReport;
        if (has(pageField::paperSize)) return codeOf(settings_.dmPaperSize);
        const SIZE ofPrinter = chosenTraits().paper;
        const auto isOfPrinter = [&](WordParam code) { return isPaperOfSize(code, ofPrinter); };
        const auto* found = std::ranges::find_if(printerPapers, isOfPrinter);
        return found != std::end(printerPapers) ? *found : ofPrinter.cx > 0 ? asInReport : letter;
    }

    void showOrientation() {
        item(orientationPicture)
            .setIcon(item<CheckBox>(landscape).isChecked() ? wire::Icon::landscape : wire::Icon::portrait);
    }

    void showPrinter(WordParam paper, WordParam source) {
        const bool hasPrinter = !hasNoPrinter();
        const PrintDevice& device = chosenDevice();
        const bool isFile = printsToFile(device);
        const PrinterTraits traits = chosenTraits();
        item(printerList).enable(hasPrinter);
        item(sourceList).enable(hasPrinter && !isFile);
        fillCodes(sourceList, sourcesOf(traits), sourceTexts, source);
        if (hasPrinter) {
            fillCodes(paperList, papersOf(traits), paperTexts, paper);
        } else {
            const bool isListed = std::ranges::count(papersWithoutPrinter, paper) > 0;
            fillCodes(paperList, papersWithoutPrinter, paperTexts, isListed ? paper : letter);
        }

        const auto showLine = [&](DWORD id, const CString& text) {
            item(id).setText(hasPrinter ? text : CString());
        };
        const bool answers = !hasPrinter || isFile || !traits.name.empty();
        const CString status = messageText(answers ? readyText : noAnswerText);
        showLine(statusLine,
                 isSameName(device.name, defaultName_) ? messageText(defaultPrinterText) + status : status);
        showLine(typeLine, device.driver);
        showLine(whereLine, device.port);
        showLine(commentLine, isFile ? messageText(builtInComment) : CString());
    }

    void fillCodes(DWORD id, std::span<const WordParam> codes, LONG firstText, WordParam wanted) {
        auto& list = item<ComboBox>(id);
        list.resetContent();
        for (const WordParam code : codes)
            list.addString(messageText(firstText + static_cast<LONG>(code)), code);
        const LONG index = list.findData(wanted);
        list.select(index != ItemBox::none ? index : list.addString(messageText(firstText), asInReport));
    }

    bool hasNoPrinter() const { return item<CheckBox>(noPrinter).isChecked(); }
    WordParam chosenCode(DWORD id) const {
        const auto& list = item<ComboBox>(id);
        return list.itemData(list.selection());
    }
    const PrintDevice& chosenDevice() const { return devices_.at(chosenCode(printerList)); }
    PrinterTraits chosenTraits() const {
        return hasNoPrinter() || printsToFile(chosenDevice()) ? PrinterTraits()
                                                              : printerAt(chosenDevice().port);
    }

    DEVMODEW chosenSettings() const {
        DEVMODEW settings = settings_;
        settings.dmFields |= pageField::orientation;
        settings.dmOrientation =
            item<CheckBox>(landscape).isChecked() ? DEVMODEW::landscape : DEVMODEW::portrait;
        if (const WordParam paper = chosenCode(paperList); paper != asInReport) {
            // Removes the paper's length and width, which would override its code.
            settings.dmFields = (settings.dmFields | pageField::paperSize) &
                                ~(pageField::paperLength | pageField::paperWidth);
            settings.dmPaperSize = static_cast<std::int16_t>(paper);
        }
        if (const WordParam source = chosenCode(sourceList);
            source != asInReport && item(sourceList).isEnabled()) {
            settings.dmFields |= pageField::defaultSource;
            settings.dmDefaultSource = static_cast<std::int16_t>(source);
        }
        return settings;
    }

    const Printer* const present_;
    CString presentName_;
    CString defaultName_;
    DEVMODEW settings_;
    // Never empty: the built-in printer is always there.
    std::vector<PrintDevice> devices_;
};

}  // namespace
}  // namespace print_setup

std::unique_ptr<Printer> runPrintSetupDialog(Handle hostWindow, const Printer* present) {
    return print_setup::CZPrintSetupDialog(hostWindow, present).choose();
}

}  // namespace varnock
