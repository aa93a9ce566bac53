// A page of the logon sheet with one control for each of its descriptors, from top to bottom.
#pragma once

#include <set>

#include "platform/ui/wizard_sheet.h"
#include "ui/logon/control_item.h"

namespace varnock {

class DbLogonTabPage final : public WizardPage {
public:
    // The id of the first control. The others follow in order.
    static constexpr DWORD firstControlId = 100;

    DbLogonTabPage(DbLogonSheet& sheet, QEPropertyPtr property)
        : WizardPage(shownNameOf(*property), property->description),
          sheet_(sheet),
          property_(std::move(property)) {}

    QEProperty& property() const noexcept { return *property_; }
    // Removes the controls. They are created again when the page next becomes active.
    void clearControls();

    bool isInSheet = false;

private:
    void onSetActive() override;
    void onKillActive() override { saveAll(); }

    void takeDescriptorsFromHandler();
    void buildControls();
    CString makeLabel(const QEProperty& descriptor);
    // Finds the first letter or digit that isn't an access key yet, and makes it one. Returns its position or
    // -1.
    LONG assignAccessKey(const CString& text);
    void saveAll();
    void processReply(const QEPropertySet& reply);

    DbLogonSheet& sheet_;
    const QEPropertyPtr property_;
    std::vector<std::shared_ptr<DbLogonControlItem>> items_;
    std::set<char16_t> accessKeys_;
};

}  // namespace varnock
