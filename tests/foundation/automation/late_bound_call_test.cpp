// Calls through IDispatch, as scripts make them.
#include <gtest/gtest.h>

#include "foundation/automation/sections.h"
#include "support/text.h"

namespace varnock {
namespace {

class LateBoundCall : public testing::Test {
protected:
    DISPID idOf(const char16_t* name) {
        DISPID id = 0;
        EXPECT_EQ(object->GetIDsOfNames(IID(), &name, 1, userDefaultLocale, &id), S_OK) << narrow(name);
        return id;
    }
    // Calls a member. The arguments are in the order of its parameters; `names` belong to the last ones.
    HRESULT invoke(DISPID id, WORD flags, std::vector<Variant> arguments = {},
                   std::vector<DISPID> names = {}) {
        std::reverse(arguments.begin(), arguments.end());
        std::reverse(names.begin(), names.end());
        std::vector<VARIANT> passed(arguments.begin(), arguments.end());
        DISPPARAMS parameters;
        parameters.arguments = passed.data();
        parameters.count = static_cast<ULONG>(passed.size());
        parameters.named = names.data();
        parameters.namedCount = static_cast<ULONG>(names.size());
        badArgument = 99;
        return object->Invoke(id, IID(), userDefaultLocale, flags, &parameters, result.out(), &exception,
                              &badArgument);
    }
    HRESULT get(const char16_t* name, std::vector<Variant> arguments = {}) {
        return invoke(idOf(name), DISPATCH_METHOD | DISPATCH_PROPERTYGET, std::move(arguments));
    }
    HRESULT put(const char16_t* name, std::vector<Variant> arguments) {
        return invoke(idOf(name), DISPATCH_PROPERTYPUT, std::move(arguments), {DISPID_PROPERTYPUT});
    }
    CString text() const { return result.textView(); }

    bool documentLives = false;
    SectionsDocument* document = new SectionsDocument(documentLives);
    Section& section = document->addSection();
    CountedPtr<IDispatch> object = CountedPtr<IDispatch>::adopt(section.getProxyDispatch(true));
    Variant result;
    EXCEPINFO exception;
    ULONG badArgument = 0;
};

TEST_F(LateBoundCall, readsAndWritesPropertiesByNameAndNumber) {
    EXPECT_EQ(put(u"HEIGHT", {Variant(u"240")}), S_OK);
    EXPECT_EQ(section.height, 240);
    EXPECT_EQ(invoke(0x69, DISPATCH_PROPERTYGET), S_OK);
    EXPECT_EQ(result.vt, VT_I4);
    EXPECT_EQ(result.i4, 240);

    EXPECT_EQ(put(u"ConditionFormula", {Variant(u"Suppress"), Variant(u"true")}), S_OK);
    EXPECT_EQ(get(u"ConditionFormula", {Variant(u"Suppress")}), S_OK);
    EXPECT_EQ(text(), u"true");

    EXPECT_EQ(invoke(DISPID_HOST_NAME, DISPATCH_PROPERTYGET), S_OK);
    EXPECT_EQ(text(), u"Section1");
}

TEST_F(LateBoundCall, fillsParametersByPositionNameAndDefault) {
    const char16_t* names[] = {u"AddLineObject", u"top", u"pEndSection", u"nobody"};
    DISPID ids[4];
    EXPECT_EQ(object->GetIDsOfNames(IID(), names, 4, userDefaultLocale, ids), DISP_E_UNKNOWNNAME);
    EXPECT_EQ(ids[3], DISPID_UNKNOWN);

    struct Case {
        std::vector<Variant> arguments;
        std::vector<DISPID> names;
        const char16_t* arrived;
    };
    for (const Case& c : {
             Case{{Variant(1), Variant(2)}, {}, u"1 2 20 no end"},
             Case{{Variant(1), Variant(u"2"), Variant(2.5), Variant(3)}, {}, u"1 2 2 end"},
             Case{{Variant(1), Variant(2), Variant::missing(), Variant(3)}, {}, u"1 2 20 end"},
             Case{{Variant(1), Variant(3), Variant(2)}, {ids[2], ids[1]}, u"1 2 20 end"},
             // A script can pass a variable that it has never set, which counts as 0.
             Case{{Variant(1), Variant()}, {}, u"1 0 20 no end"},
         }) {
        EXPECT_EQ(invoke(ids[0], DISPATCH_METHOD, c.arguments, c.names), S_OK);
        EXPECT_EQ(text(), c.arrived);
    }
}

TEST_F(LateBoundCall, passesObjectsAndReturnsOutputArguments) {
    EXPECT_EQ(get(u"AddGraphObject", {Variant(1), Variant(object.get())}), S_OK);
    EXPECT_EQ(result.boolean, VARIANT_TRUE);

    Variant count(30);
    Variant rows(u"the host's own, which goes");
    BSTR title = Bstr(u"this too").detach();
    EXPECT_EQ(
        get(u"GetNextRows", {Variant(5), Variant::byReference(VT_VARIANT, &count),
                             Variant::byReference(VT_VARIANT, &rows), Variant::byReference(VT_BSTR, &title)}),
        S_OK);
    EXPECT_EQ(count.i4, 35);
    EXPECT_EQ(rows.textView(), u"rows");
    EXPECT_EQ(bstrView(title), u"title");
    freeBstr(title);
}

TEST_F(LateBoundCall, passesArgumentsToTheCollectionThatAPropertyReturns) {
    document->addSection().height = 7;
    EXPECT_EQ(get(u"Parent", {Variant(2)}), S_OK);
    ASSERT_EQ(result.vt, VT_DISPATCH);
    object = result.dispatch;
    EXPECT_EQ(get(u"Height"), S_OK);
    EXPECT_EQ(result.i4, 7);
}

TEST_F(LateBoundCall, reportsErrors) {
    const char16_t* unknown = u"Width";
    DISPID id = 0;
    EXPECT_EQ(object->GetIDsOfNames(IID(), &unknown, 1, userDefaultLocale, &id), DISP_E_UNKNOWNNAME);
    EXPECT_EQ(invoke(12345, DISPATCH_METHOD), DISP_E_MEMBERNOTFOUND);
    EXPECT_EQ(invoke(0x64, DISPATCH_PROPERTYPUT, {Variant(1)}, {DISPID_PROPERTYPUT}), DISP_E_MEMBERNOTFOUND);

    EXPECT_EQ(get(u"AddLineObject", {Variant(1)}), DISP_E_PARAMNOTOPTIONAL);
    EXPECT_EQ(get(u"Height", {Variant(1)}), DISP_E_BADPARAMCOUNT);
    EXPECT_EQ(get(u"AddLineObject", {Variant(u"left"), Variant(1)}), DISP_E_TYPEMISMATCH);
    EXPECT_EQ(badArgument, 1u);
    EXPECT_EQ(get(u"AddLineObject", {Variant(1), Variant(1e10)}), DISP_E_OVERFLOW);
    EXPECT_EQ(badArgument, 0u);

    // A member that describes its error passes the description to the caller.
    EXPECT_EQ(put(u"Name", {Variant(u"1st")}), DISP_E_EXCEPTION);
    EXPECT_EQ(exception.result, makeResult(0x80040000 + 14596 + 0x200));
    EXPECT_EQ(bstrView(exception.description), u"Not supported.");
    freeBstr(exception.description);
    freeBstr(exception.source);
    EXPECT_FALSE(getErrorInfo());

    // If a member doesn't describe its error, the caller gets only its number.
    document->sections.clear();
    EXPECT_EQ(get(u"Height"), E_POINTER);
}

}  // namespace
}  // namespace varnock
