// Database descriptions and query files of earlier versions, which the tests write chunk by chunk.
#include <gmock/gmock.h>

#include "database/connections/driver_words.h"
#include "fields/definitions/parameter_field.h"
#include "foundation/buffers/imploder.h"
#include "foundation/records/chunk_file.h"
#include "rows/parameters/prompting_value.h"
#include "support/database_report.h"

namespace varnock {
namespace {

using namespace std::string_literals;

// Writes each word as two bytes, the low one first, whatever the byte order of the host: 0x2006
// becomes 06 20. Bits above the lowest sixteen are dropped.
std::string wordBytes(std::initializer_list<int> words) {
    std::string bytes;
    for (const int word : words) bytes += {static_cast<char>(word), static_cast<char>(word >> 8)};
    return bytes;
}
// A chunk is its tag, the length of its data and the data itself. The length is one word too, so
// the data must stay below 65536 bytes, or the recorded length would no longer match it.
std::string chunkOf(int tag, const std::string& data) {
    return wordBytes({tag, static_cast<int>(data.size())}) + data;
}
// The closing zero counts as data, so an empty text still makes a chunk with a length of 1.
std::string textChunk(int tag, const std::string& text) {
    return chunkOf(tag, text + '\0');
}
// Returns a chunk of words, filled with zeros up to `size`.
std::string wordChunk(int tag, std::initializer_list<int> words, std::size_t size = 0) {
    std::string data = wordBytes(words);
    // The larger of the two sizes wins, so words are never cut off: {4, 10} with a size of 18
    // gives 4 bytes of words and 14 zeros, and a size of 0 leaves the words as they are.
    data.resize(std::max(size, data.size()));
    return chunkOf(tag, data);
}
// Gives the text exactly `size` bytes. Unlike wordChunk, it also shortens a text that is too long,
// which the test of the earliest descriptions uses to get its short index records.
std::string paddedText(std::string text, std::size_t size) {
    text.resize(size);
    return text;
}

// Builds descriptions and query files in memory, writes them to the test's folder and loads them
// into a fresh document, whose queries then run against a real PostgreSQL database. The expected
// rows in the tests all follow from the few rows inserted in SetUp.
class OlderFormats : public PostgresTest {
protected:
    void SetUp() override {
        PostgresTest::SetUp();
        // Each person has sales, and Bo and Bea have two each, so a wrong link or a missing
        // condition changes the rows or the sums. The function takes its argument from a stored
        // parameter value.
        run("CREATE TABLE people (id integer, name varchar(9)); INSERT INTO people VALUES (1, 'Al'), (2, "
            "'Bo'), (3, 'Bea');"
            "CREATE TABLE sales (who integer, amount numeric); INSERT INTO sales VALUES (2, 5), (2, 7), (3, "
            "1), (3, 4), (1, 9);"
            "CREATE FUNCTION twice(n integer) RETURNS integer AS 'SELECT 2 * n' LANGUAGE sql;");
    }

    // Replaces `document`, so pointers into the previous one must not be used after a call, and
    // passwords have to be given again. The error is returned, not checked, because some tests
    // expect a failure.
    ErrorNumber load(const std::string& description) {
        document = DatabaseReport::create();
        ChunkFilePtr file;
        // Opening must succeed even when the content is damaged or empty, since the test of
        // damaged files also passes through here. Only the loading below may report such damage.
        EXPECT_EQ(createChunkFile(folder.write("description", description), 0, file), errors::none);
        return database().loadFromChunkFile(*file, document->report().databaseSettings);
    }
    // The descriptions name the data source, database and user, but no password that could be
    // used, so the tests add it here after loading or opening a document and before they fetch
    // rows. The other three values stay empty.
    void givePassword() {
        for (QEObjectRef& connection : database().collectConnections())
            connection.writeLogOnInfo({{}, {}, {}, postgresLogon().info.password});
    }

    // Returns the description of a table. `fields` are pairs of name and type; the only index is on the last
    // one.
    static std::string table(const std::string& location, const std::string& alias,
                             std::vector<std::pair<std::string, int>> fields,
                             const std::string& parameters = {}) {
        // A table with parameters differs in two places: the first word of chunk 0x2012 is 2, not
        // 1, and the parameter chunks follow the fields. The number of fields is written before
        // them and comes from the list, so both agree.
        std::string bytes =
            textChunk(0x2006, "PQSODBC.DLL") + textChunk(0x2004, location) + textChunk(0x2005, "") +
            textChunk(0x2011, alias) + wordChunk(0x2012, {parameters.empty() ? 1 : 2, 0, 0, 1, 0, 0}) +
            textChunk(0x2019, "ODBC - Cluster") + textChunk(0x201A, PostgresCluster::dataSource) +
            textChunk(0x201B, PostgresCluster::database) + textChunk(0x201C, PostgresCluster::user) +
            textChunk(0x2021, "") + wordChunk(0x2007, {static_cast<int>(fields.size())});
        // Three chunks per field, in this order. The type is the first word of a record of 18
        // bytes.
        for (const auto& [name, type] : fields)
            bytes += textChunk(0x2008, name) + wordChunk(0x2009, {type, 10}, 18) + textChunk(0x203A, "x");
        return bytes + parameters + wordChunk(0x200A, {1}) + wordChunk(0x200B, {0, 1, 1, 1}, 14) +
               wordChunk(0x200C, {0});
    }

    // Returns a description with four tables. Its link leads from a field of the people to an index of the
    // sales.
    static std::string description(const std::string& sales = "public.sales", const std::string& field = "id",
                                   int index = 0) {
        // The stored value of the parameter is 12, which is why the first test expects twice(12) =
        // 24 in its last column.
        const std::string parameter = wordChunk(0x202A, {1}) + textChunk(0x202B, "n") +
                                      wordChunk(0x202C, {4, 0, 0, 0, 4}) + wordChunk(0x202D, {12, 0});
        // The order of the chunks matters, as a tag alone does not tell what it belongs to: 0x2004
        // holds the location within a table, but names the table "people" again near the end. The
        // link's target index is the second word of the 30 bytes in chunk 0x2010.
        return chunkOf(0x2044, wordBytes({8, 0}) + "A") + chunkOf(0x2000, wordBytes({0, 1, 0}) + "T") +
               wordChunk(0x2023, {}, 12) + wordChunk(0x2003, {4, 1}) +
               table("postgres.public.people", "people", {{"id", 4}, {"name", 11}}) +
               table(sales, "sales", {{"amount", 6}, {"who", 4}}) +
               table("public.Proc(twice;1)", "twice", {{"twice", 4}}, parameter) +
               table("ado", "one", {{"n", 4}}) + wordChunk(0x200D, {1}) + textChunk(0x200E, "people") +
               wordChunk(0x2013, {1}) + textChunk(0x200F, field) + textChunk(0x200E, "sales") +
               chunkOf(0x2010, paddedText(wordBytes({0, index}), 28) + wordBytes({4})) +
               wordChunk(0x2036, {0, 0, 0, 1}) + textChunk(0x2045, "one") + wordChunk(0x2046, {4, 0}) +
               textChunk(0x2047, "(C)VALUES (1)") + textChunk(0x2024, "people.name DESC, amount") +
               wordChunk(0x204E, {0, 0}) + textChunk(0x2004, "people") + wordChunk(0x204F, {1, 0}) +
               textChunk(0x2050, "Fetch=5;PWD=old") + wordChunk(0x2051, {1, 0});
    }

    // Numbers its parts from `id`: the table is `id`, its fields are `id` + 1 and `id` + 2, and
    // the index on the first field is `id` + 3. Ids of different tables must therefore be at least
    // 4 apart. The first field is always written with type 4, as it serves as the key.
    static std::string queryTable(int id, const std::string& name, const std::string& first,
                                  const std::string& second, int secondType) {
        // Four parts with a zero byte between them; textChunk adds the last zero. The literal
        // needs its `s` suffix, because a plain one would end at its embedded zero.
        const std::string logon = "ODBC - Cluster\0"s + PostgresCluster::dataSource + '\0' +
                                  PostgresCluster::database + '\0' + PostgresCluster::user;
        return wordChunk(0x5006, {id, 0, 0, 0, 2, 1, 0}) + textChunk(0x500C, "PQSODBC.DLL") +
               textChunk(0x5007, "") + textChunk(0x5009, name) + textChunk(0x500A, "") +
               textChunk(0x500B, "") + textChunk(0x5008, "public." + name) + textChunk(0x500D, logon) +
               wordChunk(0x5012, {id + 1, 0, 4, 4}, 22) + textChunk(0x5013, first) +
               wordChunk(0x5012, {id + 2, 0, secondType, 10}, 22) + textChunk(0x5013, second) +
               chunkOf(0x5016, paddedText(wordBytes({id + 3, 0, id + 1}), 78) + wordBytes({1, 0, 0}));
    }

    // Returns a query file for the sum of each person's sales above a prompted amount, if the name begins
    // with "B".
    static std::string queryFile(const std::string& sqlText = {}) {
        // Refers to the numbers given by queryTable: table 10 with its field 11, people.id, and
        // table 20 with its index 23, which is on sales.who.
        const std::string link = paddedText(wordBytes({1, 0, 10, 0, 20, 0, 11}), 52) +
                                 paddedText(wordBytes({23}), 40) + wordBytes({1, 1, 0, 0, 3});
        // The name and the question take 256 bytes each, whatever their length. The default value
        // at the end comes out as 2, as the results of `{?Least} + 1` and `{?Least} + 2` in the
        // tests show.
        const std::string prompt = wordBytes({1, 0, 6}) + paddedText("Least", 256) +
                                   paddedText("From?", 256) + "\0\0\0\0\0\0\x69\x40"s;
        // Records 30 to 32 point back to fields by number: 31 is field 12, people.name, while 30
        // and 32 are both field 22, sales.amount. The conditions then name 31 for "B" and 30 for
        // the prompt. The prompt is called "Least" but used as "{?least}", so case must not
        // matter. With an empty `sqlText` the query comes from these tables and conditions;
        // otherwise the text is run instead.
        return chunkOf(0x5000, wordBytes({1, 0}) + "\0\0\0\0\0"s + wordBytes({1})) + textChunk(0x5001, "") +
               textChunk(0x5002, "") + queryTable(10, "people", "id", "name", 11) +
               queryTable(20, "sales", "who", "amount", 6) + wordChunk(0x5020, {0, 0, 2}, 14) +
               wordChunk(0x5023, {1, 0, 10, 0, 0}) + wordChunk(0x5023, {2, 0, 20, 0, 1}) +
               wordChunk(0x5026, {30, 0, 22, 0, 0, 0}) +
               wordChunk(0x502D, {0, 0, 1, 0, 0, 0, 1, 1, 2, 0, 0}) + wordChunk(0x5023, {3, 0, 10, 0, 2}) +
               wordChunk(0x5026, {31, 0, 12, 0, 0, 0}) + wordChunk(0x5026, {32, 0, 22, 0, 1, 0}) +
               chunkOf(0x502B, link) + wordChunk(0x502F, {1, 0, 31, 0, 1, 0, 0}) +
               wordChunk(0x5031, {1, 0, 31, 0, 13, 0, 0, 1}) + textChunk(0x5032, "B") +
               wordChunk(0x5031, {2, 0, 30, 0, 5, 0, 0, 1}) + textChunk(0x5032, "{?least}") +
               textChunk(0x5036, sqlText) + wordChunk(0x601E, {2, 0}) + wordChunk(0x601F, {}, 12) +
               wordChunk(0x601F, {6}, 12) + textChunk(0x6020, "n") + chunkOf(0x1042, prompt);
    }

    // Always writes to the same name, so a later call replaces the file that an earlier document
    // refers to.
    ErrorNumber loadQuery(const std::string& file) {
        return loadOnQuery(toUtf8(folder.write("old.qry", file)), {});
    }
    // Loads a description that has no tables of its own, only the path of a query file in a field
    // of 520 bytes after 164 zeros. `more` takes further chunks, such as a packed copy of the
    // query file.
    ErrorNumber loadOnQuery(const std::string& path, const std::string& more) {
        return load(chunkOf(0x2000, wordBytes({1, 1, 0}) + "T") +
                    chunkOf(0x201D, std::string(164, '\0') + paddedText(path, 520)) + more);
    }
};

TEST_F(OlderFormats, ADescriptionGivesTablesLinksAndOptions) {
    ASSERT_EQ(load(description()), errors::none) << lastErrorText();
    // All four tables share one logon, so they must end up on a single connection.
    ASSERT_EQ(database().collectConnections().size(), 1u);
    // Options from the stored connection string are kept, but its old password is not.
    EXPECT_THAT(toUtf8(database().getTable(0)->getConnection().getConnectionString()),
                AllOf(testing::HasSubstr("Fetch=5"), Not(testing::HasSubstr("old"))));
    const ReportDatabaseSettings& settings = document->report().databaseSettings;
    EXPECT_TRUE(!settings.useIndexForSpeed && settings.convertDateTimeType == 1 &&
                settings.verifyOnEveryPrint && settings.converted);
    EXPECT_EQ(database().links.all().at(0).joinType, QEJoinType::leftOuter);
    // The "(C)" in front of the stored command is not part of its SQL.
    EXPECT_EQ(database().getTable(3)->table()->commandText, u"VALUES (1)");

    givePassword();
    ASSERT_EQ(database().refreshProcedureParameters(), errors::none);
    const DSPromptingVarValue twelve(document->fieldsOf().findParameterFieldByName(u"n"),
                                     database().findLegacyParameterValue(u"n")->get());
    // Sorted by name downwards, then by amount upwards. The link keeps each sale with its person,
    // and the function gives a single row, so there are five rows for five sales.
    EXPECT_EQ(document->rows({u"people.name", u"sales.amount", u"twice.twice"},
                             [&](QEQueryBuilder& query) { return query.setParameterValue(twelve); }),
              "Bo|5|24\nBo|7|24\nBea|1|24\nBea|4|24\nAl|9|24\n");
}

// Without the link, each person would be combined with everybody's sales.
TEST_F(OlderFormats, ALinkWhoseFieldIsNotListedFailsTheRun) {
    // One case names a field that the people do not have, the other an index that the sales do not
    // have. Three people and five sales would give 15 rows if the link were silently dropped.
    for (const auto& [field, index, missing] :
         {std::tuple{"number", 0, "people.number"}, {"id", 7, "sales.index 7"}}) {
        // Loading still succeeds; the error appears only when rows are fetched.
        ASSERT_EQ(load(description("public.sales", field, index)), errors::none) << lastErrorText();
        givePassword();
        const std::vector<CString> names{u"people.name", u"sales.amount"};
        EXPECT_THAT(document->rows(names), testing::HasSubstr(missing));
        // The faulty link must survive saving, so that the reopened report fails with the same
        // message and does not run without the link.
        ASSERT_TRUE(document->doSaveCopy(folder.text("report.rpt"), false, 0)) << lastErrorText();
        document = DatabaseReport::open(folder.text("report.rpt"));
        givePassword();
        EXPECT_THAT(document->rows(names), testing::HasSubstr(missing));
    }
}

TEST_F(OlderFormats, ALocationIsSplitOutsideItsQuotes) {
    // The expected text is schema, bar, name. The last two parts count, so "shop" is dropped, and
    // dots inside either kind of quotes do not split. A quote that is never closed protects
    // nothing: "sales.2024 becomes sales and 2024. A file path, or a text that ends in a dot,
    // stays whole as the name.
    const std::pair<const char*, const char*> cases[] = {
        {"shop.public.sales", "public|sales"},
        {R"("public"."Order Details")", "public|Order Details"},
        {R"(shop."a.b".'c.d')", "a.b|c.d"},
        {"'sales'", "|sales"},
        {R"("sales.2024)", "sales|2024"},
        {"data/sales.dbf", "|data/sales.dbf"},
        {"sales.", "|sales."}};
    for (const auto& [location, expected] : cases) {
        ASSERT_EQ(load(description(location)), errors::none) << lastErrorText();
        const QETable& table = *database().getTable(1)->table();
        EXPECT_EQ(toUtf8(table.schema + u"|" + table.name), expected) << location;
    }
}

// The earliest descriptions have shorter records, and no texts for logons.
TEST_F(OlderFormats, TheEarliestDescriptionsNameFiles) {
    runSqlite(folder.path("towns.db"),
              "CREATE TABLE towns (name TEXT, size INT); INSERT INTO towns VALUES ('Ely', 20);");
    // The letter follows the header words and goes with the record sizes in bytes. The four index
    // words take 8 bytes, so a size of 4 keeps just the first two and 14 adds six zeros. The field
    // record has 18 bytes in every case.
    for (const auto& [letter, tableSize, indexSize] :
         {std::tuple{"A", 2u, 4u}, {"E", 4u, 8u}, {"J", 6u, 14u}}) {
        SCOPED_TRACE(letter);
        const std::string town =
            textChunk(0x2006, "PQBXBSE.DLL") + textChunk(0x2004, "towns.db") +
            textChunk(0x2005, folder.path() + "/") + textChunk(0x2011, "town") +
            wordChunk(0x2012, {}, tableSize) + wordChunk(0x2007, {1}) + textChunk(0x2008, "name") +
            wordChunk(0x2009, {11, 10}, 18) + wordChunk(0x200A, {1}) +
            chunkOf(0x200B, paddedText(wordBytes({0, 1, 1, 1}), indexSize)) + wordChunk(0x200C, {0});
        ASSERT_EQ(load(chunkOf(0x2000, wordBytes({0, 1, 0}) + letter) + wordChunk(0x2003, {1, 0}) + town +
                       wordChunk(0x200D, {0})),
                  errors::none)
            << lastErrorText();
        EXPECT_EQ(document->rows({u"town.name"}), "Ely\n");
    }
}

TEST_F(OlderFormats, AQueryFileIsOneTableAndIsReadAgainWithItsReport) {
    ASSERT_EQ(loadQuery(queryFile()), errors::none) << lastErrorText();
    ASSERT_EQ(database().refreshProcedureParameters(), errors::none);
    // Looks up the parameter on each call, because `document` is replaced between calls and a kept
    // pointer would belong to the old one. The value passed is the default from the query file.
    const auto rows = [&](const std::vector<CString>& names) {
        givePassword();
        RDPromptingVarFieldDefinition* least = document->fieldsOf().findParameterFieldByName(u"Least");
        const DSPromptingVarValue value(least, least->defaultValues().at(0).value.get());
        return document->rows(names, [&](QEQueryBuilder& query) { return query.setParameterValue(value); });
    };
    // The default of 2 leaves out Bea's sale of 1, so she has 4, while Bo has 5 + 7 = 12. Al fails
    // the condition on the name. The query is one table, and even the unknown table name "any"
    // finds its field.
    EXPECT_EQ(rows({u"Query.name", u"any.amount"}), "Bo|12\nBea|4\n");

    ASSERT_TRUE(document->doSaveCopy(folder.text("report.rpt"), false, 0)) << lastErrorText();
    // The file changes after the report was saved, so the result 2 + 1 = 3 can come only from
    // reading it again on opening.
    folder.write("old.qry", queryFile("SELECT {?Least} + 1 AS amount"));
    document = DatabaseReport::open(folder.text("report.rpt"));
    EXPECT_EQ(rows({u"Query.amount"}), "3\n");

    const CString other = folder.write("other.qry", queryFile("SELECT {?Least} + 2 AS amount"));
    // A failed change must leave the table usable, as the successful change right after it shows.
    EXPECT_EQ(document->report().setTableLocation(0, folder.text("gone.qry"), {}, {}), errors::fileNotFound);
    ASSERT_EQ(document->report().setTableLocation(0, other, {}, {}), errors::none) << lastErrorText();
    EXPECT_EQ(rows({u"Query.amount"}), "4\n");
    // A host may set the location that it got from the table, or name a database but not its driver.
    ASSERT_EQ(document->report().setTableLocation(0, u"Query", {}, {}), errors::none) << lastErrorText();
    const CString towns = folder.write("towns.db", "");
    // The file exists, but nothing says which driver should read it. The table keeps its former
    // query, which still gives 2 + 2 = 4 below.
    EXPECT_EQ(document->report().setTableLocation(0, towns, {}, u"towns"), errors::notImplemented);
    EXPECT_THAT(lastErrorText(), testing::HasSubstr("DllName"));
    EXPECT_EQ(rows({u"Query.amount"}), "4\n");

    // An unknown parameter in the SQL does not stop the loading; it is reported when the query
    // runs.
    ASSERT_EQ(loadQuery(queryFile("SELECT {?Other} AS n")), errors::none);
    EXPECT_EQ(document->rows({u"Query.n"}), "error 31813: The parameter 'Other' could not be found.");
}

TEST_F(OlderFormats, TheSavedCopyReplacesAMissingQueryFile) {
    const std::string file = queryFile("SELECT 5 AS n");
    CZMemoryFile plain, packed;
    plain.attach({file.begin(), file.end()}, 0);
    // The description holds the copy in compressed form, so the test packs the query file before
    // putting it into chunk 0x2038.
    ASSERT_TRUE(CZImploder(&plain, &packed).implode());
    const std::vector<BYTE> copy = packed.detach();
    ASSERT_EQ(loadOnQuery("C:\\gone.qry", chunkOf(0x2038, {copy.begin(), copy.end()})), errors::none)
        << lastErrorText();
    givePassword();
    EXPECT_EQ(document->rows({u"Query.n"}), "5\n");

    // The same missing path without a copy fails. A .dc5 file gives the same error number, so only
    // the message tells the two cases apart.
    EXPECT_EQ(loadOnQuery("C:\\gone.qry", {}), errors::databaseNotLoaded);
    EXPECT_EQ(loadOnQuery("C:\\sales.dc5", {}), errors::databaseNotLoaded);
    EXPECT_THAT(lastErrorText(), testing::HasSubstr("dictionary"));
}

TEST_F(OlderFormats, DamagedFilesGiveAnErrorOrASoundResult) {
    // Tries two kinds of damage at each position: the file cut off there, and the byte there with
    // all its bits inverted. Position 0 gives an empty file.
    const auto eachDamage = [&](const std::string& whole, const auto& read) {
        // The step grows with the size, so at most 700 positions are tried: 2100 bytes give a step
        // of 4 and 525 positions.
        for (std::size_t at = 0; at < whole.size(); at += 1 + whole.size() / 700) {
            std::string changed = whole;
            changed[at] = static_cast<char>(~changed[at]);
            for (const std::string& damaged : {whole.substr(0, at), changed}) {
                const ErrorNumber error = read(damaged);
                // No error is fine as well, since some bytes do not matter; any other error
                // number, or a crash, fails the test.
                EXPECT_TRUE(!error || error == errors::databaseNotLoaded) << at;
            }
        }
    };
    eachDamage(description(), [&](const std::string& bytes) { return load(bytes); });
    // Here only the query file is damaged; the description that names it stays whole.
    eachDamage(queryFile(), [&](const std::string& bytes) { return loadQuery(bytes); });
}

TEST(DriverWords, OlderNamesFindTheirDrivers) {
    // Case does not matter, nor does a missing ".dll". Special names must win over general ones:
    // "OLE DB for OLAP" over "ole db", and "PQSORA7" over the prefix "pqs", which otherwise turns
    // into "qvdb_p7s" before the rest of the name. A word that matches nothing comes back
    // unchanged, while "p7sevta.dll" gives an empty one.
    const std::pair<CString, CString> cases[] = {{u"OLE DB for OLAP x", u"OLAP"},
                                                 {u"ole db", u"ado"},
                                                 {u"PQSORA7.DLL", u"oracle"},
                                                 {u"PQBDAO", u"dao"},
                                                 {u"p7sevta.dll", u""},
                                                 {u"pqirabc.dll", u"qvdb_p7babc.dll"},
                                                 {u"pqsxyz.dll", u"qvdb_p7sxyz.dll"},
                                                 {u"other", u"other"}};
    for (const auto& [text, word] : cases) EXPECT_EQ(serverTypeToDriverWord(text), word);
}

}  // namespace
}  // namespace varnock
