// What viewers request beside the pictures of pages, such as page counts, texts and groups.
#include <gmock/gmock.h>
#include <malloc.h>

#include "designs.h"
#include "foundation/containers/option_map.h"

namespace varnock {
namespace {

class Viewers : public testing::Test {
protected:
    Viewers() { sales.setContentSize({9000, 7200}); }

    PageDataResult firstPageInAHurry(DWORD omissions) {
        return firstPageWith(pageOption::placeholders, omissions);
    }
    PageDataResult firstPageWith(DWORD option, DWORD value) {
        CZMapDWordToDWord options;
        options.setAt(option, value);
        GlobalBlockPtr block;
        PageDataResult result;
        EXPECT_EQ(sales.job().writePageState({.options = &options}, block, result), errors::none)
            << lastErrorChain();
        return result;
    }

    designs::Sales sales{300};
};

TEST_F(Viewers, GetTheFirstPageBeforeAllAreCounted) {
    designs::listing(sales);
    EXPECT_TRUE(firstPageInAHurry(pageOption::delayPageCount).isMissingPageCount);
    EXPECT_LE(sales.job().getFormattedPageCount(), 2u);
    EXPECT_FALSE(firstPageInAHurry(0).isMissingPageCount);
    EXPECT_THAT(textOfPage(*sales.page(1)), testing::EndsWith("Page 1 of 13\n"));
}

TEST_F(Viewers, SeeNoPageCountBeforeItIsKnown) {
    sales.addField(sales.field(u"Orders.Id"), sales.details(), designs::column(0));
    sales.addField(sales.special(QVSpecialVarType::totalPageCount), sales.pageHeader(), designs::column(0));
    sales.job().options.allowsMissingPageCount = true;
    EXPECT_THAT(textOfPage(*sales.page(2)), testing::StartsWith("30.00\n"));
    sales.job().options.allowsMissingPageCount = false;
    EXPECT_THAT(textOfPage(*sales.page(2)), testing::StartsWith("11\n30.00\n"));
}

TEST_F(Viewers, GetPlaceholdersThatLeaveNoTraceInLaterPages) {
    designs::crossTab(sales);
    const std::size_t pages = sales.texts().size();
    sales.startAnew();
    EXPECT_TRUE(firstPageInAHurry(pageOption::allowPlaceholders).hasPageTimeObjects);
    EXPECT_FALSE(firstPageInAHurry(0).hasPageTimeObjects);
    EXPECT_EQ(sales.texts().size(), pages);
}

TEST_F(Viewers, GetPicturesUnlessTheyWantTextsOnly) {
    designs::listing(sales);
    EXPECT_TRUE(firstPageWith(pageOption::values, pageOption::richStrings).wroteBitmap);
    EXPECT_FALSE(firstPageWith(pageOption::values, pageOption::textsOnly).wroteBitmap);
}

TEST_F(Viewers, FindTextsAndDrillIntoGroups) {
    designs::listing(sales);
    const PagePtr page = sales.page(4);
    PagePosition position;
    ASSERT_TRUE(page->findText({.text = u"north"}, false, position));
    const PFFormattedPageContent& header = *page->sections()[position.section];
    EXPECT_EQ(&header.section(), &sales.header(1));
    PagePosition start;
    EXPECT_FALSE(page->findText({.text = u"Nort", .wholeWord = true}, false, start));

    PageRequestContext target;
    EXPECT_EQ(sales.job().drillDownAt(4, {100, header.position().y + 100}, target), errors::none);
    EXPECT_NE(sales.job().drillDownAt(4, {100, header.bottom() + 100}, target), errors::none);
    GroupPath path;
    CString name;
    EXPECT_TRUE(header.getGroupPath(1, path, &name));
    EXPECT_EQ(name, u"North");
    EXPECT_EQ(target.groupName, name);
    EXPECT_THAT(target.groupPath, testing::ElementsAreArray(path.numbers()));
}

TEST_F(Viewers, KeepThePagesThatCameBeforeACancel) {
    designs::variables(sales);
    const std::vector<std::string> pages = sales.texts();
    ExportPageJobContext& job = sales.startAnew();
    sales.page(2);
    {
        const JobScope scope(job.document().jobCancel());
        job.document().jobCancel().request();
        DWORD number = 5;
        PagePtr page;
        EXPECT_EQ(job.getPage(number, page), errors::userCancelled);
    }
    EXPECT_EQ(sales.texts(), pages);
}

TEST_F(Viewers, GetCollectedTextsOfFormulasInAnyOrderAlthoughFewPagesKeepThem) {
    sales.setContentSize({9000, 3 * designs::rowHeight});
    // The variable `table` has the same value on all pages, which therefore share one copy of it.
    const CString collect =
        u"WhilePrintingRecords; StringVar seen; StringVar table;"
        u"If {Orders.Id} = 1 Then table := ReplicateString('-', 5000);"
        u"seen := seen + ReplicateString(Chr(65 + {Orders.Id} Mod 26), 200);"
        u"Right(seen, 1) + ToText(Length(seen) + Length(table), 0)";
    sales.addField(sales.addFormula(u"Collect", collect), sales.details(), designs::column(0));
    const std::vector<std::string> pages = sales.texts();
    ASSERT_EQ(pages.size(), 100u);
    FormattedPageCache* store = nullptr;
    const auto pagesThatKeepIt = [&] {
        EXPECT_EQ(sales.job().getPageStore(store), errors::none);
        std::size_t count = 0;
        for (DWORD number = 2; number <= pages.size(); ++number)
            count += store->findPage(number)->start.variables != nullptr;
        return count;
    };
    EXPECT_LE(pagesThatKeepIt(), 6u);
    for (DWORD number = 100; number > 3; number -= 3) {
        EXPECT_EQ(textOfPage(*sales.page(number)), pages[number - 1]) << number;
        EXPECT_LE(pagesThatKeepIt(), 9u) << number;
    }
}

TEST_F(Viewers, GoBackThroughALongTextInLittleMemory) {
    sales.select(u"{Orders.Id} = 1");
    sales.setContentSize({9000, 100 * designs::rowHeight});
    RDFieldDefinition& text = sales.addFormula(u"Text", u"ReplicateString('line' + Chr(10), 8000)");
    RDFieldObject& lines = sales.addField(text, sales.details(), designs::column(0));
    lines.formatToChange().canGrow = true;
    const auto pages = static_cast<DWORD>(sales.texts().size());
    ASSERT_GT(pages, 50u);
    const auto allocated = [] { return ::mallinfo2().uordblks + ::mallinfo2().hblkhd; };
    const std::size_t before = allocated();
    for (DWORD number = pages; number > 0; --number) sales.page(number);
    EXPECT_LT(allocated(), before + (50 << 20));
}

TEST_F(Viewers, FindAPictureOfTheFirstPageInTheSummary) {
    designs::listing(sales);
    PagedDocument& document = *sales.data().document;
    document.setOptionWord(1);
    const auto picture = [&] {
        const std::span<const BYTE> bytes = document.summaryInfo()->getThumbnail();
        return std::vector<BYTE>(bytes.begin(), bytes.end());
    };
    sales.page(1);
    const std::vector<BYTE> first = picture();
    EXPECT_GT(first.size(), 1000u);
    // The picture is removed with the saved data.
    document.discardAllSavedData();
    EXPECT_EQ(picture().size(), 0u);
    sales.query("DELETE FROM Orders WHERE Id < 10");
    sales.startAnew();
    sales.page(1);
    EXPECT_GT(picture().size(), 1000u);
    EXPECT_NE(picture(), first);
    // A new selection removes the picture, too, because it may show records that are no longer selected.
    RDReportDefinition& report = *document.reportDefinition();
    report.setFormulaText(*report.getSpecialFormula(SpecialFormula::recordSelection), u"{Orders.Id} > 20",
                          QVFormulaSyntax::varnock);
    EXPECT_EQ(picture().size(), 0u);
}

}  // namespace
}  // namespace varnock
