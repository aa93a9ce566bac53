#include "ui/logon/tab_page.h"

#include "ui/logon/logon_sheet.h"

namespace varnock {

void DbLogonTabPage::clearControls() {
    for (const auto& item : std::exchange(items_, {})) item->removeControls();
}

void DbLogonTabPage::onSetActive() {
    if (findPropertyAttribute(property_.get(), logon_attribute::requestHandler)) {
        clearControls();
        takeDescriptorsFromHandler();
    } else if (items_.empty()) {
        buildControls();
    }
    // Loads all values before check boxes notify their handlers. Copies the list, because a reply may clear
    // the page.
    const auto items = items_;
    for (const bool notify : {false, true}) {
        for (const auto& item : items) item->load(notify);
    }
    // Prefers the password field, because a missing password is the most frequent cause of a failed logon.
    const auto password = std::ranges::find_if(
        items_, [](const auto& item) { return item->control().hasStyle(controlStyle::password); });
    const auto usable = std::ranges::find_if(
        items_, [](const auto& item) { return item->control().isEnabled() && item->control().isVisible(); });
    if (isVisible() && usable != items_.end())
        sheet_.setFocus((*(password != items_.end() ? password : usable))->control());
}

void DbLogonTabPage::takeDescriptorsFromHandler() {
    const QEPropertySetPtr reply = sheet_.callRequestHandler(*property_, {});
    const auto update =
        reply && !reply->items.empty() ? LogonUpdate::of(*reply->items.front()) : std::nullopt;
    if (!update || update->kind != LogonUpdate::Kind::controls) return;
    QEProperty* descriptors = findPropertyAttribute(update->value, logon_attribute::tabProperties, true);
    if (!descriptors) return;
    replacePropertyAttribute(*property_, descriptors);
    buildControls();
}

void DbLogonTabPage::buildControls() {
    const QEProperty* descriptors = findPropertyAttribute(property_.get(), logon_attribute::tabProperties);
    if (!descriptors || !descriptors->children) return;
    accessKeys_.clear();
    for (const auto& control : sheet_.controls()) {
        const LONG mark = control->text().find(u'&');
        if (control->parent() == &sheet_ && control->takesFocus() && mark >= 0)
            accessKeys_.insert(toUpperChar(control->text()[mark + 1]));
    }
    const auto notice = [this](const QEProperty& descriptor, TextView message) {
        saveAll();
        if (const QEPropertySetPtr reply = sheet_.callRequestHandler(descriptor, message))
            processReply(*reply);
    };
    LONG top = 0;
    for (const QEPropertyPtr& descriptor : descriptors->children->items) {
        const DWORD id = firstControlId + static_cast<DWORD>(items_.size());
        if (auto item = DbLogonControlItem::create({sheet_, *this, id, top}, descriptor,
                                                   makeLabel(*descriptor), notice))
            items_.push_back(std::move(item));
    }
}

CString DbLogonTabPage::makeLabel(const QEProperty& descriptor) {
    CString label = shownNameOf(descriptor);
    if (label.empty()) return label;
    label.replace(u"&", u"&&");
    if (const LONG key = assignAccessKey(label); key >= 0) {
        label.insert(key, u"&");
    } else if (const LONG keyOfName = assignAccessKey(descriptor.name); keyOfName >= 0) {
        label += CString(u"(&") + toUpperChar(descriptor.name[keyOfName]) + u')';
    }
    return label + u':';
}

LONG DbLogonTabPage::assignAccessKey(const CString& text) {
    for (LONG at = 0; at < text.length(); ++at) {
        const char16_t character = text[at];
        if ((isAsciiLetter(character) || isAsciiDigit(character)) &&
            accessKeys_.insert(toUpperChar(character)).second)
            return at;
    }
    return -1;
}

void DbLogonTabPage::saveAll() {
    for (const auto& item : items_) item->save();
}

void DbLogonTabPage::processReply(const QEPropertySet& reply) {
    for (const QEPropertyPtr& entry : reply.items) {
        const auto named = std::ranges::find_if(
            items_, [&](const auto& item) { return item->descriptor().name == entry->name; });
        if (named == items_.end()) {
            sheet_.updateTabPages(*entry);
        } else if (const std::optional<LogonUpdate> update = LogonUpdate::of(*entry)) {
            // Keeps the item alive, because the update may lead to another one, which clears the page.
            std::shared_ptr(*named)->applyUpdate(*update);
        }
    }
}

}  // namespace varnock
