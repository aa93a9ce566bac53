#include "ui/logon/control_item.h"

#include "foundation/controls/auto_width_boxes.h"
#include "ui/files/file_dialog.h"
#include "ui/logon/logon_sheet.h"

namespace varnock {

namespace {

using ItemKind = DbLogonControlItem::Kind;

constexpr TextView buttonClickMessage = u"UI_Message_ButtonClick";
constexpr TextView selectionMessage = u"UI_Message_SeletionChanged";  // as request handlers spell it
constexpr TextView doubleClickMessage = u"UI_Message_DoubleClick";
constexpr TextView dropDownMessage = u"UI_Message_DropDown";

// The control for a kind of item. Its place is in dialog units from the item's top.
struct LogonItemShape {
    ItemKind kind;
    ControlKind control;
    DWORD style;
    RECT place;
    LONG advance;
    bool hasLabel;
    bool browses = false;
};

constexpr LogonItemShape logonItemShapes[] = {
    {ItemKind::edit, ControlKind::edit, 0, {110, 0, 265, 14}, 21, true},
    {ItemKind::list, ControlKind::list, 0, {110, 0, 265, 92}, 99, true},
    {ItemKind::dropDownList, ControlKind::combo, controlStyle::listOnly, {110, 0, 265, 14}, 23, true},
    {ItemKind::combo, ControlKind::combo, 0, {110, 0, 265, 14}, 23, true},
    {ItemKind::check, ControlKind::check, controlStyle::boxAtRight, {6, 0, 119, 14}, 18, false},
    {ItemKind::radio, ControlKind::radio, controlStyle::boxAtRight, {6, 0, 119, 14}, 18, false},
    {ItemKind::button, ControlKind::button, 0, {6, 0, 135, 14}, 24, false},
    {ItemKind::otherButton, ControlKind::button, 0, {6, 0, 135, 14}, 24, false},
    {ItemKind::fileBrowse, ControlKind::edit, 0, {110, 0, 265, 14}, 23, true, true},
    {ItemKind::folderBrowse, ControlKind::edit, 0, {110, 0, 265, 14}, 23, true, true},
};

ItemKind itemKindOf(const QEProperty& descriptor) {
    const DWORD given =
        getLongValue(findPropertyAttribute(&descriptor, logon_attribute::controlType)).value_or(0);
    if (given != 0) return static_cast<ItemKind>(given);
    return descriptor.valueType == ValueType::boolean ? ItemKind::check : ItemKind::edit;
}

std::unique_ptr<Control> makeLogonControl(ControlKind kind) {
    if (kind == ControlKind::list) return std::make_unique<CZExtentListBox>();
    if (kind == ControlKind::check || kind == ControlKind::radio) return std::make_unique<CheckBox>(kind);
    if (kind != ControlKind::combo) return std::make_unique<Control>(kind);
    auto combo = std::make_unique<CZAutoWidthComboBox>();
    combo->setAutoWidth(true);
    return combo;
}

// Returns the path up to its last separator.
CString folderPartOf(const CString& path) {
    return path.left(path.findLast(u'/') + 1);
}

}  // namespace

std::shared_ptr<DbLogonControlItem> DbLogonControlItem::create(const Site& site, QEPropertyPtr descriptor,
                                                               const CString& label, Notice notice) {
    const auto* shape = std::ranges::find(logonItemShapes, itemKindOf(*descriptor), &LogonItemShape::kind);
    if (shape == std::end(logonItemShapes)) return nullptr;
    const std::shared_ptr<DbLogonControlItem> item(
        new DbLogonControlItem(site.sheet, descriptor, shape->kind, std::move(notice)));
    const auto add = [&](ControlKind kind, DWORD id, TextView text, const RECT& at) {
        const RECT rect{at.left, site.top + at.top, at.right, site.top + at.bottom};
        return item->controls_.emplace_back(
            &site.sheet.add(makeLogonControl(kind), id, text, rect, &site.page));
    };
    if (shape->hasLabel) add(ControlKind::label, dialogId::none, label, {7, 3, 107, 20});
    const bool isButton = shape->control == ControlKind::button;
    const CString text = shape->hasLabel ? CString() : label.left(label.length() - (isButton ? 1 : 0));
    Control& control = *add(shape->control, site.id, text, shape->place);
    item->control_ = &control;
    if (shape->browses)
        add(ControlKind::button, site.id + browseButtonIds, u"...", {266, 0, 281, 14})->onClicked =
            [raw = item.get()] { raw->browse(); };
    site.top += shape->advance;

    control.setStyle(shape->style);
    if (shape->kind == Kind::edit) {
        control.setStyle(controlStyle::readOnly, descriptor->flags & QEProperty::readOnly);
        control.setStyle(controlStyle::password, descriptor->flags & QEProperty::secret);
    } else if (descriptor->flags == QEProperty::readOnly) {
        for (Control* each : item->controls_) each->enable(false);
    }
    const auto texts =
        getStringListValue(findPropertyAttribute(descriptor.get(), logon_attribute::listValues));
    if (auto* box = dynamic_cast<ItemBox*>(&control); box && texts) box->fillSorted(*texts);
    item->listen();
    return item;
}

void DbLogonControlItem::listen() {
    const auto notice = [this](TextView message) { return [this, message] { sendNotice(message); }; };
    control_->onClicked = notice(buttonClickMessage);
    if (auto* box = dynamic_cast<ItemBox*>(control_)) {
        box->onSelected = notice(selectionMessage);
        box->onDoubleClicked = notice(doubleClickMessage);
    }
    if (auto* combo = dynamic_cast<ComboBox*>(control_)) combo->onDroppedDown = notice(dropDownMessage);
}

void DbLogonControlItem::removeControls() {
    for (Control* each : std::exchange(controls_, {})) sheet_.remove(*each);
}

void DbLogonControlItem::sendNotice(TextView message) {
    // Sends no notice during another one: a handler that answers a click by setting the same box would be
    // called endlessly.
    if (isNotifying_ || !findPropertyAttribute(descriptor_.get(), logon_attribute::requestHandler)) return;
    // Keeps the item alive, because the reply may clear the page.
    const std::shared_ptr<DbLogonControlItem> self = shared_from_this();
    isNotifying_ = true;
    notice_(*descriptor_, message);
    isNotifying_ = false;
}

void DbLogonControlItem::load(bool notify) {
    if (controls_.empty()) return;
    setValue(descriptor_.get(), notify && kind_ != Kind::list);
}

void DbLogonControlItem::setValue(const QEProperty* value, bool notify) {
    const CString text = getStringValue(value);
    if (auto* box = dynamic_cast<CheckBox*>(control_)) {
        const std::optional<VARIANT_BOOL> isChecked = getBoolValue(value);
        if (isChecked) box->setChecked(*isChecked != 0);
        if (isChecked && notify) sendNotice(buttonClickMessage);
    } else if (auto* list = dynamic_cast<ItemBox*>(control_)) {
        const LONG index = list->findStringExact(text);
        list->select(index);
        if (kind_ != Kind::list && index == ItemBox::none) list->setText(text);
        if (kind_ == Kind::list && index != ItemBox::none && notify) sendNotice(selectionMessage);
    } else if (control_->kind() == ControlKind::edit) {
        control_->setText(text);
    }
}

void DbLogonControlItem::save() {
    if (const auto* box = dynamic_cast<const CheckBox*>(control_)) {
        setBoolValue(descriptor_.get(), variantBool(box->isChecked()));
    } else if (const auto* list = dynamic_cast<const ListBox*>(control_)) {
        setStringValue(*descriptor_,
                       list->selection() == ItemBox::none ? CString() : list->item(list->selection()));
    } else if (control_->kind() != ControlKind::button) {
        setStringValue(*descriptor_, control_->text());
    }
}

void DbLogonControlItem::applyUpdate(const LogonUpdate& update) {
    const std::optional<VARIANT_BOOL> flag = getBoolValue(update.value);
    for (Control* each : controls_) {
        if (flag && update.kind == LogonUpdate::Kind::show) each->show(*flag != 0);
        if (flag && update.kind == LogonUpdate::Kind::enable) each->enable(*flag != 0);
    }
    if (update.kind == LogonUpdate::Kind::value) setValue(update.value, true);
    auto* combo = dynamic_cast<ComboBox*>(control_);
    const auto texts = getStringListValue(update.value);
    if (update.kind != LogonUpdate::Kind::list || !combo || !texts) return;
    // Keeps the current text, because the entries of a combo box may arrive only when the user opens it.
    const CString present = combo->text();
    combo->fillSorted(*texts);
    combo->select(combo->findStringExact(present));
    if (kind_ == Kind::combo) combo->setText(present);
}

void DbLogonControlItem::browse() {
    const auto attribute = [this](TextView name) {
        return getStringValue(findPropertyAttribute(descriptor_.get(), name));
    };
    const CString present = control_->text();
    const bool isFile = kind_ == Kind::fileBrowse;
    const CString ownFolder = isFile ? attribute(logon_attribute::browseFolder) : present;
    CString folder = ownFolder.empty() ? sheet_.defaultBrowseFolder : ownFolder;
    std::optional<CString> path;
    if (isFile) {
        if (!folder.empty() && folder.right(1) != u"/") folder += u'/';
        path = CZFileDialog(present.left(1) == u"/" ? present : folder + present,
                            attribute(logon_attribute::browseFilter))
                   .choose();
    } else {
        path = chooseFile({wire::WindowKind::folder, attribute(logon_attribute::dialogCaption), folder});
    }
    if (!path) return;
    control_->setText(*path);
    if (ownFolder.empty()) sheet_.defaultBrowseFolder = isFile ? folderPartOf(*path) : *path;
}

}  // namespace varnock
