// Pages as HTML: a block for each, in which everything stands where it does on paper. Nothing that comes from
// a report or its data becomes markup, and no document has a script.
#pragma once

#include <functional>

#include "kit/html_styles.h"
#include "kit/output.h"
#include "platform/text/link_address.h"

namespace varnock::kit {

// A link; just the label, which is markup, for an address that is empty or not safe.
std::string linkTo(TextView address, std::string_view label, std::string_view target = {});

class HtmlWriter {
public:
    // Begins the document.
    HtmlWriter(Output& out, TextView title);

    // The address behind the headers and footers of a group; without it they are no links.
    std::function<CString(std::span<const LONG> groupPath)> addressOfGroup;
    // That behind the caption of a subreport on demand. The point is its middle, from the corner inside the
    // margins.
    std::function<CString(std::span<const LONG> groupPath, POINT middle)> addressOfSubreport;

    // The page has the id "page" and its number. The last one holds something with the id "last".
    void writePage(const PageContent& page, bool isLastInFile = false);
    // First, previous, next and last page. `more` is markup that stands behind them.
    void writeNavigator(const PageContent& page, const std::function<CString(LONG page)>& addressOfPage,
                        const CString& addressOfLast, std::string_view more = {});
    void end();

private:
    void writeItem(const PageItem& item, POINT margins);
    CString addressBehind(const PageItem& item, POINT margins) const;
    void writeFrame(const PageItem& item);
    // False for an item that needs more than one element with classes of a column.
    bool writePlainText(const PageItem& item, const RECT& box);
    std::string markupOfPicture(const PageItem& item, const RECT& box, const std::string& title);
    std::string markupOfLines(const PageItem& item, RECT box, const std::string& title);
    // What stands in a line. The look is that of its element.
    std::string contentOf(const PageTextLine& line, HtmlLook& look);
    std::string markupOfLetters(const PageTextLine::Run& run, TextView text);

    Output& out_;
    HtmlStyles styles_;
    std::string page_;

    // On which the classes of a plain text depend.
    struct PlainLook {
        const PageFont* font;
        LONG left, width, height;
        PageAlignment alignment;
        bool mayBeClipped;

        friend auto operator<=>(const PlainLook&, const PlainLook&) = default;
    };
    // Of this page.
    std::map<PlainLook, std::string> plainLooks_;
};

}  // namespace varnock::kit
