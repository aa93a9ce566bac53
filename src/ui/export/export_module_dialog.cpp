/*
 * Lets the user pick an export format and a destination from the installed modules, and remembers
 * the pick for the next time. When the dialog opens, each box is filled and sorted, and then a
 * series of preferences is tried until one selects an entry: first the caller's choice, later the
 * remembered name, at last simply the first entry. The selected format then decides whether the
 * destination can be changed. Only OK writes to the caller's `choice` and to the remembered names.
 */
#include "ui/export/export_module_dialog.h"

#include <mutex>

#include "foundation/threads/thread_context.h"
#include "model/settings/export_settings.h"
#include "platform/ui/item_boxes.h"
#include "ui/framework/template_dialog.h"

namespace varnock {

namespace {

using enum ControlKind;

// These ids connect the boxes in the template with the `ComboBox` members of the dialog, which
// look them up by id.
constexpr DWORD formatBox = 16401;
constexpr DWORD destinationBox = 16934;

constexpr DialogItem exportItems[] = {
    dialogItem(label, dialogId::none, u"&Format:", 7, 7, 180, 8),
    dialogItem(combo, formatBox, u"", 7, 17, 180, 14, controlStyle::listOnly),
    dialogItem(label, dialogId::none, u"&Destination:", 7, 38, 180, 8),
    dialogItem(combo, destinationBox, u"", 7, 48, 180, 14, controlStyle::listOnly),
    dialogItem(button, dialogId::ok, u"OK", 197, 7, 50, 14, controlStyle::isDefault),
    dialogItem(button, dialogId::cancel, u"Cancel", 197, 24, 50, 14),
    dialogItem(button, dialogId::help, u"&Help", 197, 48, 50, 14),
};
constexpr DialogTemplate exportTemplate = dialogTemplate(16402, u"Export", 254, 70, exportItems);

// These names are compared with `knownName()` of the modules, so they must match what it returns.
constexpr TextView ownFormatModule = u"x7fqv";
constexpr TextView databaseFormatModule = u"x7fodbc";
constexpr TextView diskModule = u"x7ddisk";

// The last choices. They are stored by name, because the names remain when the lists change.
struct RememberedExport {
    // Empty until the first OK. An empty name matches no entry, because `fillExportBox` removes
    // entries without a name.
    std::u16string format;
    std::u16string destination;
    std::u16string mailDestination;
};

// Calls `use` with the last choices: those of this thread in the mode `isPerThreadMode`, otherwise those of
// the process.
void withRememberedExport(const std::function<void(RememberedExport&)>& use) {
    static std::mutex lock;
    static RememberedExport ofProcess;
    thread_local RememberedExport ofThread;
    // The lock is held while `use` runs and can't be taken twice by one thread, so `use` must be
    // short and must not call this function again.
    const std::lock_guard hold(lock);
    use(isPerThreadMode() ? ofThread : ofProcess);
}

// An entry of one of the two boxes: a format or a destination. `half` only has the members for this entry.
struct ExportChoice {
    CString name;
    CString moduleName;
    DWORD index;
    ExportModulePair half;
};
using ExportChoices = std::vector<ExportChoice>;

// Sorts the choices and adds them to the box. If several have the same name, only the first remains.
void fillExportBox(ComboBox& box, ExportChoices& choices) {
    // Must come before the names are compared with the remembered one, because an empty remembered
    // name would otherwise select a nameless entry.
    std::erase_if(choices, [](const ExportChoice& one) { return one.name.empty(); });
    // The sort is stable, so among equal names the module listed first stays in front and is the
    // one that remains. `unique` removes only neighbours, so it depends on the sorting.
    std::ranges::stable_sort(choices, {}, &ExportChoice::name);
    choices.erase(std::ranges::unique(choices, {}, &ExportChoice::name).begin(), choices.end());
    // The position in the box later serves as the index into `choices`, so both must keep the same
    // order.
    for (const ExportChoice& one : choices) box.setItemIcon(box.addString(one.name), wire::Icon::module);
}

// Selects the first choice that meets the condition, unless the box has a selection.
template <class Condition>
void selectFirst(ComboBox& box, const ExportChoices& choices, Condition condition) {
    // Without a match, the position is one past the last entry, such as 3 for 3 entries. The next
    // preference gets its turn only if the box then still has no selection.
    if (box.selection() == ItemBox::none)
        box.select(static_cast<LONG>(std::ranges::find_if(choices, condition) - choices.begin()));
}

bool isDiskChoice(const ExportChoice& one) {
    return one.moduleName == diskModule && one.index == 0;
}

// Holds references to the installed modules and to the caller's `choice`, so both must outlive the
// dialog. They do, because `runExportModuleDialog` runs it to its end before returning.
class ExportModuleDialog final : public CZDialog {
public:
    ExportModuleDialog(Handle hostWindow, const ExportModuleLists& installed, ExportDialogOptions options,
                       ExportModulePair& choice)
        : CZDialog(exportTemplate, hostWindow), installed_(installed), options_(options), choice_(choice) {}

private:
    void onInitDialog() override {
        RememberedExport last;
        // Takes a copy, so that the lock is free again while the boxes are filled.
        withRememberedExport([&](RememberedExport& remembered) { last = remembered; });
        fillDestinations(options_.isForMail ? last.mailDestination : last.destination);
        fillFormats(last.format);
        formatBox_.onSelected = [this] { followFormat(); };
        // Called directly once, because the format that has just been preselected may already be
        // one that writes a database table.
        followFormat();
    }

    void fillDestinations(TextView last) {
        for (const auto& module : installed_.destinations) {
            for (const auto& [name, index] : module->getExports())
                destinations_.push_back({name, module->knownName(), index, {{}, nullptr, module, index}});
        }
        fillExportBox(destinationBox_, destinations_);
        const auto prefer = [&](auto condition) { selectFirst(destinationBox_, destinations_, condition); };
        // An empty `choice_` has a null module, which equals none of the listed ones, so the
        // search goes on with the next preference.
        prefer([&](const ExportChoice& one) {
            return one.half.destinationModule == choice_.destinationModule &&
                   one.index == choice_.destinationIndex;
        });
        const ExportSettings& settings = getExportSettings();
        // For mail, the configured destination goes before the remembered one. Otherwise the
        // condition is false for every entry.
        prefer([&](const ExportChoice& one) {
            return options_.isForMail && one.moduleName == exportModuleName(settings.mailDestDLL) &&
                   one.index == static_cast<DWORD>(settings.mailDestType);
        });
        prefer([&](const ExportChoice& one) { return one.name == last; });
        // The comparison works as an exclusive or: without mail it accepts the disk, for mail the
        // first destination that isn't the disk.
        prefer([&](const ExportChoice& one) { return isDiskChoice(one) != options_.isForMail; });
        prefer([](const ExportChoice&) { return true; });
    }

    void fillFormats(TextView last) {
        for (const auto& module : installed_.formats) {
            const CString moduleName = module->knownName();
            for (const ExportFormat* format : module->getExports()) {
                // The entry with index 1 of this module is never offered, and its other entries
                // only if the caller doesn't hide them.
                if (moduleName == ownFormatModule && (options_.hidesOwnFormat || format->index == 1))
                    continue;
                formats_.push_back({format->name, moduleName, format->index, {module, format, {}}});
            }
        }
        fillExportBox(formatBox_, formats_);
        // Compares pointers, so `choice` must refer to a format of these same installed modules to
        // be found again.
        selectFirst(formatBox_, formats_,
                    [&](const ExportChoice& one) { return one.half.format == choice_.format; });
        selectFirst(formatBox_, formats_, [&](const ExportChoice& one) { return one.name == last; });
        selectFirst(formatBox_, formats_, [](const ExportChoice&) { return true; });
    }

    // Without a selection, returns an empty entry with null modules, so callers need no test of
    // their own. This is how `choice` comes to lack a part after OK.
    static ExportChoice selected(const ComboBox& box, const ExportChoices& choices) {
        return box.selection() == ItemBox::none ? ExportChoice{}
                                                : choices[static_cast<std::size_t>(box.selection())];
    }

    // Disables the destination for a format that writes a database table, and selects the disk.
    void followFormat() {
        const bool isForDatabase = selected(formatBox_, formats_).moduleName == databaseFormatModule;
        destinationBox_.enable(!isForDatabase);
        // An earlier destination isn't restored: after a change from a database format to another
        // one, the disk remains selected until the user picks something else.
        if (!isForDatabase) return;
        // Clears the selection first, because `selectFirst` leaves an existing one untouched.
        destinationBox_.select(ItemBox::none);
        selectFirst(destinationBox_, destinations_, isDiskChoice);
    }

    void onOK() override {
        const ExportChoice format = selected(formatBox_, formats_);
        const ExportChoice destination = selected(destinationBox_, destinations_);
        choice_ = {format.half.formatModule, format.half.format, destination.half.destinationModule,
                   destination.index};
        // Mail and other exports share the remembered format, but each has its own destination, so
        // one doesn't replace the suggestion of the other.
        withRememberedExport([&](RememberedExport& remembered) {
            remembered.format = format.name.view();
            (options_.isForMail ? remembered.mailDestination : remembered.destination) =
                destination.name.view();
        });
        CZDialog::onOK();
    }

    const ExportModuleLists& installed_;
    const ExportDialogOptions options_;
    ExportModulePair& choice_;
    // The base class is constructed from the template before the members are, so the boxes can be
    // looked up here.
    ComboBox& formatBox_ = item<ComboBox>(formatBox);
    ComboBox& destinationBox_ = item<ComboBox>(destinationBox);
    // In the order of the boxes.
    ExportChoices formats_;
    ExportChoices destinations_;
};

}  // namespace

bool runExportModuleDialog(Handle hostWindow, const ExportModuleLists& installed, ExportDialogOptions options,
                           ExportModulePair& choice) {
    return ExportModuleDialog(hostWindow, installed, options, choice).doModal() == dialogId::ok;
}

}  // namespace varnock
