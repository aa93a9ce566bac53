#include "ui/logon/logon_sheet.h"

#include "foundation/text/message_texts.h"
#include "ui/logon/advanced_page.h"
#include "ui/logon/tab_page.h"

namespace varnock {

namespace {

constexpr LONG logonCaption = 4387;
constexpr LONG backText = 4388;
constexpr LONG nextText = 4389;
constexpr LONG cancelText = 4390;
constexpr LONG finishText = 4413;

constexpr SIZE logonPageSize{286, 120};

}  // namespace

DbLogonSheet::DbLogonSheet(QEPropertySetPtr dialogSet, RequestHandler handler)
    : WizardSheet(logonPageSize, {messageText(backText), messageText(nextText), messageText(finishText),
                                  messageText(cancelText)}),
      dialogSet_(std::move(dialogSet)),
      handler_(std::move(handler)) {
    const CString caption = dialogSet_->text(logon_attribute::dialogCaption);
    setText(caption.empty() ? messageText(logonCaption) : caption);
    for (const QEPropertyPtr& property : dialogSet_->items) {
        if (const QEProperty* isShown = findPropertyAttribute(property.get(), logon_attribute::tab)) {
            DbLogonTabPage& page = *tabPages_.emplace_back(std::make_unique<DbLogonTabPage>(*this, property));
            showTabPage(page, getBoolValue(isShown) != 0);
        } else if (!advancedPage_ && findPropertyAttribute(property.get(), logon_attribute::advanceTab)) {
            advancedPage_ = std::make_unique<DbLogonAdvancePage>(*this, property);
        }
    }
    arrangePages();
    const std::optional<DWORD> first = getLongValue(dialogSet_->find(logon_attribute::activePage));
    if (!first || *first >= tabPages_.size()) return;
    showTabPage(*tabPages_[*first], true);
    setActivePage(*tabPages_[*first]);
}

DbLogonSheet::~DbLogonSheet() = default;

QEPropertySetPtr DbLogonSheet::callRequestHandler(const QEProperty& property, TextView message) {
    const std::optional<DWORD> id =
        getLongValue(findPropertyAttribute(&property, logon_attribute::requestHandler));
    if (!id) return nullptr;
    setBusy(true);
    QEPropertySetPtr reply = handler_(*id, message, *dialogSet_);
    setBusy(false);
    return reply;
}

void DbLogonSheet::updateTabPages(const QEProperty& entry) {
    using Kind = LogonUpdate::Kind;
    const std::optional<LogonUpdate> update = LogonUpdate::of(entry);
    for (const auto& page : tabPages_) {
        if (!update || !isSameEngineName(page->property().name, entry.name)) continue;
        if (update->kind == Kind::show || update->kind == Kind::enable) {
            // Only `VARIANT_TRUE` shows a page, while any number but 0 shows a control.
            if (const auto value = getBoolValue(update->value)) showTabPage(*page, *value == VARIANT_TRUE);
        } else if (update->kind == Kind::activate) {
            showTabPage(*page, true);
            setActivePage(*page);
        } else if (update->kind == Kind::reset) {
            page->clearControls();
            page->property().children->remove(logon_attribute::tabProperties);
            return;
        }
    }
}

void DbLogonSheet::showTabPage(DbLogonTabPage& page, bool isShown) {
    if (std::exchange(page.isInSheet, isShown) == isShown) return;
    setBoolValue(findPropertyAttribute(&page.property(), logon_attribute::tab), isShown);
    arrangePages();
    if (!isShown) page.clearControls();
}

void DbLogonSheet::arrangePages() {
    std::vector<WizardPage*> pages;
    for (const auto& page : tabPages_) {
        if (page->isInSheet) pages.push_back(page.get());
    }
    if (advancedPage_) pages.push_back(advancedPage_.get());
    setPages(std::move(pages));
}

LogonSheetAnswer logOnWithDialog(QEConnection& connection) {
    const QEPropertySetPtr dialogSet = connection.dialogProperties();
    if (!dialogSet) return LogonSheetAnswer::notShown;
    DbLogonSheet sheet(dialogSet, std::bind_front(&QEConnection::handleLogonRequest, &connection));
    if (sheet.doModal() != dialogId::ok)
        return sheet.lackedUser() ? LogonSheetAnswer::nobodyThere : LogonSheetAnswer::cancelled;
    connection.properties().items = dialogSet->items;
    return LogonSheetAnswer::accepted;
}

}  // namespace varnock
