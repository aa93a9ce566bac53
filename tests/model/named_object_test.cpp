// Names of sections and objects, which may not equal the name of a member that hosts see in the report.
#include "model/report/named_object.h"

#include "platform/com/interface_object.h"
#include "support/stored_report.h"

namespace varnock {
namespace {

// An automation object whose only member is "Paid", with the number 16384.
class OneMember : public InterfaceObject<IDispatch> {
public:
    HRESULT GetTypeInfoCount(ULONG*) override { return E_NOTIMPL; }
    HRESULT GetTypeInfo(ULONG, LCID, ITypeInfo**) override { return E_NOTIMPL; }
    HRESULT GetIDsOfNames(const IID&, const char16_t* const* names, ULONG, LCID, DISPID* ids) override {
        *ids = 16384;
        return CString(*names) == u"Paid" ? S_OK : DISP_E_UNKNOWNNAME;
    }
    HRESULT Invoke(DISPID, const IID&, LCID, WORD, DISPPARAMS*, VARIANT*, EXCEPINFO*, ULONG*) override {
        return E_NOTIMPL;
    }
};

class AutomatedReport : public StoredReport {
public:
    IDispatch* getIDispatch(bool) override { return members_.get(); }

private:
    CountedPtr<OneMember> members_{new OneMember};
};

TEST(NamedObjects, CantTakeTheNameOfAMember) {
    const CountedPtr<AutomatedReport> document(new AutomatedReport);
    ASSERT_TRUE(document->newDocument());
    RDSection& section = *document->report().sections().front();
    EXPECT_TRUE(section.setName(u"Cover"));
    EXPECT_EQ(section.getName(), u"Cover");
    EXPECT_FALSE(section.setName(u"Paid"));
    // The section now has the number of this member. The name is therefore accepted, but not stored.
    section.setIndex(16384);
    EXPECT_TRUE(section.setName(u"Paid"));
    EXPECT_EQ(section.getName(), u"Cover");
}

}  // namespace
}  // namespace varnock
