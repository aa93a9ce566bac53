// Options of groups: the fields that they need, specified groups, limits, and how the options are saved.
#include "model/groups/group_options.h"

#include "fields/manager/stored_references.h"
#include "foundation/files/memory_files.h"
#include "foundation/records/record_fields.h"
#include "model/groups/group_path.h"
#include "model/groups/sort_field.h"
#include "support/formula_fixture.h"
#include "support/stored_report.h"

namespace varnock {
namespace {

class GroupOptions : public FormulaTest {
protected:
    GroupOptions() {
        addColumn(u"Orders", u"Region", ValueType::string);
        addColumn(u"Orders", u"Date", ValueType::date);
        addColumn(u"Orders", u"Paid", ValueType::boolean);
        addColumn(u"Orders", u"Boss", ValueType::string);
        records.rows = {{text(u"North")}, {text(u"South")}, {text(u"West")}, {FLValue()}};
    }
    RDFieldDefinition* field(const CString& name) {
        RDFieldDefinition* found = nullptr;
        EXPECT_EQ(fields().findFieldByFormulaName(u"Orders." + name, found), errors::none);
        return found;
    }
    static RDValueRangeList northAndSouth(OthersMode others) {
        RDValueRangeList list;
        list.ranges = {{u"Cold", u"{Orders.Region} = 'North'"}, {u"Warm", u"{Orders.Region} = 'South'"}};
        list.othersMode = others;
        return list;
    }
    std::vector<FLValue> valuesOf(RDFormulaFieldDefinition& formula) {
        const FieldReference used(&formula);
        EXPECT_EQ(formula.compile(), errors::none);
        std::vector<FLValue> values;
        for (std::size_t row = 0; row < records.rows.size(); ++row) {
            records.moveTo(row);
            EXPECT_EQ(formula.evaluate(&records), errors::none);
            values.push_back(formula.result());
        }
        return values;
    }
};

TEST_F(GroupOptions, NameAndOrderTheirGroups) {
    RDGroupOptions options(field(u"Region"), 0, QVSortDirection::ascending);
    EXPECT_EQ(options.groupNameField(), nullptr);
    options.attach(&report, 1, GroupKind::gridRow, true);
    ASSERT_TRUE(options.groupNameField() && options.orderFormula());
    EXPECT_EQ(static_cast<RDGroupNameFieldDefinition*>(options.groupNameField())->getGroupNumber(), 1);
    EXPECT_EQ(options.orderFormula()->storedName(), u"Row #2 Order");

    options.setSortDirection(QVSortDirection::specifiedOrder);
    EXPECT_EQ(options.checkSpecifiedOrder(), ErrorNumber(29849));
    const RDValueRangeList groups = northAndSouth(OthersMode::discard);
    options.setSpecifiedGroups(&groups);
    EXPECT_EQ(options.checkSpecifiedOrder(), errors::none);
    EXPECT_EQ(valuesOf(*options.orderFormula()),
              (std::vector<FLValue>{number(-3), number(-2), number(1), number(1)}));
    const auto filter = options.makeSpecifiedGroupsFilter();
    ASSERT_TRUE(filter);
    EXPECT_EQ(valuesOf(*filter), (std::vector<FLValue>{truth(true), truth(true), truth(false), FLValue()}));

    options.setSpecifiedOthersName(u"Rest");
    options.setSortDirection(QVSortDirection::descending);
    EXPECT_EQ(options.specifiedGroups(), nullptr);
    EXPECT_EQ(options.specifiedOthersName(), u"Others");
}

TEST_F(GroupOptions, CopyEverythingButTheirPlace) {
    RDGroupOptions options(field(u"Region"), 0, QVSortDirection::descending);
    options.attach(&report, 0, GroupKind::gridColumn, true);
    RDFieldDefinition* name = options.groupNameField();
    RDGroupOptions plain(field(u"Date"), 4, QVSortDirection::ascending);
    options = plain;
    EXPECT_EQ(options.conditionField(), field(u"Date"));
    EXPECT_EQ(options.condition(), 4);
    EXPECT_EQ(options.groupNameField(), name);
    const RDGroupOptions copy(options);
    EXPECT_FALSE(copy.isAttached());
    EXPECT_EQ(copy.groupNameField(), name);
}

TEST_F(GroupOptions, OutliveTheReportTheyWereCopiedFrom) {
    CountedPtr<StoredReport> document = StoredReport::create();
    const RDGroupOptions copy(document->addGroup(u"Orders.Region").groupOptions());
    document.reset();
    EXPECT_EQ(copy.conditionField(), nullptr);
    EXPECT_EQ(copy.makeSpecifiedGroupsFilter(), nullptr);
}

TEST_F(GroupOptions, TellHowGroupsAreOrdered) {
    struct Case {
        const char16_t* field;
        bool isSpecified;
        WORD topN;
        bool discards;
        LONG kind;
        LONG kindWithNames;
    };
    const Case cases[] = {{u"Region", false, 0, false, 0, 1}, {u"Region", false, 5, true, 0, 1},
                          {u"Region", false, 5, false, 4, 5}, {u"Date", false, 0, false, 2, 1},
                          {u"Date", false, 5, true, 2, 1},    {u"Date", false, 5, false, 4, 5},
                          {u"Region", true, 0, false, 4, 5}};
    RDFormulaFieldDefinition& names = addFormula(u"Names", u"'x'");
    for (const Case& c : cases) {
        RDGroupOptions options(field(c.field), 0,
                               c.isSpecified ? QVSortDirection::specifiedOrder : QVSortDirection::ascending);
        options.setTopOrBottomN(c.topN, c.discards, 0);
        EXPECT_EQ(options.getGroupOrderKind(), c.kind);
        options.setUseGroupNameFormula(true);
        EXPECT_FALSE(options.useGroupNameFormula());
        options.setGroupNameFormula(&names);
        options.setUseGroupNameFormula(true);
        EXPECT_EQ(options.getGroupOrderKind(), c.kindWithNames);
    }
    RDGroupOptions options(field(u"Region"), 0, QVSortDirection::specifiedOrder);
    const RDValueRangeList groups = northAndSouth(OthersMode::oneGroup);
    options.setSpecifiedGroups(&groups);
    EXPECT_EQ(options.getGroupOrderKind(), 3);
}

TEST_F(GroupOptions, FollowTheFieldsThatTheyUse) {
    RDGroupOptions options(field(u"Region"), 0, QVSortDirection::specifiedOrder);
    const RDValueRangeList groups = northAndSouth(OthersMode::keepOwnGroups);
    options.setSpecifiedGroups(&groups);
    options.rewriteSpecifiedGroupFormulas(
        [](TextView reference) { return u"Sales" + CString(reference.substr(reference.find(u'.'))); });
    EXPECT_EQ(options.specifiedGroups()->ranges[1].formula, u"{Sales.Region} = 'South'");
    options.setConditionField(field(u"Boss"));
    options.renameConditionFieldInSpecifiedGroups();
    EXPECT_EQ(options.specifiedGroups()->ranges[0].formula, u"{Sales.Boss} = 'North'");

    options.setParentIdField(field(u"Boss"));
    options.setInstanceIdField(field(u"Region"));
    fields().deleteField(*field(u"Boss"));
    EXPECT_EQ(options.conditionField(), nullptr);
    EXPECT_EQ(options.parentIdField(), nullptr);
    EXPECT_EQ(options.instanceIdField(), field(u"Region"));
}

TEST_F(GroupOptions, KeepAPeriodThatTheFieldsNewTypeHas) {
    constexpr LONG monthly = 4;
    RDFormulaFieldDefinition& when = addFormula(u"When", u"DateTime(2024, 1, 2, 3, 4, 5)");
    ASSERT_EQ(when.compile(), errors::none);
    RDGroupOptions options(&when, monthly, QVSortDirection::ascending);
    for (const auto& [text, condition] : {std::pair(u"Date(2024, 1, 2)", monthly), {u"'January'", 0}}) {
        when.setFormulaText(text, QVFormulaSyntax::varnock);
        ASSERT_EQ(when.compile(), errors::none);
        EXPECT_EQ(options.condition(), condition);
    }
}

TEST_F(GroupOptions, AreSavedAndLoaded) {
    RDGroupOptions options(field(u"Date"), 4, QVSortDirection::specifiedOrder);
    const RDValueRangeList groups = northAndSouth(OthersMode::discard);
    options.setSpecifiedGroups(&groups);
    options.setSpecifiedOthersName(u"Rest");
    options.setTopOrBottomN(3, true, 9);
    options.setTopNOthersName(u"Small ones");
    options.setGroupNameFormula(&addFormula(u"Names", u"'x'"));
    options.setUseGroupNameFormula(true);
    options.setParentIdField(field(u"Boss"));
    options.setInstanceIdField(field(u"Region"));
    options.enableHierarchicalGroupSorting = true;
    options.attach(&report, 0, GroupKind::gridRow, true);

    TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
    ASSERT_EQ(options.saveRecord(stream), errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);
    RDGroupOptions loaded;
    ASSERT_EQ(loaded.load(stream, report), errors::none);
    EXPECT_EQ(loaded.conditionField(), options.conditionField());
    EXPECT_EQ(loaded.condition(), 4);
    EXPECT_EQ(loaded.sortDirection(), QVSortDirection::specifiedOrder);
    ASSERT_TRUE(loaded.specifiedGroups());
    EXPECT_TRUE(loaded.specifiedGroups()->isEqual(groups));
    EXPECT_EQ(loaded.specifiedOthersName(), u"Rest");
    EXPECT_EQ(loaded.topN(), 3);
    EXPECT_EQ(loaded.topNExtra(), 9);
    EXPECT_EQ(loaded.topNOthersName(), u"Small ones");
    EXPECT_EQ(loaded.groupNameField(), options.groupNameField());
    EXPECT_EQ(loaded.orderFormula(), options.orderFormula());
    EXPECT_TRUE(loaded.useGroupNameFormula() && loaded.enableHierarchicalGroupSorting);
    EXPECT_EQ(loaded.instanceIdField(), field(u"Region"));
}

TEST_F(GroupOptions, AreReadFromOldSavedData) {
    RDGroupOptions options(field(u"Date"), 4, QVSortDirection::specifiedOrder);
    const RDValueRangeList groups = northAndSouth(OthersMode::discard);
    options.setSpecifiedGroups(&groups);
    options.setTopOrBottomN(3, true, 9);
    options.attach(&report, 0, GroupKind::gridRow, true);
    CMemFile file;
    CArchive out(file, CArchive::Mode::store);
    ASSERT_EQ(options.serializeArchive(out), errors::none);
    out.close();
    const std::vector<BYTE> bytes = file.detach();
    for (std::size_t length = 0; length <= bytes.size(); ++length) {
        CMemFile copy;
        copy.attach({bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(length)}, 0);
        CArchive in(copy, CArchive::Mode::load);
        RDGroupOptions loaded;
        loaded.attach(&report, 1, GroupKind::gridRow, false);
        const ErrorNumber error = loaded.serializeArchive(in);
        ASSERT_EQ(!error, length == bytes.size()) << length;
        if (error) continue;
        EXPECT_EQ(loaded.conditionField(), options.conditionField());
        EXPECT_EQ(loaded.condition(), 4);
        ASSERT_TRUE(loaded.specifiedGroups());
        EXPECT_TRUE(loaded.specifiedGroups()->isEqual(groups));
        EXPECT_EQ(loaded.topN(), 3);
        EXPECT_EQ(loaded.orderFormula(), options.orderFormula());
    }
}

// In older files, the record ends after the flag that says whether groups are specified.
TEST_F(GroupOptions, LoadOlderRecords) {
    struct Case {
        const char16_t* field;
        LONG condition;
        LONG direction;
        std::int16_t sortValue;
        LONG soundCondition;
        RDGroupOptions::SortPairs pairs;
    };
    const Case cases[] = {{u"Date", 9, 0, 2, 0, {{0, 2}}},
                          {u"Date", 4, 1, 0, 4, {{1, 0}}},
                          {u"Paid", 3, 0, -1, 0, {}},
                          {u"Paid", 3, 2, -1, 3, {}}};
    // Keeps the fields in use, because records refer to fields by their index among those in use.
    const FieldReference used[] = {FieldReference(field(u"Date")), FieldReference(field(u"Paid"))};
    for (const Case& c : cases) {
        TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
        const auto write = [&](RecordFields& record) {
            StoredFieldReference grouped(field(c.field));
            StoredFieldReference none;
            LONG condition = c.condition;
            LONG direction = c.direction;
            std::int16_t sortValue = c.sortValue;
            grouped.fields(record);
            record.packed15(condition);
            record.packed15(direction);
            record.packed15(direction);
            record.spareString();
            record.spare16(5);
            record.spare16();
            record.spareString();
            none.fields(record);
            none.fields(record);
            record.int16(sortValue);
            for (int i = 0; i < 3; ++i) record.spare16();
        };
        ASSERT_EQ(saveRecord(stream, {.tag = 229}, write), errors::none);
        ASSERT_EQ(saveMark(stream, 230), errors::none);
        ASSERT_EQ(stream.rewind(), errors::none);
        RDGroupOptions loaded;
        ASSERT_EQ(loaded.load(stream, report), errors::none);
        EXPECT_EQ(loaded.condition(), c.soundCondition);
        EXPECT_EQ(loaded.sortPairs(), c.pairs);
        EXPECT_EQ(loaded.specifiedOthersName(), u"Others");
        EXPECT_EQ(loaded.topNOthersName(), u"");
        EXPECT_FALSE(loaded.enableHierarchicalGroupSorting);
    }
}

TEST(GroupPath, EndsAtTheDeepestLevel) {
    const std::vector<LONG> numbers(30, 4);
    const GroupPath deep(numbers);
    EXPECT_EQ(deep.count(), 25);
    EXPECT_EQ(deep, GroupPath(std::span(numbers).first(25)));
    EXPECT_NE(deep, GroupPath(std::span(numbers).first(24)));
}

class SortField : public GroupOptions {};

TEST_F(SortField, LosesADeletedField) {
    struct Dependant : CZObject {
        void update(CZObject*, DWORD hint1, WordParam) override { heard = hint1; }
        DWORD heard = 0;
    };
    RDSortField sortField(field(u"Region"), QVSortDirection::descending);
    EXPECT_TRUE(sortField.isEqual(RDSortField(sortField)));
    EXPECT_FALSE(sortField.isEqual(RDSortField(field(u"Region"))));

    TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
    ASSERT_EQ(sortField.save(stream), errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);
    std::unique_ptr<RDSortField> loaded;
    ASSERT_EQ(RDSortField::create(stream, fields(), loaded), errors::none);
    EXPECT_TRUE(loaded->isEqual(sortField));
    EXPECT_EQ(field(u"Region")->useCount(), 2u);

    Dependant dependant;
    loaded->addDependant(&dependant);
    loaded->setHeldField(field(u"Region"));
    EXPECT_EQ(field(u"Region")->holdCount(), 1u);
    fields().deleteField(*field(u"Region"));
    EXPECT_EQ(loaded->getField(), nullptr);
    EXPECT_EQ(dependant.heard, hint::deleted);
}

}  // namespace
}  // namespace varnock
