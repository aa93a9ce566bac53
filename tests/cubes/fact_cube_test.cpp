// Cubes that the library makes from the fact table of a real database.
#include <gmock/gmock.h>

#include "database/connections/server_logon.h"
#include "database/engine/engine_errors.h"
#include "foundation/text/connection_text.h"
#include "model/olap/cube_access.h"
#include "model/olap/cube_view.h"
#include "model/olap/olap_errors.h"
#include "platform/settings/profile.h"
#include "support/database_report.h"

namespace varnock {
namespace {

class FactCubes : public EachDriverTest {
protected:
    void SetUp() override {
        EachDriverTest::SetUp();
        run(R"(CREATE TABLE "Sa les" ("a""rea" VARCHAR(9), shop INTEGER, shop_name TEXT, day DATE, amount REAL, pieces INTEGER);
            INSERT INTO "Sa les" VALUES ('west', 10, 'Ten', '2024-02-01', 1.5, 1), ('west', 9, 'Nine', '2024-02-01', 2, 20),
                ('west', 9, 'Nine', '2024-01-05', 4, NULL), ('East', 9, 'Nine', '2024-01-05', 8, 300),
                ('west', 9, 'Nine', '2024-02-01', 16, 4000), (NULL, 1, NULL, '2024-01-05', NULL, 50000);
            CREATE TABLE cube_levels (cube TEXT, dimension TEXT, position INTEGER, key_column TEXT, caption_column TEXT);
            INSERT INTO cube_levels VALUES ('Sa les', 'Place', 2, 'shop', 'shop_name'), ('Sa les', 'Place', 1, 'a"rea', NULL),
                ('Sa les', 'Time', 1, 'day', NULL), ('Other', 'Colour', 1, 'colour', NULL);
            CREATE TABLE cube_measures (cube TEXT, name TEXT, value_column TEXT);
            INSERT INTO cube_measures VALUES ('Sa les', 'Pieces', 'pieces'), ('Sa les', 'Amount', 'amount');)");
    }

    OlapCubePtr cube(const std::string& password = PostgresCluster::password) const {
        const std::string text = onServer() ? std::string("Driver=odbc;DSN=") + PostgresCluster::dataSource +
                                                  ";USER=" + PostgresCluster::user + ";" +
                                                  toUtf8(connectionSetting(u"PWD", fromUtf8(password)))
                                            : "Driver=sqlite;Database=" + folder.path("data.db");
        OlapCubeSource source;
        source.connectionText = encryptConnectionText(fromUtf8(text + "#Sa les"));
        return new RDOlapCubeInfo(source);
    }

    // Returns a line for each row, with its captions and the value in each column.
    static std::string cellsOf(const OlapView& view, const OlapConnection& connection) {
        OlapCellSet cells;
        if (ErrorNumber error = view.readCells(connection, cells)) return std::to_string(error.value());
        std::ostringstream text;
        auto cell = cells.cells.begin();
        for (DWORD row = 0; row < cells.axes.rows.count; ++row) {
            for (std::size_t index = 0; index < cells.axes.rows.dimensions.size(); ++index)
                text << toUtf8(
                            cells.axes.rows.dimensions[index]->member(cells.axes.rows.at(row)[index]).caption)
                     << ':';
            for (DWORD column = 0; column < cells.axes.columns.count; ++column) {
                if (cell != cells.cells.end() && cell->position == PerAxis<DWORD>{row, column})
                    text << (cell++)->value / 100;
                text << '|';
            }
            text << '\n';
        }
        return text.str();
    }
};
VARNOCK_FOR_EACH_DRIVER(FactCubes);

TEST_P(FactCubes, RollUpTheirFactsForAnyView) {
    const OlapCubePtr info = cube();
    ASSERT_EQ(olapOpenConnection(*info, *document), errors::none) << lastErrorText();
    const OlapConnection& sales = *info->connection();
    OlapView view;
    EXPECT_EQ(cellsOf(view, sales), "31.5|\n");

    view.moveDimension(u"Place", GridAxis::rows).selection.selectAll();
    view.moveDimension(u"Measures", GridAxis::columns).selection.selectAll();
    EXPECT_EQ(cellsOf(view, sales),
              "All:31.5|54321|\n:|50000|\n1:|50000|\nEast:8|300|\nNine:8|300|\nwest:23.5|4021|\nNine:22|4020|"
              "\nTen:1.5|1|\n");

    view.dimension(u"Place").selection.keepLevel(2);
    view.moveDimension(u"Time", GridAxis::rows).selection.showChildren(u"All");
    view.moveDimension(u"Measures", std::nullopt).currentMember = u"Measures@Amount";
    view.suppressEmpty.rows = true;
    EXPECT_EQ(cellsOf(view, sales),
              "East:All:8|\nEast:2024-01-05:8|\nwest:All:23.5|\nwest:2024-01-05:4|\nwest:2024-02-01:19.5|\n");

    view.moveDimension(u"Place", std::nullopt).currentMember = u"Place@All@west@9";
    EXPECT_EQ(cellsOf(view, sales), "All:22|\n2024-01-05:4|\n2024-02-01:18|\n");
    // The key 9 isn't enough, because two members have it.
    view.dimension(u"Place").currentMember = u"9";
    EXPECT_EQ(cellsOf(view, sales), "31779");
    view.moveDimension(u"Colour", GridAxis::columns);
    EXPECT_EQ(cellsOf(view, sales), "29464");
}

// Amounts such as 0.3 have no exact binary form, but totals must still be exactly 0, within a member and over
// several.
TEST_P(FactCubes, AddDecimalsWithoutBinaryRemains) {
    run(R"(DELETE FROM "Sa les"; INSERT INTO "Sa les" ("a""rea", shop, amount) VALUES
        ('none', 1, 0.3), ('none', 1, -0.1), ('none', 1, -0.2), ('none', 2, 0.7), ('none', 3, -0.6), ('none', 4, -0.1))");
    const OlapCubePtr info = cube();
    ASSERT_EQ(olapOpenConnection(*info, *document), errors::none) << lastErrorText();
    OlapView view;
    view.moveDimension(u"Place", GridAxis::rows).selection.selectAll();
    EXPECT_EQ(cellsOf(view, *info->connection()), "All:0|\nnone:0|\n1:0|\n2:0.7|\n3:-0.6|\n4:-0.1|\n");

    run(R"(DELETE FROM "Sa les"; INSERT INTO "Sa les" ("a""rea", shop, amount) VALUES
        ('none', 1, 1.101), ('none', 2, 2.202), ('none', 3, -3.303))");
    const OlapCubePtr thousandths = cube();
    ASSERT_EQ(olapOpenConnection(*thousandths, *document), errors::none) << lastErrorText();
    EXPECT_EQ(cellsOf(view, *thousandths->connection()), "All:0|\nnone:0|\n1:1.101|\n2:2.202|\n3:-3.303|\n");
}

TEST_P(FactCubes, TakeNoSqlFromTheirDescription) {
    run("UPDATE cube_measures SET value_column = 'amount) FROM cube_levels --' WHERE name = 'Amount'");
    EXPECT_EQ(olapOpenConnection(*cube(), *document), olapErrors::cubeNotOpened);
    EXPECT_TRUE(getCurrentError()->hasCode(errors::databaseFieldNotFound));
}

using FactCubesOnAServer = FactCubes;
INSTANTIATE_TEST_SUITE_P(On, FactCubesOnAServer, testing::Values(TestDriver::postgres));

TEST_P(FactCubesOnAServer, UseTheLogonOfTheHostAndLeaveItOpen) {
    OlapCubeSource source;
    source.connectionText =
        encryptConnectionText(fromUtf8(std::string("Driver=odbc;DSN=") + PostgresCluster::dataSource +
                                       ";Database=" + PostgresCluster::database + "#Sa les"));
    RDOlapCubeInfo info(source);
    releaseSharedQueryEngine();
    EXPECT_EQ(olapOpenConnection(info, *document), olapErrors::cubeNotOpened);
    ServerLogon logon = postgresLogon();
    ASSERT_EQ(logOnServer(logon), errors::none);
    for (int twice = 0; twice < 2; ++twice) {
        info.setConnection(nullptr);
        EXPECT_EQ(olapOpenConnection(info, *document), errors::none) << lastErrorText();
    }
    EXPECT_EQ(logOffServer(logon), errors::none);
}

TEST_P(FactCubes, AreNotOpenedIfTheUserWantsToBeAskedFirst) {
    folder.write("settings",
                 "[SOFTWARE\\Quillmark\\9.0\\Varnock Reports\\DatabaseOptions]\n"
                 "AlwaysAttemptOlapLogon = \"No\"\n");
    profile::setFile(folder.text("settings"));
    EXPECT_EQ(olapOpenConnection(*cube(), *document), olapErrors::cubeNotOpened);
    profile::setFile({});
    EXPECT_EQ(olapOpenConnection(*cube(), *document), errors::none);
}

TEST_P(FactCubes, AskForMissingLogonSettings) {
    if (!onServer()) std::filesystem::rename(folder.path("data.db"), folder.path("moved.db"));
    const OlapCubePtr info = cube("wrong");
    EXPECT_EQ(olapOpenConnection(*info, *document), olapErrors::cubeNotOpened);
    EXPECT_EQ(olapLogOn(*info, *document, fromUtf8(PostgresCluster::password)),
              onServer() ? errors::none : olapErrors::logonRefused);

    const auto former = logonSheetHook().exchange([this](QEConnection& connection) {
        QEObjectRef(&connection)
            .writeLogOnInfo({.serverName = onServer() ? CString() : folder.text("moved.db"),
                             .databaseName = {},
                             .userId = {},
                             .password = fromUtf8(PostgresCluster::password)});
        return LogonSheetAnswer::accepted;
    });
    EXPECT_EQ(olapOpenConnection(*info, *document), errors::none) << lastErrorText();
    logonSheetHook().exchange(former);
    // The cube is read again with the logon from the dialog, without another question.
    info->setConnection(nullptr);
    EXPECT_EQ(olapOpenConnection(*info, *document), errors::none) << lastErrorText();
}

}  // namespace
}  // namespace varnock
