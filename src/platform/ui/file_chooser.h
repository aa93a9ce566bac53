// Asks the user for a file or a folder, in the view's own dialog for that.
#pragma once

#include "platform/ui/dialog.h"

namespace varnock {

struct FileRequest {
    // One of openFile, saveFile and folder. A file to open must be there; before one is replaced, the user is
    // asked.
    wire::WindowKind kind = wire::WindowKind::openFile;
    CString caption{};
    // A folder, a file in one, or just a name.
    CString start{};
    // Names and patterns in turn: "Reports|*.rpt;*.rep|All files|*".
    CString filter{};
    // For a name that is typed without one.
    CString extension{};
    // Folders that are offered at the side.
    std::vector<CString> places{};
    Handle hostWindow = 0;
};

// The view shows its controls, if any, in a pane beside the files.
class FileChooser : public Dialog {
public:
    explicit FileChooser(const FileRequest& request);

    // None when the user cancels, or nobody can be asked.
    std::optional<CString> choose();

protected:
    // The user has gone to another file.
    virtual void onFileNameChange(const CString& /*path*/) {}

private:
    void onWindowEvent(const wire::Event& event) override;

    CString path_;
};

inline std::optional<CString> chooseFile(const FileRequest& request) {
    return FileChooser(request).choose();
}

}  // namespace varnock
