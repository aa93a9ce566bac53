// OLAP grids in the design of a report, and how they are saved. No cube is opened here.
#include <gmock/gmock.h>

#include "fields/definitions/olap_fields.h"
#include "fields/definitions/summary_field.h"
#include "fields/manager/stored_references.h"
#include "foundation/records/record_fields.h"
#include "foundation/text/connection_text.h"
#include "model/grids/cross_tab_object.h"
#include "model/olap/member_names.h"
#include "model/olap/olap_errors.h"
#include "model/olap/olap_grid_object.h"
#include "model/olap/section_heading.h"
#include "support/memory_stream.h"
#include "support/placed_objects.h"

namespace varnock {
namespace {

class OlapGridDesign : public PlacedObjects {
protected:
    OlapGridDesign() {
        OlapCubeSource cube;
        cube.cube = u"Sales";
        cube.connectionText = encryptConnectionText(u"Driver=sqlite;Database=sales.db;PWD=secret#Sales");
        std::unique_ptr<RDOlapGridObject> made;
        EXPECT_EQ(RDOlapGridObject::create(
                      details(), cube, {{{u"Place", 2, 3}, {u"Product", 1, 2}}, {{u"Time", 2, 2}}}, {}, made),
                  errors::none);
        grid = &document_->report().insertObject(std::move(made), details(), {100, 100, 200, 200});
    }

    void addSlice(const CString& dimension, const CString& member, RDFieldDefinition* field = nullptr) {
        RDOlapDimensionFieldDefinition* held = nullptr;
        ASSERT_EQ(document_->fieldsOf().getOrCreateOlapDimensionField(*grid->getCubeInfo(), dimension, held),
                  errors::none);
        RDOlapGridQualifyDimCondition condition(*held, member);
        if (field) condition.addField(*field);
        ASSERT_EQ(grid->addQualifyDimCondition(condition), errors::none);
        ASSERT_EQ(grid->getSectionHeading().addLabel(condition, member), errors::none);
    }
    static RDOlapGridObject& gridOf(const StoredReport& document) {
        return *asOlapGrid(document.report().grids().olapGrids().at(0));
    }

    RDOlapGridObject* grid = nullptr;
};

TEST(OlapDimensions, FindTheMembersThatAValueMeans) {
    OlapDimension place(u"Place", false, {u"State", u"City"});
    const OlapMemberIndex all = place.addMember(OlapMember::noParent, u"All", u"All");
    for (const auto& [state, cities] : {std::pair<CString, std::vector<CString>>{{}, {{}}},
                                        {u"New York", {u"New York", u"Rochester"}},
                                        {u"Minnesota", {u"Rochester", u"ROCHESTER"}}}) {
        const OlapMemberIndex added = place.addMember(all, state, state);
        for (const CString& city : cities) place.addMember(added, city, city);
    }
    const struct {
        std::vector<OlapSliceKey> path;
        bool ignoresCase;
        std::vector<CString> members;
    } cases[] = {
        {{{u"New York"}}, false, {u"Place@All@New York"}},
        {{{u"New York", u"city"}}, false, {u"Place@All@New York@New York"}},
        {{{u"New York"}, {u"New York"}}, false, {u"Place@All@New York@New York"}},
        {{{u"Rochester", u"State"}}, true, {}},
        {{{u"Rochester"}}, false, {u"Place@All@New York@Rochester", u"Place@All@Minnesota@Rochester"}},
        {{{u"rochester", u"City"}, {u"Minnesota", u"State"}},
         true,
         {u"Place@All@Minnesota@Rochester", u"Place@All@Minnesota@ROCHESTER"}},
        {{{u"", u"State"}}, false, {u"Place@All@"}},
        {{{u"", u"City"}}, false, {u"Place@All@@"}},
        {{{u"Place@All@Minnesota"}}, false, {u"Place@All@Minnesota"}},
        {{{u"All"}}, false, {u"Place@All"}},
    };
    for (const auto& [path, ignoresCase, expected] : cases) {
        std::vector<CString> found;
        for (const OlapMemberIndex index : place.findSlice(path, ignoresCase))
            found.push_back(place.member(index).uniqueName);
        EXPECT_EQ(found, expected) << narrow(path.front().text);
    }
}

TEST_F(OlapGridDesign, ComesBackFromItsRecords) {
    addSlice(u"Measures", u"Measures@<\"Amount\">");
    addSlice(u"Channel", {}, &document_->field(u"Orders.City"));
    grid->getSectionHeading().place = OlapHeadingPlace::above;
    grid->getSectionHeading().setWrapWidth(5000);
    grid->computeLayout();

    const CountedPtr<StoredReport> again = document_->savedAndLoaded();
    const RDOlapGridObject& read = gridOf(*again);
    EXPECT_EQ(read.getRect(), grid->getRect());
    EXPECT_EQ(*read.getView(), *grid->getView());
    EXPECT_EQ(read.getDimensionCount(GridAxis::rows), 2);
    EXPECT_FALSE(read.getCell(1, 0));
    EXPECT_EQ(read.getCell(3, 0)->position(), grid->getCell(3, 0)->position());
    EXPECT_THAT(read.qualifyDimConditions().at(1).getFields(),
                testing::ElementsAre(&again->field(u"Orders.City")));
    EXPECT_EQ(read.getSectionHeading().elements().at(1).text->getRect(),
              grid->getSectionHeading().elements().at(1).text->getRect());
    EXPECT_EQ(decryptConnectionText(read.getCubeInfo()->source().connectionText),
              u"Driver=sqlite;Database=sales.db#Sales");
    EXPECT_EQ(again->saved(), again->savedAndLoaded()->saved());

    ObjectPosition position;
    const RDTextObject& label = *read.getSectionHeading().elements().at(1).text;
    ASSERT_TRUE(again->report().getObjectPosition(label, position));
    EXPECT_EQ(again->report().getObjectAtPosition(position), &label);
}

TEST_F(OlapGridDesign, KeepsTheViewOfAnotherProgram) {
    const std::string own = narrow(grid->getView()->toXml());
    const std::vector<BYTE> sound = document_->savedAndLoaded()->saved();
    const std::pair<std::string, ErrorNumber> cases[] = {
        {R"(<?xml version="1.0" encoding="UTF-16"?><v:View xmlns:v="urn:v"><![CDATA[<]]></v:View>)", {}},
        {R"(<!DOCTYPE View [<!ENTITY a "b">]><View>&a;</View>)", {}},
        {own.substr(0, 30), olapErrors::viewUnreadable},
        {"no markup", olapErrors::viewUnreadable}};
    for (auto [text, expected] : cases) {
        text.resize(own.size(), ' ');
        std::vector<BYTE> bytes = sound;
        const auto masked = [](char c) { return static_cast<BYTE>(c ^ TslvStream::initialMask); };
        const auto place = std::ranges::search(bytes, own, {}, {}, masked);
        ASSERT_FALSE(place.empty());
        std::ranges::transform(text, place.begin(), masked);
        ErrorNumber error;
        const CountedPtr<StoredReport> read = StoredReport::loaded(bytes, &error);
        ASSERT_EQ(error, expected) << text;
        if (error) continue;
        EXPECT_EQ(gridOf(*read).prepareView(), olapErrors::cubeNotOpened);
        EXPECT_TRUE(read->saved() == bytes);
    }
}

TEST_F(OlapGridDesign, OpensWithConditionsWhoseFieldsAreMissing) {
    addSlice(u"Channel", {}, &document_->field(u"Orders.City"));
    const auto bytesOf = [](StoredFieldReference reference) {
        TslvStream stream = memoryStream();
        EXPECT_EQ(saveFields(stream, [&](RecordFields& record) { reference.fields(record); }), errors::none);
        return bytesOfStream(stream);
    };
    StoredFieldReference reference(&document_->field(u"Orders.City"));
    const std::vector<BYTE> known = bytesOf(reference);
    reference.index = StoredFieldReference::noIndex;
    const std::vector<BYTE> missing = bytesOf(reference);
    std::vector<BYTE> bytes = document_->saved();
    int found = 0;
    for (auto at = bytes.begin();
         (at = std::search(at, bytes.end(), known.begin(), known.end())) != bytes.end(); ++found)
        at = std::ranges::copy(missing, at).out;
    EXPECT_EQ(found, 2);  // the condition and its label refer to the field

    ErrorNumber error;
    const CountedPtr<StoredReport> read = StoredReport::loaded(bytes, &error);
    ASSERT_EQ(error, errors::none);
    EXPECT_THAT(gridOf(*read).qualifyDimConditions().at(0).getFields(), testing::IsEmpty());
}

TEST_F(OlapGridDesign, SurvivesDamagedRecords) {
    addSlice(u"Measures", u"Amount");
    grid->getSectionHeading().place = OlapHeadingPlace::left;
    grid->getSectionHeading().setWrapWidth(0);
    grid->computeLayout();
    const std::vector<BYTE> sound = document_->saved();
    for (std::size_t at = 0; at < sound.size(); at += 13) {
        std::vector<BYTE> damaged = sound;
        damaged[at] ^= static_cast<BYTE>(1 << at % 8);
        ErrorNumber error;
        const CountedPtr<StoredReport> read = StoredReport::loaded(damaged, &error);
        for (RDGridObject* one : error ? std::vector<RDGridObject*>() : read->report().grids().olapGrids())
            EXPECT_GE(one->getPrintedHeaderExtents().cy, -maxLength);
    }
}

TEST_F(OlapGridDesign, LeavesTheCrossTabOfTheSameNumberItsSummariesAndGroupNames) {
    RDCrossTabObject& crossTab = document_->report().insertObject(RDCrossTabObject::create(details()),
                                                                  details(), {100, 5000, 200, 5100});
    ASSERT_EQ(crossTab.gridId(), grid->gridId());
    ASSERT_EQ(crossTab.addRow(document_->field(u"Orders.Region")), errors::none);
    ASSERT_EQ(
        crossTab.addSummary({.field = &document_->field(u"Orders.Amount"), .operation = QVSummaryType::sum}),
        errors::none);

    const CountedPtr<StoredReport> again = document_->savedAndLoaded();
    RDGridObject& read = *again->report().grids().crossTabs().at(0);
    EXPECT_EQ(objectCast<RDSummaryFieldDefinition>(read.getSummaryField(0))->crossTab(), &read.reportGrid());
    EXPECT_EQ(read.getGroup(GridAxis::rows, 0)->getHeaderField()->getName(),
              crossTab.getGroup(GridAxis::rows, 0)->getHeaderField()->getName());
}

TEST_F(OlapGridDesign, FlowsItsLabelsIntoLinesBeforeItsCells) {
    const SIZE body = grid->getSize();
    const POINT cell = grid->getCell(2, 0)->position();
    RDOlapGridSectionHeadingObject& heading = grid->getSectionHeading();
    for (const CString name : {u"A", u"B", u"C"}) addSlice(name, name);
    for (const auto& element : heading.elements()) element.text->setSize({1000, 200});
    const struct {
        OlapHeadingPlace place;
        LONG wrapWidth;
        SIZE size;
        POINT lastLabel;
        POINT bodyOffset;
    } cases[] = {{OlapHeadingPlace::hidden, 2500, {0, 0}, {100, 100}, {0, 0}},
                 {OlapHeadingPlace::above, 2500, {2500, 700}, {200, 500}, {0, 700}},
                 {OlapHeadingPlace::above, 9000, {3400, 400}, {2400, 200}, {0, 400}},
                 {OlapHeadingPlace::left, 0, {1200, 1000}, {200, 800}, {1200, 0}}};
    for (const auto& one : cases) {
        heading.place = one.place;
        heading.setWrapWidth(one.wrapWidth);
        grid->computeLayout();
        EXPECT_EQ(heading.getSize(), one.size);
        EXPECT_EQ(heading.elements().back().text->getPosition(), one.lastLabel);
        EXPECT_EQ(grid->getSize(), (SIZE{body.cx + one.bodyOffset.x, body.cy + one.bodyOffset.y}));
        EXPECT_EQ(grid->getCell(2, 0)->position(),
                  (POINT{cell.x + one.bodyOffset.x, cell.y + one.bodyOffset.y}));
    }
}

TEST(OlapMembers, AreSelectedStepByStep) {
    OlapDimension time(u"Time", false);
    const OlapMemberIndex top = time.addMember(OlapMember::noParent, u"All", u"All");
    for (const CString year : {u"23", u"24"}) {
        const OlapMemberIndex parent = time.addMember(top, year, year);
        for (const CString half : {u"H1", u"H2"}) time.addMember(parent, half, year + half);
    }
    using enum OlapMemberSelection::Change;
    const std::pair<std::vector<OlapMemberSelection::Step>, const char*> cases[] = {
        {{}, "All "},
        {{{showChildren, u"Time@All"}}, "All 23 24 "},
        {{{clear}, {add, u"\\\\All\\\\24\\\\H2"}, {add, u"23"}, {add, u"H1"}, {add, u"gone"}}, "23 24H2 "},
        {{{all}, {hideDescendants, u"All"}, {showChildren, u"24"}}, "All 24H1 24H2 "},
        {{{all}, {removeLevel, {}, 3}, {add, u"Time@All@23@H1"}}, "All 23 23H1 24 "},
        {{{showChildren, u"23"}, {addLevel, {}, 2}, {keepLevel, {}, 3}}, "23H1 23H2 "}};
    for (const auto& [steps, expected] : cases) {
        OlapView view;
        view.moveDimension(u"Time", GridAxis::rows).selection.steps = steps;
        std::optional<OlapView> read;
        ASSERT_EQ(OlapView::fromXml(view.toXml(), read), errors::none);
        std::string shown;
        for (const OlapMemberIndex member : read->dimension(u"Time").selection.listMembers(time))
            shown += narrow(time.member(member).caption) + ' ';
        EXPECT_EQ(shown, expected);
    }
}

TEST(OlapMembers, AreNamedAsTheirServersDo) {
    EXPECT_EQ(olapPathToUniqueName(u"\\\\2024\\\\Q1", false), u"@2024@Q1");
    EXPECT_EQ(olapPathToUniqueName(u"\\\\2024\\\\Q1", true), u"[2024].[Q1]");
    EXPECT_EQ(olapPathToUniqueName(u"[2024].[Q1]", true), u"[2024].[Q1]");
    EXPECT_EQ(olapNormalizeMemberName(u"[a$1].[b$22].$c"), u"[a].[b].$c");
    EXPECT_TRUE(olapPathHasLevel(u"\\\\2024\\\\Q1", 1));
    const std::optional<OlapLevelName> name = olapParseLevelName(u"Time, level 12 (long).Time");
    EXPECT_EQ(olapBuildLevelName(name.value()), u"Time, Level 12 (long)");
    EXPECT_EQ(olapBuildLevelName(olapParseLevelName(u"Time__Level_2__long_.Time").value()),
              u"Time__Level_2__long_");

    OlapDimension place(u"Place", true);
    place.addMember(place.addMember(OlapMember::noParent, u"All", u"All"), u"North", u"The north");
    EXPECT_EQ(place.member(1).uniqueName, u"[Place].[All].[North]");
    EXPECT_EQ(place.findMember(u"\\\\All\\\\North$7"), 1u);
}

}  // namespace
}  // namespace varnock
