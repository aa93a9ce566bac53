// The dialog that asks for missing logon data. It has no fixed content: the query engine describes its pages.
#pragma once

#include "database/connections/connection_ref.h"
#include "platform/ui/wizard_sheet.h"

namespace varnock {

class DbLogonAdvancePage;
class DbLogonTabPage;

// The logon dialog. `dialogSet` describes its pages, and gets their values when the user leaves or finishes
// them.
class DbLogonSheet final : public WizardSheet {
public:
    // Handles a page's notice, such as that of a click. Returns updates for the pages and controls, or null.
    using RequestHandler =
        std::function<QEPropertySetPtr(DWORD handler, TextView message, QEPropertySet& dialogSet)>;

    DbLogonSheet(QEPropertySetPtr dialogSet, RequestHandler handler);
    ~DbLogonSheet() override;

    // For pages: calls the request handler that the property names, and returns its reply. None if the
    // property names no handler.
    QEPropertySetPtr callRequestHandler(const QEProperty& property, TextView message);
    // Applies an update to the page that it names. Called for updates that don't name a control of the active
    // page.
    void updateTabPages(const QEProperty& entry);

    // The last folder that the user chose, or in which the user chose a file.
    CString defaultBrowseFolder;

private:
    void showTabPage(DbLogonTabPage& page, bool show);
    void arrangePages();

    const QEPropertySetPtr dialogSet_;
    const RequestHandler handler_;
    std::vector<std::unique_ptr<DbLogonTabPage>> tabPages_;
    std::unique_ptr<DbLogonAdvancePage> advancedPage_;
};

// Shows the logon sheet. If the user finishes it, its properties replace those of the connection.
LogonSheetAnswer logOnWithDialog(QEConnection& connection);

}  // namespace varnock
