// Asks for what a logon lacks. Nothing on the sheet is fixed: the query engine describes its pages.
#pragma once

#include "database/connections/connection_ref.h"
#include "platform/ui/wizard_sheet.h"

namespace varnock {

class DbLogonAdvancePage;
class DbLogonTabPage;

// The pages write into the properties of the dialog set when they are left or finished.
class DbLogonSheet final : public WizardSheet {
public:
    // Answers updates, or none.
    using RequestHandler =
        std::function<QEPropertySetPtr(DWORD handler, TextView message, QEPropertySet& dialogSet)>;

    DbLogonSheet(QEPropertySetPtr dialogSet, RequestHandler handler);
    ~DbLogonSheet() override;

    // For pages: the reply of the handler that the property names. None when it names none.
    QEPropertySetPtr callRequestHandler(const QEProperty& property, TextView message);
    // For an entry of a reply that names no control of the active page.
    void updateTabPages(const QEProperty& entry);

    // Where the user last found a file or folder.
    CString defaultBrowseFolder;

private:
    void showTabPage(DbLogonTabPage& page, bool show);
    void arrangePages();

    const QEPropertySetPtr dialogSet_;
    const RequestHandler handler_;
    std::vector<std::unique_ptr<DbLogonTabPage>> tabPages_;
    std::unique_ptr<DbLogonAdvancePage> advancedPage_;
};

// On Finish the dialog set's properties take the place of the connection's.
LogonSheetAnswer logOnWithDialog(QEConnection& connection);

}  // namespace varnock
