// Reports of version 4 and earlier that read their database again.
#include <gmock/gmock.h>

#include "legacy_files.h"

namespace varnock::legacy_file {
namespace {

using testing::HasSubstr;

Bytes columnOf(const Bytes& name) {
    return reference(text(4104, "sales." + name));
}
const Bytes groupName = reference(chunk(4160, words({0, 0})));

class LegacyDatabase : public RunningReportTest {
protected:
    LegacyDatabase() {
        const Bytes dot = "BM" + dword(58) + dword(0) + dword(54) + oneDot(0x00A000);
        folder_.write("dot.bmp", dot);
        changeDatabase(
            "DROP TABLE Regions; DROP TABLE Orders;"
            "CREATE TABLE orders(region VARCHAR(7), item VARCHAR(7), amount REAL, day DATE, at TIME, "
            "paid BOOLEAN, photo BLOB);"
            "INSERT INTO orders VALUES ('South', 'plums', -1234.5, '1996-03-09', '14:05:06', 1, readfile('" +
            folder_.path("dot.bmp") +
            "')), ('North', 'apples', 1, '1996-03-20', '09:10:00', 0, NULL),"
            "('South', 'pears', 2, '1996-04-02', '09:45:00', 1, NULL),"
            "('West', 'figs', 7, '1997-01-01', '14:30:00', 0, NULL);");
    }

    Document openLive(Report report) const {
        report.hasData = false;
        report.database = describeTable(text(0x2006, "PQBXBSE.DLL") + text(0x2004, "orders.db") +
                                            text(0x2005, folder_.path() + "/") + text(0x2011, "sales") +
                                            chunk(0x2012, words({0, 0, 0, 0, 0, 0})) + text(0x2021, ""),
                                        {{"region", 11, 8},
                                         {"item", 11, 8},
                                         {"amount", 6, 8},
                                         {"day", 9, 4},
                                         {"at", 10, 4},
                                         {"paid", 8, 2},
                                         {"photo", 14, 4}});
        folder_.write("old.rpt", report.bytes());
        return open("old.rpt");
    }
};

// Without a report header the areas are: 0 page header, 1 group header, 2 details, 3 group footer.
TEST_F(LegacyDatabase, GroupsAreMadeAsTheirRecordsSay) {
    const auto group = [](int condition, int direction, int specified = 0, int most = 0, int alone = 0) {
        return chunk(4114, words({0, 0, condition, direction, specified, 0, most, alone}));
    };
    const struct {
        Bytes options;
        Bytes name;
        std::vector<Bytes> sorts;
        std::string expected;
    } cases[] = {
        {group(0, 1) + region, groupName, {}, "West figs South pears plums North apples"},
        {group(4, 0) + columnOf("day"), literal("|"), {}, "| apples plums | pears | figs"},
        {group(17, 0) + columnOf("at"), literal("|"), {}, "| apples pears | figs plums"},
        {group(10, 2) + columnOf("paid"), literal("|"), {}, "| plums | apples pears | figs"},
        {group(0, 3, 1) + region + chunk(4157, Bytes("Cold") + '\0' + "{sales.region} = 'North'" + '\0') +
             text(4158, "Warm"),
         groupName,
         {},
         "Cold apples Warm figs pears plums"},
        {group(0, 0, 0, 1) + region + text(4159, "Rest"),
         groupName,
         {chunk(4113, words({1})) + sumOf(amount, 3)},
         "West figs Rest apples pears plums"},
        {group(0, 0, 0, 1, 1) + region,
         groupName,
         {chunk(4113, words({1})) + sumOf(amount, 3)},
         "West figs"}};
    for (const auto& one : cases) {
        const Document document =
            openLive({.recordSorts = {chunk(4113, words({0})) + product},
                      .groupSorts = one.sorts,
                      .bands = {band(2000), band(4000, {line({item(0, product)})}), band(7000)},
                      .groups = {one.options + band(3000, {line({item(0, one.name)})}) + band(5000)}});
        ASSERT_TRUE(document->reportDefinition()) << one.expected;
        EXPECT_EQ(wordsOf(*document), one.expected);
    }
}

TEST_F(LegacyDatabase, UnsetOptionsOfOtherTypesAreIgnored) {
    const Bytes numbers = words({0, 1400, 0, 1, 9, 0, 0, 9, 0, 1}) + '\0' + words({2, 9});
    const Bytes odd = padded(padded(numbers, 40) + words({9, 9, 9, 9, 9}), 80);
    const Bytes framed = chunk(4119, padded(words({9, 9, 9, 9}), 22));
    const Document document =
        openLive({.recordSorts = {chunk(4113, words({0})) + product},
                  .bands = {band(4000, {line({chunk(4102, odd) + framed + font + product})})}});
    ASSERT_TRUE(document->reportDefinition());
    EXPECT_EQ(wordsOf(*document), "apples figs pears plums");
}

TEST_F(LegacyDatabase, BothLayoutsOfAFormatShowTheSameAndPicturesComeFromTheirField) {
    // Negative numbers are in brackets, with "$" in front, "." between thousands and "," before two decimals.
    // Truth values are shown as yes or no.
    const auto numbers = [](int left) {
        return words({left, 1500, 0, 1, 0, 0, 0, 3, 1, 1}) + '\2' + words({9, 2, 0, 0, 1, 1}) + ".,$";
    };
    const Bytes choices = words({2, 1, 1, 3, 1});  // 09, March, 1996
    const Bytes times = words({0, 1, 1, 1, 1, 1});
    const auto earlier = [&](int left) { return padded(numbers(left) + choices + "-/" + times, 64); };
    const auto later = [&](int left) {
        return padded(padded(numbers(left), 40) + choices + padded("-", 6) + padded("/", 8) + times, 80);
    };
    const Bytes framed = chunk(4119, words({1, 1, 2, 1, 0, 0, 1}) + dword(0x800000) + dword(0xC0FFFF));
    const auto allOf = [&](const auto& format) {
        const auto at = [&](int left, const Bytes& name) {
            return chunk(4102, format(left)) + framed + font + chunk(4138, dword(0x80)) + columnOf(name);
        };
        return line({at(0, "amount"), at(1600, "day"), at(3200, "at"), at(4800, "paid")});
    };
    const Bytes standIn = oneDot(0x808080);
    const Bytes photo = chunk(4152, dword(standIn.size()) + dword(0) + words({1, 0, 0})) +
                        text(4104, "sales.photo") + chunk(4129, standIn);
    const Document document = openLive(
        {.selection = "{sales.amount} < 0",
         .formulas = chunk(4107, words({1})) + chunk(4108, words({255, 0, 0, 0, 0})) + text(4109, "blank") +
                     text(4110, ""),
         .bands = {band(4000, {allOf(earlier), allOf(later)}, {.graphics = {graphic(6500, 700, photo)}})}});
    ASSERT_TRUE(document->reportDefinition());
    // In the earlier layout, only amounts of money have the currency symbol.
    const std::string expected = "(1.234,50) 09-March/1996 14:05 Yes $(1.234,50) 09-March/1996 14:05 Yes";
    const auto pictures = [&] { return runShell("pdfimages -list " + folder_.path("pages.pdf")); };
    EXPECT_EQ(wordsOf(*document), expected);
    EXPECT_THAT(pictures(), HasSubstr(" image "));

    ASSERT_EQ(document->saveToFile(folder_.text("new.rpt"), false), errors::none);
    EXPECT_EQ(wordsOf(*open("new.rpt")), expected);
    EXPECT_THAT(pictures(), HasSubstr(" image "));
}

}  // namespace
}  // namespace varnock::legacy_file
