/*
 * Extends the file chooser with a pane that shows the properties or a preview of the selected
 * document. Two check boxes that look like buttons choose the content, and clicking one releases
 * the other. All changes end in `refreshPane`, which uses the state of the boxes and `path_` to
 * decide which of three controls in the same place is visible: the text, the picture or a notice.
 * The file is read again on each refresh while the pane is open.
 */
#include "ui/files/file_dialog.h"

#include <algorithm>
#include <filesystem>

#include "foundation/document/storage_open.h"
#include "foundation/document/summary_info.h"
#include "foundation/files/shell_folders.h"
#include "foundation/text/message_texts.h"
#include "platform/base/byte_fields.h"
#include "platform/drawing/metafile.h"
#include "platform/drawing/png_encoding.h"
#include "platform/files/native_path.h"

namespace varnock {

namespace {

constexpr LONG openCaption = 4386;
constexpr LONG noSummaryText = 4403;
constexpr LONG noPreviewText = 4404;
constexpr LONG propertiesText = 4405;
constexpr LONG previewText = 4406;
constexpr LONG firstSummaryHeading = 4407;

// Shared by the text, the picture and the notice, of which `refreshPane` shows one at most.
constexpr RECT paneUnits{0, 0, 130, 150};

FileRequest requestWithPlaces(TextView start, TextView filter) {
    FileRequest request{.caption = messageText(openCaption), .start = start, .filter = filter};
    for (const int place : {shellFolder::desktop, shellFolder::documents}) {
        // A folder that doesn't exist or whose path can't be found is left out, and the dialog
        // opens without it.
        if (CString path; specialFolderExists(place) && getSpecialFolderPath(place, path))
            request.places.push_back(path);
    }
    return request;
}

bool readSummaryOfFile(const CString& path, CZSummaryInfo& summary) {
    // Denies nothing to others, so that a document can be read while another program has it open
    // for writing.
    constexpr DWORD besideWriters = stgm::transacted | stgm::read | stgm::shareDenyNone;
    std::error_code ignored;
    CountedPtr<IStorage> storage;
    // An empty or incomplete path stops here: the variant with an error code returns false where
    // the other one would throw.
    return std::filesystem::is_regular_file(nativePath(path), ignored) &&
           succeeded(openStorageWithRetry(path, besideWriters, storage.out())) &&
           summary.readFromStorage(*storage);
}

CString textOfSummary(const CZSummaryInfo& summary) {
    CString text;
    LONG heading = firstSummaryHeading;
    for (const CString& value : {summary.getTitle(), summary.getSubject(), summary.getAuthor(),
                                 summary.getKeywords(), summary.getComments()}) {
        if (!value.empty()) text += messageText(heading) + u"\n" + value + u"\n\n";
        // Also counts empty values, so that each text keeps its own heading. Without a subject,
        // the author still gets heading 4409, two after the title's 4407.
        ++heading;
    }
    return text;
}

// Returns the preview as a PNG file, as large as fits into `room` without distortion. Empty unless the
// thumbnail is a metafile.
std::vector<BYTE> previewOfSummary(const CZSummaryInfo& summary, const RECT& room) {
    constexpr DWORD clipboardFormatFollows = 0xFFFFFFFF;
    constexpr DWORD metafileFormat = 3;
    // Two DWORDs and four WORDs: 8 + 8 = 16 bytes. The last WORD isn't read below, but skipped
    // together with the rest of the header.
    constexpr std::size_t headerLength = 16;
    const std::span<const BYTE> thumbnail = summary.getThumbnail();
    if (thumbnail.size() <= headerLength) return {};
    FieldReader header(thumbnail);
    if (header.value<DWORD>() != clipboardFormatFollows || header.value<DWORD>() != metafileFormat) return {};
    header.value<WORD>();  // skips the mapping mode
    // Values in braces are evaluated from left to right, so the width is read before the height.
    const SIZE extent{header.value<WORD>(), header.value<WORD>()};
    // Both values are divisors below.
    if (extent.cx == 0 || extent.cy == 0) return {};

    // The smaller ratio wins, so that both sides fit. For a room of 260 by 300 and an extent of
    // 2000 by 1000, the ratios are 0.13 and 0.3, and the picture becomes 260 by 130. Adding 0.5
    // rounds to the nearest pixel.
    const double scale = std::min(1.0 * room.width() / extent.cx, 1.0 * room.height() / extent.cy);
    const RECT fitted{0, 0, static_cast<LONG>(extent.cx * scale + 0.5),
                      static_cast<LONG>(extent.cy * scale + 0.5)};
    const MetafilePtr metafile = convertToEnhancedMetafile(thumbnail.subspan(headerLength), extent);
    const BitmapPtr bitmap = Bitmap::create(fitted.right, fitted.bottom);
    if (!metafile || !bitmap) return {};
    {
        // The block ends the life of the context before the bitmap is encoded.
        const DeviceContextPtr context = createBitmapContext(bitmap);
        // A metafile needn't paint its whole area, so the bitmap gets a white background first.
        context->patBlt(fitted, rasterOperation::whiteness);
        metafile->play(*context, fitted);
    }
    return encodePng(*bitmap);
}

}  // namespace

CZFileDialog::CZFileDialog(TextView start, TextView filter)
    : FileChooser(requestWithPlaces(start, filter)),
      properties_(
          add(std::make_unique<CheckBox>(ControlKind::check), propertiesId, messageText(propertiesText), {})),
      preview_(add(std::make_unique<CheckBox>(ControlKind::check), previewId, messageText(previewText), {})),
      summary_(add(ControlKind::edit, dialogId::none, {}, paneUnits,
                   controlStyle::multiLine | controlStyle::readOnly)),
      picture_(add(ControlKind::picture, dialogId::none, {}, paneUnits)),
      notice_(add(ControlKind::label, dialogId::none, {}, paneUnits,
                  controlStyle::centred | controlStyle::bordered)) {
    for (const auto& [pressed, other] :
         {std::pair(&properties_, &preview_), std::pair(&preview_, &properties_)}) {
        pressed->setStyle(controlStyle::pushLike);
        // Captures a copy of the pointer to the other box, because the pair in the loop is gone by
        // the time of the click.
        pressed->onClicked = [this, released = other] {
            released->setChecked(false);
            refreshPane();
        };
    }
    // Brings the three controls into a consistent state at once: while neither box is checked, all
    // of them are hidden.
    refreshPane();
}

void CZFileDialog::onFileNameChange(const CString& path) {
    path_ = path;
    refreshPane();
}

void CZFileDialog::refreshPane() {
    const bool isOpen = properties_.isChecked() || preview_.isChecked();
    CZSummaryInfo summary;
    // While the pane is closed, no file is opened, so moving through a folder costs nothing extra.
    const bool isRead = isOpen && readSummaryOfFile(path_, summary);
    const CString text = isRead && properties_.isChecked() ? textOfSummary(summary) : CString();
    const std::vector<BYTE> png =
        isRead && preview_.isChecked() ? previewOfSummary(summary, picture_.place()) : std::vector<BYTE>();
    summary_.setText(text);
    summary_.show(!text.empty());
    picture_.setPicture(png);
    picture_.show(!png.empty());
    notice_.setText(messageText(properties_.isChecked() ? noSummaryText : noPreviewText));
    // Appears for a file that can't be read as well as for one without the requested content.
    // While the pane is closed, it stays hidden.
    notice_.show(isOpen && text.empty() && png.empty());
}

}  // namespace varnock
