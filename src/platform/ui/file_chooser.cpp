#include "platform/ui/file_chooser.h"

namespace varnock {

FileChooser::FileChooser(const FileRequest& request) : Dialog(request.hostWindow, request.kind) {
    setText(request.caption);
    wire::FileChoice& choice = fileChoice();
    choice.start = request.start.view();
    choice.filter = request.filter.view();
    choice.extension = request.extension.view();
    for (const CString& place : request.places) choice.places.emplace_back(place.view());
}

std::optional<CString> FileChooser::choose() {
    return doModal() == dialogId::ok ? std::optional(path_) : std::nullopt;
}

void FileChooser::onWindowEvent(const wire::Event& event) {
    if (event.kind != wire::EventKind::pathShown && event.kind != wire::EventKind::pathChosen) return;
    path_ = TextView(event.text);
    event.kind == wire::EventKind::pathChosen ? onOK() : onFileNameChange(path_);
}

}  // namespace varnock
