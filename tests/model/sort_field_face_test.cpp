// How hosts see and change the order of a report.
#include "model/groups/sort_field_face.h"

#include "fields/definitions/summary_field.h"
#include "foundation/automation/com_errors.h"
#include "model/field_face_interfaces.h"
#include "model/groups/sort_field.h"
#include "support/stored_report.h"

namespace varnock {
namespace {

// A small face for fields that answers with the name of the field behind it. The sort fields take
// and return fields as faces, so the tests need one to pass in.
class FieldFace : public Automates<CZProxy, IFieldFace> {
public:
    using Automates::Automates;
    HRESULT get_Name(BSTR* out) override {
        // The cast holds because the registration below ties this face to field definitions only.
        return returnBstr(out, static_cast<RDFieldDefinition*>(getModelObject())->getName());
    }
};
// Constructed before the tests run, so fields can already make their faces when a test asks for
// one.
const ProxyRegistration<RDFieldDefinition, FieldFace> registration;

class SortFieldFaces : public testing::Test {
protected:
    // Takes over the reference that comes with the returned pointer instead of adding a second
    // one, which would never be released.
    CountedPtr<IDispatch> faceOf(RDFieldDefinition& field) {
        return CountedPtr<IDispatch>::adopt(field.getProxyDispatch(true));
    }
    // True gives the order of the records, false that of the groups.
    CountedPtr<CMSortFields> sortFields(bool ofRecords) {
        return CountedPtr<CMSortFields>(new CMSortFields(*document_, ofRecords));
    }

    // Has to stay ahead of report_, which is initialised from it.
    CountedPtr<StoredReport> document_ = StoredReport::create();
    RDReportDefinition& report_ = document_->report();
};

TEST_F(SortFieldFaces, ChangeTheOrderOfRecords) {
    const auto fields = sortFields(true);
    const auto region = faceOf(document_->field(u"Orders.Region"));
    const auto city = faceOf(document_->field(u"Orders.City"));
    // The directions 0 and 1 are the ones accepted here. The same field may be added twice, and
    // each success reports one change 1022.
    for (const LONG direction : {0, 1}) EXPECT_EQ(fields->Add(region.get(), direction), S_OK);
    for (const LONG direction : {-1, 2, 3}) EXPECT_EQ(fields->Add(region.get(), direction), E_INVALIDARG);
    EXPECT_EQ(fields->Add(nullptr, 0), E_INVALIDARG);
    // The refused calls have added nothing.
    EXPECT_EQ(fields->getCount(), 2);
    // The column came into use first.
    EXPECT_EQ(document_->changes, (std::vector<DWORD>{1067, 1022, 1022}));

    CountedPtr<ISortField> second;
    // Hosts count from 1, so with two entries both 0 and 3 are outside.
    for (const LONG index : {0, 3}) EXPECT_EQ(fields->get_Item(index, second.out()), DISP_E_BADINDEX);
    ASSERT_EQ(fields->get_Item(2, second.out()), S_OK);
    // Starts with a value that isn't a direction, so a call that sets nothing is noticed.
    LONG direction = -1;
    EXPECT_EQ(second->get_SortDirection(&direction), S_OK);
    EXPECT_EQ(direction, 1);
    EXPECT_EQ(second->put_SortDirection(2), E_INVALIDARG);
    EXPECT_EQ(second->put_Field(city.get()), S_OK);
    CountedPtr<IDispatch> shown;
    EXPECT_EQ(second->get_Field(shown.out()), S_OK);
    // Asking for the field gives back the same face that was put in, not a new one.
    EXPECT_EQ(shown.get(), city.get());

    // While pages are made, the order stays.
    for (RDSection* section : report_.sections()) section->endFormatEvent();
    // Both changing an entry and deleting one are refused until the sections resume.
    EXPECT_EQ(second->put_SortDirection(0), E_ACCESSDENIED);
    EXPECT_EQ(fields->Delete(1), E_ACCESSDENIED);
    for (RDSection* section : report_.sections()) section->resume();

    // A bad index gives E_INVALIDARG here, whereas get_Item answers with DISP_E_BADINDEX.
    for (const LONG index : {0, 3}) EXPECT_EQ(fields->Delete(index), E_INVALIDARG);
    EXPECT_EQ(fields->Delete(2), S_OK);
    // The host still holds a face for the deleted entry, and using it gives an error.
    EXPECT_EQ(second->get_SortDirection(&direction), E_POINTER);
    EXPECT_EQ(fields->getCount(), 1);
}

TEST_F(SortFieldFaces, OrderGroupsBySummariesOnly) {
    RDGroupAreaPair& group = document_->addGroup(u"Orders.Region");
    RDFieldDefinition* total = nullptr;
    // A group can be ordered by a summary of its records, so the test needs one for this group.
    ASSERT_EQ(document_->fieldsOf().getOrCreateSummaryField(
                  {.areaPair = &group, .field = &document_->field(u"Orders.Amount")}, total),
              errors::none);
    const auto fields = sortFields(false);
    // A plain column is refused, and the count shows that no half-made entry stays behind.
    EXPECT_TRUE(failed(fields->Add(faceOf(document_->field(u"Orders.Region")).get(), 0)));
    EXPECT_EQ(fields->getCount(), 0);
    EXPECT_EQ(fields->Add(faceOf(*total).get(), 1), S_OK);
    CountedPtr<ISortField> first;
    ASSERT_EQ(fields->get_Item(1, first.out()), S_OK);
    EXPECT_TRUE(failed(first->put_Field(faceOf(document_->field(u"Orders.City")).get())));
    // The refused put_Field has left the total in place. Inside the model the groups count from 0,
    // while get_Item above counts from 1.
    EXPECT_EQ(report_.getGroupSortField(0)->getField(), total);
}

}  // namespace
}  // namespace varnock
