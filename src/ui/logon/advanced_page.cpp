#include "ui/logon/advanced_page.h"

#include <span>

#include "foundation/text/message_texts.h"
#include "ui/framework/template_dialog.h"
#include "ui/logon/logon_sheet.h"

namespace varnock {

namespace {

constexpr DWORD editValueButton = 1001;
constexpr DWORD propertyList = 1004;
constexpr DWORD editedName = 1005;
constexpr DWORD editedValue = 1006;

constexpr DialogItem advancedPageItems[] = {
    dialogItem(ControlKind::columnList, propertyList, u"", 7, 0, 272, 94),
    dialogItem(ControlKind::button, editValueButton, u"&Edit Value...", 219, 99, 60, 14),
};
constexpr DialogTemplate advancedPageTemplate = dialogTemplate(105, u"", 286, 120, advancedPageItems);

constexpr DialogItem editValueItems[] = {
    dialogItem(ControlKind::label, dialogId::none, u"Name:", 7, 10, 36, 8),
    dialogItem(ControlKind::edit, editedName, u"", 46, 7, 167, 14, controlStyle::readOnly),
    dialogItem(ControlKind::label, dialogId::none, u"&Value:", 7, 29, 36, 8),
    dialogItem(ControlKind::edit, editedValue, u"", 46, 26, 167, 14),
    dialogItem(ControlKind::button, dialogId::ok, u"OK", 109, 48, 50, 14, controlStyle::isDefault),
    dialogItem(ControlKind::button, dialogId::cancel, u"Cancel", 163, 48, 50, 14),
};
constexpr DialogTemplate editValueTemplate = dialogTemplate(107, u"Edit Value", 220, 69, editValueItems);

constexpr LONG nameHeading = 20407;
constexpr LONG valueHeading = 20408;

}  // namespace

DbLogonAdvancePage::DbLogonAdvancePage(DbLogonSheet& sheet, QEPropertyPtr property)
    : WizardPage(shownNameOf(*property), property->description),
      sheet_(sheet),
      property_(std::move(property)) {
    const DialogTemplate& layout = localTemplate(advancedPageTemplate);
    for (const DialogItem& one : std::span(layout.items, layout.itemCount)) {
        Control& control = sheet.add(static_cast<ControlKind>(one.kind), one.id, CString(one.text), one.place,
                                     one.style, this);
        if (one.id == editValueButton) control.onClicked = [this] { editSelected(); };
        if (one.id == propertyList && !list_) list_ = &dynamic_cast<ListBox&>(control);
    }
    list_->setHeader(messageText(nameHeading), messageText(valueHeading));
    list_->setSecondColumnAt(list_->place().width() / 2);
    list_->onDoubleClicked = [this] { editSelected(); };
}

void DbLogonAdvancePage::onSetActive() {
    sheet_.setFocus(*list_);
    const QEPropertySetPtr reply = sheet_.callRequestHandler(*property_, {});
    QEProperty* listed = reply ? reply->find(logon_attribute::tabProperties) : nullptr;
    if (!listed || !listed->children) return;
    replacePropertyAttribute(*property_, listed);
    rows_ = listed->children->items;
    list_->resetContent();
    for (const QEPropertyPtr& row : rows_) showValue(list_->addString(shownNameOf(*row)), row->text());
    list_->select(0);
}

void DbLogonAdvancePage::onKillActive() {
    for (const auto& [row, value] : std::exchange(editedValues_, {}))
        setStringValue(*rows_[static_cast<std::size_t>(row)], value);
}

void DbLogonAdvancePage::showValue(LONG row, const CString& value) {
    const bool isMasked =
        !value.empty() && (rows_[static_cast<std::size_t>(row)]->flags & QEProperty::secret);
    list_->setSecondColumn(row, isMasked ? CString(u"********") : value);
}

void DbLogonAdvancePage::editSelected() {
    const LONG row = list_->selection();
    if (row == ItemBox::none) return;
    const QEProperty& property = *rows_[static_cast<std::size_t>(row)];
    CZDialog dialog(editValueTemplate);
    dialog.item(editedName).setText(list_->item(row));
    Control& value = dialog.item(editedValue);
    value.setText(editedValues_.contains(row) ? editedValues_[row] : property.text());
    value.setStyle(controlStyle::password, property.flags & QEProperty::secret);
    dialog.setFocus(value);
    if (dialog.doModal() != dialogId::ok) return;
    editedValues_[row] = value.text();
    showValue(row, value.text());
}

}  // namespace varnock
