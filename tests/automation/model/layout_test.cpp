// Areas, sections and objects, as a host makes them and as they are printed.
#include "model/report/host_ids.h"
#include "support/compound_files.h"
#include "support/full_report.h"

namespace varnock {
namespace {

using namespace host;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

TEST(HostIds, AreThoseOfTheDescriptions) {
    using namespace host_id;
    const std::pair<GUID, GUID> pairs[] = {{report, IReport::iid},
                                           {section, ISection::iid},
                                           {reportObject, IReportObject::iid},
                                           {fieldObject, IFieldObject::iid},
                                           {textObject, ITextObject::iid},
                                           {sectionClass, CLSID_Section},
                                           {fieldObjectClass, CLSID_FieldObject},
                                           {textObjectClass, CLSID_TextObject},
                                           {lineObjectClass, CLSID_LineObject},
                                           {boxObjectClass, CLSID_BoxObject},
                                           {crossTabObjectClass, CLSID_CrossTabObject},
                                           {graphObjectClass, CLSID_GraphObject},
                                           {subreportObjectClass, CLSID_SubreportObject}};
    for (const auto& pair : pairs) EXPECT_TRUE(pair.first == pair.second) << &pair - pairs;
}

class HostLayout : public ModelTest {
protected:
    // Only the groups' footers.
    std::vector<std::string> printedSums() const {
        areaOf(report, "D").call(&IArea::put_Suppress, true);
        return printedRows(report);
    }
    std::vector<std::string> sums(const std::string& order) const {
        return sqlRows("SELECT Product, printf('%.2f', sum(Quantity)) FROM Orders GROUP BY 1 ORDER BY " +
                       order);
    }

    Ref<IReport> report = ordersByProduct();
};

TEST_F(HostLayout, RefusesWithTheReason) {
    const auto details = sectionOf(report, "D");
    const auto field = objectOf<IFieldObject>(report, "D", 1);
    const auto group = areaOf(report, "GH1");
    const auto sorts = report.call(&IReport::get_GroupSortFields);
    const auto stranger = newReport({"Orders"});
    const struct {
        std::function<void()> call;
        HRESULT result;
    } cases[] = {
        {[&] { areaOf(report, "GH2"); }, DISP_E_BADINDEX},
        {[&] { areaOf(report, "D").call(&IArea::get_GroupNumber); }, resultOfError(31411)},
        {[&] { group.call(&IArea::put_GroupCondition, qvGCMonthly); }, resultOfError(30425)},
        {[&] { group.call(&IArea::get_SpecifiedGroups); }, resultOfError(31441)},
        {[&] { group.call(&IArea::SetParentIDField, "{Orders.Id}"); }, resultOfError(31436)},
        {[&] { group.call(&IArea::get_Sections).call(&ISections::Delete, 1); }, resultOfError(30420)},
        {[&] { details.call(&ISection::AddCrossTabObject, 0, 0); }, resultOfError(30420)},
        {[&] { details.call(&ISection::AddBlobFieldObject, "{Orders.Id}", 0, 0); }, resultOfError(30468)},
        {[&] { details.call(&ISection::AddFieldObject, columnOf(stranger, "Id"), 0, 0); }, E_INVALIDARG},
        {[&] { details.call(&ISection::AddLineObject, 0, 0, 0, 9, sectionOf(stranger, "RF")); },
         E_INVALIDARG},
        {[&] { field.call(&IFieldObject::put_Top, -1); }, resultOfError(30475)},
        {[&] { field.call(&IFieldObject::put_Width, 59); }, E_INVALIDARG},
        {[&] { field.call(&IFieldObject::put_LeftLineStyle, 5); }, resultOfError(30478)},
        {[&] { field.call(&IFieldObject::put_Name, details.call(&ISection::get_Name)); },
         resultOfError(31410)},
        {[&] { field.call(&IFieldObject::put_TextColor, 0x02000000); }, E_INVALIDARG},
        {[&] { field.call(&IFieldObject::get_ConditionFormula, 1.5); }, DISP_E_TYPEMISMATCH},
        {[&] { sorts.call(&ISortFields::Add, columnOf(report, "Id"), qvAscendingOrder); },
         resultOfError(30423)},
    };
    for (const auto& one : cases) EXPECT_EQ(failureOf(one.call).result, one.result) << &one - cases;
}

TEST_F(HostLayout, TellsBeginnersWhatToDo) {
    const auto details = sectionOf(report, "D");
    addFormula(report, "Broken", "{Orders.Product} + 1");
    const auto year = report.call(&IReport::get_ParameterFields)
                          .call(&IParameterFieldDefinitions::Add, "Year", qvNumberField);
    const struct {
        std::function<void()> call;
        HRESULT result;
        const char* words;
    } cases[] = {
        {[&] { details.call(&ISection::AddFieldObject, "Price", 0, 0); }, E_INVALIDARG, "no field \"Price\""},
        {[&] { details.call(&ISection::AddFieldObject, "{@Broken}", 0, 0); }, E_INVALIDARG,
         "{@Broken} has an error. A string is required here."},
        {[&] { sectionOf(report, "Details"); }, DISP_E_BADINDEX, "\"D\""},
        {[&] { details.call(&ISection::AddSummaryFieldObject, "{Orders.Price}", qvSTSum, 0, 0); },
         resultOfError(30420), "Invalid section.\nSummaries"},
        {[&] { year.call(&IParameterFieldDefinition::AddCurrentValue, "2025"); }, DISP_E_TYPEMISMATCH,
         "takes a number"},
        {[&] { report.call(&IReport::Export, false); }, resultOfError(30444), "FormatType"},
    };
    for (const auto& one : cases) {
        const HostFailure failure = failureOf(one.call);
        EXPECT_EQ(failure.result, one.result) << one.words;
        EXPECT_THAT(failure.text, HasSubstr(one.words));
        EXPECT_THAT(failure.text, testing::Not(HasSubstr("File :")));
    }
}

TEST_F(HostLayout, NewObjectsHaveRoomForWhatTheyShow) {
    const auto details = sectionOf(report, "D");
    const auto text = [&](const char* words) { return details.call(&ISection::AddTextObject, words, 0, 0); };
    const std::pair<const char*, const char*> cases[] = {
        {"Date(2025, 10, 27)", "10/27/2025"},
        {"DateTime(2025, 10, 27, 10, 15, 30)", "10/27/2025  10:15:30AM"},
        {"False", "False"},
        {"-21057966.47", "-21,057,966.47"}};
    for (const auto& [value, shown] : cases) {
        const auto formula =
            addFormula(report, shown, ("WhileReadingRecords; " + std::string(value)).c_str());
        EXPECT_GE(details.call(&ISection::AddFieldObject, formula, 0, 0).call(&IFieldObject::get_Width),
                  text(shown).call(&ITextObject::get_Width))
            << shown;
    }
    const auto one = text("Street"), two = text("Street\nTown");
    EXPECT_EQ(two.call(&ITextObject::get_Width), one.call(&ITextObject::get_Width));
    EXPECT_EQ(two.call(&ITextObject::get_Height), 2 * one.call(&ITextObject::get_Height));
}

TEST_F(HostLayout, GroupsFollowTheirOrderAndTheirLimit) {
    const auto group = areaOf(report, "GH1");
    group.call(&IArea::put_SortDirection, qvDescendingOrder);
    EXPECT_EQ(printedSums(), sums("1 DESC"));

    EXPECT_EQ(group->put_TopOrBottomNGroupSortOrder(qvTopNGroups), S_FALSE);
    group.call(&IArea::put_NumberOfTopOrBottomNGroups, 3).call(&IArea::put_DiscardOtherGroups, true);
    EXPECT_EQ(printedSums(), sums("sum(Quantity) DESC LIMIT 3"));

    group.call(&IArea::put_TopOrBottomNGroupSortOrder, qvAllGroupsUnsorted);
    EXPECT_EQ(report.call(&IReport::get_GroupSortFields).call(&ISortFields::get_Count), 0);
    EXPECT_EQ(printedSums(), sums("1 DESC"));
}

TEST_F(HostLayout, RecordsFollowTheirSortFields) {
    report = newReport({"Customers"});
    show(report, "D", {"{Customers.Id}"});
    const auto sorts = report.call(&IReport::get_RecordSortFields);
    for (const char* name : {"Name", "Region", "Id"})
        sorts.call(&ISortFields::Add, columnOf(report, name), qvAscendingOrder);
    const auto first = sorts.call(&ISortFields::get_Item, 1);
    sorts.call(&ISortFields::get_Item, 3).call(&ISortField::put_SortDirection, qvDescendingOrder);
    sorts.call(&ISortFields::Delete, 1);
    EXPECT_EQ(failureOf([&] { first.call(&ISortField::get_Field); }).result, E_POINTER);
    EXPECT_EQ(printedRows(report), sqlRows("SELECT Id || '.00' FROM Customers ORDER BY Region, Id DESC"));
}

TEST_F(HostLayout, FormatsAndConditionsReachPagesThatWereMadeBefore) {
    EXPECT_EQ(printedSums(), sums("1"));
    const auto sum = objectOf<IFieldObject>(report, "GF1", 2);
    sum.call(&IFieldObject::put_DecimalPlaces, 1).call(&IFieldObject::put_DecimalSymbol, ",");
    sectionOf(report, "GF1").call(&ISection::put_ConditionFormula, "Suppress", "{Orders.Product} > 'B'");
    sum.call(&IFieldObject::put_ConditionFormula, "Suppress", "{Orders.Product} startswith 'Assam'");
    const auto expected = sqlRows(
        "SELECT Product, sum(Quantity) || ',0' FROM Orders WHERE Product LIKE 'Ara%'; SELECT 'Assam tea, 2 "
        "kg'");
    EXPECT_EQ(printedSums(), expected);
    report = reopened(report);
    EXPECT_EQ(printedSums(), expected);

    // A value takes the place of the formula, also the value that the option has.
    const auto again = objectOf<IFieldObject>(report, "GF1", 2).call(&IFieldObject::put_Suppress, false);
    EXPECT_EQ(again.call(&IFieldObject::get_ConditionFormula, qvEnableSuppressConditionFormulaType), "");
}

TEST_F(HostLayout, PagesThatAHostHoldsOutliveWhateverIsDeleted) {
    // It looks at a page whenever it hears of a change, and may delete what is about to go.
    struct Watcher : InterfaceObject<IReportChangeSink> {
        HRESULT OnChange(LONG, IUnknown*) override {
            if (const auto now = std::exchange(meddle, nullptr)) now();
            Variant bytes;
            page->RenderEPF(qvUISafeArrayType, bytes.out());
            return S_OK;
        }
        IPage* page = nullptr;
        std::function<void()> meddle;
    };
    const auto full = fullReport();
    const auto deleteSection = [&](const char* area) {
        areaOf(full, area).call(&IArea::get_Sections).call(&ISections::Delete, 1);
    };
    for (const char* area : {"RH", "D"}) areaOf(full, area).call(&IArea::get_Sections).call(&ISections::Add);
    const auto page = full.call(&IReport::get_PageEngine)
                          .call(&IPageEngine::CreatePageGenerator, arrayOf())
                          .call(&IPageGenerator::get_Pages)
                          .call(&IPages::get_Item, 1);
    const CountedPtr<Watcher> watcher(new Watcher);
    watcher->page = page.get();
    CountedPtr<IConnectionPoint> point;
    DWORD connection = 0;
    ASSERT_EQ(full.as<IConnectionPointContainer>()->FindConnectionPoint(IReportChangeSink::iid, point.out()),
              S_OK);
    ASSERT_EQ(point->Advise(watcher.get(), &connection), S_OK);

    const std::function<void()> deletions[] = {
        [&] { sectionOf(full, "RF").call(&ISection::DeleteObject, 1); },  // a cross-tab with a chart
        [&] { full.call(&IReport::DeleteGroup, 1); },  // with a subreport, and a chart of it
        [&] { deleteSection("RH"); },
        [&] {
            watcher->meddle = [&] { deleteSection("D"); };
            deleteSection("D");
        }};
    for (const auto& deletion : deletions) {
        page.call(&IPage::RenderEPF, qvUISafeArrayType);
        deletion();
        page.call(&IPage::RenderEPF, qvUISafeArrayType);
    }
    EXPECT_EQ(point->Unadvise(connection), S_OK);

    // The group's subreport has gone with it.
    full.call(&IReport::Save, folder.path("rest.rpt"));
    CountedPtr<IStorage> file;
    ASSERT_EQ(StgOpenStorage(folder.text("rest.rpt"), ownRead, file.out()), S_OK);
    EXPECT_THAT(contentsOf(*file), testing::Each(testing::Key(testing::Not(HasSubstr("Subdocument")))));
}

TEST_F(HostLayout, ATextShowsItsFieldsUntilItGetsAnotherText) {
    const auto text = sectionOf(report, "GH1").call(&ISection::AddTextObject, "From  on", 0, 0);
    const auto elements = text.call(&ITextObject::put_Width, 6000).call(&ITextObject::get_FieldElements);
    elements.call(&IFieldElements::Add, 6, "{Orders.Price}");
    const auto price = elements.call(&IFieldElements::get_Item, 1).call(&IFieldElement::put_DecimalPlaces, 1);
    EXPECT_THAT(printedSums(), Contains("From 84.5 on"));
    text.call(&ITextObject::SetText, "Plain");
    EXPECT_EQ(failureOf([&] { price.call(&IFieldElement::get_DecimalPlaces); }).result, E_POINTER);
    EXPECT_THAT(printedSums(), Contains("Plain"));
}

TEST_F(HostLayout, SectionsGrowWithTheirObjectsAndLinesKeepTheirEndsInOrder) {
    const auto header = sectionOf(report, "PH");
    const auto line = header.call(&ISection::AddLineObject, 900, 4000, 100, 4000);
    EXPECT_EQ(line.call(&ILineObject::get_Left), 100);
    EXPECT_EQ(line.call(&ILineObject::get_Right), 900);
    EXPECT_GE(header.call(&ISection::get_Height), 4000);

    const auto extra = areaOf(report, "D").call(&IArea::get_Sections).call(&ISections::Add);
    const auto box = header.call(&ISection::AddBoxObject, 0, 0, 500, 100, extra);
    EXPECT_EQ(box.call(&IBoxObject::get_BottomRightSection).get(), extra.get());
    areaOf(report, "D").call(&IArea::get_Sections).call(&ISections::Delete, 2);
    EXPECT_EQ(failureOf([&] { extra.call(&ISection::get_Height); }).result, E_POINTER);
    EXPECT_EQ(printedRows(reopened(report)), printedRows(report));
}

TEST_F(HostLayout, APictureIsScaledAndCropped) {
    const auto object = sectionOf(report, "RH").call(&ISection::AddPictureObject, picture, 0, 0);
    const LONG width = object.call(&IQVOleObject::get_Width);
    EXPECT_NEAR(width, 2 * object.call(&IQVOleObject::get_Height), 2);
    EXPECT_NEAR(object.call(&IQVOleObject::put_XScaling, 0.5).call(&IQVOleObject::get_Width), width / 2, 1);
    EXPECT_EQ(object->put_LeftCropping(width + 1), resultOfError(31413));
    EXPECT_EQ(object->put_YScaling(101), resultOfError(31414));
    EXPECT_EQ(failureOf([&] { object.call(&IQVOleObject::get_FormattedPicture); }).result, E_ACCESSDENIED);
}

TEST_F(HostLayout, APictureFieldHasTheSizeOfItsFirstPicture) {
    askSqlite(database,
              "ALTER TABLE Customers ADD Logo BLOB; UPDATE Customers SET Logo = x'0102' WHERE Id = 2");
    report = newReport({"Customers"});
    const auto details = sectionOf(report, "D");
    const auto add = [&] { return details.call(&ISection::AddBlobFieldObject, "{Customers.Logo}", 0, 0); };
    EXPECT_EQ(add().call(&IBlobFieldObject::get_Width), 1440);

    askSqlite(database, "UPDATE Customers SET Logo = readfile('" + picture + "') WHERE Id = 4");
    const auto logo = add();
    EXPECT_EQ(logo.call(&IBlobFieldObject::get_Width), 30);
    EXPECT_EQ(logo.call(&IBlobFieldObject::get_Height), 15);
    EXPECT_EQ(objectOf<IBlobFieldObject>(reopened(report), "D", 2).call(&IBlobFieldObject::get_XScaling), 1);
}

TEST_F(HostLayout, AFieldInATextKeepsTheFontOfAFormatEventForThatRecordOnly) {
    const auto header = sectionOf(report, "GH1");
    const auto text = header.call(&ISection::AddTextObject, "All about ", 0, 0);
    const auto elements = text.call(&ITextObject::put_Width, 6000).call(&ITextObject::get_FieldElements);
    elements.call(&IFieldElements::Add, 11, "{Orders.Id}");
    const auto element = elements.call(&IFieldElements::get_Item, 1);
    {
        const EventListener listener(header.get(), ISectionEvent::iid, [&](DISPID, auto) {
            element.call(&IFieldElement::get_Font).call(&IFontDisp::put_Bold, true);
        });
        exportTo(report, pdf);
        EXPECT_THAT(askReader("pdffonts " + pdf).text, HasSubstr("Bold"));
    }
    exportTo(reopened(report), pdf);
    EXPECT_THAT(askReader("pdffonts " + pdf).text, Not(HasSubstr("Bold")));
}

TEST_F(HostLayout, TheFormatEventChangesOneRecordAtATime) {
    const auto details = sectionOf(report, "D");
    const auto id = objectOf<IFieldObject>(report, "D", 1);
    const auto quantity = objectOf<IFieldObject>(report, "D", 2);
    const auto note = details.call(&ISection::AddTextObject, "as designed", 6000, 0);
    const auto font = id.call(&IFieldObject::get_Font);
    sectionOf(report, "GF1").call(&ISection::put_Suppress, true);
    int starts = 0;
    Ref<IFormattingInfo> kept;
    std::optional<EventListener> listener;
    listener.emplace(details.get(), ISectionEvent::iid, [&](DISPID, std::span<const VARIANT> arguments) {
        kept = queryInterface<IFormattingInfo>(arguments[0].dispatch);
        starts += kept.call(&IFormattingInfo::get_IsStartOfGroup) != 0;
        EXPECT_EQ(id->put_Name(Bstr(u"Other").get()), E_ACCESSDENIED);
        Variant value;
        variantChangeType(value, quantity.call(&IFieldObject::get_Value), 0, VT_I4);
        if (value.i4 <= 55) return;
        quantity.call(&IFieldObject::put_Suppress, true);
        note.call(&ITextObject::SetText, "many");
        font.call(&IFontDisp::put_Bold, true);
    });
    id.call(&IFieldObject::put_ThousandsSeparators, false).call(&IFieldObject::put_DecimalPlaces, 0);
    EXPECT_EQ(printedRows(report), sqlRows("SELECT Id, iif(Quantity > 55, 'many', Quantity || '.00|as "
                                           "designed') FROM Orders ORDER BY Product, Id"));
    EXPECT_THAT(askReader("pdffonts " + pdf).text, HasSubstr("Bold"));
    EXPECT_GE(starts, 7);
    exportTo(report, folder.path("values"), qvEFTCommaSeparatedValues);
    EXPECT_EQ(askReader("tr -d '\"\r' <" + folder.path("values")).text,
              askSqlite(database,
                        "SELECT Id || iif(Quantity > 55, ',,many', ',' || Quantity || ',as designed') "
                        "FROM Orders ORDER BY Product, Id"));
    EXPECT_EQ(failureOf([&] { kept.call(&IFormattingInfo::get_IsEndOfGroup); }).result, E_ACCESSDENIED);

    listener.reset();
    EXPECT_THAT(printedRows(report), Not(Contains(HasSubstr("many"))));
    EXPECT_THAT(askReader("pdffonts " + pdf).text, Not(HasSubstr("Bold")));
}

TEST_F(HostLayout, ACrossTabShowsTheSumsOfItsGroups) {
    report = newReport({"Orders"});
    const auto crossTab = sectionOf(report, "RH").call(&ISection::AddCrossTabObject, 0, 0);
    const auto rows = crossTab.call(&ICrossTabObject::get_RowGroups);
    rows.call(&ICrossTabGroups::Add, "{Orders.Product}");
    const auto second = rows.call(&ICrossTabGroups::Add, "{Orders.CustomerId}");
    rows.call(&ICrossTabGroups::Delete, 1);
    EXPECT_EQ(failureOf([&] { second.call(&ICrossTabGroup::get_Field); }).result, DISP_E_BADINDEX);
    rows.call(&ICrossTabGroups::get_Item, 1).call(&ICrossTabGroup::put_SortDirection, qvDescendingOrder);
    crossTab.call(&ICrossTabObject::get_SummaryFields)
        .call(&IObjectSummaryFieldDefinitions::Add, "{Orders.Quantity}");
    crossTab.call(&ICrossTabObject::put_EnableSuppressColumnGrandTotals, true);

    std::vector<std::string> printed = printedRows(reopened(report));
    std::erase(printed, "Total");
    EXPECT_EQ(printed, sqlRows("SELECT printf('%.2f|%.2f', CustomerId, sum(Quantity)) FROM Orders "
                               "GROUP BY CustomerId ORDER BY CustomerId DESC"));
}

}  // namespace
}  // namespace varnock
