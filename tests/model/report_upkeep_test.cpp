// Checks and updates that a report makes outside its layout: totals, alerts, sort fields and tables.
#include <gmock/gmock.h>

#include "fields/definitions/sql_expression_field.h"
#include "fields/definitions/summary_field.h"
#include "fields/values/data_value.h"
#include "foundation/errors/error_chain.h"
#include "model/changes/change_records.h"
#include "model/groups/sort_field.h"
#include "model/report/report_alert.h"
#include "support/stored_report.h"

namespace varnock {
namespace {

using testing::Contains;
using testing::ElementsAre;

class ReportUpkeep : public testing::Test {
protected:
    RDReportDefinition& report() const { return document->report(); }
    RDFieldDefinition& sumOf(const CString& name, ReportAreaPair* pair) {
        RDFieldDefinition* total = nullptr;
        const SummarySettings sum{.areaPair = pair, .field = &document->field(name)};
        EXPECT_EQ(document->fieldsOf().getOrCreateSummaryField(sum, total), errors::none);
        return *total;
    }

    CountedPtr<StoredReport> document = StoredReport::create();
};

TEST_F(ReportUpkeep, FindsWhatPreventsARun) {
    EXPECT_EQ(report().checkReport(), errors::none);
    RECT margins{};
    report().page().getMargins(margins);
    const LONG room = report().page().getPrintableSize().cy - margins.top - margins.bottom;
    RDSection& header = *report().getPageAreaPair()->headerArea().sections()[0];
    RDSection& footer = *report().getPageAreaPair()->footerArea().sections()[0];
    report().setSectionHeight(footer, 0, true);
    report().setSectionHeight(header, room - 1, true);
    EXPECT_EQ(report().checkReport(), errors::none);
    report().setSectionHeight(header, room, true);
    EXPECT_EQ(report().checkReport(), ErrorNumber(29826));
    report().setSectionHeight(header, 0, true);

    const FieldReference misplaced(&sumOf(u"Orders.Amount", report().getDetailArea()));
    EXPECT_EQ(report().checkReport(), ErrorNumber(29850));
    document->fieldsOf().deleteField(*misplaced.get());
    EXPECT_EQ(report().checkReport(), errors::none);

    // Records can't be grouped by a formula that uses a total, because it has no value while they are read.
    RDFormulaFieldDefinition& late = document->addFormula(u"Late", u"Sum ({Orders.Amount})");
    const FieldReference used(&late);
    EXPECT_EQ(late.compile(), errors::none);
    document->addGroup(u"@Late");
    EXPECT_EQ(report().checkReport(), ErrorNumber(29827));
    EXPECT_EQ(getCurrentError()->detail(), u"@Late");
}

TEST_F(ReportUpkeep, ShowsAllGroupsAgainWithoutTheirSortFields) {
    RDGroupAreaPair& group = document->addGroup(u"Orders.Region");
    KeyFields<RDSortField>& order = report().groupSort();
    const auto limit = [&] {
        RDGroupOptions top(group.groupOptions());
        top.setTopOrBottomN(5, false, 0);
        group.setGroupOptions(top);
    };
    const auto sort = [&] { order.add(std::make_unique<RDSortField>(&sumOf(u"Orders.Amount", &group))); };
    sort();
    sort();
    limit();
    report().changeGroupSort([&] { order.remove(0); });
    EXPECT_EQ(group.groupOptions().topN(), 5);
    report().changeGroupSort([&] { order.remove(0); });
    EXPECT_EQ(group.groupOptions().topN(), 0);

    // If the total that chooses the first five groups is deleted, the limit stays and applies to the next
    // total.
    sort();
    limit();
    document->fieldsOf().deleteField(*order.at(0)->getField());
    EXPECT_TRUE(order.all().empty());
    report().changeGroupSort(sort);
    EXPECT_EQ(group.groupOptions().topN(), 5);
}

TEST_F(ReportUpkeep, OrdersAlertsByTheirGroups) {
    document->addGroup(u"Orders.Region");
    const auto add = [&](const CString& name, const CString& condition) {
        CountedPtr<RDReportAlert> alert(new RDReportAlert(&report().alerts()));
        alert->setName(name);
        if (!condition.empty()) {
            RDFormulaFieldDefinition* formula = nullptr;
            EXPECT_EQ(document->fieldsOf().createFormulaField(name, formula, FormulaKind::alertCondition),
                      errors::none);
            formula->setFormulaText(condition, QVFormulaSyntax::varnock);
            alert->setConditionFormula(formula);
            EXPECT_EQ(formula->compile(), errors::none);
        }
        EXPECT_TRUE(report().alerts().add(alert.get()));
        return alert;
    };
    const auto plain = add(u"Plain", {});
    const auto group = add(u"Group", u"Sum ({Orders.Amount}, {Orders.Region}) > 5");
    const auto record = add(u"Record", u"{Orders.Amount} > 5");
    const auto whole = add(u"Whole", u"Sum ({Orders.Amount}) > 5");
    EXPECT_EQ(whole->level(), 0);
    EXPECT_TRUE(report().alerts().remove(whole.get()));
    EXPECT_EQ(plain->level(), 0);
    EXPECT_EQ(group->level(), 1);
    EXPECT_EQ(record->level(), 2);
    EXPECT_TRUE(record->isDetailLevel());
    report().alerts().sort();
    EXPECT_THAT(report().alerts().all(), ElementsAre(record, group, plain));
    EXPECT_TRUE(report().alerts().remove(plain.get()));

    EXPECT_TRUE(report().alerts().remove(group.get()));
    EXPECT_TRUE(report().alerts().add(group.get()));
    const auto again = document->savedAndLoaded();
    ASSERT_EQ(again->report().alerts().all().size(), 2u);
    EXPECT_EQ(again->report().alerts().all()[0]->conditionFormula()->text(), u"{Orders.Amount} > 5");
    EXPECT_EQ(again->report().alerts().all()[0]->level(), 2);

    record->conditionFormula()->setFormulaText(u"Sum ({Orders.Amount}) > 5", QVFormulaSyntax::varnock);
    EXPECT_EQ(record->conditionFormula()->compile(), errors::none);
    EXPECT_EQ(record->level(), 0);
    EXPECT_THAT(report().alerts().all(), ElementsAre(group, record));
    // An alert can't compare a group's total with a value that differs within the group.
    record->conditionFormula()->setFormulaText(u"{Orders.Amount} > Sum ({Orders.Amount}, {Orders.Region})",
                                               QVFormulaSyntax::varnock);
    EXPECT_EQ(record->conditionFormula()->compile(), ErrorNumber{29273});
}

TEST_F(ReportUpkeep, KnowsWhichFieldsAFormulaMayCombine) {
    RDGroupAreaPair& region = document->addGroup(u"Orders.Region");
    RDFieldDefinition& regionTotal = sumOf(u"Orders.Amount", &region);
    RDFieldDefinition& regionField = document->field(u"Orders.Region");
    RDFieldDefinition& amount = document->field(u"Orders.Amount");
    EXPECT_TRUE(report().isAtGroupLevel(regionTotal, regionField));
    EXPECT_FALSE(report().isAtGroupLevel(regionTotal, amount));
    // A formula may use a group's total beside the field of the group, but not beside a field that differs
    // within the group.
    EXPECT_TRUE(report().isEvaluableWith(regionTotal, {&regionField}));
    EXPECT_FALSE(report().isEvaluableWith(regionTotal, {&amount}));
    EXPECT_TRUE(report().isEvaluableWith(amount, {&regionField}));
    EXPECT_FALSE(report().isEvaluableWith(amount, {&regionTotal}));
}

class PathTable : public ReportTable {
public:
    struct Driver : TableDriver {
        explicit Driver(PathTable& table) : table(table) {}
        CString moduleName() const override { return table.module; }
        bool takesConnectionProperties() const override { return false; }
        ErrorNumber getProperty(TextView, CString& value) override {
            value = u"property";
            return errors::none;
        }
        ErrorNumber getConnectText(CString& text) override {
            text = u"Server=x";
            return errors::none;
        }
        ErrorNumber setDataFile(const CString&, const CString&) override { return errors::none; }
        ErrorNumber getDriverText(CString&) override { return errors::notSupported; }
        PathTable& table;
    };
    CString location() const override { return u"old.mdb"; }
    CString subLocation() const override { return u"Orders"; }
    ErrorNumber getDriver(std::unique_ptr<TableDriver>& driver) override {
        driver = std::make_unique<Driver>(*this);
        return errors::none;
    }
    CString dataFile() const override { return file; }
    ErrorNumber setDataFile(const CString& path) override {
        file = path;
        return errors::none;
    }

    CString module = u"qvdb_DAO.dll";
    CString file;
};

TEST_F(ReportUpkeep, MovesTables) {
    auto& database = static_cast<StoredDatabase&>(*report().database());
    PathTable table;
    EXPECT_EQ(report().setTableLocation(0, u"new.mdb", {}, {}), errors::notSupported);
    database.table = &table;
    database.tables = 1;
    // A file name can't add settings such as a server to the connect text.
    EXPECT_EQ(report().setTableLocation(0, u"a;Server=evil", u"Server=x", {}), errors::none);
    EXPECT_EQ(database.lastLocation, u"a;Server=evil|Server=x|a;Server=evil");
    EXPECT_EQ(report().setTableLocation(0, u"new.mdb", u"", u"Customers"), errors::none);
    EXPECT_EQ(database.lastLocation, u"Customers||new.mdb");
    RDReportDefinition::TableLocation found;
    EXPECT_TRUE(report().getTableLocation(0, found));
    EXPECT_EQ(found.location, u"property");
    EXPECT_EQ(found.connectText, u"Server=x");
    table.module = u"QVDB_P7BBTRV.dll";
    EXPECT_EQ(report().setTableLocation(0, u"data.btr", {}, {}), errors::none);
    EXPECT_EQ(table.file, u"data.btr");
}

TEST_F(ReportUpkeep, VerifiesItsDatabaseWithoutBeingRun) {
    auto& database = static_cast<StoredDatabase&>(*report().database());
    PathTable table;
    database.table = &table;
    database.tables = 1;
    report().databaseNeedsVerify = true;
    database.verifyResult = errors::diskFull;
    EXPECT_EQ(report().resyncParameterSets(true, true, nullptr, true), errors::diskFull);
    EXPECT_EQ(report().document()->lastError(), errors::diskFull);
    EXPECT_TRUE(report().databaseNeedsVerify);
    database.verifyResult = {};
    EXPECT_EQ(report().resyncParameterSets(true, true, nullptr, true), errors::none);
    EXPECT_FALSE(report().databaseNeedsVerify);
    EXPECT_FALSE(report().isChangingStructure());
}

TEST_F(ReportUpkeep, AsksTheDatabaseOnlyAboutExpressionsInUse) {
    auto& database = static_cast<StoredDatabase&>(*report().database());
    RDSQLExpressionFieldDefinition* expression = nullptr;
    ASSERT_EQ(document->fieldsOf().getOrCreateSQLExpressionField(u"Net", expression), errors::none);
    expression->setSQLText(u"nonsense");
    database.expressionError = errors::notSupported;
    report().beginChangingReportStructure();
    EXPECT_EQ(report().endChangingReportStructure(true), errors::none);
    const FieldReference used(expression);
    EXPECT_EQ(report().prepareSQLExpressionFields(), ErrorNumber{31492});
}

TEST_F(ReportUpkeep, FindsPicturesInLargeValues) {
    auto& database = static_cast<StoredDatabase&>(*report().database());
    database.addColumn(u"Orders", u"Photo", ValueType::blob);
    RDFieldDefinition *photo = nullptr, *text = nullptr;
    ASSERT_FALSE(report().getFieldManager()->findOrCreateDatabaseFieldByName(u"Orders.Photo", photo));
    ASSERT_FALSE(report().getFieldManager()->findOrCreateDatabaseFieldByName(u"Orders.City", text));
    // A bitmap of one pixel.
    const std::vector<BYTE> bitmap = {40, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 24, 0, 0, 0, 0, 0, 4, 0,
                                      0,  0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,  0, 0, 0, 1, 2, 3, 0};
    database.blobParts = {{1, 2, 3}, bitmap};
    const GlobalBlockPtr found = report().findPictureInBlob(*photo);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->size(), bitmap.size());
    EXPECT_FALSE(report().findPictureInBlob(*text));
    database.blobParts.insert(database.blobParts.begin(), 100, {0});
    EXPECT_FALSE(report().findPictureInBlob(*photo));
}

TEST_F(ReportUpkeep, TellsHostsWhatChanged) {
    RDSection& section = *report().sections()[0];
    RDSizeChangeData record(section, 77);
    CountedPtr<ISizeChange> face;
    void* found = nullptr;
    ASSERT_EQ(record.externalQueryInterface(ISizeChange::iid, &found), S_OK);
    face = CountedPtr<ISizeChange>::adopt(static_cast<ISizeChange*>(found));
    LONG height = 0;
    std::int16_t reserved = 1;
    EXPECT_EQ(face->get_OldHeight(&height), S_OK);
    EXPECT_EQ(face->get_Reserved(&reserved), S_OK);
    EXPECT_EQ(height, 77);
    EXPECT_EQ(reserved, 0);
    EXPECT_EQ(record.InterfaceSupportsErrorInfo(ISizeChange::iid), S_OK);
    EXPECT_EQ(record.InterfaceSupportsErrorInfo(IUnknown::iid), S_FALSE);
    EXPECT_EQ(record.getOwnerDocument(), document.get());

    // Hosts are also told when a field is used for the first time.
    const FieldReference used(&document->field(u"Orders.Amount"));
    EXPECT_THAT(document->changes, Contains(1067u));
}

}  // namespace
}  // namespace varnock
