// The last page of the logon sheet: a list of names and values, which the user edits one at a time.
#pragma once

#include <map>

#include "platform/ui/item_boxes.h"
#include "platform/ui/wizard_sheet.h"
#include "ui/logon/logon_attributes.h"

namespace varnock {

class DbLogonSheet;

class DbLogonAdvancePage final : public WizardPage {
public:
    DbLogonAdvancePage(DbLogonSheet& sheet, QEPropertyPtr property);

private:
    void onSetActive() override;
    void onKillActive() override;
    void showValue(LONG row, const CString& value);
    void editSelected();

    DbLogonSheet& sheet_;
    const QEPropertyPtr property_;
    ListBox* list_ = nullptr;
    std::vector<QEPropertyPtr> rows_;
    // The edited values by row, until the user leaves the page.
    std::map<LONG, CString> editedValues_;
};

}  // namespace varnock
