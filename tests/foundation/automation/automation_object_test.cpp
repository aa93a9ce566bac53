#include <gtest/gtest.h>

#include "foundation/automation/sections.h"
#include "support/text.h"

namespace varnock {
namespace {

class AutomationObject : public testing::Test {
protected:
    template <class Interface>
    static CountedPtr<Interface> proxyOf(Section& section) {
        CountedPtr<Interface> found;
        EXPECT_EQ(section.queryProxyInterface(found.out()), S_OK);
        return found;
    }

    bool documentLives = false;
    SectionsDocument* document = new SectionsDocument(documentLives);
    // Take and release the reference of the host that opened the report.
    void openReport() { document->externalAddRef(); }
    void closeReport() { document->externalRelease(); }
};

TEST_F(AutomationObject, keepsItsDocumentAliveUntilTheHostLetsGo) {
    openReport();
    Section& section = document->addSection();
    auto proxy = proxyOf<ISection>(section);
    auto again = proxyOf<IDispatch>(section);
    EXPECT_EQ(document->references, 2u);
    EXPECT_EQ(getModelObjectFromUnknown(again.get()), &section);

    closeReport();
    again.reset();
    LONG height = 0;
    EXPECT_EQ(proxy->get_Height(&height), S_OK);
    EXPECT_TRUE(documentLives);
    proxy.reset();
    EXPECT_FALSE(documentLives);
}

TEST_F(AutomationObject, outlivesTheObjectBehindIt) {
    openReport();
    auto proxy = proxyOf<ISection>(document->addSection());
    proxyOf<ISection>(document->addSection()).reset();
    document->sections.clear();

    LONG height = 0;
    EXPECT_EQ(proxy->get_Height(&height), E_POINTER);
    EXPECT_EQ(getModelObjectFromUnknown(proxy.get()), nullptr);
    closeReport();
    EXPECT_TRUE(documentLives);
    proxy.reset();
    EXPECT_FALSE(documentLives);
}

TEST_F(AutomationObject, tellsItsInterfaces) {
    openReport();
    const auto proxy = proxyOf<ISection>(document->addSection());
    const auto errors = queryInterface<ISupportErrorInfo>(proxy.get());
    EXPECT_EQ(errors->InterfaceSupportsErrorInfo(ISection::iid), S_OK);
    EXPECT_EQ(errors->InterfaceSupportsErrorInfo(IDispatch::iid), S_FALSE);
    EXPECT_FALSE(queryInterface<ISections>(proxy.get()));
    EXPECT_EQ(queryInterface<IUnknown>(errors.get()), queryInterface<IUnknown>(proxy.get()));

    CountedPtr<ITypeInfo> information;
    EXPECT_EQ(proxy->GetTypeInfo(0, userDefaultLocale, information.out()), S_OK);
    EXPECT_EQ(&information->Describe(), &ISection::description);
    EXPECT_EQ(describeSection.interface, &ISection::description);
    closeReport();
}

TEST_F(AutomationObject, enumeratesACollection) {
    openReport();
    for (int i = 0; i < 3; ++i) document->addSection();
    CountedPtr<ISections> sections;
    ASSERT_EQ(giveInterface(CountedPtr<CCmdTarget>(new SectionCollection(document)), sections.out()), S_OK);
    CountedPtr<IUnknown> made;
    ASSERT_EQ(sections->get__NewEnum(made.out()), S_OK);
    const auto walk = queryInterface<IEnumVARIANT>(made.get());

    Variant items[5];
    ULONG fetched = 9;
    EXPECT_EQ(walk->Next(2, items, nullptr), E_INVALIDARG);
    EXPECT_EQ(walk->Next(1, items, nullptr), S_OK);
    CountedPtr<IEnumVARIANT> second;
    EXPECT_EQ(walk->Clone(second.out()), S_OK);
    for (Variant& item : items) item = {};
    EXPECT_EQ(second->Next(5, items, &fetched), S_FALSE);
    EXPECT_EQ(fetched, 2u);
    EXPECT_EQ(getModelObjectFromUnknown(items[0].unknown), document->sections[1].get());

    EXPECT_EQ(walk->Reset(), S_OK);
    EXPECT_EQ(walk->Skip(2), S_OK);
    EXPECT_EQ(walk->Skip(5), S_FALSE);
    EXPECT_EQ(walk->Skip(0), S_OK);
    closeReport();
}

// Receives events by number, as a script does.
class Sink : public Implements<CCmdTarget, IDispatch> {
public:
    explicit Sink(std::vector<CString>& heard, HRESULT answer = S_OK) : heard_(heard), answer_(answer) {}

    HRESULT GetTypeInfoCount(ULONG*) override { return E_NOTIMPL; }
    HRESULT GetTypeInfo(ULONG, LCID, ITypeInfo**) override { return E_NOTIMPL; }
    HRESULT GetIDsOfNames(const IID&, const char16_t* const*, ULONG, LCID, DISPID*) override {
        return E_NOTIMPL;
    }
    HRESULT Invoke(DISPID id, const IID&, LCID, WORD, DISPPARAMS* arguments, VARIANT*, EXCEPINFO*,
                   ULONG*) override {
        EXPECT_EQ(id, ISectionEvent::format);
        for (ULONG i = arguments->count; i-- > 0;) heard_.push_back(bstrView(arguments->arguments[i].text));
        if (onEvent) onEvent();
        return answer_;
    }

    std::function<void()> onEvent;

private:
    std::vector<CString>& heard_;
    HRESULT answer_;
};

TEST_F(AutomationObject, firesItsEventsToEverySink) {
    openReport();
    Section& section = document->addSection();
    const auto container = queryInterface<IConnectionPointContainer>(proxyOf<ISection>(section).get());
    CountedPtr<IConnectionPoint> point;
    ASSERT_EQ(container->FindConnectionPoint(ISectionEvent::iid, point.out()), S_OK);
    EXPECT_EQ(container->FindConnectionPoint(ISection::iid, CountedPtr<IConnectionPoint>().out()),
              E_NOINTERFACE);
    CountedPtr<IEnumConnectionPoints> points;
    ASSERT_EQ(container->EnumConnectionPoints(points.out()), S_OK);
    CountedPtr<IConnectionPoint> found[2];
    EXPECT_EQ(points->Next(1, found[0].out(), nullptr), S_OK);
    EXPECT_EQ(found[0], point);
    EXPECT_EQ(points->Next(1, found[1].out(), nullptr), S_FALSE);

    std::vector<CString> heard;
    const CountedPtr<Sink> failing(new Sink(heard, E_FAIL));
    DWORD first = 0;
    DWORD second = 0;
    EXPECT_EQ(point->Advise(nullptr, &first), E_POINTER);
    EXPECT_EQ(point->Advise(points.get(), &first), E_NOINTERFACE);
    ASSERT_EQ(point->Advise(failing.get(), &first), S_OK);
    ASSERT_EQ(point->Advise(CountedPtr<Sink>(new Sink(heard)).get(), &second), S_OK);
    // The first sink disconnects while it handles an event, which must not stop the others.
    failing->onEvent = [&] { EXPECT_EQ(point->Unadvise(first), S_OK); };

    const auto& events = static_cast<SectionProxy*>(section.getProxy())->formatEvents;
    events.fire(ISectionEvent::format, {Variant(u"a"), Variant(u"b")});
    EXPECT_EQ(heard, (std::vector<CString>{u"a", u"b", u"a", u"b"}));
    events.fire(ISectionEvent::format);
    EXPECT_EQ(heard.size(), 4u);
    EXPECT_EQ(point->Unadvise(first), CONNECT_E_NOCONNECTION);

    // A connection point keeps the report alive, as any other interface does.
    points.reset();
    found[0].reset();
    const_cast<CountedPtr<IConnectionPointContainer>&>(container).reset();
    closeReport();
    EXPECT_TRUE(documentLives);
    point.reset();
    EXPECT_FALSE(documentLives);
}

TEST_F(AutomationObject, hasANameOfItsOwn) {
    openReport();
    Section& first = document->addSection();
    Section& second = document->addSection();
    EXPECT_TRUE(first.setName(u"Section1"));
    EXPECT_EQ(second.getName(), u"Section2");
    Section& third = document->addSection();
    third.kind = 0;
    EXPECT_EQ(third.getName(), u"Section3") << "a new section must get the first free number";

    for (const char16_t* refused : {u"", u"1st", u"_a", u"a-b", u"a b", u"SECTION1"}) {
        EXPECT_FALSE(third.setName(refused)) << narrow(refused);
    }
    EXPECT_TRUE(third.setName(u"\u00C9t\u00E9_2"));
    EXPECT_EQ(document->findNamedObject(u"section3"), nullptr);
    EXPECT_TRUE(third.setName(u"section3"));
    EXPECT_TRUE(third.setName(u"SECTION3"));
    EXPECT_EQ(third.getName(), u"section3");
    document->sections.pop_back();
    EXPECT_TRUE(second.isNameFree(u"Section3"));
    closeReport();
}

}  // namespace
}  // namespace varnock
