// Reports with random combinations of options and objects.
#include <map>
#include <random>

#include "designs.h"

namespace varnock {
namespace {

class RandomDesign {
public:
    static constexpr int orders = 14;

    explicit RandomDesign(unsigned seed) : random_(seed) {
        sales.setContentSize({9000, between(1500, 5000)});
        sales.sortBy(u"Orders.Id");
        sales.query("UPDATE Orders SET Region = Id / 6, City = Id / 3");
        for (const char16_t* name : {u"Orders.Region", u"Orders.City"}) {
            RDGroupAreaPair& group = designs::groupBy(sales, name);
            group.repeatGroupHeader = oneIn(2);
            group.keepGroupTogether = oneIn(3);
        }
        if (oneIn(3)) {
            sales.report().reportKind = ReportKind::multiColumn;
            DetailColumnLayout& layout = sales.report().detailColumnLayout;
            layout.detailWidth = 4400;
            layout.direction = oneIn(2) ? ColumnDirection::acrossThenDown : ColumnDirection::downThenAcross;
            layout.groupsFormatted = oneIn(2);
        }
        // Shows the number of the record and how often the formula has run, so that lost and repeated records
        // are noticed.
        RDFieldDefinition& mark = sales.addFormula(u"Mark",
                                                   u"WhilePrintingRecords; NumberVar n; n := n + 1; '<' + "
                                                   u"ToText({Orders.Id}, 0) + ':' + ToText(n, 0) + '>'");
        sales.addField(mark, sales.details(), designs::column(0));
        words_ = &sales.addFormula(u"Words", u"ReplicateString('some words ', {Orders.Id} * 7 Mod 23)");
        for (RDSection* section : std::vector(sales.report().sections())) fill(*section);
    }

    designs::Sales sales{orders};

private:
    LONG between(LONG least, LONG most) { return least + static_cast<LONG>(random_() % (most - least + 1u)); }
    bool oneIn(unsigned count) { return random_() % count == 0; }

    void fill(RDSection& section) {
        if (section.code().kind == AreaPairKind::page) {
            if (oneIn(2))
                sales.addField(sales.special(QVSpecialVarType::pageNofM), section, designs::column(0));
            return;
        }
        for (RDSectionOptions* options : {&section.ownOptions(), &section.area()->options()}) {
            options->keepTogether = oneIn(2);
            options->newPageBefore = oneIn(12);
            options->newPageAfter = oneIn(12);
            options->printAtBottomOfPage = oneIn(12);
            options->resetPageNumberAfter = oneIn(12);
        }
        section.ownOptions().suppressIfBlank = oneIn(4);
        section.ownOptions().underlaySection = section.code().kind != AreaPairKind::details && oneIn(8);
        for (LONG count = between(0, 2); count > 0; --count) {
            const POINT corner{between(1500, 2500), between(0, 600)};
            RDReportObject& object =
                addObject(section, {corner.x, corner.y, corner.x + 1800, corner.y + between(240, 900)});
            object.formatToChange().canGrow = !oneIn(4);
            object.formatToChange().keepTogether = oneIn(2);
            if (oneIn(3)) object.borderToChange().setAllLineStyles(QVLineStyle::twofold);
        }
    }

    RDReportObject& addObject(RDSection& section, const RECT& rect) {
        if (oneIn(6)) return sales.addPicture(*designs::flag(), section, rect);
        if (section.isReportOrGroupSection() && oneIn(6))
            return designs::addCrossTab(sales, section, {u"Orders.Id"}, {}, {rect.left, rect.top});
        if (!oneIn(5)) return sales.addField(*words_, section, rect);
        RDSubreportObject* object = nullptr;
        const PageDesigner inner = sales.addSubreportOfOrders(section, rect, &object);
        inner.addField(inner.field(u"Orders.Id"), inner.details(), designs::column(0));
        if (oneIn(2))
            inner.addField(inner.special(QVSpecialVarType::pageNofM), inner.footer(0), designs::column(0));
        return *object;
    }

    std::mt19937 random_;
    RDFieldDefinition* words_ = nullptr;
};

// Expects objects that can grow to show their whole content, on however many pages. Ignores repeated headers,
// which are cut off instead.
void expectGrownObjectsWhole(designs::Sales& sales) {
    std::string everyId;
    for (int id = 1; id <= RandomDesign::orders; ++id) everyId += std::to_string(id) + ".00";
    std::map<const RDReportObject*, std::string> shown;
    sales.forEachPage([&](const PFFormattedPage& page) {
        for (const auto& section : page.sections()) {
            for (const auto& object : section->objects()) {
                if (section->isRepeated() || !object->objectFormat().canGrow) continue;
                const auto* field = dynamic_cast<const PFFormattedFieldObject*>(object.get());
                const bool isSubreport = object->reportObject().isSubreportObject();
                if (!isSubreport && !(field && field->flowingText())) continue;
                std::string& text = shown[&object->reportObject()];
                text += textOfObject(*object);
                if (object->isSplitAtBottom()) continue;
                if (isSubreport) {
                    std::erase(text, '\n');
                    text = text.substr(0, text.find("Page"));
                }
                EXPECT_EQ(text, isSubreport ? everyId : toUtf8(field->getText()))
                    << "page " << page.pageNumber();
                shown.erase(&object->reportObject());
            }
        }
    });
    EXPECT_TRUE(shown.empty());
}

TEST(RandomDesigns, ShowEveryRecordOnceOnPagesThatAreAlwaysTheSame) {
    std::string everyRecord;
    for (int id = 1; id <= RandomDesign::orders; ++id)
        everyRecord += '<' + std::to_string(id) + ':' + std::to_string(id) + '>';
    // With the first three seeds, repeated headers leave no room for what comes below them. With the fourth,
    // a page ends between the last line of a field and the bottom of its frame.
    std::vector<unsigned> seeds{420, 627, 727, 1282};
    while (seeds.size() < 31) seeds.push_back(static_cast<unsigned>(seeds.size() - 1));
    for (const unsigned seed : seeds) {
        SCOPED_TRACE(seed);
        RandomDesign design(seed);
        const std::vector<std::string> pages = design.sales.texts();
        std::string marks;
        for (const std::string& page : pages) {
            for (std::size_t at = page.find('<'); at != std::string::npos; at = page.find('<', at + 1))
                marks += page.substr(at, page.find('>', at) + 1 - at);
        }
        EXPECT_EQ(marks, everyRecord);
        expectGrownObjectsWhole(design.sales);

        design.sales.startAnew();
        for (auto number = static_cast<DWORD>(pages.size()); number > 0; --number) {
            const PagePtr page = design.sales.page(number);
            EXPECT_EQ(textOfPage(*page), pages[number - 1]) << "page " << number;
            EXPECT_LE(page->computeBottom(), page->contentSize().cy);
            EXPECT_FALSE(design.sales.pageData(number).empty());
        }
    }
}

}  // namespace
}  // namespace varnock
