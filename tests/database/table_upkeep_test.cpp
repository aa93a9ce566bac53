// Storing, verifying, moving and replacing tables, which the report's fields and links must follow.
#include <gmock/gmock.h>

#include "fields/definitions/sql_expression_field.h"
#include "platform/storage/whole_streams.h"
#include "support/database_report.h"
#include "support/host_rows.h"

namespace varnock {
namespace {

class Verifying : public EachDriverTest {
protected:
    // Saves a report that uses all columns but `spare`.
    void SetUp() override {
        EachDriverTest::SetUp();
        run("CREATE TABLE orders (id integer, who varchar(5), at timestamp, note text, spare integer); "
            "CREATE TABLE lines (id integer, n integer);"
            "INSERT INTO orders VALUES (1, 'Al', '2024-01-02 03:04:05', 'x', 0); INSERT INTO lines VALUES "
            "(1, 10), (2, 20);");
        add(u"orders");
        add(u"lines");
        document->link(u"orders.id", u"lines.id");
        for (const char16_t* name : {u"orders.who", u"orders.at", u"orders.note"}) document->addGroup(name);
        ASSERT_TRUE(document->doSaveCopy(folder.text("report.rpt"), false, 0)) << lastErrorText();
        document = DatabaseReport::open(folder.text("report.rpt"));
    }
    ~Verifying() override {
        fieldMappingEventHook().exchange({});
        mapFieldsDialogHook().exchange({});
    }

    DWORD verify(const VerifyOptions& options = {}, ErrorNumber expected = errors::none) {
        DWORD differences = 0;
        EXPECT_EQ(database().verifyDatabase(options, differences), expected) << lastErrorText();
        return differences;
    }
    bool hasField(const CString& name) const { return document->fieldsOf().findDatabaseFieldByName(name); }
};
VARNOCK_FOR_EACH_DRIVER(Verifying);

using namespace table_difference;

TEST_P(Verifying, FieldsAndLinksFollowTheDatabase) {
    EXPECT_EQ(verify(), 0u);
    EXPECT_EQ(document->rows({u"orders.who", u"lines.n", u"orders.spare"}), "Al|10|0\n");

    run("DROP TABLE orders; CREATE TABLE orders (\"WHO\" varchar(9), at timestamp, id integer); INSERT INTO "
        "orders VALUES ('Bernadine', NULL, 2);");
    EXPECT_EQ(verify({.checkOnly = true}), numberOfFieldsChanged);
    document->report().databaseSettings.verifyOnEveryPrint = false;
    EXPECT_EQ(verify({.onlyWhenNeeded = true}) | verify({.tableIndex = 1}), 0u);
    EXPECT_TRUE(hasField(u"orders.note"));
    EXPECT_EQ(verify(), numberOfFieldsChanged);
    EXPECT_FALSE(hasField(u"orders.note") || hasField(u"orders.spare"));
    EXPECT_EQ(document->rows({u"orders.WHO", u"lines.n"}), "Bernadine|20\n");
    EXPECT_EQ(verify(), 0u);

    document->report().databaseSettings.convertDateTimeType = 1;
    EXPECT_EQ(verify(), fieldsChanged);
    EXPECT_EQ(document->field(u"orders.at").valueType(), ValueType::date);

    run("ALTER TABLE lines RENAME COLUMN id TO other;");
    EXPECT_EQ(verify(), numberOfFieldsChanged);
    EXPECT_THAT(document->rows({u"orders.WHO", u"lines.n"}), testing::HasSubstr("needs lines.id"));
    EXPECT_TRUE(document->doSaveCopy(folder.text("again.rpt"), false, 0)) << lastErrorText();
    run("DROP TABLE lines;");
    EXPECT_EQ(verify({}, errors::tableNotFound), databaseNotFound);
}

TEST_P(Verifying, UserOrHostMapsFieldsWhoseNamesHaveChanged) {
    run("ALTER TABLE orders RENAME COLUMN id TO number;");
    database().fieldMappingType = FieldMappingType::prompt;
    mapFieldsDialogHook().exchange([](FieldMapping& mapping) {
        EXPECT_EQ(mapping.unmapped.at(0)->getName(), u"id");
        return MapFieldsAnswer::cancelled;
    });
    verify({}, errors::userCancelled);

    database().fieldMappingType = FieldMappingType::event;
    fieldMappingEventHook().exchange([](RDReportDocument&, FieldMappingEvent& event) {
        const auto named = [](auto& fields, const CString& name) {
            return std::ranges::find(fields, name, &FieldMappingEvent::Field::name);
        };
        named(event.reportFields, u"id")->mappingToFieldIndex =
            static_cast<LONG>(named(event.databaseFields, u"number") - event.databaseFields.begin());
        return errors::none;
    });
    EXPECT_EQ(verify(), numberOfFieldsChanged);
    // The other table's column `id` keeps its name, because only the first table has changed.
    EXPECT_EQ(document->rows({u"orders.who", u"lines.n"}), "Al|10\n");
}

TEST_F(DatabaseTest, FieldsFindTheirColumnsWithoutTheMarksOfOlderDrivers) {
    run("CREATE TABLE t ('[a]' integer, '`b`' integer, '\"c\"' integer, '(expression)7' integer, '[d]' "
        "integer)");
    add(u"t");
    for (const char16_t* name : {u"t.[a]", u"t.`b`", u"t.\"c\"", u"t.(expression)7", u"t.[d]"})
        document->addGroup(name);
    // If several columns match a field, the first one is taken, unless another has exactly the field's name
    // apart from case.
    run("DROP TABLE t; CREATE TABLE t (A integer, '[A]' integer, b integer, '\"b\"' integer, c integer, "
        "Expression7 integer, d integer, '[d]' integer)");
    DWORD differences = 0;
    ASSERT_FALSE(database().verifyDatabase({}, differences)) << lastErrorText();
    for (const char16_t* name : {u"t.[A]", u"t.b", u"t.c", u"t.Expression7", u"t.[d]"})
        EXPECT_TRUE(document->fieldsOf().findDatabaseFieldByName(name)) << toUtf8(name);
}

TEST_F(DatabaseTest, FieldsCanTakeEachOthersNames) {
    run("CREATE TABLE t (a INT, b INT, gone INT); CREATE TABLE u (n INT); INSERT INTO t VALUES (1, 2, 0); "
        "INSERT INTO u VALUES (1), (2);");
    add(u"t");
    add(u"u");
    document->link(u"t.a", u"u.n");
    RDFormulaFieldDefinition& formula = document->addFormula(u"f", u"{t.a} - {t.b} + {t.gone}");
    const FieldReference used(&formula);
    ASSERT_EQ(formula.compile(), errors::none);
    const std::vector fields{&document->field(u"t.a"), &document->field(u"t.b"), &document->field(u"t.gone"),
                             &document->field(u"u.n")};

    run("ALTER TABLE t RENAME COLUMN gone TO c;");
    database().fieldMappingType = FieldMappingType::event;
    fieldMappingEventHook().exchange([](RDReportDocument&, FieldMappingEvent& event) {
        for (FieldMappingEvent::Field& field : event.reportFields)
            field.mappingToFieldIndex = field.name == u"a" ? 1 : field.name == u"b" ? 0 : 2;
        return errors::none;
    });
    DWORD differences = 0;
    EXPECT_EQ(database().verifyDatabase({}, differences), errors::none);
    fieldMappingEventHook().exchange({});
    EXPECT_EQ(document->rowsOf(fields), "2|1|0|2\n");
    EXPECT_EQ(formula.text(), u"{t.b} - {t.a} + {t.c}");
}

TEST_P(Verifying, ATableInUseIsNotRemovedAndAnAliasInUseNotTaken) {
    EXPECT_EQ(database().removeTable(u" ORDERS", false), errors::tableInUse);
    EXPECT_EQ(database().renameTableAlias(u"lines", u"Orders"), errors::aliasInUse);
    ASSERT_EQ(database().renameTableAlias(u"orders", u"my orders"), errors::none);
    EXPECT_EQ(verify(), aliasChanged);
    EXPECT_EQ(document->rows({u"my_orders.who", u"lines.n"}), "Al|10\n");
    EXPECT_EQ(database().removeTable(u"my_orders", true), errors::none);
    EXPECT_EQ(document->rows({u"lines.n"}), "10\n20\n");
    EXPECT_TRUE(document->doSaveCopy(folder.text("again.rpt"), false, 0)) << lastErrorText();
}

TEST_P(Verifying, ATableIsReplacedOnlyIfTheOtherOneExists) {
    run("CREATE TABLE archive (n integer, id integer); INSERT INTO archive VALUES (30, 1);");
    const CString location = onServer() ? CString() : folder.text("data.db");
    EXPECT_EQ(document->report().setTableLocation(1, location, {}, u"nowhere"), errors::tableNotFound);
    EXPECT_EQ(document->rows({u"orders.who", u"lines.n"}), "Al|10\n");
    ASSERT_EQ(document->report().setTableLocation(1, location, {}, u"archive"), errors::none)
        << lastErrorText();
    EXPECT_EQ(document->rows({u"orders.who", u"lines.n"}), "Al|30\n");
    // Hosts change one part of a location and set the others as they got them.
    RDReportDefinition::TableLocation present;
    ASSERT_TRUE(document->report().getTableLocation(1, present));
    (onServer() ? present.location : present.subLocation) = u"lines";
    ASSERT_EQ(
        document->report().setTableLocation(1, present.location, present.connectText, present.subLocation),
        errors::none)
        << lastErrorText();
    EXPECT_EQ(document->rows({u"orders.who", u"lines.n"}), "Al|10\n");
    EXPECT_EQ(database().collectConnections().size(), 1u);
}

TEST_F(PostgresTest, ATableCanMoveToAFile) {
    run("CREATE TABLE t (n integer); INSERT INTO t VALUES (1);");
    runSqlite(folder.path("data.db"), "CREATE TABLE t (n INT); INSERT INTO t VALUES (2);");
    const CString path = folder.text("data.db");
    for (const CString subLocation : {u"", u"public.t"}) {
        document = DatabaseReport::create();
        add(u"t");
        ASSERT_EQ(document->report().setTableLocation(0, path, u"Data File=" + path, subLocation),
                  errors::none)
            << lastErrorText();
        EXPECT_EQ(document->rows({u"t.n"}), "2\n");
    }
}

TEST_F(DatabaseTest, RelativePathsStartAtTheReport) {
    run("CREATE TABLE a (n INT); INSERT INTO a VALUES (1); CREATE VIEW \"b c\" AS SELECT n + 1 AS n FROM a;");
    add(u"");
    std::filesystem::copy_file(folder.path("data.db"), folder.path("moved; {1}.db"));
    run("UPDATE a SET n = 10;");
    // Only the first table moves; the other one is still read from the old file.
    ASSERT_EQ(document->report().setTableLocation(0, u"moved; {1}.db", {}, {}), errors::none);
    ASSERT_TRUE(document->doSaveCopy(folder.text("report.rpt"), false, 0));
    EXPECT_EQ(DatabaseReport::open(folder.text("report.rpt"))->rows({u"a.n", u"b_c.n"}), "1|11\n");
}

TEST_P(Verifying, ADamagedSessionIsRefusedOrSound) {
    const std::vector<BYTE> whole = readElement(*document->rootStorage(), u"QESession");
    QEEnginePtr engine;
    ASSERT_EQ(getQueryEngine(engine), errors::none);
    for (std::size_t at = 0; at < whole.size(); ++at) {
        QESession session;
        EXPECT_EQ(reportQueryEngineError(engine->loadSession(std::span(whole).first(at), session)),
                  errors::databaseNotLoaded);
        std::vector<BYTE> changed = whole, again;
        changed[at] ^= 0xFF;
        if (succeeded(engine->loadSession(changed, session))) {
            EXPECT_EQ(engine->saveSession(session, again), S_OK);
        }
    }
}

TEST_P(Verifying, AHostsRowsReplaceATableEvenInSubreports) {
    auto* subreport = static_cast<DatabaseReport*>(document->createSubdocument());
    ASSERT_TRUE(subreport);
    ASSERT_EQ(subreport->database().addTable(database().getTable(1)->table()->clone()), errors::none);

    HostRows::Data rows{
        {{u"n", VT_CY}, {u"ID", VT_I2}, {u"when", VT_DATE}},
        {{Variant(CY{5700}), Variant(std::int16_t{1}), Variant::fromDate(-1.25)}, {{}, Variant(u"2"), {}}}};
    ASSERT_EQ(database().setDataSource(1, *CountedPtr<IDispatch>(new HostRows(rows))), errors::none)
        << lastErrorText();
    EXPECT_EQ(document->rows({u"orders.who", u"lines.n", u"lines.when"}), "Al|0.57|1899-12-29 06:00:00\n");
    EXPECT_EQ(subreport->rows({u"lines.n"}), "0.57\n\n");

    // The file contains only the fields of the host's rows. If no column of later rows has the name of a
    // field, the fields take the columns by position.
    ASSERT_TRUE(document->doSaveCopy(folder.text("again.rpt"), false, 0)) << lastErrorText();
    const auto again = DatabaseReport::open(folder.text("again.rpt"));
    EXPECT_THAT(again->rows({u"lines.n"}), testing::HasSubstr("SetDataSource"));
    rows = {{{u"a", VT_R8}, {u"b", VT_I4}}, {{Variant(2.5), Variant(LONG{1})}}};
    ASSERT_EQ(again->database().setDataSource(1, *CountedPtr<IDispatch>(new HostRows(rows))), errors::none);
    EXPECT_EQ(again->rows({u"orders.who", u"lines.a"}), "Al|2.5\n");
}

TEST_F(DatabaseTest, AHostsRowsReplaceNoTableOfAnotherDatabaseEvenIfItsDriverIsMissing) {
    run("CREATE TABLE t (n INTEGER);");
    HostRows::Data rows{{{u"n", VT_I4}}, {}};
    for (const TextView property : {property_name::dataFile, property_name::serverName}) {
        const auto addLostTable = [&](DatabaseReport& report, TextView place) {
            EXPECT_EQ(report.addFileTable(folder.text("data.db"), u"t"), errors::none);
            QEObjectRef connection = report.database().getTable(0)->getConnection();
            connection.setDllName(u"qvdb_lost.dll");
            connection.setProperty(property_name::dataFile, {});
            connection.setProperty(property, place);
        };
        const CountedPtr<DatabaseReport> report = DatabaseReport::create();
        addLostTable(*report, u"here");
        auto& same = static_cast<DatabaseReport&>(*report->createSubdocument());
        auto& other = static_cast<DatabaseReport&>(*report->createSubdocument());
        addLostTable(same, u"here");
        addLostTable(other, u"there");
        ASSERT_EQ(report->database().setDataSource(0, *CountedPtr<IDispatch>(new HostRows(rows))),
                  errors::none);
        EXPECT_TRUE(same.database().getTable(0)->table()->holdsHostRows());
        EXPECT_FALSE(other.database().getTable(0)->table()->holdsHostRows());
    }
}

TEST_F(DatabaseTest, AHostsRowsReplaceNoOtherCommandOrSchema) {
    run("CREATE TABLE t (n INTEGER);");
    add(u"t");
    ASSERT_EQ(document->addCommand(u"ado", u"SELECT n FROM t"), errors::none) << lastErrorText();
    const QETablePtr command = database().getTable(1)->table();
    const std::pair<CString QETable::*, bool> changes[] = {
        {&QETable::description, true}, {&QETable::commandText, false}, {&QETable::schema, false}};
    std::vector<DatabaseReport*> subreports;
    for (const auto& [part, isSame] : changes) {
        const QETablePtr other = command->clone();
        (*other).*part += u" ";
        subreports.push_back(static_cast<DatabaseReport*>(document->createSubdocument()));
        ASSERT_EQ(subreports.back()->database().addTable(other), errors::none);
    }
    HostRows::Data rows{{{u"n", VT_I4}}, {}};
    ASSERT_EQ(database().setDataSource(1, *CountedPtr<IDispatch>(new HostRows(rows))), errors::none);
    for (std::size_t i = 0; i < subreports.size(); ++i)
        EXPECT_EQ(subreports[i]->database().getTable(0)->table()->holdsHostRows(), changes[i].second) << i;
}

TEST_F(DatabaseTest, ASubreportKeepsTheRowsThatAHostGaveIt) {
    run("CREATE TABLE t (n INTEGER);");
    auto& same = static_cast<DatabaseReport&>(*document->createSubdocument());
    auto& other = static_cast<DatabaseReport&>(*document->createSubdocument());
    for (DatabaseReport* report : {document.get(), &same, &other})
        ASSERT_EQ(report->addFileTable(folder.text("data.db"), u"t"), errors::none);
    const auto handOver = [](DatabaseReport& report, const char16_t* column) {
        HostRows::Data rows{{{column, VT_I4}}, {{Variant(LONG{1})}}};
        EXPECT_EQ(report.database().setDataSource(0, *CountedPtr<IDispatch>(new HostRows(rows))),
                  errors::none);
    };
    handOver(*document, u"n");
    handOver(other, u"own");
    handOver(*document, u"n");
    EXPECT_EQ(other.rows({u"t.own"}), "1\n");
    // Removes the rows that hosts have given, because a saved report has none.
    for (DatabaseReport* report : {document.get(), &same, &other})
        report->database().getTable(0)->table()->hostRows.reset();
    handOver(*document, u"n");
    EXPECT_EQ(same.rows({u"t.n"}), "1\n");
    EXPECT_THAT(other.rows({u"t.own"}), testing::HasSubstr("SetDataSource"));
}

// Columns with the same name get numbers, as in the result of a join.
TEST_F(DatabaseTest, ColumnsOfAHostThatShareANameAreToldApart) {
    run("CREATE TABLE t (n INTEGER);");
    add(u"t");
    HostRows::Data rows{{{u"id", VT_I4}, {u"ID", VT_I4}, {u"id", VT_I4}},
                        {{Variant(LONG{1}), Variant(LONG{2}), Variant(LONG{3})}}};
    ASSERT_EQ(database().setDataSource(0, *CountedPtr<IDispatch>(new HostRows(rows))), errors::none)
        << lastErrorText();
    EXPECT_EQ(document->rows({u"t.id", u"t.ID_1", u"t.id_2"}), "1|2|3\n");
}

TEST_F(DatabaseTest, ExpressionsDivideTheNumbersOfAHost) {
    run("CREATE TABLE t (n INTEGER);");
    add(u"t");
    HostRows::Data rows{{{u"r", VT_R8}, {u"i", VT_I4}, {u"id", VT_I8}}, {{}}};
    Variant id;
    id.vt = VT_I8;
    id.i8 = (1LL << 53) + 1;
    rows.values = {{Variant(5.0), Variant(LONG{5}), id}};
    ASSERT_EQ(database().setDataSource(0, *CountedPtr<IDispatch>(new HostRows(rows))), errors::none);
    RDSQLExpressionFieldDefinition* expression = nullptr;
    ASSERT_EQ(document->fieldsOf().getOrCreateSQLExpressionField(u"Any", expression), errors::none);
    const FieldReference used(expression);
    expression->setSQLText(u"(r / 2) || ' ' || (i / 2) || ' ' || id");
    ASSERT_EQ(expression->prepare(), errors::none) << lastErrorText();
    EXPECT_EQ(document->rows({u"%Any"}), "2.5 2 9007199254740993\n");
}

TEST_F(DatabaseTest, TheDatesOfAHostFitColumnsOfDatesAndTimes) {
    run("CREATE TABLE t (day DATE, clock TIME);");
    add(u"t");
    document->addGroup(u"t.day");
    document->addGroup(u"t.clock");
    // The host's columns are found by their names, or else by their positions.
    for (const auto& [day, clock] : {std::pair<CString, CString>{u"day", u"clock"}, {u"a", u"b"}}) {
        HostRows::Data rows{{{day, VT_DATE}, {clock, VT_DATE}},
                            {{Variant::fromDate(45000), Variant::fromDate(0.5)}}};
        ASSERT_EQ(database().setDataSource(0, *CountedPtr<IDispatch>(new HostRows(rows))), errors::none);
        EXPECT_EQ(document->fieldsOf().getFields(FieldKind::database).size(), 2u);
        EXPECT_EQ(document->rows({u"t." + day, u"t." + clock}), "2023-03-15|12:00:00\n");
    }
}

TEST_F(DatabaseTest, TheColumnsOfARecordsetHaveTheTypesThatItNames) {
    run("CREATE TABLE t (price REAL, day DATE, clock TIME, moment DATETIME, name TEXT, photo BLOB);");
    add(u"t");
    const std::tuple<CString, VARTYPE, Variant, ValueType> columns[] = {
        {u"price", VARTYPE{131}, Variant(1.5), ValueType::number},
        {u"day", VARTYPE{133}, Variant::fromDate(45000), ValueType::date},
        {u"clock", VARTYPE{134}, Variant::fromDate(0.5), ValueType::time},
        {u"moment", VARTYPE{135}, Variant::fromDate(45000.5), ValueType::dateTime},
        {u"name", VARTYPE{200}, Variant(u"Al"), ValueType::string},
        {u"photo", VARTYPE{204}, {}, ValueType::blob}};
    HostRows::Data rows{{}, {{}}};
    for (const auto& [name, type, value, known] : columns) {
        rows.columns.emplace_back(name, type);
        rows.values[0].push_back(value);
    }
    ASSERT_EQ(database().setDataSource(0, *CountedPtr<IDispatch>(new HostRows(rows))), errors::none);
    for (std::size_t i = 0; i < std::size(columns); ++i)
        EXPECT_EQ(database().getTable(0)->table()->fields[i].type, std::get<ValueType>(columns[i])) << i;
    EXPECT_EQ(document->rows({u"t.price", u"t.day", u"t.clock", u"t.moment", u"t.name"}),
              "1.5|2023-03-15|12:00:00|2023-03-15 12:00:00|Al\n");
}

}  // namespace
}  // namespace varnock
