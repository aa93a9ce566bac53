// The choice of a file or folder by the user, in the view's own dialog for this.
#pragma once

#include "platform/ui/dialog.h"

namespace varnock {

struct FileRequest {
    // `openFile`, `saveFile` or `folder`. A file to open must exist. The user is asked before a file is
    // replaced.
    wire::WindowKind kind = wire::WindowKind::openFile;
    CString caption{};
    // The initial choice: a folder, a file with its folder, or only a file name.
    CString start{};
    // Alternating names and patterns: "Reports|*.rpt;*.rep|All files|*".
    CString filter{};
    // Added to a name that the user types without an extension.
    CString extension{};
    // Folders that are offered in the side bar.
    std::vector<CString> places{};
    Handle hostWindow = 0;
};

// A dialog in which the user selects a file or folder. Derived classes can add controls, which appear in a
// pane beside the list of files.
class FileChooser : public Dialog {
public:
    explicit FileChooser(const FileRequest& request);

    // Returns the chosen path. None if the user cancels or there is no user to ask.
    std::optional<CString> choose();

protected:
    // Called when the user selects another file.
    virtual void onFileNameChange(const CString& /*path*/) {}

private:
    void onWindowEvent(const wire::Event& event) override;

    CString path_;
};

inline std::optional<CString> chooseFile(const FileRequest& request) {
    return FileChooser(request).choose();
}

}  // namespace varnock
