// A short report whose pages have room for five lines, for tests of where pages end.
#pragma once

#include "designs.h"

namespace varnock {

// A report of twelve orders in the groups A (3), B (4) and C (5), on pages with room for five lines.
template <class Document = PagedDocument>
class ShortPages : public PagedSales<Document> {
public:
    ShortPages() : PagedSales<Document>(12) {
        this->query(
            "UPDATE Orders SET Region = CASE WHEN Id <= 3 THEN 'A' WHEN Id <= 7 THEN 'B' ELSE 'C' END");
        this->setContentSize({6000, 5 * designs::rowHeight});
        group = &designs::groupBy(*this, u"Orders.Region");
        this->addField(this->field(u"Orders.Region"), this->header(1), designs::column(0));
        this->addField(this->addFormula(u"Id", u"ToText({Orders.Id}, 0)"), this->details(),
                       designs::column(0));
    }
    // Returns the texts of all pages, with blanks between sections and slashes between pages.
    std::string shown() {
        std::string all;
        for (std::string page : this->texts()) {
            std::ranges::replace(page, '\n', ' ');
            all += (all.empty() ? "" : "/ ") + page;
        }
        return all.substr(0, all.size() - 1);
    }
    // Adds "Page N of M" to the page footer, which begins at 1 again after each group.
    void numberGroups() {
        this->addField(this->special(QVSpecialVarType::pageNofM), this->pageFooter(),
                       designs::column(0, 3000));
        group->footerArea().options().resetPageNumberAfter = true;
    }
    // Adds a page number to the page header, which a formula counts in a variable.
    void countPages() {
        const CString text = u"WhilePrintingRecords; NumberVar p; p := p + 1; 'p' + ToText(p, 0)";
        this->addField(this->addFormula(u"Pages", text), this->pageHeader(), designs::column(0));
    }
    // Selects only two orders in each of the groups A and C. Adds a second section to the groups' footer and
    // returns it.
    RDSection& splitFooter() {
        this->select(u"{Orders.Id} < 3 or {Orders.Id} > 10");
        this->report().addSection(group->createSection(false, 1));
        this->addText(u"Sum", this->footer(1), designs::column(0));
        return *group->footerArea().sections()[1];
    }

    RDGroupAreaPair* group;
};

}  // namespace varnock
