// The dialog that asks for an existing file. A pane at the side shows the summary or the preview of a report
// file.
#pragma once

#include "platform/ui/file_chooser.h"

namespace varnock {

class CZFileDialog final : public FileChooser {
public:
    static constexpr DWORD propertiesId = 10000;
    static constexpr DWORD previewId = 10001;

    // Offers the desktop and the user's documents at the side, if they exist.
    CZFileDialog(TextView start, TextView filter);

private:
    void onFileNameChange(const CString& path) override;
    void refreshPane();

    CString path_;
    CheckBox& properties_;
    CheckBox& preview_;
    Control& summary_;
    Control& picture_;
    Control& notice_;
};

}  // namespace varnock
