// References that hosts keep to the objects of a report, and the names of these objects.
#include <gmock/gmock.h>

#include "foundation/automation/named_object.h"
#include "support/note_document.h"
#include "support/text.h"

namespace varnock {
namespace {

class Section : public CZNamedObjectWithProxy {
    VARNOCK_RUNTIME_CLASS(Section)

    explicit Section(CZDoc& document, WORD nameKind = 3) : document_(&document), nameKind_(nameKind) {
        attachOwner(document_);
    }

    OwnerDocument* getDocument() const override { return document_; }
    CString getNamePrefix() const override { return u"Section"; }
    WORD getNameKind() const override { return nameKind_; }

private:
    CZDoc* document_;
    WORD nameKind_;
};
VARNOCK_CLASS_RECORD(Section, CZNamedObjectWithProxy)

struct ISection : IUnknown {
    static constexpr IID iid{0x11111111, 0x2222, 0x3333, {1, 2, 3, 4, 5, 6, 7, 8}};
    virtual HRESULT GetName(CString* name) = 0;
};

class SectionProxy : public Implements<CZProxy, ISection> {
public:
    explicit SectionProxy(Section& section) : Implements(section) { ++alive; }
    ~SectionProxy() override { --alive; }

    HRESULT GetName(CString* name) override {
        auto* section = static_cast<Section*>(getModelObject());
        if (!section) return E_POINTER;
        *name = section->getName();
        return S_OK;
    }

    static inline int alive = 0;
};
const ProxyRegistration<Section, SectionProxy> registration;

class Report : public CZDoc {
public:
    Report() { ++alive; }
    ~Report() override { --alive; }
    std::vector<std::unique_ptr<Section>> sections;

    static inline int alive = 0;
};

TEST(DocumentReferences, AReferenceToASectionKeepsTheReportAlive) {
    CountedPtr<Report> report(new Report);
    report->sections.push_back(std::make_unique<Section>(*report));
    CountedPtr<ISection> held;
    ASSERT_EQ(report->sections[0]->queryProxyInterface(held.out()), S_OK);
    Report& observed = *report;

    report.reset();
    ASSERT_EQ(Report::alive, 1);
    CString name;
    EXPECT_EQ(held->GetName(&name), S_OK);
    EXPECT_EQ(name, u"Section1");
    observed.sections.clear();
    EXPECT_EQ(held->GetName(&name), E_POINTER);
    held.reset();
    EXPECT_EQ(Report::alive, 0);
    EXPECT_EQ(SectionProxy::alive, 0);
}

TEST(DocumentReferences, NamesBelongToOneObject) {
    const CountedPtr<CZDoc> report(new Report);
    auto first = std::make_unique<Section>(*report);
    Section second(*report);
    EXPECT_TRUE(first->setName(u"Totals"));
    EXPECT_FALSE(second.setName(u"TOTALS"));
    EXPECT_EQ(report->findNamedObject(u"totals"), first.get());
    EXPECT_TRUE(report->registerName(*first)) << "a section can register its own name again";
    report->unregisterName(second);
    EXPECT_EQ(report->findNamedObject(u"Totals"), first.get());
    first.reset();
    EXPECT_EQ(report->findNamedObject(u"Totals"), nullptr);
    EXPECT_TRUE(second.setName(u"Totals"));
}

TEST(DocumentReferences, DefaultNamesHaveTheFirstFreeNumber) {
    const CountedPtr<CZDoc> report(new Report);
    std::vector<std::unique_ptr<Section>> sections;
    const auto addName = [&] {
        return sections.emplace_back(std::make_unique<Section>(*report, WORD{0}))->getName();
    };
    for (int i = 0; i < 12; ++i) addName();
    EXPECT_EQ(sections.back()->getName(), u"Section12");
    sections.erase(sections.begin() + 10);
    sections.erase(sections.begin() + 1);
    EXPECT_EQ(addName(), u"Section2");
    EXPECT_EQ(addName(), u"Section11");
    EXPECT_EQ(addName(), u"Section13");
}

}  // namespace
}  // namespace varnock
