// Pages as HTML: a block for each page, with everything at its place on paper. Text from reports and their
// data never becomes markup, and no document contains a script.
#pragma once

#include <functional>

#include "kit/html_styles.h"
#include "kit/output.h"
#include "platform/drawing/device_context.h"
#include "platform/text/link_address.h"

namespace varnock::kit {

// Returns a link, or just the label if the address is empty or unsafe. `label` is markup. Each of the
// `attributes` begins with a space.
std::string linkTo(TextView address, std::string_view label, std::string_view attributes = {});

class HtmlWriter {
public:
    // Begins the document.
    HtmlWriter(Output& out, TextView title);

    // Returns the address for the headers and footers of a group. If not set, these aren't links.
    std::function<CString(std::span<const LONG> groupPath)> addressOfGroup;
    // Returns the address for the caption of a subreport on demand. `middle` is the caption's middle,
    // measured from the corner inside the margins.
    std::function<CString(std::span<const LONG> groupPath, POINT middle)> addressOfSubreport;

    // Whether viewers show the page in a frame. Links to other sites then leave it, because most of these
    // refuse to appear in one.
    bool isInFrame = false;

    // Writes a page with an id such as "page7". The last page contains an element with the id "last".
    void writePage(const PageContent& page, bool isLastInFile = false);
    // Writes links to the first, previous, next and last page, followed by the markup in `more`.
    void writeNavigator(const PageContent& page, const std::function<CString(LONG page)>& addressOfPage,
                        const CString& addressOfLast, std::string_view more = {});
    void end();

private:
    void writeItem(const PageItem& item, POINT margins);
    CString addressBehind(const PageItem& item, POINT margins) const;
    void writeFrame(const PageItem& item);
    // Writes the marks that the page shows in place of a number that is too wide for its field.
    void writeMarks(PageItem item, POINT margins);
    // Whether a field is too narrow for its only line.
    bool isTooWide(const PageItem& item);
    // Returns a device context that measures text in the font.
    DeviceContext& screenFor(const PageFont& font);
    // Writes an item if it is one line of plain text, with its column's classes. Otherwise returns false and
    // writes nothing.
    bool writePlainText(const PageItem& item, RECT box);
    LONG widthOfSigns(const PageTextLine::Run& run, TextView signs);
    // Shrinks the box by the width of signs that other numbers of the column show and this one doesn't.
    void leaveRoomForSigns(RECT& box, const PageItem& item, const PageTextLine::Run& run);
    void writeLink(const PageItem& item, const RECT& box, const CString& address);
    // Returns the markup of the item's picture. `name` is for readers who can't see the picture.
    std::string markupOfPicture(const PageItem& item, const RECT& box, TextView name);
    std::string markupOfLines(const PageItem& item, RECT box);
    // Returns the markup inside a line's element. May add to `look`, which is the look of that element.
    std::string contentOf(const PageTextLine& line, HtmlLook& look);
    std::string markupOfPiece(const PageTextLine& line, const PageTextLine::Piece& piece);
    std::string markupOfRun(const PageTextLine& line, const PageTextLine::Run& run, TextView text);
    std::string markupOfLetters(const PageTextLine::Run& run, TextView text);

    Output& out_;
    HtmlStyles styles_;
    std::string page_;

    // The properties that determine the classes of a plain text.
    struct PlainLook {
        const PageFont* font;
        LONG left, width, height;
        PageAlignment alignment;
        bool isCut;

        friend auto operator<=>(const PlainLook&, const PlainLook&) = default;
    };
    // The classes of plain texts on the current page.
    std::map<PlainLook, std::string> plainLooks_;
    std::map<PageFont, DeviceContextPtr> screens_;
};

}  // namespace varnock::kit
