// Pages as HTML: a block for each, in which everything stands where it does on paper. Nothing that comes from
// a report or its data becomes markup, and no document has a script.
#pragma once

#include <functional>

#include "kit/html_styles.h"
#include "kit/output.h"
#include "platform/drawing/device_context.h"
#include "platform/text/link_address.h"

namespace varnock::kit {

// A link; just the label, which is markup, for an address that is empty or not safe. `attributes` have a
// blank before each.
std::string linkTo(TextView address, std::string_view label, std::string_view attributes = {});

class HtmlWriter {
public:
    // Begins the document.
    HtmlWriter(Output& out, TextView title);

    // The address behind the headers and footers of a group; without it they are no links.
    std::function<CString(std::span<const LONG> groupPath)> addressOfGroup;
    // The address behind the caption of a subreport on demand; `middle` counts from the corner inside the
    // margins.
    std::function<CString(std::span<const LONG> groupPath, POINT middle)> addressOfSubreport;

    // Whether viewers show the page in a frame, in which most other sites refuse to appear.
    bool isInFrame = false;

    // The page has the id "page" with its number; an element in the last one has the id "last".
    void writePage(const PageContent& page, bool isLastInFile = false);
    // First, previous, next and last page. `more` is markup that stands behind them.
    void writeNavigator(const PageContent& page, const std::function<CString(LONG page)>& addressOfPage,
                        const CString& addressOfLast, std::string_view more = {});
    void end();

private:
    void writeItem(const PageItem& item, POINT margins);
    CString addressBehind(const PageItem& item, POINT margins) const;
    void writeFrame(const PageItem& item);
    // What the page shows of a number that its field has no room for.
    void writeMarks(PageItem item, POINT margins);
    // Whether a field is too narrow for its only line.
    bool isTooWide(const PageItem& item);
    // It measures texts in that font.
    DeviceContext& screenFor(const PageFont& font);
    // Writes an item that is one line of plain text, with its column's classes. False, and nothing written,
    // for others.
    bool writePlainText(const PageItem& item, RECT box);
    LONG widthOfSigns(const PageTextLine::Run& run, TextView signs);
    // Takes that of signs which the item's number doesn't show from the box.
    void leaveRoomForSigns(RECT& box, const PageItem& item, const PageTextLine::Run& run);
    void writeLink(const PageItem& item, const RECT& box, const CString& address);
    // The name is for those who can't see the picture.
    std::string markupOfPicture(const PageItem& item, const RECT& box, TextView name);
    std::string markupOfLines(const PageItem& item, RECT box);
    // The markup inside a line's element, to whose look it may add.
    std::string contentOf(const PageTextLine& line, HtmlLook& look);
    std::string markupOfPiece(const PageTextLine& line, const PageTextLine::Piece& piece);
    std::string markupOfRun(const PageTextLine& line, const PageTextLine::Run& run, TextView text);
    std::string markupOfLetters(const PageTextLine::Run& run, TextView text);

    Output& out_;
    HtmlStyles styles_;
    std::string page_;

    // On which the classes of a plain text depend.
    struct PlainLook {
        const PageFont* font;
        LONG left, width, height;
        PageAlignment alignment;
        bool isCut;

        friend auto operator<=>(const PlainLook&, const PlainLook&) = default;
    };
    // The classes of the present page's plain texts.
    std::map<PlainLook, std::string> plainLooks_;
    std::map<PageFont, DeviceContextPtr> screens_;
};

}  // namespace varnock::kit
