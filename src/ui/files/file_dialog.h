// Asks for a file that is there. A pane at the side shows the summary or the preview that a report file
// holds.
#pragma once

#include "platform/ui/file_chooser.h"

namespace varnock {

class CZFileDialog final : public FileChooser {
public:
    static constexpr DWORD propertiesId = 10000;
    static constexpr DWORD previewId = 10001;

    // The desktop and the user's documents are offered at the side, where they exist.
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
