#include "foundation/errors/error_chain.h"
#include "running_report.h"

#include "support/file_size_limit.h"

namespace varnock {

using DocumentSaving = RunningReportTest;

TEST_F(DocumentSaving, DataGoesIntoTheFileOnlyWhenItIsAskedForAndWasRead) {
    const Document document = createListing(u"Orders", u"Item");
    document->setSaveDataWithReport(true);
    ASSERT_EQ(document->saveToFile(folder_.text("never run.rpt"), false), errors::none);
    ASSERT_EQ(wordsOf(*document), "pears apples plums");
    document->setSaveDataWithReport(false);
    ASSERT_EQ(document->saveToFile(folder_.text("without.rpt"), false), errors::none);
    ASSERT_EQ(document->saveToFile(folder_.text("with.rpt"), true), errors::none);
    EXPECT_FALSE(document->getSaveDataWithReport());
    EXPECT_TRUE(document->path().empty());

    changeDatabase("DELETE FROM Orders WHERE Item = 'pears'");
    EXPECT_EQ(wordsOf(*open("with.rpt")), "pears apples plums");
    EXPECT_EQ(wordsOf(*open("with.rpt", AccessMode::withoutSavedData)), "apples plums");
    EXPECT_EQ(wordsOf(*open("without.rpt")), "apples plums");
    const Document neverRun = open("never run.rpt");
    EXPECT_TRUE(neverRun->getSaveDataWithReport());
    EXPECT_EQ(wordsOf(*neverRun), "apples plums");
    EXPECT_TRUE(messages_.texts.empty());
}

TEST_F(DocumentSaving, DataThatWasNeverShownSurvivesSavesInPlace) {
    const Document document = createListing(u"Orders", u"Item");
    ASSERT_EQ(wordsOf(*document), "pears apples plums");
    ASSERT_EQ(document->saveToFile(folder_.text("report.rpt"), true), errors::none);
    removeDatabase();
    for (int round = 0; round < 2; ++round) {
        const Document again = open("report.rpt");
        ASSERT_EQ(again->saveToFile(folder_.text("report.rpt"), false), errors::none);
        ASSERT_EQ(again->saveToFile(folder_.text("report.rpt"), false), errors::none);
    }
    // A save without the data takes it out of the file, but not out of the open report.
    const Document last = open("report.rpt");
    last->setSaveDataWithReport(false);
    ASSERT_EQ(last->saveToFile(folder_.text("report.rpt"), false), errors::none);
    EXPECT_EQ(wordsOf(*last), "pears apples plums");
    EXPECT_FALSE(open("report.rpt", AccessMode::readOnly)->hasSavedData());
}

TEST_F(DocumentSaving, OutdatedDataIsRefreshedOrSavedUnchangedOrStopsTheSave) {
    const struct {
        MessageBoxButton answer;
        bool isSaved;
    } cases[] = {
        {MessageBoxButton::yes, true}, {MessageBoxButton::no, true}, {MessageBoxButton::cancel, false}};
    for (const auto& [answer, isSaved] : cases) {
        std::filesystem::remove(folder_.path("report.rpt"));
        const Document document = createListing(u"Orders", u"Item");
        document->setSaveDataWithReport(true);
        ASSERT_EQ(wordsOf(*document), "pears apples plums");
        // The records were read without this field, so they are now out of date.
        select(*document, u"{Orders.Region} = 'South'");
        const MessageBoxHook former =
            setMessageBoxHook([answer = answer](Window*, TextView, TextView, DWORD) { return answer; });
        EXPECT_EQ(!document->saveToFile(folder_.text("report.rpt"), false), isSaved);
        setMessageBoxHook(former);
        EXPECT_TRUE(document->getSaveDataWithReport());
        ASSERT_EQ(std::filesystem::exists(folder_.path("report.rpt")), isSaved);
        if (!isSaved) continue;
        // Hides the database, so that all records must come from the file.
        std::filesystem::rename(folder_.path("orders.db"), folder_.path("away.db"));
        const Document again = open("report.rpt");
        EXPECT_TRUE(again->hasSavedData());
        const bool isRefreshed = answer == MessageBoxButton::yes;
        if (!isRefreshed) select(*again, {});
        EXPECT_EQ(wordsOf(*again), isRefreshed ? "pears plums" : "pears apples plums");
        std::filesystem::rename(folder_.path("away.db"), folder_.path("orders.db"));
        EXPECT_EQ(wordsOf(*open("report.rpt")), "pears plums");
    }
}

TEST_F(DocumentSaving, AFailedSaveLeavesTheOldFile) {
    const Document document = createListing(u"Orders", u"Item");
    ASSERT_EQ(wordsOf(*document), "pears apples plums");
    folder_.write("old.rpt", "an older file");
    const auto ownerOnly = std::filesystem::perms::owner_read | std::filesystem::perms::owner_write;
    std::filesystem::permissions(folder_.path("old.rpt"), ownerOnly);
    const auto countFiles = [&] {
        return std::distance(std::filesystem::directory_iterator(folder_.path()), {});
    };
    const auto files = countFiles();
    {
        const FileSizeLimit fullDisk(2000);
        EXPECT_EQ(document->saveToFile(folder_.text("old.rpt"), true), errors::sharingViolation);
        EXPECT_EQ(document->saveToFile(folder_.text("new.rpt"), true), errors::sharingViolation);
        EXPECT_TRUE(getCurrentError()->hasCode(errors::diskFull)) << narrow(getCurrentError()->getMessage());
    }
    EXPECT_EQ(folder_.read("old.rpt"), "an older file");
    EXPECT_EQ(countFiles(), files);
    EXPECT_TRUE(messages_.texts.empty());

    ASSERT_EQ(document->saveToFile(folder_.text("old.rpt"), true), errors::none);
    EXPECT_EQ(countFiles(), files);
    EXPECT_EQ(std::filesystem::status(folder_.path("old.rpt")).permissions(), ownerOnly);
    removeDatabase();
    // A save must not replace a file that is open elsewhere.
    const Document other = open("old.rpt");
    EXPECT_EQ(document->saveToFile(folder_.text("old.rpt"), false), errors::sharingViolation);
    EXPECT_EQ(wordsOf(*other), "pears apples plums");
}

}  // namespace varnock
